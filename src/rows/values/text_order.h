// How a report orders texts. Sorting, grouping, totals and the database all use it, so that they agree.
#pragma once

#include <vector>

#include "platform/memory/kept_blocks.h"
#include "platform/text/string.h"

namespace varnock {

class ReportInterface;

// Orders texts by the user's locale, with or without regard to case. Thread-safe.
class TextOrder {
public:
    constexpr explicit TextOrder(bool ignoresCase = false) noexcept : ignoresCase_(ignoresCase) {}
    explicit TextOrder(const ReportInterface& report);

    bool ignoresCase() const noexcept { return ignoresCase_; }
    friend bool operator==(TextOrder, TextOrder) = default;

    // Returns -1, 0 or 1. Blanks are never ignored.
    int compare(TextView first, TextView second) const;

    // Appends bytes that memcmp orders as `compare` orders the texts. Only the last byte is 0.
    void appendSortKey(TextView text, std::vector<BYTE>& key) const;

private:
    bool ignoresCase_;
};

// A cache for the sort keys of short texts, with limited memory. Creating a key takes far longer than finding
// it, and the texts by which reports group occur again and again. Not thread-safe.
class TextSortKeys {
public:
    explicit TextSortKeys(TextOrder order = TextOrder()) : order_(order) {}

    void append(TextView text, std::vector<BYTE>& key);

private:
    struct Entry {
        DWORD hash = 0;
        DWORD start = 0;  // in `bytes_`: the text, then its key
        WORD textSize = 0;
        WORD keySize = 0;  // 0 for a free entry
    };

    Entry& findEntry(TextView text, DWORD hash);
    void growOrClear();

    TextOrder order_;
    KeptVector<Entry> entries_;
    KeptVector<BYTE> bytes_;
    std::size_t count_ = 0;
};

}  // namespace varnock
