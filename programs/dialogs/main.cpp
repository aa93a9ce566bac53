// Shows the dialogs of the library that started this program. The library describes each dialog by its
// controls. Standard input is the socket to the library, and the program ends when the library closes it.
#include <sys/socket.h>
#include <unistd.h>

#include <QApplication>
#include <QSocketNotifier>
#include <map>

#include "host_window.h"
#include "platform/ui/wire_frames.h"
#include "shown_window.h"
#include "typing_guard.h"

namespace varnock::dialogs {

void sendEvent(wire::Event event) {
    std::string bytes;
    wire::FrameWriter::write(std::move(event), bytes);
    for (std::string_view rest = bytes; !rest.empty();) {
        const ssize_t sent = ::send(STDIN_FILENO, rest.data(), rest.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno != EINTR) ::_exit(EXIT_SUCCESS);
        if (sent > 0) rest.remove_prefix(static_cast<std::size_t>(sent));
    }
}

namespace {

class Server {
public:
    void receive() {
        char part[65536];
        const ssize_t size = ::recv(STDIN_FILENO, part, sizeof part, MSG_DONTWAIT);
        if (size < 0 && (errno == EAGAIN || errno == EINTR)) return;
        if (size <= 0) ::_exit(EXIT_SUCCESS);
        incoming_.append(part, static_cast<std::size_t>(size));
        for (wire::Request request;;) {
            const auto result = wire::FrameReader::take(incoming_, wire::maxRequestLength, request);
            if (result == wire::FrameReader::Result::incomplete) return;
            if (result == wire::FrameReader::Result::malformed) ::_exit(EXIT_FAILURE);
            for (const wire::WindowUpdate& update : request.updates) apply(update);
            for (const LONG window : request.hostWindowsToCheck)
                sendEvent({wire::EventKind::hostWindowChecked, 0, 0, window, isHostWindow(window)});
        }
    }

private:
    void apply(const wire::WindowUpdate& update) {
        if (update.isClosed) {
            windows_.erase(update.window);
            return;
        }
        std::unique_ptr<ShownWindow>& window = windows_[update.window];
        if (!window) {
            const auto parent = windows_.find(update.state.parent);
            window = makeWindow(update, parent == windows_.end() ? nullptr : parent->second->widget());
        }
        window->apply(update);
    }

    std::string incoming_;
    std::map<DWORD, std::unique_ptr<ShownWindow>> windows_;
};

// Exits on a fatal message: without a display, Qt would abort and leave a core file.
void endQuietlyWhenFatal(QtMsgType type, const QMessageLogContext&, const QString&) {
    if (type == QtFatalMsg) ::_exit(EXIT_FAILURE);
}

// Ignores QT_QPA_PLATFORM if the host chose a platform without a screen for its own use of Qt: dialogs there
// would wait for ever.
void insistOnScreen() {
    const QByteArray platforms = qgetenv("QT_QPA_PLATFORM");
    for (const QByteArray& platform : platforms.split(';')) {
        if (!platform.startsWith("xcb") && !platform.startsWith("wayland")) qunsetenv("QT_QPA_PLATFORM");
    }
}

}  // namespace

}  // namespace varnock::dialogs

int main(int argc, char** argv) {
    using namespace varnock;
    qInstallMessageHandler(dialogs::endQuietlyWhenFatal);
    dialogs::insistOnScreen();
    QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    QApplication::setStyle(QStringLiteral("Fusion"));
    // The font that the dialog units are made for.
    QFont font(QStringLiteral("Liberation Sans"));
    font.setPixelSize(11);
    QApplication::setFont(font);

    const dialogs::TypingGuard guard(application);
    dialogs::Server server;
    QSocketNotifier socket(STDIN_FILENO, QSocketNotifier::Read);
    QObject::connect(&socket, &QSocketNotifier::activated, [&server] { server.receive(); });
    dialogs::sendEvent({wire::EventKind::greeted, 0, 0, wire::version});
    return QApplication::exec();
}
