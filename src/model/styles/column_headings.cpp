// Which values of the records the headings, totals and names of groups around them belong to.
#include <algorithm>
#include <ranges>

#include "model/areas/ruler.h"
#include "model/styles/column_guidelines.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// Of a total or the name of a group.
const RDFieldDefinition* sourceOf(const RDReportObject& object) {
    const RDFieldDefinition* const shown = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    return !shown || isNameBesideItsColumn(object) ? nullptr
           : showsSummaryField(object)             ? shown->getSummarizedField()
                                                   : shown->getGroupField();
}

}  // namespace

// A line of subreports may have no guideline.
std::size_t ColumnGuidelineBuilder::countOf(const RDHorizontalGuideline* line) {
    return line ? line->connections().size() : 0;
}

// Without the titles above them, which are long, have larger letters, or are alone where several values begin
// the record.
std::vector<const RDHorizontalGuideline*> ColumnGuidelineBuilder::headingsIn(
    const RDVerticalRulerDefinition& ruler) const {
    const std::size_t valuesOfFirst = std::ranges::count_if(elements_, [&](const LayoutElement& element) {
        return element.guideline == lines_.front() && isOfRecords(element);
    });
    constexpr int longestHeading = 30;  // in letters
    std::vector<const RDHorizontalGuideline*> lines;
    for (const auto* line = ruler.getFirst(); line; line = ruler.findNext(line->position()))
        if (holdsOnlyTexts(*line)) lines.push_back(line);
    const auto isTitle = [&](const RDHorizontalGuideline* line) {
        const std::size_t fullest = std::ranges::max(lines | std::views::transform(countOf));
        const auto& first = static_cast<const RDTextObject&>(*attachedObjects(*line).front());
        return (countOf(line) == 1 && first.getText().length() > longestHeading) ||
               line->getExtentAbove() > lines.back()->getExtentAbove() ||
               countOf(line) < std::min({fullest, valuesOfFirst, std::size_t{2}});
    };
    while (lines.size() > lines_.size() || (!lines.empty() && isTitle(lines.front())))
        lines.erase(lines.begin());
    return lines;
}

// Lines of headings name those of the record in their order.
void ColumnGuidelineBuilder::matchHeadings() {
    for (const RDSection* header : report_.sections()) {
        if (!header->code().isHeader || !header->verticalRuler()) continue;
        const std::vector<const RDHorizontalGuideline*> lines = headingsIn(*header->verticalRuler());
        if (lines.empty() || (lines.size() == 1 && countOf(lines.front()) == 1)) continue;
        for (std::ptrdiff_t line = 0; line < std::ssize(lines); ++line) namedLines_[lines[line]] = line;
        // Headings of several lines name the same values. Larger letters above them are a title.
        const RDHorizontalGuideline* line = lines.front();
        const std::size_t count = countOf(line);
        while ((line = header->verticalRuler()->findPrevious(line->position())) && count > 1 &&
               countOf(line) == count && holdsOnlyTexts(*line) &&
               line->getExtentAbove() <= lines.front()->getExtentAbove())
            namedLines_[line] = 0;
    }
}

// Those of the records that a heading stands over, or that a total or the name of a group is made of: of
// several those with the nearest edges.
const ColumnGuidelineBuilder::LayoutElement* ColumnGuidelineBuilder::findValues(
    const LayoutElement& element) const {
    const auto named = namedLines_.find(element.guideline);
    const RDFieldDefinition* const source = sourceOf(*element.object);
    const LayoutElement* nearest = nullptr;
    std::tuple<LONG, std::ptrdiff_t, LONG> least;
    for (const LayoutElement& value : elements_) {
        if (!isOfRecords(value)) continue;
        // What reaches over a subreport isn't a heading of its columns.
        if (isFixed(*value.object) && (element.before.left < value.before.left - smallestOffset ||
                                       element.before.right > value.before.right + usualGap))
            continue;
        std::ptrdiff_t lines = 0;  // from the one that is named
        if (named != namedLines_.end()) {
            const auto line = std::ranges::find(lines_, value.guideline);
            if (line == lines_.end() || !shareColumn(element.before, value.before)) continue;
            lines = std::abs(line - lines_.begin() - named->second);
        } else if (!source || value.object->getFieldDefinition() != source) {
            continue;
        }
        const LONG atLeft = std::abs(value.before.left - element.before.left),
                   atRight = std::abs(value.before.right - element.before.right);
        // Subreports beside other values have headings for each of their columns.
        const bool isInside = value.makesColumn && isFixed(*value.object) &&
                              value.before.left <= element.before.left &&
                              element.before.right <= value.before.right;
        const LONG toEdge = isInside ? 0 : std::min(atLeft, atRight);
        const std::tuple distance(std::max(toEdge, indentOfGroup), lines, atLeft + atRight);
        if (nearest && distance >= least) continue;
        nearest = &value;
        least = distance;
    }
    return nearest;
}

bool ColumnGuidelineBuilder::isAboveSubreport(const LayoutElement& element) {
    return element.values && isFixed(*element.values->object);
}

}  // namespace varnock
