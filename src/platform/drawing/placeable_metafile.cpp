/*
 * Reads the box and scale in a placeable metafile's header and converts the records behind it at
 * that size.
 */
#include "platform/drawing/placeable_metafile.h"

#include "platform/base/byte_order.h"
#include "platform/base/mul_div.h"

namespace varnock {

MetafilePtr placeableMetafileToEnhanced(std::span<const BYTE> bytes) {
    constexpr std::size_t headerSize = 22;
    // More than 22 bytes must be there, so the reads below stay inside the header.
    if (bytes.size() <= headerSize || loadLittle<DWORD>(bytes.data()) != placeableMetafileKey) return {};
    const auto side = [&](std::size_t offset) {
        return LONG{static_cast<std::int16_t>(loadLittle<WORD>(bytes.data() + offset))};
    };
    const LONG unitsPerInch = loadLittle<WORD>(bytes.data() + 14);
    if (unitsPerInch == 0) return {};
    // Ignores the sign: a box may be given from its opposite corner.
    const auto hundredths = [&](LONG units) {
        constexpr LONG twipsPerInch = 1440;
        // At 1440 units per inch, 2880 units are 2880 twips, which give 5079 hundredths of a
        // millimetre.
        return mulDiv(std::abs(units * twipsPerInch / unitsPerInch), 1000, 567);
    };
    const SIZE extent{hundredths(side(10) - side(6)), hundredths(side(12) - side(8))};
    return extent.cx && extent.cy ? convertToEnhancedMetafile(bytes.subspan(headerSize), extent)
                                  : MetafilePtr();
}

}  // namespace varnock
