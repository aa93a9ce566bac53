// File descriptors that a host can't mistake for its standard streams.
#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace varnock {

// Moves a newly opened file to a descriptor above those of the standard streams. A host that has closed these
// streams may still write to them, and its output would otherwise end up in the file.
inline int ownDescriptor(int opened) noexcept {
    if (opened < 0 || opened > STDERR_FILENO) return opened;
    const int own = ::fcntl(opened, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    const int error = errno;
    ::close(opened);
    errno = error;
    return own;
}

// Owns a file descriptor and closes it on destruction. -1 means none.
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
