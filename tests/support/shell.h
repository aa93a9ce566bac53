// Runs other programs by the shell.
#pragma once

#include <cstdio>
#include <stdexcept>
#include <string>

namespace varnock {

struct ShellAnswer {
    bool succeeded = false;
    std::string text;  // the output, with error messages
};

// Runs a command that may fail.
inline ShellAnswer tryShell(const std::string& command) {
    ShellAnswer answer;
    std::FILE* pipe = ::popen((command + " 2>&1").c_str(), "r");
    if (!pipe) throw std::runtime_error("can't start: " + command);
    char part[4096];
    while (const std::size_t size = std::fread(part, 1, sizeof part, pipe)) answer.text.append(part, size);
    answer.succeeded = ::pclose(pipe) == 0;
    return answer;
}

// Runs a command and returns its output. Throws if the command fails, so that the test fails too.
inline std::string runShell(const std::string& command) {
    ShellAnswer answer = tryShell(command);
    if (!answer.succeeded) throw std::runtime_error(command + " failed: " + answer.text);
    return std::move(answer.text);
}

// A program, such as a server, that must not outlive the test's process. The script starts it and then waits
// in `read`, which ends when this process does, even if it is killed. The script can't contain single quotes.
class Companion {
public:
    // Starts the script in its own session: an interrupt from the terminal would otherwise end it before it
    // has cleaned up.
    explicit Companion(const std::string& script)
        : end_(::popen(("exec setsid sh -c '" + script + "' >/dev/null 2>&1").c_str(), "we")) {
        if (!end_) throw std::runtime_error("can't start: " + script);
    }
    // Lets the script end, and waits for it.
    ~Companion() { ::pclose(end_); }
    Companion(const Companion&) = delete;
    Companion& operator=(const Companion&) = delete;

private:
    std::FILE* end_;
};

}  // namespace varnock
