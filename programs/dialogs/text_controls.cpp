// Edit fields and combo boxes.
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QListView>
#include <QMenu>
#include <QPlainTextEdit>
#include <QScrollBar>

#include <algorithm>
#include <functional>

#include "icons.h"
#include "shown_control.h"

namespace varnock::dialogs {

namespace {

constexpr int longestTypedText = 32767;

std::optional<wire::Key> editingKeyOf(int key) {
    switch (key) {
        case Qt::Key_Left:
            return wire::Key::left;
        case Qt::Key_Right:
            return wire::Key::right;
        case Qt::Key_Home:
            return wire::Key::home;
        case Qt::Key_End:
            return wire::Key::end;
        case Qt::Key_Delete:
            return wire::Key::erase;
        case Qt::Key_Backspace:
            return wire::Key::backspace;
        case Qt::Key_Escape:
            return wire::Key::escape;
        default:
            return {};
    }
}

class ShownText : public ShownControl {
public:
    ShownText(DWORD window, QWidget* widget) : ShownControl(window, widget) {
        widget->installEventFilter(this);
    }

    void takeFocus() override {
        ShownControl::takeFocus();
        showSelection();
    }

protected:
    // Sets the edit field, which is null for a combo box with only a list.
    void setField(QLineEdit* field) {
        if (std::exchange(field_, field) == field || !field) return;
        if (field != widget()) field->installEventFilter(this);
        connect(field, &QLineEdit::textEdited, this, [this](const QString& text) {
            if (isForModel())
                passToModel(text);
            else
                send(wire::EventKind::textChanged, 0, 0, text);
        });
    }

    void showField(bool hasNewValue) {
        if (!field_) return;
        field_->setEchoMode(hasStyle(wire::style::password) ? QLineEdit::Password : QLineEdit::Normal);
        field_->setReadOnly(hasStyle(wire::style::readOnly));
        field_->setAlignment(hasStyle(wire::style::right) ? Qt::AlignRight : Qt::AlignLeft);
        if (hasNewValue) showText();
    }

    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::FocusIn && watched == widget()) send(wire::EventKind::focused);
        if (event->type() == QEvent::KeyPress && isAccessKey(*static_cast<QKeyEvent*>(event))) return true;
        if (!field_ || !isForModel()) return false;
        if (event->type() == QEvent::KeyPress) return passToModel(*static_cast<QKeyEvent*>(event));
        if (event->type() == QEvent::MouseButtonRelease && watched == field_) sendSelection();
        if (event->type() == QEvent::ContextMenu && watched == field_) {
            showMenu(static_cast<QContextMenuEvent*>(event)->globalPos());
            return true;
        }
        if (event->type() != QEvent::InputMethod) return false;
        const QString characters = static_cast<QInputMethodEvent*>(event)->commitString();
        if (!characters.isEmpty()) sendKey(wire::Key::character, false, characters);
        return true;
    }

private:
    // Access keys are ignored here, because Qt would type the letter if the key's control is disabled.
    static bool isAccessKey(const QKeyEvent& press) {
        return press.modifiers().testFlag(Qt::AltModifier) && hasCharacter(press);
    }
    static bool hasCharacter(const QKeyEvent& press) {
        return !press.text().isEmpty() && press.text().front().isPrint();
    }

    bool isForModel() const { return hasStyle(wire::style::keysToModel); }

    void showText() {
        field_->setText(toQt(state().text));
        if (widget()->hasFocus())
            showSelection();
        else
            field_->home(false);
    }

    void showSelection() {
        if (!field_) return;
        field_->setCursorPosition(state().selectionStart);
        field_->cursorForward(true, state().selectionEnd - state().selectionStart);
    }

    void sendSelection() {
        const int caret = field_->cursorPosition();
        const int start = field_->selectionStart();
        const int other = !field_->hasSelectedText() ? caret
                          : start == caret           ? field_->selectionEnd()
                                                     : start;
        send(wire::EventKind::textSelected, other, caret);
    }

    // Shows Qt's own menu. Tells the library if a command such as "Select All" has changed the selection.
    void showMenu(const QPoint& position) {
        QMenu* menu = field_->createStandardContextMenu();
        menu->setAttribute(Qt::WA_DeleteOnClose);
        for (QAction* action : menu->actions()) {
            // Uses the signals of the actions, because they arrive after the command has run, unlike the
            // menu's own signal.
            connect(action, &QAction::triggered, this, [this, former = field_->selectedText().size()] {
                if (field_->selectedText().size() != former) sendSelection();
            });
        }
        menu->popup(position);
    }

    void sendKey(wire::Key key, bool withShift = false, const QString& characters = {}) {
        send(wire::EventKind::key, static_cast<LONG>(key), withShift, characters);
    }

