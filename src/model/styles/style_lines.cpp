// The lines and boxes of a style.
#include <algorithm>
#include <optional>

#include "model/objects/drawing_object.h"
#include "model/styles/column_needs.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"

namespace varnock {

namespace {

using namespace style_colour;

constexpr LONG thinLine = 20;
constexpr LONG thickLine = 40;
// The distance between words and a line across the page.
constexpr LONG roomAtRule = 60;

template <class Drawing>
void addDrawing(RDSection& section, DrawingShape shape) {
    if (!shape.endSection) shape.endSection = &section;
    auto drawing = std::make_unique<Drawing>(&section, shape);
    const RECT rect = drawing->getRect();
    section.getReportDefinition()->insertObject(std::move(drawing), section, rect);
}

const RDHorizontalGuideline* firstGuideline(const RDSection& section) {
    return section.verticalRuler() ? section.verticalRuler()->getFirst() : nullptr;
}

// Whether the section begins with words or a picture. A line across the page, or the end of a table, is then
// placed at the section's upper edge.
bool hasRuleAtTop(const RDSection& footer) {
    const RDHorizontalGuideline* const first = firstGuideline(footer);
    if (!first || !first->connections().empty()) return first != nullptr;
    const LONG end = first->position() + roomAtRule;
    return std::ranges::any_of(footer.objects(), [&](const auto& object) {
        return isFixed(*object) && object->getPosition().y < end;
    });
}

// --- Tables

struct TableSides {
    LONG left = 0;
    LONG right = 0;
};

// Draws a box around the columns of the records, and lines between them. Returns the sides of the box.
TableSides drawColumns(const StylePass& pass, RDSection& startSection, DrawingShape shape) {
    constexpr LONG gapToBox = 120;
    const RDHorizontalRulerDefinition* const ruler = pass.report.horizontalRuler();
    if (!ruler || ruler->guidelines().empty()) return {};
    const auto& columns = ruler->guidelines();
    for (const auto& column : columns) {
        if (column == columns.front()) continue;
        shape.start.x = shape.end.x = column->position() - gapToLine;
        addDrawing<RDLineObject>(startSection, shape);
    }
    shape.start.x = std::max<LONG>(columns.front()->position() - gapToBox, 0);
    for (const RDReportObject* object : attachedObjects(*columns.back()))
        shape.end.x = std::max(shape.end.x, object->getRect().right + gapToBox);
    addDrawing<RDBoxObject>(startSection, shape);
    return {shape.start.x, shape.end.x};
}

// Returns the position half a line above the guideline.
LONG edgeAbove(const RDHorizontalGuideline* guideline) {
    return guideline ? guideline->position() - guideline->getSpacing() / 2 : 0;
}

// Returns the guideline above the column headings. If there is none, returns the guideline of the headings.
const RDHorizontalGuideline* guidelineAboveHeadings(const RDSection& header) {
    const RDHorizontalGuideline* const headings = getTextGuideline(header);
    const RDHorizontalGuideline* const above =
        headings ? header.verticalRuler()->findPrevious(headings->position()) : nullptr;
    return above ? above : headings;
}

void drawBelowRecord(RDSection& section, const TableSides& sides) {
    const LONG height = section.getHeight();
    addDrawing<RDLineObject>(
        section,
        {.start = {sides.left, height}, .end = {sides.right, height}, .extendToBottomOfSection = true});
}

void drawTable(const StylePass& pass, const RDArea& details) {
    TableSides sides;
    RDPageAreaPair& page = *pass.report.getPageAreaPair();
    RDSection *const header = lastSection(page.headerArea()), *const footer = firstSection(page.footerArea());
    if (header && footer) {
        // Without headings, the table begins below the print date.
        const LONG top =
            getTextGuideline(*header) ? edgeAbove(guidelineAboveHeadings(*header)) : header->getHeight();
        const LONG bottom = hasRuleAtTop(*footer) ? 0 : edgeAbove(firstGuideline(*footer));
        sides = drawColumns(pass, *header, {.start = {0, top}, .endSection = footer, .end = {0, bottom}});
    }
    addDrawing<RDLineObject>(*firstSection(details), {.start = {sides.left, 0}, .end = {sides.right, 0}});
    drawBelowRecord(*lastSection(details), sides);
    if (pass.report.isOlapReport()) return;
    for (RDGroupAreaPair* group : pass.report.groups()) {
        if (!group->headerArea().options().showArea)
            pass.report.toggleAreaHideForDrillDown(group->headerArea());
    }
}

void drawDropTable(const StylePass& pass, const RDArea& details) {
    const auto lastPosition = [](const RDSection& section) -> std::optional<LONG> {
        const RDHorizontalGuideline* last =
            section.verticalRuler() ? section.verticalRuler()->getLast() : nullptr;
        return last ? std::optional(last->position()) : std::nullopt;
    };
    const std::optional<LONG> bottom = lastPosition(*lastSection(details));
    if (!bottom) return;
    const TableSides sides = drawColumns(pass, *firstSection(details),
                                         {.start = {0, 0},
                                          .endSection = lastSection(details),
                                          .end = {0, *bottom},
                                          .extendToBottomOfSection = true});
    // Draws a separate line below the record if the details have several sections or a picture or subreport,
    // which may cover the lower edge of the box.
    if (details.sections().size() > 1 ||
        std::ranges::any_of(lastSection(details)->objects(),
                            [](const auto& object) { return isFixed(*object); }))
        drawBelowRecord(*lastSection(details), sides);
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

bool hasRules(const StylePass& pass) {
    return !pass.isTable() && pass.style != QVReportFormatStyle::standard;
}

// Free room at the top and the bottom of a section.
struct Edges {
    LONG above = 0;
    LONG below = 0;
};

Edges edgesOf(const StylePass& pass, const RDSection& section) {
    constexpr LONG emptyLine = 220;
    constexpr Edges row{30, 30};
    constexpr Edges beforeRule{0, roomAtRule};
    const SectionCode& place = section.code();
    switch (place.kind) {
        case AreaPairKind::page:
            if (!place.isHeader) return {hasRules(pass) && hasRuleAtTop(section) ? roomAtRule : 0, 0};
            return getTextGuideline(section) ? beforeRule : Edges{0, pass.isTable() ? 0 : emptyLine};
        case AreaPairKind::details:
            return pass.isTable() ? row : Edges();
        case AreaPairKind::group:
            return pass.isTable() ? row : beforeRule;
        default:
            return place.isHeader ? Edges() : beforeRule;
    }
}

// Moves words away from the edges of a section. Lines and boxes of tables stay, because they extend from edge
// to edge. Pictures and similar objects move only if they are too close to the top, so that they don't move
// again with each new style.
void makeRoom(RDSection& section, const Edges& edges) {
    // Doesn't move words below an empty line, because they have enough room for a line across the page.
    // Otherwise, each new style would add another empty line.
    const RDHorizontalGuideline* const first = firstGuideline(section);
    const bool hasRoom = edges.above == roomAtRule && first && first->connections().empty();
    const LONG down = hasRoom ? 0 : edges.above;
    for (const auto& object : section.objects()) {
        const LONG top = object->getPosition().y;
        if (object->getBaselineGuideline()) {
            object->setTop(top + down);
        } else if (isFixed(*object)) {
            object->setTop(std::max(top, edges.above));
        }
    }
    for (const auto& guideline : guidelinesOf(section).guidelines())
        guideline->setPosition(guideline->position() + down);
    const LONG height = std::max(section.getHeight(), section.getRequiredHeight(false)) + edges.below;
    section.getReportDefinition()->setSectionHeight(section, height, false);
}

struct Rule {
    LONG y;
    LONG width = thinLine;
    COLORREF colour = black;
    bool extendToBottomOfSection = false;
};

// Whether the object is higher in some records, which moves the end of its section.
bool mayGrow(const std::unique_ptr<RDReportObject>& object) {
    return object->canChangeHeight();
}

class RuleDrawer {
public:
    explicit RuleDrawer(const StylePass& pass) : pass_(pass) {
        const RDHorizontalRulerDefinition* columns = pass.report.horizontalRuler();
        if (!columns || columns->guidelines().empty()) {
            right_ = pass.report.page().getPrintableSize().cx;
            return;
        }
        left_ = std::max<LONG>(columns->getFirst()->position() - gapToLine, 0);
        for (const auto& column : columns->guidelines()) {
            for (const RDReportObject* object : attachedObjects(*column))
                right_ = std::max(right_, object->getRect().right + gapToLine);
        }
    }

    void drawInPageHeader(RDSection& section) const {
        const RDHorizontalGuideline* headings = getTextGuideline(section);
        if (!headings) return;
        const LONG above = headings->position() - headings->getLineHeight() / 2 - headings->getExtentAbove();
        draw(section, {.y = std::max<LONG>(above, 0), .width = thickLine, .colour = colour(red)});
        drawBelowWords(section, colour(darkest));
    }
    void drawInReportFooter(RDSection& section) const {
        if (!sectionHasSummaryField(section)) return;
        draw(section, {.y = section.getHeight(), .colour = colour(), .extendToBottomOfSection = true});
    }
    void drawInPageFooter(RDSection& section) const {
        const RDHorizontalGuideline* first = guidelinesOf(section).getFirst();
        if (!first) return;
        const LONG y = hasRuleAtTop(section) ? 0 : first->position();
        draw(section, {.y = y, .width = thickLine, .colour = colour(red)});
    }
    void drawInOutermostGroup(RDGroupAreaPair& group) const {
        const bool isBreak =
            pass_.isOneOf(QVReportFormatStyle::leadingBreak, QVReportFormatStyle::trailingBreak,
                          QVReportFormatStyle::redBlueBorder);
        RDSection* header = lastShownSection(group.headerArea());
        if (header && isBreak) drawInGroupHeader(*header);
        RDSection* footer = firstSection(group.footerArea());
        if (!footer) return;
        const RDHorizontalGuideline* first = guidelinesOf(*footer).getFirst();
        if (!isBreak) {
            draw(*footer, {.y = footer->getHeight(), .colour = colour(), .extendToBottomOfSection = true});
        } else if (first) {
            draw(*footer, {.y = hasRuleAtTop(*footer) ? 0 : roomAtRule, .colour = colour()});
        }
    }

private:
    COLORREF colour(COLORREF redBlue = black) const {
        return pass_.style == QVReportFormatStyle::redBlueBorder   ? redBlue
               : pass_.style == QVReportFormatStyle::maroonTealBox ? maroon
                                                                   : black;
    }
    // Draws the line as the lower border of the group's name if the name may grow, because a line at the end
    // of the section would touch the first record.
    void drawInGroupHeader(RDSection& header) const {
        const auto name = std::ranges::find_if(header.objects(), mayGrow);
        if (name == header.objects().end() || !showsWords(**name)) return drawBelowWords(header, black);
        RDAdornmentType border((*name)->getBorderFormat());
        border.bottomLineStyle = QVLineStyle::single;
        (*name)->applyBorder(border).ignore();
    }
    void drawBelowWords(RDSection& section, COLORREF colour) const {
        const bool grows = std::ranges::any_of(section.objects(), mayGrow);
        draw(section, {.y = section.getHeight() - (grows ? 0 : roomAtRule),
                       .colour = colour,
                       .extendToBottomOfSection = grows});
    }
    void draw(RDSection& section, const Rule& rule) const {
        addDrawing<RDLineObject>(section, {.start = {left_, rule.y},
                                           .end = {right_, rule.y},
                                           .lineWidth = rule.width,
                                           .lineColour = rule.colour,
                                           .extendToBottomOfSection = rule.extendToBottomOfSection});
    }

    const StylePass& pass_;
    LONG left_ = 0;
    LONG right_ = 0;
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
    const RDArea& details = pass.report.getDetailArea()->headerArea();
    if (details.sections().empty()) return;
    if (!pass.isTable()) return;
    // The box of a whole table extends from the page header to the page footer, which subreports don't have.
    const bool isWhole = pass.style == QVReportFormatStyle::table && pass.report.getPageAreaPair();
    if (isWhole)
        drawTable(pass, details);
    else
        drawDropTable(pass, details);
}

// Gives objects a background that hides the lines of a table behind their words.
void coverTableLines(const StylePass& pass) {
    if (!pass.isTable()) return;
    std::vector<RDReportObject*> lines;
    pass.report.collectLines(lines);
    for (const RDSection* section : pass.report.sections()) {
        const SectionCode& place = section->code();
        const bool isPage = place.kind == AreaPairKind::page;
        const bool isOutside = place.isHeader ? place.kind == AreaPairKind::report : isPage;
        const RDSectionOptions& options = section->getOptions();
        // Skips sections whose background comes from a formula. The objects would need the same formula, and
        // a formula that counts records would count each one several times.
        const bool hasFormula = options.getConditionFormula(ConditionId::sectionBackgroundColour);
        if (isOutside || hasFormula) continue;
        for (const auto& object : section->objects()) {
            const RECT rect = object->getRect();
            const auto crosses = [&](const RDReportObject* line) {
                const POINT start = line->getPosition();
                const bool isBeside = line->getSection() == section ? start.y < rect.bottom : !isPage;
                return isBeside && rect.left < start.x && start.x < rect.right;
            };
            const bool isCrossed = (isFixed(*object) && !isPage) ||
                                   (hasBaseline(*object) && std::ranges::any_of(lines, crosses));
            // Whether a background of `object`, such as a subreport, would cover the value `other`.
            const auto wouldVanish = [&](const auto& other) {
                const RECT found = other->getRect();
                return isFixed(*object) && hasBaseline(*other) && shareColumn(rect, found) &&
                       found.bottom > rect.top;
            };
            RDAdornmentType border(object->getBorderFormat());
            if (!isCrossed || border.backColor != RDAdornmentOptions::noBackColor ||
                std::ranges::any_of(section->objects(), wouldVanish))
                continue;
            border.backColor = options.backColor == RDSectionOptions::noBackColor ? white : options.backColor;
            object->applyBorder(border).ignore();
        }
    }
}

void keepWordsFromEdges(const StylePass& pass) {
    for (RDSection* section : pass.report.sections()) {
        if (!section->objects().empty()) makeRoom(*section, edgesOf(pass, *section));
    }
}

void addHorizontalRules(const StylePass& pass) {
    if (!hasRules(pass)) return;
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
