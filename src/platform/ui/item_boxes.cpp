#include "platform/ui/item_boxes.h"

#include <algorithm>

#include "platform/locale/compare_strings.h"

namespace varnock {

namespace {

bool isSameItemText(TextView a, TextView b) {
    return compareStringLocale(ignoreCase, a, b) == stringsAreEqual;
}

bool isEarlierItemText(TextView a, TextView b) {
    return compareStringLocale(ignoreCase, a, b) < stringsAreEqual;
}

}  // namespace

LONG ItemBox::insertString(LONG index, TextView text) {
    if (index < 0 || index > count()) return none;
    items_.insert(items_.begin() + index, Entry{text});
    if (index <= selection_) ++selection_;
    itemsChanged();
    return index;
}

LONG ItemBox::addString(TextView text, WordParam data) {
    const auto place = hasStyle(controlStyle::sorted)
                           ? std::ranges::upper_bound(items_, text, isEarlierItemText, &Entry::text)
                           : items_.end();
    const LONG index = insertString(static_cast<LONG>(place - items_.begin()), text);
    setItemData(index, data);
    return index;
}

bool ItemBox::deleteString(LONG index) {
    if (index < 0 || index >= count()) return false;
    items_.erase(items_.begin() + index);
    if (index <= selection_) selection_ = index == selection_ ? none : selection_ - 1;
    itemsChanged();
    return true;
}

void ItemBox::resetContent() {
    items_.clear();
    selection_ = none;
    itemsChanged();
}

void ItemBox::fillSorted(std::vector<CString> texts) {
    std::ranges::stable_sort(texts, isEarlierItemText);
    texts.erase(std::unique(texts.begin(), texts.end(), isSameItemText), texts.end());
    resetContent();
    for (const CString& text : texts) insertString(count(), text);
}

LONG ItemBox::findStringExact(TextView text) const {
    const auto found =
        std::ranges::find_if(items_, [&](const Entry& one) { return isSameItemText(one.text, text); });
    return found == items_.end() ? none : static_cast<LONG>(found - items_.begin());
}

LONG ItemBox::findData(WordParam data) const {
    const auto found = std::ranges::find(items_, data, &Entry::data);
    return found == items_.end() ? none : static_cast<LONG>(found - items_.begin());
}

void ItemBox::select(LONG index) {
    if (index < 0 || index >= count()) index = none;
    if (std::exchange(selection_, index) != index) valueChanged();
}

void ItemBox::itemsChanged() {
    areItemsChanged_ = true;
    valueChanged();
}

void ItemBox::describe(wire::ControlState& state) {
    Control::describe(state);
    state.number = selection_;
    if (!std::exchange(areItemsChanged_, false)) return;
    state.items.emplace().reserve(items_.size());
    for (const Entry& one : items_)
        state.items->push_back(
            {wire::Text(one.text.view()), wire::Text(one.secondColumn.view()), one.depth, one.icon});
}

void ItemBox::handle(const wire::Event& event) {
    const bool isDoubleClick = event.kind == wire::EventKind::doubleClicked;
    if (event.kind != wire::EventKind::selected && !isDoubleClick) return Control::handle(event);
    if (event.first < 0 || event.first >= count()) return;
    // Sends the selection back to the view for a combo box only: in a list, the user may have selected
    // another item meanwhile.
    if (kind() == ControlKind::combo) select(event.first);
    selection_ = event.first;
    tell(isDoubleClick ? onDoubleClicked : onSelected);
}

void ListBox::setHeader(TextView first, TextView second) {
    header_ = {wire::Text(first), wire::Text(second)};
    changed();
}

void ListBox::describe(wire::ControlState& state) {
    ItemBox::describe(state);
    state.itemWidth = horizontalExtent_;
    state.secondColumnAt = secondColumnAt_;
    state.header = header_;
}

void ComboBox::select(LONG index) {
    ItemBox::select(index);
    if (selection_ != none) setText(item(selection_));
}

void ComboBox::resetContent() {
    ItemBox::resetContent();
    setText({});
}

void ComboBox::describe(wire::ControlState& state) {
    ItemBox::describe(state);
    state.itemWidth = droppedWidth_;
}

void ComboBox::handle(const wire::Event& event) {
    if (event.kind == wire::EventKind::droppedDown) return tell(onDroppedDown);
    if (event.kind == wire::EventKind::textChanged && !hasStyle(controlStyle::listOnly)) selection_ = none;
    ItemBox::handle(event);
}

LONG CZTreeCtrl::appendItem(LONG depth, TextView text, wire::Icon icon, WordParam data) {
    const LONG index = addString(text, data);
    changeEntry(index, &Entry::depth, depth);
    setItemIcon(index, icon);
    return index;
}

}  // namespace varnock
