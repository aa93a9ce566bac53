#include "kit/data_records.h"

#include "kit/failure.h"
#include "platform/text/code_page.h"

namespace varnock::kit {

void throwDamagedData() {
    throw Failure{exportMessage, u"The data of a page is damaged."};
}

std::span<const BYTE> DataRecord::take(std::size_t count) {
    if (count > rest_.size()) throwDamagedData();
    return std::exchange(rest_, rest_.subspan(count)).first(count);
}

DWORD DataRecord::number(std::size_t width) {
    DWORD value = 0;
    for (const BYTE byte : take(width)) value = value << 8 | byte;
    return value;
}

LONG DataRecord::packed(std::size_t width) {
    const DWORD isLong = DWORD{0x80} << 8 * (width - 1);
    const DWORD first = number(width);
    return static_cast<LONG>(first & isLong ? (first & ~isLong) << 8 * width | number(width) : first);
}

RECT DataRecord::placeAndSize() {
    const POINT place = point();
    const POINT size = point();
    return {place.x, place.y, place.x + size.x, place.y + size.y};
}

CString DataRecord::str() {
    const std::size_t length =
        countsStrings_ ? number(4)
                       : static_cast<std::size_t>(std::ranges::find(rest_, 0) - rest_.begin()) + 1;
    const std::span<const BYTE> bytes = take(length);
    return bytes.empty() ? CString()
                         : fromUtf8({reinterpret_cast<const char*>(bytes.data()), bytes.size() - 1});
}

KeptVector<DataRecord> splitIntoRecords(std::span<BYTE> bytes) {
    constexpr BYTE mask = 0x5C;
    for (BYTE& byte : bytes) byte ^= mask;
    KeptVector<DataRecord> records;
    for (DataRecord all(0, false, bytes); !all.rest().empty();) {
        const auto head = static_cast<WORD>(all.i16());
        if (head & 0x2000) all.take(2);
        const int width = head >> 14;
        const auto length = static_cast<DWORD>(width == 0   ? 0
                                               : width == 1 ? all.u8()
                                               : width == 2 ? all.i16() & 0xFFFF
                                                            : all.i32());
        records.emplace_back(static_cast<WORD>(head & 0x03FF), head & 0x1000, all.take(length));
    }
    return records;
}

}  // namespace varnock::kit
