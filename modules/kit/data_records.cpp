#include "kit/data_records.h"

#include "kit/failure.h"

namespace varnock::kit {

void throwDamagedData() {
    throw Failure{exportMessage, u"The data of a page is damaged."};
}

RECT DataRecord::placeAndSize() {
    const POINT position = point();
    const POINT size = point();
    return {position.x, position.y, position.x + size.x, position.y + size.y};
}

std::string_view DataRecord::utf8() {
    const std::size_t length =
        countsStrings_ ? number<DWORD>()
                       : static_cast<std::size_t>(std::ranges::find(rest_, 0) - rest_.begin()) + 1;
    const std::span<const BYTE> bytes = take(length);
    return {reinterpret_cast<const char*>(bytes.data()), bytes.empty() ? 0 : bytes.size() - 1};
}

KeptVector<DataRecord> splitIntoRecords(std::span<BYTE> bytes) {
    constexpr std::uint64_t mask = 0x5C5C5C5C5C5C5C5C;
    std::size_t offset = 0;
    for (; offset + sizeof mask <= bytes.size(); offset += sizeof mask)
        storeLittle(&bytes[offset], loadLittle<std::uint64_t>(&bytes[offset]) ^ mask);
    for (; offset < bytes.size(); ++offset) bytes[offset] ^= static_cast<BYTE>(mask);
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
