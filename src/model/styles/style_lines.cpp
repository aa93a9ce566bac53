// The lines and boxes of a style.
#include <algorithm>
#include <optional>

#include "model/objects/drawing_object.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"

namespace varnock {

namespace {

using namespace style_colour;

constexpr LONG thinLine = 20;
constexpr LONG thickLine = 40;

template <class Drawing>
void addDrawing(RDSection& section, DrawingShape shape) {
    if (!shape.endSection) shape.endSection = &section;
    auto drawing = std::make_unique<Drawing>(&section, shape);
    const RECT rect = drawing->getRect();
    section.getReportDefinition()->insertObject(std::move(drawing), section, rect);
}

// --- Tables

struct TableSides {
    LONG left = 0;
    LONG right = 0;
};

// A box around the objects that stand side by side in the details, and lines between them.
TableSides drawColumns(RDSection& details, RDSection& startSection, DrawingShape shape) {
    constexpr LONG gapToLine = 60;
    constexpr LONG gapToBox = 120;
    const RDHorizontalGuideline* guideline = details.getMostUsedGuideline();
    const std::vector<RDReportObject*> columns =
        guideline ? attachedObjects(*guideline) : std::vector<RDReportObject*>();
    if (columns.empty()) return {};
    const auto left = [](const RDReportObject* object) { return object->getPosition().x; };
    const RDReportObject* leftmost = *std::ranges::min_element(columns, {}, left);
    const RDReportObject* rightmost =
        *std::ranges::min_element(columns.rbegin(), columns.rend(), std::greater<>(), left);
    for (const RDReportObject* object : columns) {
        if (object == leftmost) continue;
        shape.start.x = shape.end.x = left(object) - gapToLine;
        addDrawing<RDLineObject>(startSection, shape);
    }
    shape.start.x = std::max<LONG>(left(leftmost) - gapToBox, 0);
    shape.end.x = left(rightmost) + rightmost->getWidth() + gapToBox;
    addDrawing<RDBoxObject>(startSection, shape);
    return {shape.start.x, shape.end.x};
}

// Half a line above the guideline.
LONG edgeAbove(const RDHorizontalGuideline* guideline) {
    return guideline ? guideline->position() - guideline->getSpacing() / 2 : 0;
}

// The guideline above the column headings; one is made when there is room between.
const RDHorizontalGuideline* guidelineAboveHeadings(RDSection& header) {
    const RDVerticalRulerDefinition* ruler = header.verticalRuler();
    if (!ruler) return nullptr;
    const RDHorizontalGuideline* headings = getTextGuideline(header);
    if (!headings) return nullptr;
    const RDHorizontalGuideline* previous = ruler->findPrevious(headings->position());
    if (!previous) return headings;
    const LONG top = headings->position() - headings->getExtentAbove();
    if (top - previous->position() <= headings->getLineHeight()) return previous;
    const RDHorizontalGuideline* added = header.addGuideline(top, false);
    return added ? added : previous;
}

void drawTable(const StylePass& pass, RDSection& details) {
    TableSides sides;
    RDPageAreaPair* page = pass.report.getPageAreaPair();
    RDSection* header = page ? lastSection(page->headerArea()) : nullptr;
    RDSection* footer = page ? firstSection(page->footerArea()) : nullptr;
    if (header && footer) {
        // Without headings, it begins below the print date.
        const LONG top =
            getTextGuideline(*header) ? edgeAbove(guidelineAboveHeadings(*header)) : header->getHeight();
        const LONG bottom =
            edgeAbove(footer->verticalRuler() ? footer->verticalRuler()->getFirst() : nullptr);
        sides = drawColumns(details, *header, {.start = {0, top}, .endSection = footer, .end = {0, bottom}});
    }
    const LONG height = details.getHeight();
    addDrawing<RDLineObject>(details, {.start = {sides.left, 0}, .end = {sides.right, 0}});
    addDrawing<RDLineObject>(
        details,
        {.start = {sides.left, height}, .end = {sides.right, height}, .extendToBottomOfSection = true});
    if (pass.report.isOlapReport()) return;
    for (RDGroupAreaPair* group : pass.report.groups()) {
        if (!group->headerArea().options().showArea)
            pass.report.toggleAreaHideForDrillDown(group->headerArea());
    }
}

void drawDropTable(const StylePass& pass, RDSection& details) {
    const auto lastPosition = [](const RDSection& section) -> std::optional<LONG> {
        const RDHorizontalGuideline* last =
            section.verticalRuler() ? section.verticalRuler()->getLast() : nullptr;
        return last ? std::optional(last->position()) : std::nullopt;
    };
    const std::optional<LONG> bottom = lastPosition(details);
    if (!bottom) return;
    drawColumns(
        details, details,
        {.start = {0, 0}, .endSection = &details, .end = {0, *bottom}, .extendToBottomOfSection = true});
    for (RDSection* section : pass.report.sections()) {
        const std::optional<LONG> end = lastPosition(*section);
        const RDHorizontalGuideline* guideline = section->getMostUsedGuideline();
        if (section->code().kind != AreaPairKind::group || section->code().isHeader || !end || !guideline)
            continue;
        for (const RDReportObject* object : attachedObjects(*guideline)) {
            if (!showsSummaryField(*object)) continue;
            const LONG left = object->getPosition().x;
            addDrawing<RDBoxObject>(*section, {.start = {left - 60, 0},
                                               .end = {left + object->getWidth() + 120, *end},
                                               .extendToBottomOfSection = true});
        }
    }
}

// --- Lines across the page

struct Rule {
    LONG y;
    LONG width = thinLine;
    COLORREF colour = black;
    bool extendToBottomOfSection = false;
};

class RuleDrawer {
public:
    explicit RuleDrawer(const StylePass& pass)
        : pass_(pass), width_(pass.report.page().getPrintableSize().cx) {}

