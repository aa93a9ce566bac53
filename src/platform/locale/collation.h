// The order of one locale.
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

    // Below, at or above 0. The flags are those of `compareStringLocale`.
    int compare(TextView a, TextView b, DWORD flags) const;
    // Bytes that order as `compare` does. The last one is the only 0.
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
    // For each value of the flags the place of each ASCII character; 0 for those that can't be ordered one by
    // one.
    std::array<AsciiPlaces, 4> places_{};
    AsciiPlaces caseOfLetter_{};
};

}  // namespace varnock
