// The room that the texts of one line need above and below their common baseline, in twips.
#pragma once

#include <algorithm>

#include "foundation/drawing/logical_font.h"

namespace varnock::legacy {

struct LineMetrics {
    LONG ascent = 0;
    LONG descent = 0;  // includes the space before the next line
    // The widths of the widest borders.
    LONG topBorder = 0;
    LONG bottomBorder = 0;
    LONG shadow = 0;
    // The ascent and descent of text for which no object is created. A line without other contents keeps this
    // height.
    LONG droppedAscent = 0;
    LONG droppedDescent = 0;

    void add(const LogicalFont& font) {
        ascent = std::max(ascent, font.ascent());
        descent = std::max(descent, font.descent() + font.externalLeading());
    }
};

}  // namespace varnock::legacy
