#include "model/styles/report_style.h"

#include <algorithm>

#include "model/objects/ole_object.h"
#include "model/styles/column_guidelines.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"

namespace varnock {

namespace {

// Reports of labels, in columns, and from two kinds of sources.
bool keepsItsLayout(const RDReportDefinition& report) {
    return report.reportKind != ReportKind::columnar || report.sourceKind == 12 || report.sourceKind == 13;
}

void arrangeAllOnGuidelines(RDReportDefinition& report) {
    for (RDSection* section : report.sections()) section->arrangeOnGuidelines(true, true);
}

// Objects stay where they are put, and guidelines that nothing needs may go.
void useFreeGuidelines(RDReportDefinition& report) {
    for (RDSection* section : report.sections()) section->ownOptions().guidelineSetting = true;
}

void rebuildColumnGuidelines(const StylePass& pass) {
    RDReportDefinition& report = pass.report;
    report.deleteHorizontalRuler();
    report.broadcastChange(ReportChange::guidelines);
    arrangeAllOnGuidelines(report);
    const bool inSubreport = report.getMainReport() != nullptr;
    ColumnGuidelineBuilder(report).build(pass.isTable() ? ColumnAlignment::centred : ColumnAlignment::left,
                                         ColumnAlignment::right,
                                         inSubreport ? ColumnAlignment::left : ColumnAlignment::usual);
    for (RDSection* section : report.sections()) {
        const bool isPageFooter = section->code().kind == AreaPairKind::page && !section->code().isHeader;
        if (!isPageFooter) section->fitHeightToContent(false, nullptr, nullptr);
    }
}

// Pictures above the column headings must not reach into them.
void makeRoomForPictures(const StylePass& pass) {
    RDPageAreaPair* page = pass.report.getPageAreaPair();
    if (!page) return;
    for (const auto& section : page->headerArea().sections()) {
        RDHorizontalGuideline* headings = getTextGuideline(*section);
        if (!headings) continue;
        LONG bottom = 0;
        for (const auto& object : section->objects()) {
            const RDOleItem* item =
                object->isOleObject() ? static_cast<RDOleObject&>(*object).item() : nullptr;
            if (item && item->kind() == ItemKind::picture)
                bottom = std::max(bottom, object->getBorderRect().bottom);
        }
        if (bottom <= 0) continue;
        headings->resizeToRequiredHeight();
        const bool isClose = pass.isOneOf(QVReportFormatStyle::standard, QVReportFormatStyle::dropTable);
        const LONG lines = isClose ? 1 : 2;
        const LONG wanted = headings->getSpacing() + lines * headings->getLineHeight() + bottom;
        const LONG missing = wanted - headings->position();
        if (missing > 0) headings->setSpacing(headings->getSpacing() + missing);
    }
}

// The line above the column headings needs an empty line of text, or it runs through the print date.
void makeRoomForHeadingLine(const StylePass& pass) {
    RDPageAreaPair* page = pass.report.getPageAreaPair();
    RDSection* header = page ? lastSection(page->headerArea()) : nullptr;
    RDHorizontalGuideline* headings = header ? getTextGuideline(*header) : nullptr;
    if (!headings || pass.isOneOf(QVReportFormatStyle::standard, QVReportFormatStyle::dropTable)) return;
    const LONG top = headings->position() - headings->getExtentAbove();
    LONG bottom = 0;
    for (const auto& object : header->objects()) {
        const RECT rect = object->getBorderRect();
        if (rect.top < top) bottom = std::max(bottom, rect.bottom);
    }
    const LONG missing = bottom + headings->getLineHeight() - top;
    if (bottom > 0 && missing > 0) headings->setSpacing(headings->getSpacing() + missing);
}

void showUsedReportSections(RDReportDefinition& report) {
    for (const bool header : {true, false}) {
        const RDArea& area = report.getReportAreaPair()->area(header);
        if (area.sections().size() != 1) continue;
        RDSection& section = *area.sections().front();
        RDSectionOptions options(section.getOptions());
        if (options.visible != section.objects().empty()) continue;
        options.visible = !options.visible;
        section.setOptions(options).ignore();
    }
}

}  // namespace

void applyReportStyle(RDReportDefinition& report) {
    if (keepsItsLayout(report)) {
        arrangeAllOnGuidelines(report);
        report.broadcastChange(ReportChange::reportStyle);
        return;
    }
    const StylePass pass(report);
    useFreeGuidelines(report);
    removeLinesAndBoxes(report);
    arrangeAllOnGuidelines(report);
    styleTitleAndTotals(pass);
    makeRoomForPictures(pass);
    styleGroups(pass);
    if (RDSection* footer = firstSection(report.getReportAreaPair()->footerArea())) {
        styleSectionObjects(pass, *footer, {.isReportFooter = true});
    }
    rebuildColumnGuidelines(pass);
    // Only now do the texts stand where they stay.
    makeRoomForHeadingLine(pass);
    drawTableLines(pass);
    addHorizontalRules(pass);
    // Once more, for the new lines.
    rebuildColumnGuidelines(pass);
    for (RDSection* section : report.sections()) section->pruneGuidelines(false);
    report.changed(ReportChange::sectionOptions);
    showUsedReportSections(report);
    report.broadcastChange(ReportChange::reportStyle);
    // Again, as hosts that heard of these changes may have set other options.
    useFreeGuidelines(report);
}

LONG getWidestSectionContent(const RDReportDefinition& report) {
    LONG widest = 0;
    for (const RDSection* section : report.sections()) widest = std::max(widest, section->getObjectsRight());
    return widest;
}

bool sectionHasSummaryField(const RDSection& section) {
    return std::ranges::any_of(section.objects(),
                               [](const auto& object) { return showsSummaryField(*object); });
}

}  // namespace varnock
