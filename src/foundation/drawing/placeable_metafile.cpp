/*
 * Turns the bytes of a metafile with a placeable header into an enhanced metafile, sized by the
 * header's box and its units per inch.
 */
#include "foundation/drawing/placeable_metafile.h"

#include "foundation/drawing/twips_mapping.h"
#include "platform/base/byte_order.h"

namespace varnock {

MetafilePtr placeableMetafileToEnhanced(std::span<const BYTE> bytes) {
    constexpr std::size_t headerSize = 22;
    if (bytes.size() <= headerSize || loadLittle<DWORD>(bytes.data()) != placeableMetafileKey) return {};
    const auto side = [&](std::size_t offset) {
        return LONG{static_cast<std::int16_t>(loadLittle<WORD>(bytes.data() + offset))};
    };
    const LONG unitsPerInch = loadLittle<WORD>(bytes.data() + 14);
    if (unitsPerInch == 0) return {};
    // 500 units at 1000 per inch give 500 * 1440 / 1000 = 720 twips. Sides differ by at most
    // 65535, so the product fits a LONG.
    const SIZE twips{(side(10) - side(6)) * twipsPerInch / unitsPerInch,
                     (side(12) - side(8)) * twipsPerInch / unitsPerInch};
    // A box that is drawn from its other side has the same size.
    const SIZE extent = twipsToHiMetric({std::abs(twips.cx), std::abs(twips.cy)});
    return extent.cx && extent.cy ? convertToEnhancedMetafile(bytes.subspan(headerSize), extent)
                                  : MetafilePtr();
}

}  // namespace varnock
