// Changes the fonts of existing objects, and their sizes, so that they still have room for the same text.
#pragma once

#include "platform/base/types.h"

namespace varnock {

struct FontDescription;
class LogicalFont;
class RDReportObject;

inline constexpr COLORREF sameColour = 0xFFFFFFFF;

// Changes field and text objects. Properties missing in the description stay unchanged. False if there is no
// such font, or if the object has none.
bool applyFontAndColour(RDReportObject& object, const FontDescription& font, COLORREF colour = sameColour);
// Gives the object the font, and resizes it in proportion. False for an object without a font.
bool resizeToFont(RDReportObject& object, LogicalFont& font);

}  // namespace varnock
