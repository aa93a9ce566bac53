// An event filter for questions that appear while the user is typing in another program. It ignores keys,
// which were meant for that program, until the user pauses.
#pragma once

#include <QApplication>
#include <QDialog>
#include <QElapsedTimer>

namespace varnock::dialogs {

class TypingGuard final : public QObject {
public:
    explicit TypingGuard(QApplication& program) { program.installEventFilter(this); }

private:
    bool eventFilter(QObject* watched, QEvent* event) override {
        switch (event->type()) {
            case QEvent::Show: {
                const auto* dialog = qobject_cast<QDialog*>(watched);
                const bool asks = dialog && !dialog->testAttribute(Qt::WA_ShowWithoutActivating);
                const bool isUserHere = QApplication::activeWindow() ||
                                        (lastInput_.isValid() && !lastInput_.hasExpired(timeToNextQuestion));
                if (asks && !isUserHere) {
                    pause_.start();
                    hasKeyboard_ = false;
                }
                return false;
            }
            // Starts the pause again, because a busy desktop shows the question before it gives it the
            // keyboard focus.
            case QEvent::WindowActivate:
                if (pause_.isValid() && !std::exchange(hasKeyboard_, true)) pause_.start();
                return false;
            case QEvent::MouseButtonPress:
                pause_.invalidate();
                lastInput_.start();
                return false;
            case QEvent::ShortcutOverride:
            case QEvent::KeyPress:
            case QEvent::InputMethod:
                if (!pause_.isValid() || pause_.hasExpired(shortestPause)) {
                    pause_.invalidate();
                    lastInput_.start();
                    return false;
                }
                pause_.start();
                event->accept();
                if (event->type() == QEvent::ShortcutOverride) QApplication::beep();
                return true;
            default:
                return false;
        }
    }

    // In milliseconds.
    static constexpr int shortestPause = 500;
    // For so long after an answer, the next question accepts keys at once, because the user is ready for it.
    static constexpr int timeToNextQuestion = 2000;

    QElapsedTimer pause_;  // valid while keys are ignored
    bool hasKeyboard_ = false;
    QElapsedTimer lastInput_;
};

}  // namespace varnock::dialogs
