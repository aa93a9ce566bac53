// Places the names of the groups, and sets the look of fields and texts according to their place among the
// groups.
#include <algorithm>
#include <array>

#include "foundation/drawing/font_description.h"
#include "model/objects/field_object.h"
#include "model/styles/font_resize.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"

namespace varnock {

namespace {

using namespace style_colour;

struct ObjectLook {
    RDAdornmentType border;
    COLORREF textColour = black;
};

void giveBox(ObjectLook& look, const StylePlace& place) {
    look.border.setAllLineStyles(place.isReportFooter ? QVLineStyle::twofold : QVLineStyle::single);
    look.border.dropShadow = true;
}

void giveBreakLines(ObjectLook& look, const StylePlace& place, bool isSummary) {
    RDAdornmentType& border = look.border;
    if (place.isReportFooter) {
        if (isSummary) border.topLineStyle = QVLineStyle::single;
        if (isSummary) border.bottomLineStyle = QVLineStyle::twofold;
    } else if (place.isOutermost) {
        if (isSummary) border.bottomLineStyle = QVLineStyle::single;
    } else {
        if (isSummary) border.topLineStyle = QVLineStyle::single;
        if (place.isGroupHeader) border.bottomLineStyle = QVLineStyle::single;
    }
}

ObjectLook lookOf(const StylePass& pass, const StylePlace& place, bool isSummary) {
    ObjectLook look;
    RDAdornmentType& border = look.border;
    const bool isEmphasised = isSummary || place.isGroupHeader || place.isReportFooter;
    switch (pass.style) {
        case QVReportFormatStyle::standard: {
            const QVLineStyle single = pass.report.isOlapReport() ? QVLineStyle::none : QVLineStyle::single;
            if (place.isGroupHeader) {
                border.bottomLineStyle = single;
            } else if (isSummary) {
                if (!place.isReportFooter) border.topLineStyle = QVLineStyle::single;
                if (place.isOutermost) border.bottomLineStyle = single;
                if (place.isReportFooter) border.bottomLineStyle = QVLineStyle::twofold;
            }
            break;
        }
        case QVReportFormatStyle::leadingBreak:
            giveBreakLines(look, place, isSummary);
            break;
        case QVReportFormatStyle::trailingBreak:
            if (place.isReportFooter) {
                if (isSummary) border.bottomLineStyle = QVLineStyle::twofold;
            } else if (!place.isOutermost) {
                border.topLineStyle = QVLineStyle::single;
            } else if (isSummary) {
                border.bottomLineStyle = QVLineStyle::single;
            }
            break;
        case QVReportFormatStyle::table:
        case QVReportFormatStyle::dropTable:
            break;
        case QVReportFormatStyle::executiveLeadingBreak:
            if (isEmphasised) giveBox(look, place);
            break;
        case QVReportFormatStyle::executiveTrailingBreak:
            giveBox(look, place);
            break;
        case QVReportFormatStyle::shading:
            border.backColor = silver;
            // Only the shadow has this colour, as there are no lines.
            border.borderColor = grey;
            border.dropShadow = true;
            break;
        case QVReportFormatStyle::redBlueBorder:
            giveBreakLines(look, place, isSummary);
            if (place.isOutermost) border.borderColor = look.textColour = navy;
            break;
        case QVReportFormatStyle::maroonTealBox:
            look.textColour = place.isReportFooter || place.isOutermost ? navy : teal;
            border.borderColor = place.isReportFooter ? maroon : place.isOutermost ? teal : navy;
            if (isEmphasised) giveBox(look, place);
            break;
    }
    return look;
}

// Returns the object in the details that shows the field, or null.
const RDFieldObject* columnOf(const RDReportDefinition& report, const RDFieldDefinition* field) {
    const RDSection* const details = lastSection(report.getDetailArea()->headerArea());
    return details && field ? details->findFieldObject(*field) : nullptr;
}

// Returns the left edge for the group's name: that of the column with the same field. If there is no such
// column, or if it begins further right than the name of an inner group, indents the name from the first
// column, by the group's level.
LONG leftOfGroupName(const RDReportDefinition& report, const RDGroupAreaPair& group) {
    LONG first = maxLength;
    for (const auto& details : report.getDetailArea()->headerArea().sections())
        for (const auto& object : details->objects())
            if (!object->isDrawingObject()) first = std::min(first, object->getPosition().x);
    if (first == maxLength) first = 0;
    LONG left = maxLength;  // the left edge for the name of the next inner group
    for (LONG number = report.getGroupCount() - 1; number >= group.code().groupNumber; --number) {
        const RDFieldObject* const column =
            columnOf(report, report.getGroupAreaPair(number)->groupOptions().conditionField());
        const LONG indented = first + number * indentOfGroup;
        const LONG wanted = column ? column->getPosition().x : indented;
        left = wanted > left ? indented : wanted;
    }
    return left;
}

RDFieldObject* findGroupName(const StylePass& pass, const RDSection& section, const RDGroupOptions& options) {
    RDFieldObject* found = nullptr;
    if (options.conditionField() && !pass.report.isOlapReport())
        found = section.findFieldObject(*options.conditionField());
    if (!found && options.groupNameField()) found = section.findFieldObject(*options.groupNameField());
    return found;
}

// Returns the section that contains the group's name, or the one where it will be placed.
RDSection* headerForName(const StylePass& pass, const RDGroupAreaPair& group) {
    const RDArea& area = group.headerArea();
    if (pass.report.isOlapReport()) return firstSection(area);
    const auto hasName = [&](const auto& section) {
        return findGroupName(pass, *section, group.groupOptions()) != nullptr;
    };
    const auto named = std::ranges::find_if(area.sections(), hasName);
    return named == area.sections().end() ? lastShownSection(area) : named->get();
}

// Returns the right edge of an object, for totals as if they already had the width of their column.
LONG rightInColumn(const RDReportDefinition& report, const RDReportObject& object) {
    const RECT rect = object.getRect();
    if (!showsSummaryField(object)) return rect.right;
    const RDFieldObject* const column = columnOf(report, object.getFieldDefinition()->getSummarizedField());
    return column ? std::min(rect.right, rect.left + column->getWidth()) : rect.right;
}

// Returns the line for the group's name: that of the totals or, if another object is there, a separate line
// above. The first line stays empty.
RDHorizontalGuideline& lineForName(RDSection& section, const RDFieldObject* name, LONG x) {
    constexpr LONG shortName = 1000, defaultNameWidth = 2600;
    const RDReportDefinition& report = *section.getReportDefinition();
    RDGuideline* const own = name ? name->getBaselineGuideline() : nullptr;
    const auto isFree = [&](const RDHorizontalGuideline& line) {
        return std::ranges::none_of(attachedObjects(line), [&](const RDReportObject* object) {
            const LONG end = x + (&line == own             ? std::min(name->getWidth(), shortName)
                                  : object->isTextObject() ? defaultNameWidth
                                                           : shortName);
            return object != name && object->getPosition().x < end && x < rightInColumn(report, *object);
        });
    };
    const RDVerticalRulerDefinition& ruler = guidelinesOf(section);
    // Keeps the name on its line unless this is the first line, or another object is in the way.
    if (own && own != ruler.getFirst() && isFree(static_cast<RDHorizontalGuideline&>(*own)))
        return static_cast<RDHorizontalGuideline&>(*own);
    RDHorizontalGuideline* const totals = findSummaryGuideline(section);
    RDHorizontalGuideline& line = totals ? *totals : *ruler.getByRank(1);
    if (isFree(line)) return line;
    RDHorizontalGuideline* above = ruler.findPrevious(line.position());
    if (above && above != ruler.getFirst() && isFree(*above)) return *above;
    const auto rank = std::ranges::count_if(
        ruler.guidelines(), [&](const auto& other) { return other->position() < line.position(); });
    above = section.insertGuidelineAt(static_cast<LONG>(rank));
    return above ? *above : line;
}

// Whether a text precedes the name, as in "Customer: Smith". Such a name isn't moved.
bool hasOwnLabel(const RDFieldObject& name) {
    const RDGuideline* const line = name.getBaselineGuideline();
    return line && std::ranges::any_of(attachedObjects(*line), [&](const RDReportObject* object) {
               return object->isTextObject() && object->getPosition().x < name.getPosition().x;
           });
}

void placeGroupName(const StylePass& pass, RDSection& section) {
    if (pass.isTable()) return;
    const auto& group = static_cast<const RDGroupAreaPair&>(*section.getAreaPair());
    RDFieldObject* const name = findGroupName(pass, section, group.groupOptions());
    if (name && hasOwnLabel(*name)) return;
    const LONG x = leftOfGroupName(pass.report, group);
    RDHorizontalGuideline& line = lineForName(section, name, x);
    if (name) {
        attachToGuideline(*name, line);
        name->setLeft(x);
    } else if (RDFieldDefinition* field = group.groupOptions().groupNameField()
                                              ? group.groupOptions().groupNameField()
                                              : group.groupOptions().conditionField()) {
        makeFieldObject(*field, section, line, x);
    }
}

bool holdsOnlyAChart(const RDSection& section) {
    return section.objects().size() == 1 &&
           section.objects().front()->kind().record == ReportObjectRecord::chart;
}

// Resizes each line to the height that its objects need. Otherwise, the room that removed borders leave would
// become another empty line.
void resizeUsedGuidelines(const RDVerticalRulerDefinition& ruler) {
    std::vector<RDHorizontalGuideline*> lines;
    for (const auto& guideline : ruler.guidelines()) lines.push_back(guideline.get());
    std::ranges::stable_sort(lines, {}, &RDGuideline::position);
    for (RDHorizontalGuideline* line : lines) line->resizeToRequiredHeight();
}

}  // namespace

bool isNameBesideItsColumn(const RDReportObject& object) {
    const RDSection* const section = object.getSection();
    if (!section || section->code().kind != AreaPairKind::group || !object.isFieldObject()) return false;
    const auto& group = static_cast<const RDGroupAreaPair&>(*section->getAreaPair());
    const RDGroupOptions& options = group.groupOptions();
    const RDFieldDefinition* const shown = object.getFieldDefinition();
    if (!shown || (shown != options.groupNameField() && shown != options.conditionField())) return false;
    const RDReportDefinition& report = *object.getReportDefinition();
    const RDFieldObject* const column = columnOf(report, options.conditionField());
    return column && column->getPosition().x != leftOfGroupName(report, group);
}

void styleSectionObjects(const StylePass& pass, RDSection& section, const StylePlace& place) {
    const RDVerticalRulerDefinition* ruler = section.verticalRuler();
    if (!ruler) return;
    std::vector<RDReportObject*> objects;
    for (const auto& guideline : ruler->guidelines()) {
        const std::vector<RDReportObject*> attached = attachedObjects(*guideline);
        objects.insert(objects.end(), attached.rbegin(), attached.rend());
    }
    for (RDReportObject* object : objects) {
        if (!object->isFieldObject() && (place.isReportFooter || !object->isTextObject())) continue;
        const ObjectLook look = lookOf(pass, place, showsSummaryField(*object));
        applyFontAndColour(*object, headingFont(), look.textColour);
        // Sets the border even if it has no lines, to remove the lines of an earlier style.
        object->applyBorder(look.border).ignore();
    }
    resizeUsedGuidelines(*ruler);
}

void styleGroups(const StylePass& pass) {
    const bool hasNamesInHeaders =
        !pass.isTable() &&
        !pass.isOneOf(QVReportFormatStyle::trailingBreak, QVReportFormatStyle::executiveTrailingBreak);
    for (RDGroupAreaPair* group : pass.report.groups()) {
        const bool isOutermost = group->code().groupNumber == 0;
        RDSection* header = headerForName(pass, *group);
        RDSection* footer = firstSection(group->footerArea());
        if (!header || !footer) continue;
        const bool showsChart = holdsOnlyAChart(*footer);
        if (!pass.isTable()) {
            ensureEmptyFirstLine(*header);
            ensureEmptyFirstLine(*footer);
        }
        if (pass.report.isOlapReport()) {
            if (footer->getOptions().visible == footer->objects().empty())
                pass.report.toggleSectionSuppress(*footer);
        } else {
            const bool isNamedAtRight =
                std::ranges::any_of(std::array{header, footer}, [&](RDSection* section) {
                    const RDFieldObject* const name = findGroupName(pass, *section, group->groupOptions());
                    return name && name->getObjectFormat().horAlignment == QVAlignment::right;
                });
            // Doesn't move right-aligned names. They belong to reports that are read from right to left,
            // which have their totals at the left.
            if (hasNamesInHeaders && !isNamedAtRight) placeGroupName(pass, *header);
            if (!showsChart && !isNamedAtRight) placeGroupName(pass, *footer);
        }
        for (const auto& section : group->headerArea().sections())
            styleSectionObjects(pass, *section, {.isOutermost = isOutermost, .isGroupHeader = true});
        styleSectionObjects(pass, *footer, {.isOutermost = isOutermost});
    }
}

}  // namespace varnock