    void drawInPageHeader(RDSection& section) const {
        guidelinesOf(section);
        const RDHorizontalGuideline* headings = getTextGuideline(section);
        if (!headings) return;
        const LONG y = headings->position();
        const LONG above = y - headings->getLineHeight() / 2 - headings->getExtentAbove();
        draw(section, {.y = std::max<LONG>(above, 0), .width = thickLine, .colour = colour(red)});
        draw(section, {.y = y, .colour = colour(darkest), .extendToBottomOfSection = true});
    }
    void drawInReportFooter(RDSection& section) const {
        const RDVerticalRulerDefinition& ruler = guidelinesOf(section);
        const RDHorizontalGuideline* totals = findSummaryGuideline(section);
        if (!totals) return;
        const RDHorizontalGuideline* next = ruler.findNext(totals->position());
        if (!next) {
            section.insertGuidelineAt(-1);
            next = ruler.getLast();
        }
        if (next) draw(section, {.y = next->position(), .colour = colour()});
    }
    void drawInPageFooter(RDSection& section) const {
        const RDHorizontalGuideline* first = guidelinesOf(section).getFirst();
        if (first) draw(section, {.y = first->position(), .width = thickLine, .colour = colour(red)});
    }
    void drawInOutermostGroup(RDGroupAreaPair& group) const {
        const bool isBreak =
            pass_.isOneOf(QVReportFormatStyle::leadingBreak, QVReportFormatStyle::trailingBreak,
                          QVReportFormatStyle::redBlueBorder);
        RDSection* header = lastSection(group.headerArea());
        if (header && isBreak) {
            const RDHorizontalGuideline* last = guidelinesOf(*header).getLast();
            if (last) draw(*header, {.y = last->position(), .extendToBottomOfSection = true});
        }
        RDSection* footer = firstSection(group.footerArea());
        if (!footer) return;
        const RDVerticalRulerDefinition& ruler = guidelinesOf(*footer);
        const RDHorizontalGuideline* guideline = isBreak ? ruler.getFirst() : ruler.getLast();
        if (!guideline) return;
        const LONG y = guideline->position() - (isBreak ? guideline->getSpacing() : 0);
        draw(*footer, {.y = y, .colour = colour(), .extendToBottomOfSection = !isBreak});
    }

private:
    COLORREF colour(COLORREF redBlue = black) const {
        return pass_.style == QVReportFormatStyle::redBlueBorder   ? redBlue
               : pass_.style == QVReportFormatStyle::maroonTealBox ? maroon
                                                                   : black;
    }
    void draw(RDSection& section, const Rule& rule) const {
        addDrawing<RDLineObject>(section, {.start = {0, rule.y},
                                           .end = {width_, rule.y},
                                           .lineWidth = rule.width,
                                           .lineColour = rule.colour,
                                           .extendToBottomOfSection = rule.extendToBottomOfSection});
    }

    const StylePass& pass_;
    LONG width_;
};

}  // namespace

void removeLinesAndBoxes(RDReportDefinition& report) {
    // A subreport keeps its lines and boxes.
    if (report.getMainReport()) return;
    for (const auto collect : {&RDReportDefinition::collectLines, &RDReportDefinition::collectBoxes}) {
        std::vector<RDReportObject*> drawings;
        (report.*collect)(drawings);
        for (auto drawing = drawings.rbegin(); drawing != drawings.rend(); ++drawing) {
            report.deleteObject(**drawing, true);
        }
    }
}

void drawTableLines(const StylePass& pass) {
    RDSection* details = lastSection(pass.report.getDetailArea()->headerArea());
    if (!details) return;
    if (pass.style == QVReportFormatStyle::table) drawTable(pass, *details);
    if (pass.style == QVReportFormatStyle::dropTable) drawDropTable(pass, *details);
}

void addHorizontalRules(const StylePass& pass) {
    if (pass.isTable() || pass.style == QVReportFormatStyle::standard) return;
    const RuleDrawer rules(pass);
    RDPageAreaPair* page = pass.report.getPageAreaPair();
    if (RDSection* header = page ? lastSection(page->headerArea()) : nullptr) rules.drawInPageHeader(*header);
    if (RDSection* footer = firstSection(pass.report.getReportAreaPair()->footerArea())) {
        rules.drawInReportFooter(*footer);
    }
    if (RDSection* footer = page ? firstSection(page->footerArea()) : nullptr)
        rules.drawInPageFooter(*footer);
    if (RDGroupAreaPair* outermost = pass.report.getGroupAreaPair(0)) rules.drawInOutermostGroup(*outermost);
}

}  // namespace varnock
