#include "model/styles/report_style.h"

#include <algorithm>
#include <map>

#include "model/styles/column_guidelines.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// Whether styles leave the report's layout alone, as they do for labels, for reports in several columns and
// for two kinds of sources.
bool keepsItsLayout(const RDReportDefinition& report) {
    return report.reportKind != ReportKind::columnar || report.sourceKind == 12 || report.sourceKind == 13;
}

void arrangeAllOnGuidelines(RDReportDefinition& report) {
    for (RDSection* section : report.sections()) section->arrangeOnGuidelines(true, true);
}

// Makes texts at least as high as their letters, so that letters don't extend into the next line.
void showLettersWhole(RDReportDefinition& report) {
    for (const RDSection* section : report.sections()) {
        for (const auto& object : section->objects()) {
            if (!object->isTextObject() || object->getObjectFormat().rotation != 0) continue;
            const LogicalFont* const font = static_cast<const RDTextObject&>(*object).getFont();
            if (font && font->height() > object->getHeight()) object->setHeight(font->height());
        }
    }
}

// Puts words of different sizes on one baseline if their top edges are at the same height.
void shareBaselines(RDReportDefinition& report) {
    for (const RDSection* section : report.sections()) {
        std::map<LONG, LONG> lowest;  // for each top edge, the largest distance to a baseline
        for (const bool isKnown : {false, true}) {
            for (const auto& object : section->objects()) {
                if (!hasBaseline(*object)) continue;
                const LONG top = object->getPosition().y, offset = baselineOffset(*object);
                if (isKnown) object->setTop(top + lowest[top] - offset);
                if (!isKnown) lowest[top] = std::max(lowest[top], offset);
            }
        }
    }
}

// Lets sections delete unused guidelines, and move only the objects that are connected to a moved guideline.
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
                                         inSubreport ? ColumnAlignment::left : ColumnAlignment::standard);
    for (RDSection* section : report.sections()) {
        const bool isPageFooter = section->code().kind == AreaPairKind::page && !section->code().isHeader;
        if (!isPageFooter) section->fitHeightToContent(false, nullptr, nullptr);
    }
}

// Makes room for a line between the print date and the column headings.
void makeRoomForHeadingLine(const StylePass& pass) {
    RDPageAreaPair* page = pass.report.getPageAreaPair();
    RDSection* header = page ? lastSection(page->headerArea()) : nullptr;
    RDHorizontalGuideline* headings = header ? getTextGuideline(*header) : nullptr;
    if (!headings) return;
    const LONG top = headings->position() - headings->getExtentAbove();
    LONG bottom = 0;
    for (const auto& object : header->objects()) {
        const RECT rect = object->getBorderRect();
        if (rect.top < top) bottom = std::max(bottom, rect.bottom);
    }
    const LONG missing = bottom + headings->getLineHeight() - top;
    if (bottom == 0 || missing <= 0) return;
    // Adds at least a whole line, because anything less would be removed when lines are arranged.
    headings->setSpacing(headings->getSpacing() + std::max(missing, headings->getLineHeight()));
    // Gives each empty line a guideline, by which the frames of tables are placed.
    header->arrangeOnGuidelines(true, true);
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
    const FreePictures pictures = findFreePictures(report);
    useFreeGuidelines(report);
    removeLinesAndBoxes(report);
    showLettersWhole(report);
    shareBaselines(report);
    arrangeAllOnGuidelines(report);
    stylePageTexts(pass);
    makeRoomForPictures(pass);
    styleGroups(pass);
    styleTotalLabel(pass);
    if (RDSection* footer = firstSection(report.getReportAreaPair()->footerArea())) {
        styleSectionObjects(pass, *footer, {.isReportFooter = true});
    }
    rebuildColumnGuidelines(pass);
    // Comes after the layout, because only now are the texts in their final places.
    makeRoomForHeadingLine(pass);
    drawTableLines(pass);
    // Lays out the columns again, with the new lines.
    rebuildColumnGuidelines(pass);
    coverTableLines(pass);
    keepPicturesFree(report, pictures);
    // Comes after the last layout, which would remove this room.
    keepWordsFromEdges(pass);
    addHorizontalRules(pass);
    for (RDSection* section : report.sections()) section->pruneGuidelines(false);
    report.changed(ReportChange::sectionOptions);
    showUsedReportSections(report);
    report.broadcastChange(ReportChange::reportStyle);
    // Sets these options again, because hosts that were notified above may have changed them.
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
