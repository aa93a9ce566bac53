#include "platform/ui/wizard_sheet.h"

#include <algorithm>

namespace varnock {

WizardSheet::WizardSheet(SIZE pageSize, const ButtonTexts& texts) {
    using enum ControlKind;
    using namespace controlStyle;
    const LONG width = pageSize.cx;
    constexpr LONG top = 38;
    const LONG bottom = top + pageSize.cy;
    room_ = dialogUnitsToPixels({0, top, width, bottom});
    const RECT whole = dialogUnitsToPixels({0, 0, width, bottom + 28});
    setSize({whole.width(), whole.height()});

    title_ = &add(label, dialogId::none, {}, {7, 6, width - 7, 16}, bold | noPrefix);
    subtitle_ = &add(label, dialogId::none, {}, {14, 17, width - 7, 27}, noPrefix);
    add(frame, dialogId::none, {}, rectAt(0, 30, width, 1));
    add(frame, dialogId::none, {}, rectAt(0, bottom, width, 1));
    const auto at = [&](LONG fromRight) { return rectAt(width - fromRight, bottom + 7, 50, 14); };
    add(button, backId, texts.back, at(219)).onClicked = [this] { turnPage(-1); };
    add(button, nextId, texts.next, at(167)).onClicked = [this] { turnPage(1); };
    add(button, finishId, texts.finish, at(111), isDefault).onClicked = [this] { onOK(); };
    add(button, dialogId::cancel, texts.cancel, at(57));
}

void WizardSheet::setPages(std::vector<WizardPage*> pages) {
    const auto place = static_cast<std::size_t>(std::ranges::find(pages_, active_) - pages_.begin());
    pages_ = std::move(pages);
    for (WizardPage* page : pages_) {
        addPane(*page);
        page->move(room_);
    }
    if (active_ && std::ranges::find(pages_, active_) == pages_.end())
        activate(pages_.empty() ? nullptr : pages_[std::min(place, pages_.size() - 1)]);
    updateWizardButtons();
}

void WizardSheet::setActivePage(WizardPage& page) {
    if (&page != active_) activate(&page);
}

void WizardSheet::onInitDialog() {
    isStarted_ = true;
    WizardPage* wanted = std::exchange(active_, nullptr);
    activate(wanted || pages_.empty() ? wanted : pages_.front());
}

void WizardSheet::onOK() {
    if (active_) active_->onKillActive();
    Dialog::onOK();
}

void WizardSheet::turnPage(std::ptrdiff_t by) {
    const std::ptrdiff_t index = std::ranges::find(pages_, active_) - pages_.begin() + by;
    if (index >= 0 && index < std::ssize(pages_)) activate(pages_[static_cast<std::size_t>(index)]);
}

void WizardSheet::activate(WizardPage* page) {
    WizardPage* former = std::exchange(active_, page);
    if (!isStarted_) return;
    if (former) {
        former->onKillActive();
        former->show(false);
    }
    updateWizardButtons();
    if (!page) return;
    if (!page->text().empty()) setText(page->text());
    title_->setText(page->headerTitle);
    subtitle_->setText(page->headerSubtitle);
    page->show(true);
    page->onSetActive();
    makeRoomFor(*page);
}

void WizardSheet::updateWizardButtons() {
    item(backId).enable(active_ && active_ != pages_.front());
    item(nextId).enable(active_ && active_ != pages_.back());
}

void WizardSheet::makeRoomFor(const WizardPage& page) {
    constexpr LONG margin = 8;
    LONG missing = 0;
    for (const auto& control : controls()) {
        if (control->parent() == &page)
            missing = std::max(missing, control->place().bottom + margin - room_.height());
    }
    if (missing == 0) return;
    for (const auto& control : controls()) {
        const RECT& at = control->place();
        if (control->parent() == this && at.top >= room_.bottom)
            control->move(rectAt(at.left, at.top + missing, at.width(), at.height()));
    }
    room_.bottom += missing;
    setSize({place().width(), place().height() + missing});
}

}  // namespace varnock
