/*
 * Asks the X server whether a window number is in use, and if so wraps that foreign window in a
 * QWindow that a dialog can have as its transient parent.
 */
#include "host_window.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <QWidget>
#include <QWindow>
#include <cstdlib>

namespace varnock::dialogs {

bool isHostWindow(LONG window) {
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11 || window == 0) return false;
    xcb_connection_t* display = x11->connection();
    xcb_generic_error_t* error = nullptr;
    auto* attributes = xcb_get_window_attributes_reply(
        display, xcb_get_window_attributes(display, static_cast<xcb_window_t>(window)), &error);
    const bool isThere = attributes != nullptr;
    std::free(attributes);
    std::free(error);
    return isThere;
}

bool makeTransientFor(QWidget& dialog, LONG window) {
    QWindow* host = isHostWindow(window) ? QWindow::fromWinId(static_cast<xcb_window_t>(window)) : nullptr;
    if (!host) return false;
    // Ties the wrapper's life to the dialog's; the cast is needed because QWindow::setParent hides
    // the QObject one.
    static_cast<QObject*>(host)->setParent(&dialog);
    // Creates the native window, since windowHandle() is null before.
    dialog.winId();
    dialog.windowHandle()->setTransientParent(host);
    return true;
}

}  // namespace varnock::dialogs
