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

    // Below, at or above 0.
    int compare(TextView a, TextView b, bool ignoreCase) const;
    // Bytes that order as `compare` does. The last one is the only 0.
    void appendSortKey(TextView text, bool ignoreCase, std::vector<BYTE>& key) const;

private:
    // The place of each ASCII character; 0 for those that can't be ordered one by one.
    struct AsciiOrder {
        std::array<BYTE, 128> letter{};
        std::array<BYTE, 128> caseOfLetter{};
    };

    void learnAsciiOrder(const icu::Locale& locale);
    template <bool ignoreCase>
    std::optional<int> compareAscii(TextView a, TextView b) const noexcept;
    int compareAny(TextView a, TextView b) const;

    std::unique_ptr<icu::Collator> collator_;
    AsciiOrder ascii_;
};

}  // namespace varnock
