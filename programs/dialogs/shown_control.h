// The widget of one control: it takes the model's states, and tells what the user does.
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
    // Without its items.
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
// Edit fields and combo boxes.
std::unique_ptr<ShownControl> makeTextControl(DWORD window, const wire::ControlState& state, QWidget* parent);
// Lists and trees.
std::unique_ptr<ShownControl> makeListControl(DWORD window, QWidget* parent);
// Buttons that drop a calendar or a clock.
std::unique_ptr<ShownControl> makePicker(DWORD window, QWidget* parent);
// Returns markup that shows the text unchanged, because Qt might take the text itself for markup.
inline QString plainTip(const QString& text) {
    return QStringLiteral("<p style='white-space:pre-wrap'>%1</p>").arg(text.toHtmlEscaped());
}
// Shows the whole text of an item that is cut.
void addTitleTips(QAbstractItemView& list);

}  // namespace varnock::dialogs