    // Returns false for keys that don't change the text, such as Tab and Enter.
    bool passToModel(const QKeyEvent& press) {
        if (press.matches(QKeySequence::Paste)) {
            send(wire::EventKind::pasted, 0, 0, QApplication::clipboard()->text().left(longestTypedText));
        } else if (press.matches(QKeySequence::Cut)) {
            field_->copy();
            sendKey(wire::Key::erase);
        } else if (press.matches(QKeySequence::SelectAll)) {
            field_->selectAll();
            sendSelection();
        } else if (press.modifiers() & Qt::AltModifier) {
            return false;
        } else if (const std::optional<wire::Key> key = editingKeyOf(press.key())) {
            sendKey(*key, press.modifiers().testFlag(Qt::ShiftModifier));
        } else if (hasCharacter(press)) {
            sendKey(wire::Key::character, false, press.text());
        } else {
            return press.matches(QKeySequence::Undo) || press.matches(QKeySequence::Redo);
        }
        return true;
    }

    // Sends the library a change made by a menu, the middle mouse button or dropped text.
    void passToModel(const QString& edited) {
        const QString former = toQt(state().text);
        const auto first = std::mismatch(former.begin(), former.end(), edited.begin(), edited.end());
        const auto last =
            std::mismatch(std::reverse_iterator(former.end()), std::reverse_iterator(first.first),
                          std::reverse_iterator(edited.end()), std::reverse_iterator(first.second));
        const QString added(first.second, last.second.base() - first.second);
        if (former != edited) {
            send(wire::EventKind::textSelected, static_cast<LONG>(first.first - former.begin()),
                 static_cast<LONG>(last.first.base() - former.begin()));
            if (added.isEmpty())
                sendKey(wire::Key::erase);
            else
                send(wire::EventKind::pasted, 0, 0, added.left(longestTypedText));
        }
        showText();
    }

    QPointer<QLineEdit> field_;
};

class ShownEdit final : public ShownText {
public:
    ShownEdit(DWORD window, QLineEdit* field) : ShownText(window, field) { setField(field); }

private:
    void show(const wire::ControlState&, bool hasNewValue) override { showField(hasNewValue); }
};

// A read-only text of several lines.
class ShownLines final : public ShownControl {
public:
    ShownLines(DWORD window, QPlainTextEdit* lines) : ShownControl(window, lines), lines_(*lines) {
        lines_.setReadOnly(true);
    }

private:
    void show(const wire::ControlState& state, bool hasNewValue) override {
        if (hasNewValue) lines_.setPlainText(toQt(state.text));
    }

    QPlainTextEdit& lines_;
};

class DropDownBox final : public QComboBox {
public:
    explicit DropDownBox(QWidget* parent) : QComboBox(parent) {
        auto* list = new QListView;
        list->setUniformItemSizes(true);
        addTitleTips(*list);
        setView(list);
        // Shows a list with a scroll bar instead of a menu as high as the screen.
        setStyleSheet(QStringLiteral("QComboBox { combobox-popup: 0; }"));
        list->setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
        setMaxVisibleItems(15);
        setInsertPolicy(NoInsert);
        setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    }

    std::function<void()> onDropDown;
    int leastListWidth = 0;

private:
    void showPopup() override {
        onDropDown();
        constexpr int widestList = 600;
        const int needed = view()->sizeHintForColumn(0) + view()->verticalScrollBar()->sizeHint().width();
        view()->setMinimumWidth(std::min(std::max(leastListWidth, needed), widestList));
        QComboBox::showPopup();
    }
};

class ShownCombo final : public ShownText {
public:
    ShownCombo(DWORD window, DropDownBox* box) : ShownText(window, box), box_(*box) {
        box_.onDropDown = [this] { send(wire::EventKind::droppedDown); };
        box_.view()->installEventFilter(this);
        connect(box, &QComboBox::activated, this,
                [this](int index) { send(wire::EventKind::selected, index); });
    }

private:
    void show(const wire::ControlState& state, bool hasNewValue) override {
        box_.setEditable(!hasStyle(wire::style::listOnly));
        if (box_.isEditable()) box_.setCompleter(nullptr);
        setField(box_.lineEdit());
        if (state.items) {
            box_.clear();
            for (const wire::Item& item : *state.items) box_.addItem(iconOf(item.icon), toQt(item.text));
        }
        box_.leastListWidth = state.itemWidth;
        if (hasNewValue) box_.setCurrentIndex(state.number);
        showField(hasNewValue);
    }

    // Ignores the key press that closes the list: on Wayland it also reaches the box, where it would end the
    // dialog.
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched == box_.view()) {
            if (event->type() == QEvent::ShortcutOverride)
                lastInList_ = static_cast<QKeyEvent*>(event)->timestamp();
            return false;
        }
        if (event->type() == QEvent::KeyPress && lastInList_ == static_cast<QKeyEvent*>(event)->timestamp()) {
            lastInList_.reset();
            return true;
        }
        return ShownText::eventFilter(watched, event);
    }

    DropDownBox& box_;
    std::optional<quint64> lastInList_;
};

}  // namespace

std::unique_ptr<ShownControl> makeTextControl(DWORD window, const wire::ControlState& state,
                                              QWidget* parent) {
    if (state.kind == wire::ControlKind::combo)
        return std::make_unique<ShownCombo>(window, new DropDownBox(parent));
    if (state.style & wire::style::multiLine)
        return std::make_unique<ShownLines>(window, new QPlainTextEdit(parent));
    return std::make_unique<ShownEdit>(window, new QLineEdit(parent));
}

}  // namespace varnock::dialogs
