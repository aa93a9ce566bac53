// The names of the groups, and how fields and texts look by their place among the groups.
#include <algorithm>

#include "foundation/drawing/font_description.h"
#include "model/objects/field_object.h"
#include "model/styles/font_resize.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"

namespace varnock {

namespace {

using namespace style_colour;

constexpr LONG gapBetweenNames = 240;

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

RDFieldObject* findGroupName(const StylePass& pass, const RDSection& section, const RDGroupOptions& options) {
    RDFieldObject* found = nullptr;
    if (options.conditionField() && !pass.report.isOlapReport())
        found = section.findFieldObject(*options.conditionField());
    if (!found && options.groupNameField()) found = section.findFieldObject(*options.groupNameField());
    return found;
}

// The totals of a group stand beside its name.
void moveSummariesTo(RDSection& section, RDHorizontalGuideline& guideline) {
    RDHorizontalGuideline* former = findSummaryGuideline(section);
    if (!former || former == &guideline) return;
    std::vector<RDReportObject*> objects = attachedObjects(*former);
    std::ranges::reverse(objects);
    for (RDReportObject* object : objects) {
        if (showsSummaryField(*object)) attachToGuideline(*object, guideline);
    }
    guideline.resizeToRequiredHeight();
    former->resizeToRequiredHeight();
}

// Over the column where the details show the same field, or else at x, which then moves on behind the name.
void placeGroupName(const StylePass& pass, RDSection& section, LONG& x) {
    const RDVerticalRulerDefinition* ruler = section.verticalRuler();
    if (pass.isTable() || !ruler || ruler->guidelines().size() < 2) return;
    RDHorizontalGuideline& guideline = *ruler->getByRank(1);
    moveSummariesTo(section, guideline);

    const RDGroupOptions& options = static_cast<RDGroupAreaPair*>(section.getAreaPair())->groupOptions();
    RDFieldObject* name = findGroupName(pass, section, options);
    if (name) {
        attachToGuideline(*name, guideline);
        name->setLeft(x);
        guideline.resizeToRequiredHeight();
    } else if (RDFieldDefinition* field =
                   options.groupNameField() ? options.groupNameField() : options.conditionField()) {
        name = makeFieldObject(*field, section, guideline, x);
    }
    if (!name) return;

    const RDSection* details = lastSection(pass.report.getDetailArea()->headerArea());
    const RDFieldObject* column =
        details && options.conditionField() ? details->findFieldObject(*options.conditionField()) : nullptr;
    if (column) {
        name->setLeft(column->getPosition().x);
        name->setWidth(column->getWidth());
    }
    x = name->getPosition().x + name->getWidth() + gapBetweenNames;
}

bool holdsOnlyAChart(const RDSection& section) {
    return section.objects().size() == 1 &&
           section.objects().front()->kind().record == ReportObjectRecord::chart;
}

}  // namespace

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
        // Also without lines: those of an earlier style go.
        object->applyBorder(look.border).ignore();
    }
}

void styleGroups(const StylePass& pass) {
    const bool hasNamesInHeaders =
        !pass.isTable() &&
        !pass.isOneOf(QVReportFormatStyle::trailingBreak, QVReportFormatStyle::executiveTrailingBreak);
    LONG x = 0;
    for (RDGroupAreaPair* group : pass.report.groups()) {
        const bool isOutermost = group->code().groupNumber == 0;
        RDSection* header =
            pass.report.isOlapReport() ? firstSection(group->headerArea()) : lastSection(group->headerArea());
        RDSection* footer = firstSection(group->footerArea());
        if (!header || !footer) continue;
        const bool showsChart = holdsOnlyAChart(*footer);
        if (!pass.isTable()) {
            ensureGuidelines(*header, 2);
            ensureGuidelines(*footer, 2);
        }
        if (pass.report.isOlapReport()) {
            if (footer->getOptions().visible == footer->objects().empty())
                pass.report.toggleSectionSuppress(*footer);
        } else {
            if (hasNamesInHeaders) placeGroupName(pass, *header, x);
            if (!showsChart) placeGroupName(pass, *footer, x);
        }
        styleSectionObjects(pass, *header, {.isOutermost = isOutermost, .isGroupHeader = true});
        styleSectionObjects(pass, *footer, {.isOutermost = isOutermost});
    }
}

}  // namespace varnock
