// A question may appear while the user is writing in another program. Until they pause, their keys were meant
// for that.
#pragma once

#include <QApplication>
#include <QDialog>
#include <QElapsedTimer>
#include <QTimer>

namespace varnock::dialogs {

// Watches all events of the program.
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
                    hasKeyboard_ = isPainted_ = false;
                    lastTurnedDown_ = 0;
                }
                return false;
            }
            // On a busy desktop it takes long until the question is in sight and has the keyboard.
            case QEvent::WindowActivate:
            case QEvent::Paint:
                if (pause_.isValid() && qobject_cast<QDialog*>(watched) &&
                    !std::exchange(event->type() == QEvent::Paint ? isPainted_ : hasKeyboard_, true)) {
                    QTimer::singleShot(0, this, [this] {
                        if (pause_.isValid()) pause_.start();
                    });
                }
                return false;
            case QEvent::MouseButtonPress:
                pause_.invalidate();
                lastInput_.start();
                return false;
            case QEvent::ShortcutOverride:
            case QEvent::KeyPress:
            case QEvent::InputMethod:
                if (!isWrittenOn(*event)) {
                    pause_.invalidate();
                    lastInput_.start();
                    return false;
                }
                event->accept();
                if (event->type() == QEvent::ShortcutOverride) QApplication::beep();
                return true;
            default:
                return false;
        }
    }

    // Between two keys the time counts at which they were pressed, since this program may be slow itself.
    bool isWrittenOn(const QEvent& event) {
        if (!pause_.isValid()) return false;
        // None for what an input method has composed.
        const quint64 time = event.isInputEvent() ? static_cast<const QInputEvent&>(event).timestamp() : 0;
        const bool hasPaused = time && lastTurnedDown_ ? time - lastTurnedDown_ >= shortestPause
                                                       : pause_.hasExpired(shortestPause);
        if (hasPaused) return false;
        pause_.start();
        lastTurnedDown_ = time;
        return true;
    }

    // In milliseconds.
    static constexpr int shortestPause = 500;
    // Who has just answered one question is ready for the next.
    static constexpr int timeToNextQuestion = 2000;

    QElapsedTimer pause_;  // valid while keys are turned down
    bool hasKeyboard_ = false;
    bool isPainted_ = false;
    quint64 lastTurnedDown_ = 0;
    QElapsedTimer lastInput_;
};

}  // namespace varnock::dialogs
