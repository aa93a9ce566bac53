// Buttons that open a calendar or a clock, so that users needn't type a date or a time.
#include <QBoxLayout>
#include <QButtonGroup>
#include <QCalendarWidget>
#include <QGridLayout>
#include <QMenu>
#include <QToolButton>
#include <QWidgetAction>

#include "icons.h"
#include "shown_control.h"

namespace varnock::dialogs {

namespace {

// Counts days from 1 January 1970: 0 is that day, 31 is 1 February. addCalendar turns a picked
// date back with daysTo.
QDate dateOf(LONG days) {
    return QDate(1970, 1, 1).addDays(days);
}

class ShownPicker final : public ShownControl {
public:
    ShownPicker(DWORD window, QToolButton* button) : ShownControl(window, button), button_(*button) {
        // Leaves the keyboard focus in the edit field.
        button_.setFocusPolicy(Qt::NoFocus);
        button_.setPopupMode(QToolButton::InstantPopup);
        button_.setStyleSheet(QStringLiteral("QToolButton::menu-indicator { image: none; }"));
        button_.setMenu(new QMenu(button));
        connect(button_.menu(), &QMenu::aboutToShow, this, [this] {
            // Builds the panel anew at each opening, so that it shows the value and limits of the
            // latest state. Clearing deletes the former action, and with it its panel.
            button_.menu()->clear();
            if (isDate())
                addCalendar();
            else
                addClock();
        });
    }

private:
    bool isDate() const { return state().kind == wire::ControlKind::datePicker; }

    void show(const wire::ControlState& state, bool) override {
        button_.setIcon(iconOf(isDate() ? wire::Icon::calendar : wire::Icon::clock));
        button_.setToolTip(toQt(state.text));
        button_.setAccessibleName(toQt(state.text));
    }

    void drop(QWidget* panel) {
        auto* action = new QWidgetAction(button_.menu());
        action->setDefaultWidget(panel);
        button_.menu()->addAction(action);
    }

    void addCalendar() {
        auto* calendar = new QCalendarWidget;
        calendar->setDateRange(dateOf(state().least), dateOf(state().most));
        calendar->setSelectedDate(dateOf(state().number));
        const auto take = [this](QDate date) {
            send(wire::EventKind::picked, static_cast<LONG>(dateOf(0).daysTo(date)));
            button_.menu()->close();
        };
        connect(calendar, &QCalendarWidget::clicked, this, take);
        connect(calendar, &QCalendarWidget::activated, this, take);
        drop(calendar);
    }

    // Shows the hours, and below them the minutes of the chosen hour.
    void addClock() {
        auto* clock = new QWidget;
        auto* rows = new QVBoxLayout(clock);
        // Cuts off the minutes: 45000 seconds, half past twelve, become 43200, and hour 12 is
        // marked.
        hour_ = state().number / anHour * anHour;
        rows->addLayout(makeGrid(6, 24, hour_ / anHour, [this](QToolButton& button, int hour) {
            button.setText(QLocale().toString(QTime(hour, 0), QLocale::ShortFormat));
            // Leaves an hour enabled if a part of it lies within the limits. With the least time
            // at 30600, half past eight, hour 8 ends at 32400 and stays enabled, while hour 7 ends
            // at 28800 and doesn't.
            button.setEnabled((hour + 1) * anHour > state().least && hour * anHour <= state().most);
            // Sends the full hour at once and keeps the menu open, so that a minute can follow.
            connect(&button, &QToolButton::clicked, this,
                    [this, hour] { send(wire::EventKind::picked, hour_ = hour * anHour); });
        }));
        // No index equals -1, so no minute starts out marked.
        rows->addLayout(makeGrid(12, 60, -1, [this](QToolButton& button, int minute) {
            button.setText(QStringLiteral(":%L1").arg(minute, 2, 10, QChar(u'0')));
            connect(&button, &QToolButton::clicked, this, [this, minute] {
                // With hour_ at 43200, minute 45 sends 45900, and the menu closes as the time is
                // complete.
                send(wire::EventKind::picked, hour_ + minute * 60);
                button_.menu()->close();
            });
        }));
        drop(clock);
    }

    template <class SetUp>
    static QGridLayout* makeGrid(int columns, int count, int chosen, const SetUp& setUp) {
        auto* grid = new QGridLayout;
        // Makes the buttons of one grid exclusive, so marking an hour unmarks the former one and
        // leaves the minutes alone.
        auto* group = new QButtonGroup(grid);
        grid->setSpacing(0);
        for (int index = 0; index < count; ++index) {
            auto* button = new QToolButton;
            button->setAutoRaise(true);
            button->setCheckable(true);
            button->setChecked(index == chosen);
            button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
            group->addButton(button);
            setUp(*button, index);
            // Fills row by row: in six columns, index 13 goes to row 2, column 1, both counted
            // from 0.
            grid->addWidget(button, index / columns, index % columns);
        }
        return grid;
    }

    static constexpr LONG anHour = 3600;

    // The chosen hour in seconds since midnight, to which the minute buttons add.
    LONG hour_ = 0;
    QToolButton& button_;
};

}  // namespace

std::unique_ptr<ShownControl> makePicker(DWORD window, QWidget* parent) {
    return std::make_unique<ShownPicker>(window, new QToolButton(parent));
}

}  // namespace varnock::dialogs
