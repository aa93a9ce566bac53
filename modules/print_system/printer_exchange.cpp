#include "printer_exchange.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <future>
#include <mutex>
#include <string_view>
#include <system_error>

#include "platform/threads/thread_memory.h"

namespace varnock {

namespace {

using Connection = std::unique_ptr<http_t, decltype(&httpClose)>;

// Initializes the CUPS library, which makes the whole process ignore broken pipes. That is up to the host, so
// the previous setting is restored.
void initializeOnce() {
    static std::once_flag once;
    std::call_once(once, [] {
        struct sigaction former;
        ::sigaction(SIGPIPE, nullptr, &former);
        httpInitialize();
        ::sigaction(SIGPIPE, &former, nullptr);
    });
}

http_status_t sendDocument(http_t* connection, int document) {
    char piece[65536];
    for (off_t at = 0;;) {
        const ssize_t size = ::pread(document, piece, sizeof piece, at);
        if (size == 0) return HTTP_STATUS_CONTINUE;
        if (size < 0 && errno == EINTR) continue;
        if (size < 0) return HTTP_STATUS_ERROR;
        const http_status_t status = cupsWriteRequestData(connection, piece, static_cast<std::size_t>(size));
        if (status != HTTP_STATUS_CONTINUE) return status;
        at += size;
    }
}

std::string receiveAnswer(http_t* connection) {
    // Even a print system with thousands of queues sends far less.
    constexpr std::size_t longest = 16 << 20;
    std::string answer;
    char piece[16384];
    for (;;) {
        const ssize_t size = httpRead2(connection, piece, sizeof piece);
        if (size <= 0) return answer;
        answer.append(piece, static_cast<std::size_t>(size));
        if (answer.size() > longest) return {};
    }
}

// Whether collections are nested too deeply to be read, because that takes a recursive call for each level.
// No printer needs more than a few.
bool isNestedTooDeep(std::string_view answer) {
    constexpr int deepest = 16;
    constexpr std::size_t headSize = 8;
    std::size_t offset = headSize;
    const auto number = [&](int size) {
        std::size_t value = 0;
        for (; size > 0; --size, ++offset) {
            value = value << 8 | (offset < answer.size() ? static_cast<unsigned char>(answer[offset]) : 0);
        }
        return value;
    };
    for (int depth = 0; offset < answer.size();) {
        std::size_t tag = number(1);
        if (tag == IPP_TAG_EXTENSION) tag = number(4);
        if (tag < IPP_TAG_UNSUPPORTED_VALUE) continue;  // begins a group
        const std::size_t nameSize = number(2);
        offset += nameSize;
        const std::size_t valueSize = number(2);
        offset += valueSize;
        if (tag == IPP_TAG_BEGIN_COLLECTION && ++depth > deepest) return true;
        if (tag == IPP_TAG_END_COLLECTION) --depth;
    }
    return false;
}

PrinterMessage parse(std::string_view answer) {
    if (isNestedTooDeep(answer)) return {};
    const auto take = [](void* source, ipp_uchar_t* buffer, std::size_t size) -> ssize_t {
        auto& left = *static_cast<std::string_view*>(source);
        if (size > left.size()) return -1;
        std::memcpy(buffer, left.data(), size);
        left.remove_prefix(size);
        return static_cast<ssize_t>(size);
    };
    PrinterMessage message(ippNew());
    while (true) {
        const ipp_state_t state = ippReadIO(&answer, take, 1, nullptr, message.get());
        if (state == IPP_STATE_DATA) return message;
        if (state == IPP_STATE_ERROR) return {};
    }
}

PrinterMessage converse(http_t* connection, const std::string& resource, ipp_t* request, int document) {
    std::size_t length = ippLength(request);
    if (document >= 0) {
        struct stat file;
        if (::fstat(document, &file) != 0) return {};
        length += static_cast<std::size_t>(file.st_size);
    }
    http_status_t status = cupsSendRequest(connection, request, resource.c_str(), length);
    if (document >= 0 && status == HTTP_STATUS_CONTINUE) status = sendDocument(connection, document);
    if (status != HTTP_STATUS_CONTINUE && status != HTTP_STATUS_OK) return {};
    do {
        status = httpUpdate(connection);
    } while (status == HTTP_STATUS_CONTINUE);
    if (status != HTTP_STATUS_OK) return {};
    PrinterMessage answer = parse(receiveAnswer(connection));
    constexpr int firstFault = 0x100;
    const int result = answer ? ippGetStatusCode(answer.get()) : firstFault;
    return result >= 0 && result < firstFault ? std::move(answer) : PrinterMessage();
}

}  // namespace

PrinterMessage exchange(const PrinterAddress& address, PrinterMessage request,
                        const PrinterPatience& patience, int document) {
    initializeOnce();
    std::promise<int> connected;
    std::future<int> socket = connected.get_future();
    const auto work = [&]() -> PrinterMessage {
        reserveThreadMemory();
        // Blocks all signals: none are meant for this thread, and a printer that closes the connection must
        // not end the process.
        sigset_t all;
        ::sigfillset(&all);
        ::pthread_sigmask(SIG_BLOCK, &all, nullptr);
        // Returns no password, because the library would otherwise ask for one on the host's terminal. This
        // applies only to the current thread.
        cupsSetPasswordCB2(
            [](const char*, http_t*, const char*, const char*, void*) -> const char* { return nullptr; },
            nullptr);
        const std::chrono::milliseconds silence = patience.silence;
        const Connection connection(
            httpConnect2(address.host.c_str(), address.port, nullptr, AF_UNSPEC, address.encryption, 1,
                         static_cast<int>(silence.count()), nullptr),
            httpClose);
        connected.set_value(connection ? ::fcntl(httpGetFd(connection.get()), F_DUPFD_CLOEXEC, 0) : -1);
        if (!connection) return {};
        httpSetTimeout(
            connection.get(), static_cast<double>(patience.silence.count()), [](http_t*, void*) { return 0; },
            nullptr);
        return converse(connection.get(), address.resource, request.get(), document);
    };
    std::future<PrinterMessage> answer;
    try {
        answer = std::async(std::launch::async, work);
    } catch (const std::system_error&) {
        return {};  // no thread could be started
    }
    // Uses a copy of the descriptor, because the thread may close its own at any time.
    const int held = socket.get();
    if (held >= 0) {
        if (answer.wait_for(patience.whole) == std::future_status::timeout) ::shutdown(held, SHUT_RDWR);
        ::close(held);
    }
    return answer.get();
}

}  // namespace varnock
