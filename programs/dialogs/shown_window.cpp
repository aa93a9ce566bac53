/*
 * Keeps dialogs on screen in step with the library's updates. ShownWindow::apply stores the new
 * state, removes, adds and updates controls, has the subclass arrange them, and then shows the
 * dialog if it isn't visible. TemplateWindow places the controls itself and sets tab order and
 * names for screen readers, while MessageWindow hands text and answers to a QMessageBox. Moves,
 * new sizes and a message's answers go back through sendEvent.
 */
#include "shown_window.h"

#include <QApplication>
#include <QLabel>
#include <QMessageBox>
#include <QPushButton>
#include <QScreen>
#include <QWindow>

#include <algorithm>

#include "host_window.h"

namespace varnock::dialogs {

ShownWindow::~ShownWindow() {
    if (!dialog_) return;
    dialog_->hide();
    QWidget* parent = dialog_->parentWidget();
    // Hands the activation back to the owner, except to one that apply() showed without taking the
    // focus.
    if (parent && !parent->testAttribute(Qt::WA_ShowWithoutActivating)) parent->activateWindow();
    dialog_->deleteLater();
}

std::unique_ptr<ShownControl> ShownWindow::addControl(const wire::ControlState& state) {
    return makeControl(window_, state, dialog_);
}

void ShownWindow::apply(const wire::WindowUpdate& update) {
    if (!dialog_) return;
    // The former state is kept for this call, because versions and the beep count have an effect
    // only when they differ from it.
    const wire::WindowState former = std::exchange(state_, update.state);
    dialog_->setWindowTitle(toQt(state_.caption));
    if (state_.isBusy)
        dialog_->setCursor(Qt::BusyCursor);
    else
        dialog_->unsetCursor();
    if (state_.beeps != former.beeps) QApplication::beep();
    // Comes before the additions, so that a key that is removed and sent again in one update gets
    // a new control.
    for (const DWORD key : update.removedKeys) controls_.erase(key);
    for (const wire::ControlState& state : update.controls) {
        auto found = controls_.find(state.key);
        if (found == controls_.end()) {
            std::unique_ptr<ShownControl> added = addControl(state);
            // MessageWindow returns null, because its box holds the buttons and text itself,
            // without an entry in controls_.
            if (!added) continue;
            found = controls_.emplace(state.key, std::move(added)).first;
        }
        found->second->apply(state);
    }
    // Comes after the controls have their states, since arranging reads their places and
    // visibility. Without a new place version, a dialog that the user moved stays put.
    arrange(state_, state_.placeVersion != former.placeVersion);

    if (!dialog_->isVisible()) {
        // Makes the dialog modal to its owner, which may be a window of the host.
        const bool hasOwner = dialog_->parentWidget() || makeTransientFor(*dialog_, state_.hostWindow);
        dialog_->setWindowModality(hasOwner ? Qt::WindowModal : Qt::NonModal);
        // The native window may exist already, made in makeTransientFor, so it gets the modality
        // directly too.
        if (QWindow* native = dialog_->windowHandle()) native->setModality(dialog_->windowModality());
        // Takes the keyboard focus only if code waits for an answer: the user may be typing in another
        // program, where a space must not press a button of this window.
        dialog_->setAttribute(Qt::WA_ShowWithoutActivating, !state_.asks);
        if (!state_.asks) {
            for (QPushButton* button : dialog_->findChildren<QPushButton*>()) {
                button->setAutoDefault(false);
                button->setFocusPolicy(Qt::NoFocus);
            }
        }
        dialog_->show();
        if (state_.asks) dialog_->activateWindow();
    }
    // Moves the focus on request and not with each update, which would pull it away from where the
    // user is typing.
    const auto focus = controls_.find(state_.focus);
    if (state_.focusVersion != former.focusVersion && state_.kind == wire::WindowKind::dialog &&
        focus != controls_.end()) {
        focus->second->takeFocus();
    }
}

namespace {

class PlacedDialog final : public Asking<QDialog> {
public:
    using Asking::Asking;

private:
    void moveEvent(QMoveEvent*) override { tellPlace(); }
    void resizeEvent(QResizeEvent* event) override {
        QDialog::resizeEvent(event);
        tellPlace();
    }
    void tellPlace() const {
        // Before the dialog is shown, its position means something only if move() set it, which Qt
        // marks with WA_Moved.
        if (!isVisible() && !testAttribute(Qt::WA_Moved)) return;
        sendEvent({.kind = wire::EventKind::placed,
                   .window = window_,
                   .place = {x(), y(), x() + width(), y() + height()}});
    }
};

// A dialog whose controls are placed by the library.
class TemplateWindow final : public ShownWindow {
public:
    TemplateWindow(DWORD window, PlacedDialog* dialog) : ShownWindow(window, dialog), dialog_(*dialog) {}

private:
    void arrange(const wire::WindowState& state, bool isMoved) override {
        if (isMoved) place(state);
        QWidget* last = nullptr;
        QLabel* label = nullptr;
        QString question;
        // The order of controls_ decides the tab order and which label belongs to which control.
        for (const auto& [key, control] : controls_) {
            QWidget* widget = control->widget();
            const RECT& at = control->state().place;
            widget->setGeometry(at.left, at.top, at.width(), at.height());
            if (control->state().kind == wire::ControlKind::label && !widget->isHidden()) {
                auto* text = static_cast<QLabel*>(widget);
                // A label without noPrefix waits in `label` for the next control. One with
                // noPrefix uses up a waiting label as its value, or else becomes the question for
                // the controls after it. So "Total:" followed by a noPrefix "12" names no control
                // and sets no question.
                if (!control->hasStyle(wire::style::noPrefix))
                    label = text;
                else if (!std::exchange(label, nullptr))  // a label's value isn't a question
                    question = toQt(control->state().text);
            }
            // Widgets that can't take the focus are skipped, so a picker's button between a label
            // and its field doesn't use up the label.
            if (widget->focusPolicy() == Qt::NoFocus) continue;
            if (last) QWidget::setTabOrder(last, widget);
            last = widget;
            if (widget->isHidden()) continue;
            nameFor(*widget, std::exchange(label, nullptr));
            if (!qobject_cast<QAbstractButton*>(widget)) widget->setAccessibleDescription(question);
        }
    }

