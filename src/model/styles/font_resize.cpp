#include "model/styles/font_resize.h"

#include <algorithm>

#include "foundation/drawing/font_description.h"
#include "model/grids/grid_object.h"
#include "model/objects/field_object.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

LogicalFontPtr fontOf(const RDReportObject& object) {
    if (object.isTextObject()) return static_cast<const RDTextObject&>(object).getFont();
    const RDFontColour* fontColour = object.getFontColour();
    return fontColour ? fontColour->font : LogicalFontPtr();
}

bool setFont(RDReportObject& object, LogicalFont& font) {
    if (object.isTextObject()) {
        static_cast<RDTextObject&>(object).setFont(&font);
        return true;
    }
    if (!object.isFieldObject()) return false;
    RDFontColour fontColour(*object.getFontColour());
    fontColour.font = &font;
    return !static_cast<RDFieldObject&>(object).setFontColour(fontColour);
}

LONG lineOf(const LogicalFont& font) {
    return font.ascent() + font.descent() + font.externalLeading();
}

// Scales the length with the size of the font. Leaves it unchanged if the old font has no size.
LONG inProportion(LONG length, LONG now, LONG before) {
    if (before <= 0) return length;
    return static_cast<LONG>(std::min<std::int64_t>(std::int64_t{length} * now / before, maxLength));
}

// Whether the object may have several lines, which may wrap differently in another font.
bool holdsLines(const RDReportObject& object) {
    const RDFieldDefinition* field = object.getFieldDefinition();
    return object.isTextObject() || (field && (field->valueType() == ValueType::string ||
                                               field->valueType() == ValueType::persistentMemo));
}

// Returns the new height of an object in a grid. Changes it only if necessary, because the whole row gets
// this height.
LONG heightInGrid(const RDReportObject& object, LONG line, LONG oldLine) {
    const LONG height = object.getHeight();
    if (line >= oldLine) return std::max(height, line);
    const auto* grid = static_cast<const RDGridObject*>(object.getOwningGrid());
    const LONG required = grid ? grid->getRequiredCellHeight(object) : 0;
    return required >= height ? height : std::max(required, line);
}

SIZE sizeInFont(const RDReportObject& object, const LogicalFont& font, const LogicalFont& old) {
    const SIZE size = object.getSize();
    const LONG line = lineOf(font);
    const LONG oldLine = lineOf(old);
    const bool grows = object.canChangeHeight();
    if (!grows && holdsLines(object)) return size;
    if (object.isInGrid()) return {size.cx, heightInGrid(object, line, oldLine)};
    if (object.isTextObject()) return size;
    const LONG width = inProportion(size.cx, font.averageWidth(), old.averageWidth());
    if (grows) {
        const LONG lines = oldLine > 0 ? std::max<LONG>(size.cy / oldLine, 1) : 1;
        return {width, lines * line};
    }
    if (object.getObjectFormat().rotation == 0) return {width, line};
    return {line, inProportion(size.cy, font.averageWidth(), old.averageWidth())};
}

}  // namespace

bool resizeToFont(RDReportObject& object, LogicalFont& font) {
    const LogicalFontPtr old = fontOf(object);
    if (!old || !setFont(object, font)) return false;
    const POINT position = object.getPosition();
    const SIZE size = sizeInFont(object, font, *old);
    if (size != object.getSize()) {
        object.setRect({position.x, position.y, position.x + size.cx, position.y + size.cy});
    }
    return true;
}

bool applyFontAndColour(RDReportObject& object, const FontDescription& font, COLORREF colour) {
    if (colour != sameColour) {
        if (object.isTextObject()) static_cast<RDTextObject&>(object).setTextColour(colour);
        if (object.isFieldObject()) static_cast<RDFieldObject&>(object).setColour(colour);
    }
    const LogicalFontPtr old = fontOf(object);
    const RDReportDefinition* report = object.getReportDefinition();
    FontManager* fonts = report ? report->getFontCache() : nullptr;
    LogicalFont* found = old && fonts ? fonts->getFontForFontRecord(font, *old) : nullptr;
    return found && (found == old.get() || resizeToFont(object, *found));
}

}  // namespace varnock
