// Share modes among all files and compound files that we open, in this process and in others. They are
// advisory locks far behind a file's end: other programs don't see them, and they end with the descriptor.
#pragma once

#include <string>

#include "platform/base/types.h"

namespace varnock {

// What an opener does with the file and what it denies to all others meanwhile.
struct ShareMode {
    bool reads = true;
    bool writes = false;
    bool deniesReading = false;
    bool deniesWriting = false;

    // The lowest bits of open modes: read 0, write 1, read-write 2; exclusive 0x10, deny-write 0x20,
    // deny-read 0x30, deny-none 0x40. Without share bits nothing is denied.
    static ShareMode fromOpenMode(DWORD mode) noexcept;
};

// open(2) for a descriptor that programs started later don't get. O_NONBLOCK keeps a pipe from waiting for
// its other end, but would also refuse a file that a file server has leased to one of its clients: that one
// is waited for, since the server gives way.
int openLeased(const std::string& path, int flags, unsigned permissions = 0);

struct OpenedFile {
    int descriptor = -1;  // the caller closes it
    int error = 0;        // an errno value; EAGAIN when another opener's share mode forbids this one
};

// Opens a file with flags of open(2) and holds the share mode for as long as the descriptor lives. O_TRUNC
// empties the file only after the share mode was granted. The path is a native one.
OpenedFile openShared(const std::string& path, int flags, const ShareMode& mode, unsigned permissions = 0666);
// As `openShared`, but waits up to a second for others who forbid it, since those who write one file take
// turns.
OpenedFile openInTurn(const std::string& path, int flags, const ShareMode& mode);

// Holds the share mode on a descriptor that is open already: 0 or EAGAIN.
int holdShareMode(int descriptor, const ShareMode& mode);
void dropShareMode(int descriptor) noexcept;

// Keeps all other readers from a file that is open for writing with a share mode, while its bytes change.
class WithoutReaders {
public:
    // Waits for them as `openInTurn` does.
    explicit WithoutReaders(int descriptor);
    ~WithoutReaders();
    WithoutReaders(const WithoutReaders&) = delete;
    WithoutReaders& operator=(const WithoutReaders&) = delete;

    // 0, or EAGAIN when somebody still reads the file.
    int error() const noexcept { return error_; }

private:
    int descriptor_;
    int error_ = 0;
};

}  // namespace varnock
