#include "model/styles/style_placement.h"

#include <algorithm>
#include <ranges>

#include "fields/formats/default_formats.h"
#include "model/objects/field_object.h"
#include "model/settings/new_object_defaults.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

RDReportObject* placeNewObject(std::unique_ptr<RDReportObject> object, RDSection& section,
                               RDHorizontalGuideline& guideline, LONG x) {
    SIZE size;
    if (!object->getNaturalSize(size)) return nullptr;
    LONG baseline = 0;
    if (!object->getBaseline(baseline)) baseline = size.cy;
    const LONG top = guideline.position() - baseline;
    const RECT rect{x, top, x + size.cx, top + size.cy};
    RDReportDefinition& report = *section.getReportDefinition();
    const LONG bottom = object->getBorderFormat().getAdornedRect(rect).bottom;
    if (bottom > section.getHeight()) report.setSectionHeight(section, bottom, false);
    RDReportObject& placed = *object;
    report.insertObject(std::move(object), section, rect);
    attachToGuideline(placed, guideline);
    return &placed;
}

LONG fontKindFor(const RDFieldDefinition& field) {
    switch (field.getKind()) {
        case FieldKind::summary:
            return object_font::summaryField;
        case FieldKind::groupName:
            return object_font::groupNameField;
        default:
            return object_font::field;
    }
}

LogicalFont* defaultFontIn(const RDSection& section, LONG kind) {
    const RDReportDefinition* report = section.getReportDefinition();
    return report && report->getFontCache() ? getDefaultObjectFont(*report->getFontCache(), kind) : nullptr;
}

}  // namespace

bool showsSummaryField(const RDReportObject& object) {
    const RDFieldDefinition* field = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    return field && field->getKind() == FieldKind::summary;
}

bool isFixed(const RDReportObject& object) {
    return !hasBaseline(object) && !object.isDrawingObject();
}

RDSection* firstSection(const RDArea& area) {
    return area.sections().empty() ? nullptr : area.sections().front().get();
}

RDSection* lastSection(const RDArea& area) {
    return area.sections().empty() ? nullptr : area.sections().back().get();
}

RDSection* lastShownSection(const RDArea& area) {
    const auto mayBeHidden = [](const auto& section) {
        return !section->getOptions().visible || section->getConditionFormula(ConditionId::sectionVisibility);
    };
    const auto shown = std::ranges::find_if_not(area.sections() | std::views::reverse, mayBeHidden);
    return shown == area.sections().rend() ? lastSection(area) : shown->get();
}

// --- Guidelines

RDVerticalRulerDefinition& guidelinesOf(RDSection& section) {
    const RDVerticalRulerDefinition* ruler = section.verticalRuler();
    if (!ruler || ruler->guidelines().empty()) section.arrangeOnGuidelines(true, true);
    return *section.verticalRuler();
}

void ensureGuidelines(RDSection& section, std::size_t count) {
    for (std::size_t has = guidelinesOf(section).guidelines().size(); has < count; ++has) {
        section.insertGuidelineAt(0);
    }
}

void ensureEmptyFirstLine(RDSection& section) {
    ensureGuidelines(section, 2);
    if (!section.verticalRuler()->getFirst()->connections().empty()) section.insertGuidelineAt(0);
}

std::vector<RDReportObject*> attachedObjects(const RDGuideline& guideline) {
    std::vector<RDReportObject*> objects;
    for (const auto& connection : guideline.connections()) {
        if (connection->object()) objects.push_back(connection->object());
    }
    return objects;
}

bool holdsOnlyTexts(const RDHorizontalGuideline& guideline) {
    const std::vector<RDReportObject*> objects = attachedObjects(guideline);
    return !objects.empty() && std::ranges::all_of(objects, &RDReportObject::isTextObject);
}

RDHorizontalGuideline* getTextGuideline(const RDSection& section) {
    RDHorizontalGuideline* found = nullptr;
    std::ptrdiff_t most = 0;
    if (!section.verticalRuler()) return found;
    for (const auto& guideline : section.verticalRuler()->guidelines()) {
        const std::ptrdiff_t texts =
            std::ranges::count_if(attachedObjects(*guideline), &RDReportObject::isTextObject);
        const bool isLower = found && texts == most && guideline->position() > found->position();
        if (texts <= most && !isLower) continue;
        most = texts;
        found = guideline.get();
    }
    RDHorizontalGuideline* above = found;
    while (above && (above == found || (above->connections().size() > 1 && holdsOnlyTexts(*above)))) {
        found = above;
        above = section.verticalRuler()->findPrevious(found->position());
    }
    return found;
}

RDHorizontalGuideline* findSummaryGuideline(const RDSection& section) {
    RDHorizontalGuideline* found = nullptr;
    if (!section.verticalRuler()) return found;
    for (const auto& guideline : section.verticalRuler()->guidelines()) {
        if (found && guideline->position() >= found->position()) continue;
        if (std::ranges::any_of(attachedObjects(*guideline),
                                [](const RDReportObject* object) { return showsSummaryField(*object); })) {
            found = guideline.get();
        }
    }
    return found;
}

void attachToGuideline(RDReportObject& object, RDHorizontalGuideline& guideline) {
    if (std::ranges::find(object.connections(), &guideline, &RDConnection::guideline) !=
        object.connections().end()) {
        return;
    }
    object.disconnectGuidelines(true);
    guideline.adjustForObject(object, true);
    RDSection* section = object.getSection();
    const LONG bottom = object.getBorderRect().bottom;
    if (section && bottom > section->getHeight()) {
        section->getReportDefinition()->setSectionHeight(*section, bottom, false);
    }
}

void letWordsGrow(RDReportObject& object) {
    const RECT rect = object.getRect();
    const bool hasObjectBelow = std::ranges::any_of(object.getSection()->objects(), [&](const auto& other) {
        const RECT found = other->getRect();
        return other.get() != &object && !other->isDrawingObject() && found.top > rect.top &&
               found.bottom > rect.bottom && shareColumn(rect, found);
    });
    RDReportObjectFormat format(object.getObjectFormat());
    if (format.canGrow || hasObjectBelow) return;
    format.canGrow = true;
    object.setObjectFormat(format).ignore();
}

// --- New objects

RDFieldObject* makeFieldObject(RDFieldDefinition& field, RDSection& section, RDHorizontalGuideline& guideline,
                               LONG x) {
    const NewObjectDefaults& defaults = getNewObjectDefaults();
    const LONG fontKind = fontKindFor(field);
    const ValueType type = field.valueType();
    const FieldObjectFormats formats{defaults.getObjectFormat(type), defaults.getBorderFormat(type),
                                     getDefaultFieldFormats().getFormatForValueType(type)};
    LogicalFont* font = defaultFontIn(section, fontKind);
    if (!font || !formats.object || !formats.border || !formats.field) return nullptr;
    return static_cast<RDFieldObject*>(placeNewObject(
        std::make_unique<RDFieldObject>(&section, &field, font, defaults.getFontColour(fontKind), formats),
        section, guideline, x));
}

RDTextObject* makeTextObject(const CString& text, RDSection& section, RDHorizontalGuideline& guideline,
                             LONG x) {
    LogicalFont* font = defaultFontIn(section, object_font::text);
    if (!font) return nullptr;
    const COLORREF colour = getNewObjectDefaults().getFontColour(object_font::text);
    return static_cast<RDTextObject*>(
        placeNewObject(std::make_unique<RDTextObject>(&section, text, font, colour), section, guideline, x));
}

}  // namespace varnock
