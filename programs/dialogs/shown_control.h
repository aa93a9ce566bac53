// A control in a dialog: shows the states that the library sends, and sends back what the user does.
#pragma once

#include <QAbstractItemView>
#include <QPointer>
#include <QWidget>
#include <memory>

#include "events.h"

namespace varnock::dialogs {

class ShownControl : public QObject {
public:
    ShownControl(DWORD window, QWidget* widget) : window_(window), widget_(widget) {}
    ~ShownControl() override;

    QWidget* widget() const { return widget_; }
    // The current state, without the control's items.
    const wire::ControlState& state() const { return state_; }
    bool hasStyle(DWORD style) const { return (state_.style & style) != 0; }

    void apply(const wire::ControlState& state);
    virtual void takeFocus() { widget_->setFocus(Qt::OtherFocusReason); }

protected:
    virtual void show(const wire::ControlState& state, bool hasNewValue) = 0;
    // Sends an event to the library, unless `show` caused it and not the user.
    void send(wire::EventKind kind, LONG first = 0, LONG second = 0, const QString& text = {}) const;

private:
    const DWORD window_;
    QPointer<QWidget> widget_;
    wire::ControlState state_;
    bool isApplying_ = false;
};

std::unique_ptr<ShownControl> makeControl(DWORD window, const wire::ControlState& state, QWidget* parent);
// Creates an edit field or a combo box.
std::unique_ptr<ShownControl> makeTextControl(DWORD window, const wire::ControlState& state, QWidget* parent);
// Creates a list or a tree.
std::unique_ptr<ShownControl> makeListControl(DWORD window, QWidget* parent);
// Creates a button that opens a calendar or a clock.
std::unique_ptr<ShownControl> makePicker(DWORD window, QWidget* parent);
// Returns markup that shows the text unchanged, because Qt might take the text itself for markup.
inline QString plainTip(const QString& text) {
    return QStringLiteral("<p style='white-space:pre-wrap'>%1</p>").arg(text.toHtmlEscaped());
}
// Shows the whole text of an item as a tool tip if the item is cut off.
void addTitleTips(QAbstractItemView& list);

}  // namespace varnock::dialogs
