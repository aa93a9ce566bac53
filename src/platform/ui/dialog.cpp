#include "platform/ui/dialog.h"

#include <algorithm>
#include <span>
#include <stdexcept>

#include "platform/modules/resources.h"
#include "platform/threads/message_queue.h"
#include "platform/ui/debug_output.h"
#include "platform/ui/dialog_view.h"
#include "platform/ui/item_boxes.h"

namespace varnock {

namespace {

std::atomic<DWORD> lastDialogWindow{0};
thread_local std::vector<Dialog*> openDialogsOfThread;

std::unique_ptr<Control> makeControl(ControlKind kind) {
    using enum ControlKind;
    switch (kind) {
        case check:
        case radio:
            return std::make_unique<CheckBox>(kind);
        case list:
        case columnList:
            return std::make_unique<ListBox>(kind);
        case combo:
            return std::make_unique<ComboBox>();
        case tree:
            return std::make_unique<CZTreeCtrl>();
        case datePicker:
        case timePicker:
            return std::make_unique<DateTimePicker>(kind);
        default:
            return std::make_unique<Control>(kind);
    }
}

}  // namespace

// Passes events from the view's thread to the dialog's thread.
class Dialog::Inbox final : public MessageReceiver {
public:
    explicit Inbox(Dialog& dialog) : dialog_(dialog) { shared_->inbox = this; }
    ~Inbox() override {
        const std::lock_guard hold(shared_->lock);
        shared_->inbox = nullptr;
    }

    // Returns the function that receives the view's events. It may be called after the inbox was destroyed.
    DialogView::Listener listener() const {
        return [shared = shared_](wire::Event event) {
            const std::lock_guard hold(shared->lock);
            if (!shared->inbox) return;
            shared->events.push_back(std::move(event));
            shared->inbox->post(0);
        };
    }

    std::optional<wire::Event> take() {
        const std::lock_guard hold(shared_->lock);
        if (shared_->events.empty()) return {};
        wire::Event event = std::move(shared_->events.front());
        shared_->events.pop_front();
        return event;
    }

    WordParam onMessage(DWORD, WordParam, WordParam) override {
        dialog_.handleWaitingEvents();
        return 0;
    }

private:
    struct Shared {
        std::mutex lock;
        std::deque<wire::Event> events;
        Inbox* inbox = nullptr;
    };

