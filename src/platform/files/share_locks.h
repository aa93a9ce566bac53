// Share modes of all files and compound files that this library opens, in any process. They are advisory
// locks far beyond a file's end: other programs don't see them, and closing the descriptor releases them.
#pragma once

#include <string>

#include "platform/base/types.h"

namespace varnock {

// What a caller does with an open file, and what it denies to all others meanwhile.
struct ShareMode {
    bool reads = true;
    bool writes = false;
    bool deniesReading = false;
    bool deniesWriting = false;

    // Converts the lowest bits of open modes: read 0, write 1, read-write 2; exclusive 0x10, deny-write 0x20,
    // deny-read 0x30, deny-none 0x40. Without share bits, nothing is denied.
    static ShareMode fromOpenMode(DWORD mode) noexcept;
};

// Calls open(2) for a descriptor that child programs don't inherit. If a file server has leased the file to
// one of its clients, waits until the server has ended the lease, even with O_NONBLOCK.
int openLeased(const std::string& path, int flags, unsigned permissions = 0);

struct OpenedFile {
    int descriptor = -1;  // the caller closes it
    int error = 0;        // an errno value; EAGAIN if another share mode forbids the access
};

// Opens a file with flags of open(2) and applies the share mode until the descriptor is closed. O_TRUNC
// empties the file only after the share mode was granted. The path is a native one.
OpenedFile openShared(const std::string& path, int flags, const ShareMode& mode, unsigned permissions = 0666);
// Works like `openShared`, but waits up to a second while another share mode forbids the access, so that
// several writers of a file take turns.
OpenedFile openInTurn(const std::string& path, int flags, const ShareMode& mode);

// Applies the share mode to an open descriptor. Returns 0, or EAGAIN if another share mode forbids it.
int holdShareMode(int descriptor, const ShareMode& mode);
void dropShareMode(int descriptor) noexcept;

// A scope in which nobody else can read a file, because its bytes change. The file must be open for writing,
// with a share mode.
class WithoutReaders {
public:
    // Waits up to a second for other readers to finish.
    explicit WithoutReaders(int descriptor);
    ~WithoutReaders();
    WithoutReaders(const WithoutReaders&) = delete;
    WithoutReaders& operator=(const WithoutReaders&) = delete;

    // 0, or EAGAIN if somebody still reads the file.
    int error() const noexcept { return error_; }

private:
    int descriptor_;
    int error_ = 0;
};

}  // namespace varnock
