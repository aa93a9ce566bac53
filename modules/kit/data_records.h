// The records of which page data and group trees consist (docs/page-data.md).
#pragma once

#include <algorithm>
#include <span>

#include "platform/memory/kept_blocks.h"
#include "platform/text/string.h"

namespace varnock::kit {

// Reads the fields of one record in their order. Going past its end throws a Failure.
class DataRecord {
public:
    DataRecord(WORD recordTag, bool countsStrings, std::span<const BYTE> body)
        : tag(recordTag), countsStrings_(countsStrings), rest_(body) {}

    WORD tag;

    LONG u8() { return static_cast<LONG>(number(1)); }
    LONG i16() { return static_cast<std::int16_t>(number(2)); }
    LONG i32() { return static_cast<LONG>(number(4)); }
    LONG p15() { return packed(1); }
    // Cut to what can be added up without overflow.
    LONG p31() { return std::min<LONG>(packed(2), 1 << 24); }
    POINT point() { return {p31(), p31()}; }
    RECT placeAndSize();
    CString str();
    std::span<const BYTE> take(std::size_t count);
    std::span<const BYTE> rest() const noexcept { return rest_; }

private:
    DWORD number(std::size_t width);
    LONG packed(std::size_t width);

    bool countsStrings_;
    std::span<const BYTE> rest_;
};

// Takes the mask off the bytes, into which the records then point.
KeptVector<DataRecord> splitIntoRecords(std::span<BYTE> bytes);

[[noreturn]] void throwDamagedData();

}  // namespace varnock::kit
