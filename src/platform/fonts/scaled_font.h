// A font at the size of one device.
#pragma once

#include "platform/fonts/font_face.h"

namespace varnock {

struct ScaledFont {
    const FontFace* face = nullptr;
    LONG em = 0;             // device units
    std::int64_t scale = 0;  // device units for a design unit, × 2^32
    double stretch = 1;      // how much wider than designed
    double digitFit = 1;     // the part of `stretch` that gives its digits the width of the wanted family's
    LONG escapement = 0;     // tenths of a degree, counter-clockwise
    bool embolden = false;
    bool slant = false;
    bool underline = false;
    bool strikeout = false;

    // Every length is rounded by itself, halves up, so that the widths of a divided text add up.
    LONG toDevice(std::int64_t designUnits) const {
        return static_cast<LONG>((designUnits * scale + (1LL << 31)) >> 32);
    }
    // The same font with another face's outlines, which lends letters and no digits.
    ScaledFont withFace(const FontFace& other) const;
};

// `heightScale` and `widthScale` are device units for a logical unit.
ScaledFont scaleFont(const LOGFONTW& font, const FontMatch& match, double widthScale, double heightScale);
TextMetrics metricsOf(const ScaledFont& font, const LOGFONTW& description, const FontMatch& match);

}  // namespace varnock
