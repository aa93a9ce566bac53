// Conversion between twips, in which all layout is done, and a device's units.
#pragma once

#include <limits>
#include <span>

#include "platform/base/mul_div.h"

namespace varnock {

inline constexpr LONG twipsPerInch = 1440;
// Means "no limit" and is never scaled.
inline constexpr LONG unboundedTwips = std::numeric_limits<LONG>::max();

// A device value is a twips value × numerator ÷ denominator, plus the offset of the origin.
class TwipsMapping {
public:
    TwipsMapping() = default;
    TwipsMapping(LONG xNumerator, LONG xDenominator, LONG yNumerator, LONG yDenominator, POINT origin = {});

    void setOrigin(POINT origin);
    POINT origin() const noexcept { return origin_; }

    bool hasScaleOf(const TwipsMapping& other) const noexcept {
        return xNumerator_ == other.xNumerator_ && xDenominator_ == other.xDenominator_ &&
               yNumerator_ == other.yNumerator_ && yDenominator_ == other.yDenominator_;
    }

    POINT toDevicePoint(POINT twips) const;
    RECT toDeviceRect(const RECT& twips) const;
    SIZE scaleToDevice(SIZE twips) const;
    POINT toLogicalPoint(POINT device) const;
    RECT toLogicalRect(const RECT& device) const;
    SIZE toLogicalSize(SIZE device) const;

    LONG scaleToDeviceX(LONG twips) const { return scale(twips, xNumerator_, xDenominator_); }
    LONG scaleToDeviceY(LONG twips) const { return scale(twips, yNumerator_, yDenominator_); }
    LONG toLogicalX(LONG device) const { return mulDiv(device, xDenominator_, xNumerator_); }
    LONG toLogicalY(LONG device) const { return mulDiv(device, yDenominator_, yNumerator_); }

    // Convert character advances. With `start`, the position of the first character, convert the positions
    // and return the differences, so that rounding errors don't add up along a line.
    void toDeviceWidthsX(std::span<const LONG> twips, std::span<LONG> device,
                         const LONG* start = nullptr) const;
    void toDeviceWidthsY(std::span<const LONG> twips, std::span<LONG> device,
                         const LONG* start = nullptr) const;

private:
    static LONG scale(LONG value, LONG numerator, LONG denominator) {
        return value == unboundedTwips ? value : mulDiv(value, numerator, denominator);
    }

    LONG xNumerator_ = 1;
    LONG xDenominator_ = 1;
    LONG yNumerator_ = 1;
    LONG yDenominator_ = 1;
    POINT origin_;
    POINT offset_;
};

// Conversion between twips and hundredths of a millimetre, the unit of pictures from other programs.
constexpr LONG hiMetricToTwips(LONG value) {
    return mulDiv(value, 567, 1000);
}
constexpr LONG twipsToHiMetric(LONG value) {
    return mulDiv(value, 1000, 567);
}
constexpr SIZE hiMetricToTwips(SIZE size) {
    return {hiMetricToTwips(size.cx), hiMetricToTwips(size.cy)};
}
constexpr SIZE twipsToHiMetric(SIZE size) {
    return {twipsToHiMetric(size.cx), twipsToHiMetric(size.cy)};
}

}  // namespace varnock
