// An open window. It never closes by itself: it sends the user's wish to the library, which decides.
#pragma once

#include <QDialog>
#include <QKeyEvent>
#include <map>

#include "shown_control.h"

namespace varnock::dialogs {

// A Qt dialog that lets the library decide whether it closes.
template <class Base>
class Asking : public Base {
public:
    Asking(DWORD window, QWidget* parent) : Base(parent), window_(window) {}

    void reject() override { sendEvent({wire::EventKind::closed, window_}); }
    void done(int) override {}

protected:
    void closeEvent(QCloseEvent* event) override {
        event->ignore();
        reject();
    }
    void keyPressEvent(QKeyEvent* press) override {
        if (press->matches(QKeySequence::Cancel))
            reject();
        else
            Base::keyPressEvent(press);
    }

    const DWORD window_;
};

class ShownWindow {
public:
    ShownWindow(DWORD window, QDialog* dialog) : window_(window), dialog_(dialog) {}
    virtual ~ShownWindow();

    // Null if the parent window has been deleted, and the dialog with it.
    QWidget* widget() const { return dialog_; }
    void apply(const wire::WindowUpdate& update);

protected:
    using Controls = std::map<DWORD, std::unique_ptr<ShownControl>>;

    // Returns the new control, or null if it needs no widget of its own.
    virtual std::unique_ptr<ShownControl> addControl(const wire::ControlState& state);
    // Runs after each update, when the controls have their new states.
    virtual void arrange(const wire::WindowState&, bool /*isMoved*/) {}

    const DWORD window_;
    Controls controls_;

private:
    QPointer<QDialog> dialog_;
    wire::WindowState state_;
};

std::unique_ptr<ShownWindow> makeWindow(const wire::WindowUpdate& first, QWidget* parent);
std::unique_ptr<ShownWindow> makeFileWindow(const wire::WindowUpdate& first, QWidget* parent);

}  // namespace varnock::dialogs
