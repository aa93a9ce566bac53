#include "platform/files/share_locks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/base/own_descriptor.h"

namespace varnock {

namespace {

// Locks on these bytes tell everybody who opens a file how it is used, even in the same process. A reader
// locks `reading` and gives up if somebody else has locked `denyingReads`, and the other way round. `writing`
// and `denyingWrites` exclude each other in the same way. All these locks are shared, because a descriptor
// opened for reading can't have exclusive ones. Only `WithoutReaders` locks `reading` exclusively, so that no
// new reader can open the file.
enum LockByte : off_t { reading, writing, denyingReads, denyingWrites, lockBytes };
constexpr off_t firstLockByte = 0x7FFF'FFFF'FFFF'FF00;

int setLock(int descriptor, off_t byte, off_t count, short type) {
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = firstLockByte + byte;
    lock.l_len = count;
    if (fcntl(descriptor, F_OFD_SETLK, &lock) == 0) return 0;
    if (errno != EACCES) return errno;
    // Checks whether somebody else has a lock, because EACCES has two meanings: some file servers return it
    // for a lock that others have, and security modules for any lock.
    return fcntl(descriptor, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK ? EAGAIN : EACCES;
}

bool isHeldByOthers(int descriptor, off_t byte) {
    struct flock lock {};
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    lock.l_start = firstLockByte + byte;
    lock.l_len = 1;
    return fcntl(descriptor, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

bool hold(int descriptor, const ShareMode& mode) {
    const struct {
        bool wanted;
        LockByte own;
        LockByte contrary;
    } rules[] = {
        {mode.reads, reading, denyingReads},
        {mode.writes, writing, denyingWrites},
        {mode.deniesReading, denyingReads, reading},
        {mode.deniesWriting, denyingWrites, writing},
    };
    for (const auto& rule : rules) {
        const int error = rule.wanted ? setLock(descriptor, rule.own, 1, F_RDLCK) : 0;
        if (error == EAGAIN) {
            dropShareMode(descriptor);
            return false;
        }
        // Allows the access if locks don't work, as file systems may lack them and security modules may
        // forbid them.
        if (error != 0) return true;
    }
    for (const auto& rule : rules) {
        if (rule.wanted && isHeldByOthers(descriptor, rule.contrary)) {
            dropShareMode(descriptor);
            return false;
        }
    }
    return true;
}

// Repeats the attempt for up to a second while others use the file. Returns the last attempt's errno value.
template <class Attempt>
int takeTurn(Attempt attempt) {
    constexpr int attempts = 50;
    constexpr unsigned pause = 20'000;
    for (int number = 1;; ++number) {
        const int error = attempt();
        if (error != EAGAIN || number == attempts) return error;
        usleep(pause);
    }
}

// Whether the path still leads to the opened file, which may have been replaced before it was locked.
bool isStillNamed(int descriptor, const std::string& path) {
    struct stat opened, named;
    return fstat(descriptor, &opened) == 0 && stat(path.c_str(), &named) == 0 &&
           opened.st_ino == named.st_ino && opened.st_dev == named.st_dev;
}

}  // namespace

ShareMode ShareMode::fromOpenMode(DWORD mode) noexcept {
    const DWORD access = mode & 0x3;
    const DWORD share = mode & 0x70;
    return {
        .reads = access != 1,
        .writes = access != 0,
        .deniesReading = share == 0x10 || share == 0x30,
        .deniesWriting = share == 0x10 || share == 0x20,
    };
}

int holdShareMode(int descriptor, const ShareMode& mode) {
    // Tries again after a pause, because two callers that open the file at the same moment may see each
    // other's locks and both give up. Their pauses differ, so one of them succeeds.
    for (int attempt = 0;; ++attempt) {
        if (hold(descriptor, mode)) return 0;
        if (attempt == 2) return EAGAIN;
        usleep(100 + (static_cast<unsigned>(getpid() * 31 + descriptor) * 2654435761u >> 22));
    }
}

void dropShareMode(int descriptor) noexcept {
    setLock(descriptor, 0, lockBytes, F_UNLCK);
}

int openLeased(const std::string& path, int flags, unsigned permissions) {
    for (;;) {
        const int descriptor = ownDescriptor(::open(path.c_str(), flags | O_CLOEXEC, permissions));
        if (descriptor >= 0) return descriptor;
        // Tries again if a signal of the host has interrupted the wait for a leased file.
        if (errno == EINTR) continue;
        if (errno != EWOULDBLOCK || !(flags & O_NONBLOCK)) return descriptor;
        flags &= ~O_NONBLOCK;
    }
}

OpenedFile openShared(const std::string& path, int flags, const ShareMode& mode, unsigned permissions) {
    constexpr int patience = 100;
    // Uses O_NONBLOCK, because a pipe that nobody writes to would otherwise block the host forever.
    if ((flags & O_ACCMODE) == O_RDONLY) flags |= O_NONBLOCK;
    for (int attempt = 0; attempt < patience; ++attempt) {
        const int descriptor = openLeased(path, flags & ~O_TRUNC, permissions);
        if (descriptor < 0) return {-1, errno};
        int error = holdShareMode(descriptor, mode);
        const bool current = error != 0 || isStillNamed(descriptor, path);
        if (error == 0 && current && (flags & O_TRUNC) && ftruncate(descriptor, 0) != 0) error = errno;
        if (error == 0 && current) return {descriptor, 0};
        close(descriptor);
        if (error != 0) return {-1, error};
    }
    return {-1, EAGAIN};
}

OpenedFile openInTurn(const std::string& path, int flags, const ShareMode& mode) {
    OpenedFile opened;
    takeTurn([&] {
        opened = openShared(path, flags, mode);
        return opened.error;
    });
    return opened;
}

// Locks the byte `reading` exclusively, which fails while other readers have a shared lock on it.
WithoutReaders::WithoutReaders(int descriptor) : descriptor_(descriptor) {
    const int error = takeTurn([&] { return setLock(descriptor, reading, 1, F_WRLCK); });
    if (error == EAGAIN) error_ = error;
}

WithoutReaders::~WithoutReaders() {
    if (!error_) setLock(descriptor_, reading, 1, F_RDLCK);
}

}  // namespace varnock
