// The records of which page data and group trees consist (docs/page-data.md).
#pragma once

#include <algorithm>
#include <span>

#include "platform/base/byte_order.h"
#include "platform/memory/kept_blocks.h"
#include "platform/text/code_page.h"

namespace varnock::kit {

[[noreturn]] void throwDamagedData();

// Returns the entry of a table that the data refers to by its index. Throws if there is none.
template <class Table>
const auto& entryAt(const Table& table, LONG index) {
    if (index < 0 || index >= std::ssize(table)) throwDamagedData();
    return table[static_cast<std::size_t>(index)];
}

// Reads the fields of one record in their order. Going past its end throws a Failure.
class DataRecord {
public:
    DataRecord(WORD recordTag, bool countsStrings, std::span<const BYTE> body)
        : tag(recordTag), countsStrings_(countsStrings), rest_(body) {}

    WORD tag;

    LONG u8() { return number<BYTE>(); }
    LONG i16() { return static_cast<std::int16_t>(number<WORD>()); }
    LONG i32() { return static_cast<LONG>(number<DWORD>()); }
    LONG p15() { return packed<BYTE>(); }
    // Returns a number of up to 31 bits, but at most 2^24, so that sums can't overflow.
    LONG p31() { return std::min<LONG>(packed<WORD>(), 1 << 24); }
    POINT point() { return {p31(), p31()}; }
    RECT placeAndSize();
    // Skips the conversion of empty strings, which are the most common.
    CString str() {
        const std::string_view text = utf8();
        return text.empty() ? CString() : fromUtf8(text);
    }
    std::string_view utf8();
    std::span<const BYTE> take(std::size_t count) {
        if (count > rest_.size()) throwDamagedData();
        return std::exchange(rest_, rest_.subspan(count)).first(count);
    }
    std::span<const BYTE> rest() const noexcept { return rest_; }

private:
    template <class Stored>
    Stored number() {
        return loadBig<Stored>(take(sizeof(Stored)).data());
    }
    // Reads a number of one `Half`, or of two if the top bit of the first is set.
    template <class Half>
    LONG packed() {
        constexpr int bits = 8 * sizeof(Half);
        const DWORD first = number<Half>();
        constexpr DWORD isLong = DWORD{1} << (bits - 1);
        return static_cast<LONG>(first & isLong ? (first & ~isLong) << bits | number<Half>() : first);
    }

    bool countsStrings_;
    std::span<const BYTE> rest_;
};

// Removes the XOR mask from the bytes and splits them into records, which point into them.
KeptVector<DataRecord> splitIntoRecords(std::span<BYTE> bytes);

}  // namespace varnock::kit
