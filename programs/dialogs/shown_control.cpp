// Labels, frames, pictures and buttons.
#include "shown_control.h"

#include <QCheckBox>
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QRadioButton>
#include <bit>

#include "icons.h"

namespace varnock::dialogs {

ShownControl::~ShownControl() {
    // A parent widget may have deleted the widget already; the QPointer is null then.
    if (!widget_) return;
    // Deletes the widget later, because it may still be handling an event.
    widget_->hide();
    widget_->deleteLater();
}

// Takes over a state from the library. The order matters: show() reads state() and hasStyle(), so
// the new state is stored first, and the value versions have to be compared before that.
void ShownControl::apply(const wire::ControlState& state) {
    const bool hasNewValue = state.valueVersion != state_.valueVersion;
    state_ = state;
    // The stored copy does without the items; show() still gets them from the argument.
    state_.items.reset();
    // Setting values can make widgets emit the same signals as the user's actions. While this is
    // set, send() drops them, so the library doesn't get its own changes back.
    isApplying_ = true;
    show(state, hasNewValue);
    widget_->setEnabled(state.enabled);
    widget_->setVisible(state.visible);
    isApplying_ = false;
}

void ShownControl::send(wire::EventKind kind, LONG first, LONG second, const QString& text) const {
    if (isApplying_) return;
    // The event names the value version last applied here, so it can be matched with the value
    // that the user saw.
    sendEvent({kind, window_, state_.key, first, second, text.toStdU16String(), {}, state_.valueVersion});
}

namespace {

class ShownLabel final : public ShownControl {
public:
    ShownLabel(DWORD window, QLabel* label) : ShownControl(window, label), label_(*label) {
        // Prompts come from report files, and must never be taken for markup.
        label_.setTextFormat(Qt::PlainText);
    }

private:
    void show(const wire::ControlState& state, bool) override {
        using namespace wire::style;
        // Less room than two lines counts as one line, which isn't wrapped: with a line height of
        // 13, that is a height up to 25.
        const bool isOneLine = state.place.height() < 2 * label_.fontMetrics().height();
        const Qt::Alignment across = hasStyle(centred) ? Qt::AlignHCenter
                                     : hasStyle(right) ? Qt::AlignRight
                                                       : Qt::AlignLeft;
        label_.setAlignment(across | (hasStyle(bordered) ? Qt::AlignVCenter : Qt::AlignTop));
        label_.setFrameStyle(hasStyle(bordered) ? int{QFrame::StyledPanel} : int{QFrame::NoFrame});
        label_.setWordWrap(!isOneLine);
        QFont font = label_.font();
        font.setBold(hasStyle(bold));
        // Has to come before hasRoom(), because bold text is wider and wraps sooner.
        label_.setFont(font);
        const QString text = toQt(state.text);
        const bool isWhole = isOneLine || hasRoom(text);
        label_.setText(isWhole ? text : beginningOf(text));
        label_.setToolTip(isWhole ? QString() : plainTip(text));
    }

    bool hasRoom(const QString& text) const {
        const QRect room(0, 0, state().place.width(), state().place.height());
        return label_.fontMetrics().boundingRect(room, Qt::TextWordWrap, text).height() <= room.height();
    }
    // Returns as much of the text as fits, with an ellipsis at the end.
    QString beginningOf(const QString& text) const {
        const auto cut = [&](qsizetype length) { return text.left(length) + QChar(0x2026); };
        qsizetype length = 0;
        // Searches by halving steps, from a power of two at least as long as the text. If 6 of 10
        // characters fit, 16 and 8 fail, 4 and then 2 are added, and 1 fails, which leaves 6. The
        // whole text isn't tried, since the caller found that it doesn't fit.
        for (auto step = static_cast<qsizetype>(std::bit_ceil(static_cast<std::size_t>(text.size())));
             step > 0; step /= 2) {
            if (length + step < text.size() && hasRoom(cut(length + step))) length += step;
        }
        return cut(length);
    }

    QLabel& label_;
};

class ShownPicture final : public ShownControl {
public:
    ShownPicture(DWORD window, QLabel* label) : ShownControl(window, label), label_(*label) {
        label_.setAlignment(Qt::AlignCenter);
    }

private:
    void show(const wire::ControlState& state, bool) override {
        QPixmap picture = iconOf(state.icon).pixmap(32);
        if (!state.png.empty())
            picture.loadFromData(state.png.data(), static_cast<uint>(state.png.size()), "PNG");
        label_.setPixmap(picture);
    }

