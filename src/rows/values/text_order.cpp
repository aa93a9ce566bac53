#include "rows/values/text_order.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "fields/report/report_interface.h"
#include "foundation/text/text_compare.h"

namespace varnock {

namespace {

constexpr std::size_t maxCachedTextLength = 128;
constexpr std::size_t firstSortKeyEntries = 64;
constexpr std::size_t maxSortKeyEntries = 1 << 17;
constexpr std::size_t maxSortKeyBytes = 6 << 20;

}  // namespace

TextOrder::TextOrder(const ReportInterface& report)
    : ignoresCase_(report.getStringComparisonMode() == StringComparison::ignoreCase) {}

int TextOrder::compare(TextView first, TextView second) const {
    return compareTextValues(first, second, !ignoresCase_);
}

void TextOrder::appendSortKey(TextView text, std::vector<BYTE>& key) const {
    appendSortKeyLocale(flagsOfValues(!ignoresCase_), text, key);
}

void TextSortKeys::append(TextView text, std::vector<BYTE>& key) {
    if (text.size() > maxCachedTextLength) return order_.appendSortKey(text, key);
    if (2 * count_ >= entries_.size() || bytes_.size() > maxSortKeyBytes) growOrClear();

    const auto hash = static_cast<DWORD>(std::hash<TextView>()(text));
    Entry& entry = findEntry(text, hash);
    if (entry.keySize != 0) {
        const BYTE* known = bytes_.data() + entry.start + entry.textSize;
        key.insert(key.end(), known, known + entry.keySize);
        return;
    }
    const std::size_t oldSize = key.size();
    order_.appendSortKey(text, key);
    const std::span<const BYTE> made = std::span(key).subspan(oldSize);
    const std::size_t start = bytes_.size();
    const auto* units = reinterpret_cast<const BYTE*>(text.data());
    const std::size_t textSize = text.size() * sizeof(char16_t);
    bytes_.insert(bytes_.end(), units, units + textSize);
    bytes_.insert(bytes_.end(), made.begin(), made.end());
    entry = {hash, static_cast<DWORD>(start), static_cast<WORD>(textSize), static_cast<WORD>(made.size())};
    ++count_;
}

TextSortKeys::Entry& TextSortKeys::findEntry(TextView text, DWORD hash) {
    const std::size_t textSize = text.size() * sizeof(char16_t);
    for (std::size_t at = hash;; ++at) {
        Entry& entry = entries_[at & (entries_.size() - 1)];
        if (entry.keySize == 0) return entry;
        if (entry.hash != hash || entry.textSize != textSize) continue;
        if (textSize == 0 || std::memcmp(bytes_.data() + entry.start, text.data(), textSize) == 0)
            return entry;
    }
}

// Doubles the table up to its limit. After that, empties it whenever it is full.
void TextSortKeys::growOrClear() {
    if (entries_.size() >= maxSortKeyEntries || bytes_.size() > maxSortKeyBytes) {
        entries_.assign(entries_.size(), {});
        bytes_.clear();
        count_ = 0;
        return;
    }
    KeptVector<Entry> larger(std::max(firstSortKeyEntries, 2 * entries_.size()));
    for (const Entry& entry : entries_) {
        if (entry.keySize == 0) continue;
        std::size_t at = entry.hash;
        while (larger[at & (larger.size() - 1)].keySize != 0) ++at;
        larger[at & (larger.size() - 1)] = entry;
    }
    entries_ = std::move(larger);
}

}  // namespace varnock
