#include "platform/fonts/scaled_font.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace varnock {

namespace {

// Replaces a height of 0: 12 points on the screen.
constexpr LONG defaultHeight = -16;
// Limits the height and width of fonts, in device units. The letters on pages are smaller.
constexpr LONG maxFontSize = 1 << 15;
constexpr LONG farthest = 1 << 30;

std::int64_t scaleFor(LONG em, double stretch, LONG unitsPerEm) {
    // Rounds up, so that `toDevice` still rounds exact halves of a unit up.
    return static_cast<std::int64_t>(std::ceil(std::ldexp(em * stretch, 32) / unitsPerEm));
}

}  // namespace

ScaledFont ScaledFont::withFace(const FontFace& other) const {
    ScaledFont result = *this;
    result.face = &other;
    result.embolden = (embolden || face->weight() >= minBoldWeight) && other.weight() < minBoldWeight;
    result.stretch = stretch / std::exchange(result.digitFit, 1);
    result.scale = scaleFor(em, result.stretch, other.metrics().unitsPerEm);
    return result;
}

ScaledFont scaleFont(const LOGFONTW& font, const FontMatch& match, double widthScale, double heightScale) {
    const FontFace::Metrics& m = match.face->metrics();
    ScaledFont result;
    result.face = match.face;
    const LONG logical = std::clamp(font.lfHeight ? font.lfHeight : defaultHeight, -farthest, farthest);
    const double height = std::min<double>(std::abs(logical * heightScale), maxFontSize);
    const double em = logical < 0 ? height : height * m.unitsPerEm / std::max<LONG>(m.ascent + m.descent, 1);
    result.em = std::max<LONG>(static_cast<LONG>(std::lround(em)), 1);
    result.stretch = result.digitFit = match.stretch;
    if (font.lfWidth && m.averageWidth > 0) {
        const double natural = static_cast<double>(m.averageWidth) * result.em / m.unitsPerEm;
        result.digitFit = 1;
        result.stretch = std::clamp(std::abs(font.lfWidth * widthScale) / natural, 0.01,
                                    std::max(1.0, static_cast<double>(maxFontSize) / result.em));
    }
    result.scale = scaleFor(result.em, result.stretch, m.unitsPerEm);
    result.escapement = font.lfEscapement;
    result.embolden = match.embolden;
    result.slant = match.slant;
    result.underline = font.lfUnderline != 0;
    result.strikeout = font.lfStrikeOut != 0;
    return result;
}

TextMetrics metricsOf(const ScaledFont& font, const LOGFONTW& description, const FontMatch& match) {
    const FontFace::Metrics& m = font.face->metrics();
    const std::int64_t upright = scaleFor(font.em, 1, m.unitsPerEm);
    const auto height = [&](LONG units) { return static_cast<LONG>((units * upright + (1LL << 31)) >> 32); };
    TextMetrics result;
    result.ascent = height(m.ascent);
    result.descent = height(m.descent);
    result.height = result.ascent + result.descent;
    result.internalLeading = result.height - font.em;
    result.externalLeading = height(m.externalLeading);
    result.averageWidth = font.toDevice(m.averageWidth);
    result.maximumWidth = font.toDevice(m.maximumWidth);
    result.weight = match.weight;
    result.italic = description.lfItalic != 0;
    result.underlined = font.underline;
    result.struckOut = font.strikeout;
    result.pitchAndFamily = match.pitchAndFamily;
    result.charSet = description.lfCharSet == fontCharSet::symbol ? fontCharSet::symbol : fontCharSet::ansi;
    return result;
}

}  // namespace varnock
