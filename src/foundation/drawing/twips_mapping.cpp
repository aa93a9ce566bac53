/*
 * Scales twips to device units and back by one fraction per axis. Points and rectangles also move
 * by the origin, which is kept scaled in `offset_`; sizes and advances are only scaled. The way
 * back swaps numerator and denominator and takes the offset off first.
 */
#include "foundation/drawing/twips_mapping.h"

namespace varnock {

namespace {

// Converts character advances. With `start`, converts the characters' positions and returns the differences,
// so that rounding errors don't add up.
template <class Convert>
void convertAdvances(std::span<const LONG> from, std::span<LONG> to, const LONG* start, Convert convert) {
    if (!start) {
        for (std::size_t i = 0; i < from.size(); ++i) to[i] = convert(from[i]);
        return;
    }
    // Ten advances of 14 at a scale of 1/10 would each become 1 and add up to 10. Converted as
    // positions from 0, they end at 140 / 10 = 14, and the differences add up to exactly that.
    LONG total = *start;
    LONG before = convert(total);
    for (std::size_t i = 0; i < from.size(); ++i) {
        total += from[i];
        const LONG after = convert(total);
        to[i] = after - before;
        before = after;
    }
}

}  // namespace

TwipsMapping::TwipsMapping(LONG xNumerator, LONG xDenominator, LONG yNumerator, LONG yDenominator,
                           POINT origin)
    : xNumerator_(xNumerator),
      xDenominator_(xDenominator),
      yNumerator_(yNumerator),
      yDenominator_(yDenominator) {
    setOrigin(origin);
}

void TwipsMapping::setOrigin(POINT origin) {
    origin_ = origin;
    // Depends on the scale, so the constructor sets the fractions before it calls this.
    offset_ = {mulDiv(origin.x, xNumerator_, xDenominator_), mulDiv(origin.y, yNumerator_, yDenominator_)};
}

POINT TwipsMapping::toDevicePoint(POINT twips) const {
    // An unbounded coordinate gets no offset either, as the sum could overflow or no longer be
    // recognised as unbounded.
    return {twips.x == unboundedTwips ? twips.x : scaleToDeviceX(twips.x) + offset_.x,
            twips.y == unboundedTwips ? twips.y : scaleToDeviceY(twips.y) + offset_.y};
}

RECT TwipsMapping::toDeviceRect(const RECT& twips) const {
    // Converts edges, not sizes, so rectangles that touch in twips also touch on the device,
    // though equal widths may come out one unit apart.
    const POINT a = toDevicePoint({twips.left, twips.top});
    const POINT b = toDevicePoint({twips.right, twips.bottom});
    return {a.x, a.y, b.x, b.y};
}

SIZE TwipsMapping::scaleToDevice(SIZE twips) const {
    return {scaleToDeviceX(twips.cx), scaleToDeviceY(twips.cy)};
}

POINT TwipsMapping::toLogicalPoint(POINT device) const {
    return {toLogicalX(device.x - offset_.x), toLogicalY(device.y - offset_.y)};
}

RECT TwipsMapping::toLogicalRect(const RECT& device) const {
    const POINT a = toLogicalPoint({device.left, device.top});
    const POINT b = toLogicalPoint({device.right, device.bottom});
    return {a.x, a.y, b.x, b.y};
}

SIZE TwipsMapping::toLogicalSize(SIZE device) const {
    return {toLogicalX(device.cx), toLogicalY(device.cy)};
}

void TwipsMapping::toDeviceWidthsX(std::span<const LONG> twips, std::span<LONG> device,
                                   const LONG* start) const {
    convertAdvances(twips, device, start, [this](LONG value) { return scaleToDeviceX(value); });
}

void TwipsMapping::toDeviceWidthsY(std::span<const LONG> twips, std::span<LONG> device,
                                   const LONG* start) const {
    convertAdvances(twips, device, start, [this](LONG value) { return scaleToDeviceY(value); });
}

}  // namespace varnock