    Dialog& dialog_;
    const std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};

Dialog::Dialog(Handle hostWindow, wire::WindowKind kind) {
    state_.kind = kind;
    state_.hostWindow = hostWindow;
}

Dialog::~Dialog() {
    close();
}

DWORD Dialog::doModal() {
    result_.reset();
    lackedUser_ = !open(true);
    if (lackedUser_) {
        writeDebugOutput(u"No user can answer, so the dialog \"" + text_ + u"\" counts as cancelled.\n");
        return dialogId::cancel;
    }
    ended_ = std::make_unique<CEvent>();
    if (!result_) MessageQueue::current().serveUntil(*ended_);
    close();
    onClosed();
    return result_.value_or(dialogId::cancel);
}

bool Dialog::open(bool asks) {
    const std::shared_ptr<DialogView> view = dialogView();
    if (!view) return false;
    onInitDialog();
    state_.asks = asks;
    if (asks && !state_.focus) {
        const auto first = std::ranges::find_if(
            controls_, [this](const auto& control) { return control->takesFocus() && canBeUsed(*control); });
        if (first != controls_.end()) setFocus(**first);
    }
    if (!openDialogsOfThread.empty()) {
        openDialogsOfThread.back()->sendChanges();
        state_.parent = openDialogsOfThread.back()->window_;
    }
    inbox_ = std::make_unique<Inbox>(*this);
    openDialogsOfThread.push_back(this);
    window_ = ++lastDialogWindow;
    view_ = view;
    view_->open(takeChanges(), inbox_->listener());
    return true;
}

void Dialog::endDialog(DWORD result) {
    if (!result_) result_ = result;
    if (ended_) ended_->set();
}

void Dialog::close() {
    if (!view_) return;
    std::erase(openDialogsOfThread, this);
    inbox_.reset();
    wire::WindowUpdate last;
    last.window = window_;
    last.isClosed = true;
    std::exchange(view_, nullptr)->update(std::move(last));
}

void Dialog::applyTemplate(const DialogTemplate& layout) {
    setText(CString(layout.caption));
    const RECT pixels = dialogUnitsToPixels(layout.place);
    setSize({pixels.width(), pixels.height()});
    for (const DialogItem& one : std::span(layout.items, layout.itemCount))
        add(static_cast<ControlKind>(one.kind), one.id, CString(one.text), one.place, one.style);
}

Control& Dialog::add(ControlKind kind, DWORD id, TextView text, const RECT& units, DWORD style,
                     Window* parent) {
    std::unique_ptr<Control> control = makeControl(kind);
    control->setStyle(style);
    return add(std::move(control), id, text, units, parent);
}

void Dialog::adopt(std::unique_ptr<Control> control, DWORD id, TextView text, const RECT& units,
                   Window* parent) {
    control->id_ = id;
    control->key_ = ++lastKey_;
    control->setText(text);
    control->move(dialogUnitsToPixels(units));
    if (!parent && control->kind() == ControlKind::button) {
        if (id == dialogId::ok) control->onClicked = [this] { onOK(); };
        if (id == dialogId::cancel) control->onClicked = [this] { onCancel(); };
        control->enable(id != dialogId::help);
    }
    control->parent_ = parent ? parent : this;
    controls_.push_back(std::move(control));
    onChange();
}

void Dialog::remove(Control& control) {
    const auto found = std::ranges::find(controls_, &control, &std::unique_ptr<Control>::get);
    if (found == controls_.end()) return;
    removedKeys_.push_back(control.key_);
    removed_.push_back(std::move(*found));
    controls_.erase(found);
    onChange();
}

Control* Dialog::findItem(DWORD id) const noexcept {
    const auto found = std::ranges::find(controls_, id, &Control::id);
    return found == controls_.end() ? nullptr : found->get();
}

Control& Dialog::requireItem(DWORD id) const {
    Control* found = findItem(id);
    if (!found) throw std::logic_error("a dialog lacks one of its controls");
    return *found;
}

bool Dialog::canBeUsed(const Control& control) const noexcept {
    return control.isEnabled() && control.isVisible() && control.parent()->isVisible();
}

void Dialog::setFocus(const Control& control) {
    state_.focus = control.key_;
    ++state_.focusVersion;
    onChange();
}

void Dialog::setBusy(bool busy) {
    change(state_.isBusy, busy);
    sendChanges();
}

void Dialog::beep() {
    ++state_.beeps;
    onChange();
}

void Dialog::setSize(SIZE size, std::optional<POINT> position) {
    const POINT corner = position.value_or(POINT());
    place_ = state_.place = rectAt(corner.x, corner.y, size.cx, size.cy);
    state_.hasPosition = position.has_value();
    ++state_.placeVersion;
    onChange();
}

void Dialog::setLeastSize(SIZE size) {
    state_.leastSize = size;
    onChange();
}

// Sends the change to the view. While events are being handled, waits and sends all their changes together.
void Dialog::onChange() {
    hasChanges_ = true;
    if (!isHandlingEvents_) sendChanges();
}

void Dialog::sendChanges() {
    if (view_ && hasChanges_) view_->update(takeChanges());
}

wire::WindowUpdate Dialog::takeChanges() {
    state_.caption = text_.view();
    wire::WindowUpdate changes{window_, false, state_, {}, std::exchange(removedKeys_, {})};
    for (const auto& control : controls_) {
        const Window* pane = control->parent_ == this ? nullptr : control->parent_;
        if (!control->isChanged_ && !(pane && pane->isChanged_)) continue;
        wire::ControlState& state = changes.controls.emplace_back();
        control->describe(state);
        const RECT& rect = control->place();
        const POINT origin = pane ? POINT{pane->place().left, pane->place().top} : POINT();
        state.place = rectAt(origin.x + rect.left, origin.y + rect.top, rect.width(), rect.height());
        state.visible = control->isVisible() && control->parent_->isVisible();
        state.enabled = control->isEnabled();
    }
    for (const auto& control : controls_) control->isChanged_ = control->parent_->isChanged_ = false;
    hasChanges_ = false;
    return changes;
}

// Handles the view's events. If the callback for an event shows another dialog, that dialog's message loop
// calls this function again: further events then wait until the callback has returned.
void Dialog::handleWaitingEvents() {
    if (std::exchange(isHandlingEvents_, true)) return;
    while (!result_) {
        const std::optional<wire::Event> event = inbox_->take();
        if (!event) break;
        handle(*event);
        removed_.clear();
    }
    isHandlingEvents_ = false;
    sendChanges();
}

void Dialog::handle(const wire::Event& event) {
    using enum wire::EventKind;
    if (event.kind == viewLost) {
        lackedUser_ = true;
        return endDialog(dialogId::cancel);
    }
    if (event.kind == closed) return onCancel();
    if (event.kind == placed) place_ = event.place;
    if (!event.key) return onWindowEvent(event);

    const auto found = std::ranges::find(controls_, event.key, &Control::key_);
    if (found == controls_.end()) return;
    Control& control = **found;
    // Makes the view undo the change: the user was faster than the update that disabled or hid the control.
    if (!canBeUsed(control)) return control.valueChanged();
    // The user's input is for a value that code has replaced since. Ignores a text, date or time, because the
    // view now shows the new value, and OK must never take a value that isn't visible. Accepts a selection,
    // and makes the view show it again.
    if (event.valueVersion != control.valueVersion_) {
        if (event.kind == textChanged || event.kind == picked) return;
        if (event.kind == selected) control.valueChanged();
    }
    if (event.kind == clicked && control.kind() == ControlKind::radio) {
        for (const auto& other : controls_) {
            if (other->kind() == ControlKind::radio && other->parent_ == control.parent_ &&
                other.get() != &control)
                dynamic_cast<CheckBox&>(*other).setChecked(false);
        }
    }
    control.handle(event);
}

}  // namespace varnock
