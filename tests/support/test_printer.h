// An IPP printer on a port of this machine. It keeps the jobs that it gets.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <thread>

#include "platform/text/code_page.h"

namespace varnock {

// Handles one request for each connection. It also serves as a print system (CUPS) with a single queue,
// "Office".
class TestPrinter {
public:
    enum Operation : int { none = 0, printJob = 0x0002, getAttributes = 0x000B, getQueues = 0x4002 };
    struct Request {
        int operation = none;
        std::map<std::string, std::string> options;  // numbers are written as digits
        std::string document;
    };

    TestPrinter() : listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        ::bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
        ::listen(listener_, 8);
        ::getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        server_ = "127.0.0.1:" + std::to_string(ntohs(address.sin_port));
        thread_ = std::thread([this] { serve(); });
    }
    ~TestPrinter() { switchOff(); }
    TestPrinter(const TestPrinter&) = delete;
    TestPrinter& operator=(const TestPrinter&) = delete;

    void switchOff() {
        if (!thread_.joinable()) return;
        ::shutdown(listener_, SHUT_RDWR);
        thread_.join();
        ::close(listener_);
    }

    const std::string& server() const { return server_; }
    CString port() const { return fromUtf8("ipp://" + server_ + "/ipp/print"); }
    // Sets how later jobs are answered: the status of the request, and the state of the job.
    void answerJobs(int status, int state) {
        const std::lock_guard lock(mutex_);
        jobStatus_ = status;
        jobState_ = state;
    }
    // Answers all later requests with this text; with `slowly`, one character at a time.
    void misbehave(std::string text, bool slowly = false) {
        const std::lock_guard lock(mutex_);
        nonsense_ = std::move(text);
        isSlow_ = slowly;
    }
    // Returns the last job, and forgets it.
    Request takeJob() {
        const std::lock_guard lock(mutex_);
        return std::exchange(job_, {});
    }
    int questions() const {
        const std::lock_guard lock(mutex_);
        return questions_;
    }

private:
    // Tags of the Internet Printing Protocol.
    static constexpr char jobGroup = 2;
    static constexpr char endOfAttributes = 3;
    static constexpr char printerGroup = 4;
    static constexpr char integer = 0x21;
    static constexpr char enumeration = 0x23;
    static constexpr char collection = 0x34;
    static constexpr char endOfCollection = 0x37;
    static constexpr char shortText = 0x41;
    static constexpr char shortName = 0x42;
    static constexpr char keyword = 0x44;
    static constexpr char charset = 0x47;
    static constexpr char language = 0x48;
    static constexpr char member = 0x4A;

    static std::string number(unsigned value, int bytes) {
        std::string text;
        while (bytes-- > 0) text += static_cast<char>(value >> (8 * bytes));
        return text;
    }
    static std::string attribute(char tag, const std::string& name, const std::string& value) {
        const auto sized = [](const std::string& text) {
            return number(static_cast<unsigned>(text.size()), 2) + text;
        };
        return tag + sized(name) + sized(value);
    }
    static std::string length(const std::string& name, unsigned hundredths) {
        return attribute(member, {}, name) + attribute(integer, {}, number(hundredths, 4));
    }

    // Describes a printer with A4 paper and wide margins, which also has A5.
    static std::string description() {
        return printerGroup + attribute(shortName, "printer-name", "Office") +
               attribute(shortText, "printer-make-and-model", "Test printer") +
               attribute(keyword, "media-supported", "iso_a4_210x297mm") +
               attribute(keyword, {}, "iso_a5_148x210mm") +
               attribute(keyword, "media-source-supported", "auto") + attribute(keyword, {}, "manual") +
               attribute(keyword, {}, "tray-1") + attribute(keyword, {}, "tray-2") +
               attribute(collection, "media-col-default", {}) + attribute(member, {}, "media-size") +
               attribute(collection, {}, {}) + length("x-dimension", 21000) + length("y-dimension", 29700) +
               attribute(endOfCollection, {}, {}) + length("media-left-margin", 254) +
               length("media-top-margin", 508) + length("media-right-margin", 762) +
               length("media-bottom-margin", 1270) + attribute(endOfCollection, {}, {});
    }

