// The sort order of texts in one locale.
#pragma once

#include <unicode/coll.h>

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

class Collation {
public:
    explicit Collation(const icu::Locale& locale);

    // Returns a number below, equal to or above 0. The flags are those of `compareStringLocale`.
    int compare(TextView a, TextView b, DWORD flags) const;
    // Appends bytes that sort as `compare` sorts the texts. Only the last byte is 0.
    void appendSortKey(TextView text, DWORD flags, std::vector<BYTE>& key) const;
    bool hasDotlessI() const noexcept { return hasDotlessI_; }

private:
    using AsciiPlaces = std::array<BYTE, 128>;

    void learnAsciiOrder(const icu::Locale& locale);
    std::optional<int> compareAscii(TextView a, TextView b, DWORD flags) const noexcept;
    void copySmall(TextView text, DWORD flags, char16_t* small) const;
    int compareAny(TextView a, TextView b) const;

    std::unique_ptr<icu::Collator> collator_;
    bool hasDotlessI_;
    // The position of each ASCII character in the sort order, for each value of the flags; 0 if the character
    // can't be compared on its own.
    std::array<AsciiPlaces, 4> places_{};
    AsciiPlaces caseOfLetter_{};
};

}  // namespace varnock
