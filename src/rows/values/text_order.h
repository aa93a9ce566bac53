// How a report orders texts. Sorting, grouping, totals and the database all ask here, so that they agree.
#pragma once

#include <vector>

#include "platform/memory/kept_blocks.h"
#include "platform/text/string.h"

namespace varnock {

class ReportInterface;

// By the user's locale, with or without regard to letter case. Any thread may use it.
class TextOrder {
public:
    constexpr explicit TextOrder(bool ignoresCase = false) noexcept : ignoresCase_(ignoresCase) {}
    explicit TextOrder(const ReportInterface& report);

    bool ignoresCase() const noexcept { return ignoresCase_; }
    friend bool operator==(TextOrder, TextOrder) = default;

    // -1, 0 or 1. Every blank counts.
    int compare(TextView first, TextView second) const;

    // Bytes that order under memcmp as the texts do under `compare`. The last one is the only 0.
    void appendSortKey(TextView text, std::vector<BYTE>& key) const;

private:
    bool ignoresCase_;
};

// Remembers the sort keys of short texts, within a bounded memory: making one takes far longer than finding
// it, and the texts that reports group by come again and again. For one thread at a time.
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
    void makeRoom();

    TextOrder order_;
    KeptVector<Entry> entries_;
    KeptVector<BYTE> bytes_;
    std::size_t count_ = 0;
};

}  // namespace varnock
