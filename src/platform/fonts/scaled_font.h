// A font scaled to the units of a device.
#pragma once

#include "platform/fonts/font_face.h"

namespace varnock {

struct ScaledFont {
    const FontFace* face = nullptr;
    LONG em = 0;             // device units
    std::int64_t scale = 0;  // device units per design unit, × 2^32
    double stretch = 1;      // how much wider than designed
    double digitFit = 1;     // the part of `stretch` that narrows digits to the wanted family's width
    LONG escapement = 0;     // tenths of a degree, counter-clockwise
    bool embolden = false;
    bool slant = false;
    bool underline = false;
    bool strikeout = false;

    // Rounds each length separately, halves up, so that the widths of a divided text add up.
    LONG toDevice(std::int64_t designUnits) const {
        return static_cast<LONG>((designUnits * scale + (1LL << 31)) >> 32);
    }
    // Returns this font with the outlines of a fallback face, which aren't narrowed to fit digits because
    // they are only used for letters.
    ScaledFont withFace(const FontFace& other) const;
};

// `heightScale` and `widthScale` are device units per logical unit.
ScaledFont scaleFont(const LOGFONTW& font, const FontMatch& match, double widthScale, double heightScale);
TextMetrics metricsOf(const ScaledFont& font, const LOGFONTW& description, const FontMatch& match);

}  // namespace varnock
