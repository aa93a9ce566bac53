// Other programs, run by the shell.
#pragma once

#include <cstdio>
#include <stdexcept>
#include <string>

namespace varnock {

struct ShellAnswer {
    bool succeeded = false;
    std::string text;  // with its complaints
};

// For a command that may fail.
inline ShellAnswer tryShell(const std::string& command) {
    ShellAnswer answer;
    std::FILE* pipe = ::popen((command + " 2>&1").c_str(), "r");
    if (!pipe) throw std::runtime_error("can't start: " + command);
    char part[4096];
    while (const std::size_t size = std::fread(part, 1, sizeof part, pipe)) answer.text.append(part, size);
    answer.succeeded = ::pclose(pipe) == 0;
    return answer;
}

// What the command prints. One that fails throws, and so fails the test.
inline std::string runShell(const std::string& command) {
    ShellAnswer answer = tryShell(command);
    if (!answer.succeeded) throw std::runtime_error(command + " failed: " + answer.text);
    return std::move(answer.text);
}

// A server or the like that goes with this process, however the process ends. The script waits at its `read`
// until then, and has no single quotes in it.
class Companion {
public:
    // In a session of its own, as whoever interrupts the tests ends all processes of theirs.
    explicit Companion(const std::string& script)
        : end_(::popen(("exec setsid sh -c '" + script + "' >/dev/null 2>&1").c_str(), "we")) {
        if (!end_) throw std::runtime_error("can't start: " + script);
    }
    // Waits until the script has ended.
    ~Companion() { ::pclose(end_); }
    Companion(const Companion&) = delete;
    Companion& operator=(const Companion&) = delete;

private:
    std::FILE* end_;
};

}  // namespace varnock
