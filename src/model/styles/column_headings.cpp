// Finds the values in the records to which the headings, totals and names of groups belong.
#include <algorithm>
#include <utility>

#include "model/areas/ruler.h"
#include "model/styles/column_guidelines.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"
#include "model/text/text_object.h"
#include "platform/text/list_names.h"

namespace varnock {

namespace {

// Returns the field behind a total or the name of a group; null for other objects.
const RDFieldDefinition* sourceOf(const RDReportObject& object) {
    const RDFieldDefinition* const shown = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    return !shown || isNameBesideItsColumn(object) ? nullptr
           : showsSummaryField(object)             ? shown->getSummarizedField()
                                                   : shown->getGroupField();
}

}  // namespace

// Returns the number of objects on a guideline. `line` is null for subreports that have no guideline.
std::size_t ColumnGuidelineBuilder::countOf(const RDHorizontalGuideline* line) {
    return line ? line->connections().size() : 0;
}

void ColumnGuidelineBuilder::matchHeadings() {
    using Kind = ListItem::Kind;
    using Place = ListItem::Place;
    std::vector<ListItem> items;
    std::vector<const LayoutElement*> shown;
    std::map<const RDSection*, int> sections;
    for (const LayoutElement& element : elements_) {
        if (element.kind != LayoutElement::Kind::object) continue;
        const RDReportObject& object = *element.object;
        const SectionCode& code = object.getSection()->code();
        const bool isRecord = isOfRecords(element);
        if (!isRecord && !code.isHeader) continue;
        const auto* const text = object.isTextObject() ? static_cast<const RDTextObject*>(&object) : nullptr;
        const bool isPlain = text && text->isPlainText();
        items.push_back({.kind = isPlain || (text && !isRecord)    ? Kind::word
                                 : isFixed(object)                 ? Kind::block
                                 : code.kind == AreaPairKind::page ? Kind::ofPage
                                                                   : Kind::value,
                         .place = !isRecord                            ? Place::pageHeader
                                  : code.kind == AreaPairKind::details ? Place::details
                                  : code.isHeader                      ? Place::groupHeader
                                                                       : Place::groupFooter,
                         .section = sections.try_emplace(object.getSection(), sections.size()).first->second,
                         .left = element.before.left,
                         .top = element.before.top,
                         .width = element.before.width(),
                         .height = element.before.bottom - element.before.top,
                         .endsAtRight = standsRight(object),
                         .letterSize = element.guideline ? element.guideline->getExtentAbove() : 0,
                         .length = isPlain ? text->getText().view().size() : 0});
        shown.push_back(&element);
    }
    const auto named = valuesNamedIn(items);
    for (std::size_t i = 0; i < named.size(); ++i)
        if (named[i]) names_[shown[i]] = shown[*named[i]];
}

// Returns the object in the records whose values the element names or totals. Of several, returns the one
// with the nearest edges.
const ColumnGuidelineBuilder::LayoutElement* ColumnGuidelineBuilder::findValues(
    const LayoutElement& element) const {
    if (const auto name = names_.find(&element); name != names_.end()) return name->second;
    const RDFieldDefinition* const source = sourceOf(*element.object);
    const LayoutElement* nearest = nullptr;
    std::pair<LONG, LONG> least;
    for (const LayoutElement& value : elements_) {
        if (!source || !isOfRecords(value) || value.object->getFieldDefinition() != source) continue;
        const LONG atLeft = std::abs(value.before.left - element.before.left),
                   atRight = std::abs(value.before.right - element.before.right);
        const std::pair distance(std::max(std::min(atLeft, atRight), indentOfGroup), atLeft + atRight);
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