    QLabel& label_;
};

// A thin outline around other controls, with a title in it. If it is less than a line high, only a horizontal
// line.
class Outline final : public QWidget {
public:
    explicit Outline(QWidget* parent) : QWidget(parent) { setAttribute(Qt::WA_TransparentForMouseEvents); }

    QString title;

private:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setPen(palette().color(QPalette::Mid));
        const int line = fontMetrics().height();
        if (height() < line) return painter.drawLine(0, 0, width(), 0);
        // Runs through the middle of the title's line. With a line of 14 and a height of 60, the
        // top edge is at 7 and the bottom edge at 59, the last row inside the widget.
        painter.drawRect(0, line / 2, width() - 1, height() - line / 2 - 1);
        if (title.isEmpty()) return;
        const QRect place(7, 0, fontMetrics().horizontalAdvance(title) + 6, line);
        // Wipes out the outline behind the title, with 3 pixels to spare on both sides.
        painter.fillRect(place, palette().window());
        painter.setPen(palette().color(QPalette::WindowText));
        painter.drawText(place, Qt::AlignCenter, title);
    }
};

class ShownOutline final : public ShownControl {
public:
    ShownOutline(DWORD window, Outline* outline) : ShownControl(window, outline), outline_(*outline) {}

private:
    void show(const wire::ControlState& state, bool) override {
        outline_.title = toQt(state.text);
        outline_.setAccessibleName(outline_.title);
        // Puts the outline beneath its sibling widgets, or it might paint over controls that were
        // made before it.
        outline_.lower();
        outline_.update();
    }

    Outline& outline_;
};

class ShownButton final : public ShownControl {
public:
    ShownButton(DWORD window, QAbstractButton* button) : ShownControl(window, button), button_(*button) {
        connect(button, &QAbstractButton::clicked, this, [this] { send(wire::EventKind::clicked); });
    }

private:
    void show(const wire::ControlState& state, bool hasNewValue) override {
        button_.setText(toQt(state.text));
        button_.setLayoutDirection(hasStyle(wire::style::boxAtRight) ? Qt::RightToLeft : Qt::LeftToRight);
        // Adds a left-to-right mark, so that a colon at the end doesn't move to the other side with the box.
        if (hasStyle(wire::style::boxAtRight)) button_.setText(button_.text() + QChar(0x200E));
        auto* push = qobject_cast<QPushButton*>(&button_);
        if (push && hasStyle(wire::style::isDefault)) push->setDefault(true);
        // Plain buttons have no value. A check box keeps what the user set unless the library sent
        // a new value, while a radio button takes its number from each state.
        if (state.kind == wire::ControlKind::button ||
            (!hasNewValue && state.kind == wire::ControlKind::check))
            return;
        // Prevents Qt from clearing all other radio buttons of the window, even those on other pages.
        const bool isExclusive = button_.autoExclusive();
        // While this is on, Qt would also refuse to clear the checked button.
        button_.setAutoExclusive(false);
        // Needed for a check box in the form of a push button, which isn't checkable by default.
        button_.setCheckable(true);
        button_.setChecked(state.number != 0);
        button_.setAutoExclusive(isExclusive);
    }

    QAbstractButton& button_;
};

}  // namespace

// Chooses the widget for a kind. Kinds without a case become labels, and TemplateWindow::arrange
// relies on this when it casts the widget of a `label` to QLabel.
std::unique_ptr<ShownControl> makeControl(DWORD window, const wire::ControlState& state, QWidget* parent) {
    using enum wire::ControlKind;
    switch (state.kind) {
        case group:
        case frame:
            return std::make_unique<ShownOutline>(window, new Outline(parent));
        case picture:
            return std::make_unique<ShownPicture>(window, new QLabel(parent));
        case check:
            // With the push style, a check box falls through and becomes a push button;
            // ShownButton handles both.
            if (!(state.style & wire::style::pushLike))
                return std::make_unique<ShownButton>(window, new QCheckBox(parent));
            [[fallthrough]];
        case button:
            return std::make_unique<ShownButton>(window, new QPushButton(parent));
        case radio:
            return std::make_unique<ShownButton>(window, new QRadioButton(parent));
        case edit:
        case combo:
            return makeTextControl(window, state, parent);
        case list:
        case columnList:
        case tree:
            return makeListControl(window, parent);
        case datePicker:
        case timePicker:
            return makePicker(window, parent);
        default:
            return std::make_unique<ShownLabel>(window, new QLabel(parent));
    }
}

}  // namespace varnock::dialogs