    static Request parse(const std::string& message) {
        Request request;
        const auto at = [&](std::size_t place) { return static_cast<unsigned char>(message.at(place)); };
        const auto number16 = [&](std::size_t place) { return at(place) << 8 | at(place + 1); };
        request.operation = number16(2);
        std::string ofMember;
        std::size_t place = 8;
        while (message.at(place) != endOfAttributes) {
            const char tag = message[place++];
            if (tag < 0x10) continue;  // begins a group of attributes
            const int nameSize = number16(place);
            const std::string name = message.substr(place + 2, nameSize);
            place += 2 + nameSize;
            std::string value = message.substr(place + 2, number16(place));
            place += 2 + value.size();
            if (tag == integer || tag == enumeration) value = std::to_string(number16(place - 2));
            if (tag == member) {
                ofMember = value;
            } else {
                request.options.emplace(name.empty() ? ofMember : name, value);
            }
        }
        request.document = message.substr(place + 1);
        return request;
    }

    std::string answer(const std::string& message) {
        Request request = parse(message);
        const std::lock_guard lock(mutex_);
        const bool isJob = request.operation == printJob;
        std::string text = number(0x0200, 2) + number(isJob ? jobStatus_ : 0, 2) + message.substr(4, 4);
        text += char{1} + attribute(charset, "attributes-charset", "utf-8") +
                attribute(language, "attributes-natural-language", "en");
        if (isJob) {
            text += jobGroup + attribute(integer, "job-id", number(1, 4)) +
                    attribute(enumeration, "job-state", number(jobState_, 4));
            job_ = std::move(request);
        } else {
            text += description();
            ++questions_;
        }
        return text + endOfAttributes;
    }

    bool answerNonsense(int peer) {
        std::string left;
        bool isSlow;
        {
            const std::lock_guard lock(mutex_);
            left = nonsense_;
            isSlow = isSlow_;
        }
        const bool isWanted = !left.empty();
        while (!left.empty()) {
            const ssize_t sent = ::send(peer, left.data(), isSlow ? 1 : left.size(), MSG_NOSIGNAL);
            if (sent <= 0) break;
            left.erase(0, static_cast<std::size_t>(sent));
            if (isSlow) std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        return isWanted;
    }

    void serve() {
        for (int peer; (peer = ::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; ::close(peer)) {
            std::string received;
            const auto receiveMore = [&] {
                char buffer[65536];
                const ssize_t size = ::recv(peer, buffer, sizeof buffer, 0);
                if (size > 0) received.append(buffer, static_cast<std::size_t>(size));
                return size > 0;
            };
            const auto reply = [&](const std::string& text) {
                ::send(peer, text.data(), text.size(), MSG_NOSIGNAL);
            };
            std::size_t body = std::string::npos;
            while (body == std::string::npos && receiveMore()) body = received.find("\r\n\r\n");
            if (body == std::string::npos) continue;
            const std::size_t size = received.find("Content-Length: ");
            if (size > body) continue;
            const std::size_t end = body + 4 + std::stoul(received.substr(size + 16));
            if (received.find("Expect: 100") < body) reply("HTTP/1.1 100 Continue\r\n\r\n");
            while (received.size() < end && receiveMore()) {
            }
            if (received.size() < end || answerNonsense(peer)) continue;
            const std::string text = answer(received.substr(body + 4));
            reply("HTTP/1.1 200 OK\r\nContent-Type: application/ipp\r\nContent-Length: " +
                  std::to_string(text.size()) + "\r\n\r\n" + text);
        }
    }

    int listener_;
    std::string server_;
    mutable std::mutex mutex_;
    unsigned jobStatus_ = 0;
    unsigned jobState_ = 3;  // the protocol's number for a waiting job
    int questions_ = 0;
    std::string nonsense_;
    bool isSlow_ = false;
    Request job_;
    std::thread thread_;
};

}  // namespace varnock
