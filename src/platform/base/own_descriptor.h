// Descriptors that are the library's alone.
#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace varnock {

// Takes what open(2) or its like has answered, and keeps it off the numbers of the standard streams. A host
// that has closed those may still write to them, and its words would go into the file.
inline int ownDescriptor(int opened) noexcept {
    if (opened < 0 || opened > STDERR_FILENO) return opened;
    const int own = ::fcntl(opened, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    const int error = errno;
    ::close(opened);
    errno = error;
    return own;
}

// Closes it in the end; -1 stands for none.
class Descriptor {
public:
    explicit Descriptor(int number) noexcept : number_(number) {}
    ~Descriptor() {
        if (number_ >= 0) ::close(number_);
    }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    operator int() const noexcept { return number_; }

private:
    int number_;
};

}  // namespace varnock