    // Connects a label with the next control: its access key moves the focus there, and screen readers use
    // its text as the control's name.
    static void nameFor(QWidget& widget, QLabel* label) {
        if (!label) return;
        if (label->buddy() != &widget) label->setBuddy(&widget);
        // Sets the name of a list, because Qt doesn't take it from the label.
        if (qobject_cast<QAbstractItemView*>(&widget)) widget.setAccessibleName(label->text().remove(u'&'));
    }

    void place(const wire::WindowState& state) {
        QRect wanted(state.place.left, state.place.top, state.place.width(), state.place.height());
        const QScreen* screen = state.hasPosition ? QApplication::screenAt(wanted.center()) : nullptr;
        const QRect room = (screen ? screen : dialog_.screen())->availableGeometry();
        if (state.leastSize.cx > 0) {
            dialog_.setSizeGripEnabled(true);
            dialog_.setMinimumSize(state.leastSize.cx, state.leastSize.cy);
            dialog_.resize(wanted.size().boundedTo(room.size()));
        } else {
            dialog_.setFixedSize(wanted.size());
        }
        if (!state.hasPosition) return;
        // Keeps the dialog within the room. QRect::right() is the last pixel inside, hence the 1:
        // with a room from 0 to 1919, a dialog 400 wide that wants 1800 goes to 1520. If the
        // dialog is wider than the room, the outer maximum wins and its left edge stays in view.
        dialog_.move(std::max(room.left(), std::min(wanted.left(), room.right() + 1 - dialog_.width())),
                     std::max(room.top(), std::min(wanted.top(), room.bottom() + 1 - dialog_.height())));
    }

    PlacedDialog& dialog_;
};

// A message box. The library describes its message as a label, and its answers as buttons.
class MessageWindow final : public ShownWindow {
public:
    MessageWindow(DWORD window, QMessageBox* box) : ShownWindow(window, box), box_(*box) {
        box_.setTextFormat(Qt::PlainText);
    }

private:
    std::unique_ptr<ShownControl> addControl(const wire::ControlState& state) override {
        if (state.kind == wire::ControlKind::button) {
            QPushButton* button = box_.addButton(toQt(state.text), QMessageBox::ActionRole);
            if (state.style & wire::style::isDefault) box_.setDefaultButton(button);
            // Copies the window and key, so the handler doesn't need this object.
            QObject::connect(button, &QPushButton::clicked, [window = window_, key = state.key] {
                sendEvent({wire::EventKind::clicked, window, key});
            });
        } else {
            // Replaces the pair first; otherwise it would turn into two line breaks.
            box_.setText(
                toQt(state.text).replace(QStringLiteral("\r\n"), QStringLiteral("\n")).replace(u'\r', u'\n'));
            box_.setIcon(state.icon == wire::Icon::question  ? QMessageBox::Question
                         : state.icon == wire::Icon::warning ? QMessageBox::Warning
                         : state.icon == wire::Icon::error   ? QMessageBox::Critical
                                                             : QMessageBox::NoIcon);
        }
        return nullptr;
    }

    QMessageBox& box_;
};

}  // namespace

// Without a parent, apply() tries the host's window as the owner instead. Kinds other than dialogs
// and messages go to makeFileWindow.
std::unique_ptr<ShownWindow> makeWindow(const wire::WindowUpdate& first, QWidget* parent) {
    if (first.state.kind == wire::WindowKind::dialog)
        return std::make_unique<TemplateWindow>(first.window, new PlacedDialog(first.window, parent));
    if (first.state.kind == wire::WindowKind::message)
        return std::make_unique<MessageWindow>(first.window, new Asking<QMessageBox>(first.window, parent));
    return makeFileWindow(first, parent);
}

}  // namespace varnock::dialogs
