// Other fonts for objects that stand in a report already: they go on holding the same text.
#pragma once

#include "platform/base/types.h"

namespace varnock {

struct FontDescription;
class LogicalFont;
class RDReportObject;

inline constexpr COLORREF sameColour = 0xFFFFFFFF;

// For field and text objects. What the description leaves open stays as it is. False when there is no such
// font.
bool applyFontAndColour(RDReportObject& object, const FontDescription& font, COLORREF colour = sameColour);
// Gives the object the font and a size in proportion. False for an object without a font.
bool resizeToFont(RDReportObject& object, LogicalFont& font);

}  // namespace varnock
