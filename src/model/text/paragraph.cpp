/*
 * Keeps a paragraph's elements and tab stops in order and finds where a tab leads. Elements enter
 * through `insert`, which makes the paragraph a dependant of each, so that their notifications
 * reach `update` and go on, wrapped in a TextChange, to the paragraph's own dependants. Adding an
 * element may merge two runs, and inserting a field at an offset may split one.
 */
#include "model/text/paragraph.h"

#include <algorithm>

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDParagraph, CZObject)

void ParagraphFormat::insertTabStop(const RDTabStop& stop) {
    const auto place = std::ranges::find_if(
        tabStops_, [&](const RDTabStop& other) { return other.position >= stop.position; });
    tabStops_.insert(place, stop);
}

void ParagraphFormat::setTabStops(std::vector<RDTabStop> stops) {
    std::ranges::reverse(stops);
    // Reversing first lets the stable sort leave later stops ahead of earlier ones at the same
    // position, as `insertTabStop` does: A and then B, both at 720, become B, A.
    std::ranges::stable_sort(stops, {}, &RDTabStop::position);
    tabStops_ = std::move(stops);
}

const RDTabStop* ParagraphFormat::findTabStop(LONG x) const {
    const auto found =
        std::ranges::find_if(tabStops_, [x](const RDTabStop& stop) { return stop.position > x; });
    return found != tabStops_.end() ? &*found : nullptr;
}

std::optional<RDTabStop> ParagraphFormat::getNextTab(LONG x, LONG limit) const {
    constexpr std::int64_t distance = 360;
    const RDTabStop* stop = findTabStop(x);
    if (stop && stop->position <= limit) return *stop;
    // Default stops lie at multiples of 360 twips: from 400 the next is (400 / 360 + 1) * 360 =
    // 720, and from 360 itself also 720. The 64-bit type keeps a large `x` from overflowing.
    const std::int64_t next = (x / distance + 1) * distance;
    if (next > limit) return std::nullopt;
    return RDTabStop(static_cast<LONG>(next));
}

std::unique_ptr<RDParagraph> RDParagraph::clone() const {
    auto copy = std::make_unique<RDParagraph>(report_);
    copy->format = format;
    for (const auto& element : elements_) copy->insert(copy->elements_.size(), element->clone());
    return copy;
}

void RDParagraph::insert(std::size_t index, std::unique_ptr<RDParagraphElement> element) {
    element->addDependant(this);
    elements_.insert(elements_.begin() + static_cast<std::ptrdiff_t>(index), std::move(element));
}

void RDParagraph::addElement(std::unique_ptr<RDParagraphElement> element) {
    if (!elements_.empty() && elements_.back()->merge(*element)) return;
    insert(elements_.size(), std::move(element));
}

void RDParagraph::insertElementAt(std::unique_ptr<RDFieldElement> element, LONG offset) {
    std::size_t index = 0;
    // With "abc", a field and "defg", offset 7 becomes 4 and then 2, which splits "defg" after
    // "de". An offset past the end stays with the last element.
    while (index + 1 < elements_.size() && offset > elements_[index]->getLength()) {
        offset -= elements_[index++]->getLength();
    }
    if (index == elements_.size() || offset <= 0) return insert(index, std::move(element));
    RDParagraphElement& there = *elements_[index];
    if (there.isText() && offset < there.getLength()) {
        auto& text = static_cast<RDTextElement&>(there);
        const CString whole = text.getText();
        // The field goes to the same index afterwards and pushes this tail back, so it ends up
        // between the halves.
        insert(index + 1,
               std::make_unique<RDTextElement>(whole.mid(offset), text.fontColour(), text.characterSpacing));
        text.setText(whole.left(offset));
    }
    insert(index + 1, std::move(element));
}

void RDParagraph::removeElementAt(std::size_t index) {
    const std::unique_ptr<RDParagraphElement> removed = std::move(elements_[index]);
    elements_.erase(elements_.begin() + static_cast<std::ptrdiff_t>(index));
    // `removed` keeps the old element alive until its font and colour are copied.
    if (elements_.empty()) insert(0, std::make_unique<RDTextElement>(CString(), removed->fontColour()));
}

LONG RDParagraph::getLength() const {
    LONG length = 0;
    for (const auto& element : elements_) length += element->getLength();
    return length;
}

bool RDParagraph::hasFieldElement() const {
    return std::ranges::any_of(elements_, [](const auto& element) { return element->isField(); });
}

ErrorNumber RDParagraph::setSection(const RDSection& section) {
    for (const auto& element : elements_) {
        if (ErrorNumber error = element->setSection(section)) return error;
    }
    return errors::none;
}

void RDParagraph::collectFields(FieldCollector& collector) const {
    for (const auto& element : elements_) element->collectFields(collector);
}

void RDParagraph::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    // The change lives on the stack, so dependants may use the pointer only during this call.
    const TextChange change{sender, hint1, hint2};
    notifyDependants(hint::textElementChanged, reinterpret_cast<WordParam>(&change));
}

}  // namespace varnock
