/*
 * Saves the target's bytes in a temporary file, then writes the source over the target in place,
 * and copies the saved bytes back if that fails. The backup must be complete before the first
 * change to the target.
 */
#include "platform/files/overwrite_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/files/native_path.h"
#include "platform/files/replacement_file.h"
#include "platform/files/share_locks.h"

namespace varnock {

namespace {

// Owns the descriptor and closes it at the end of the scope. A negative number means that opening
// failed, and is left alone.
class Descriptor {
public:
    explicit Descriptor(const OpenedFile& opened) noexcept : number_(opened.descriptor) {}
    ~Descriptor() {
        if (number_ >= 0) ::close(number_);
    }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    operator int() const noexcept { return number_; }

private:
    int number_;
};

off_t sizeOf(int file) {
    struct stat status;
    return ::fstat(file, &status) == 0 ? status.st_size : -1;
}

// Makes the target hold the source's bytes and no others.
bool copyBytes(int from, int to) {
    std::vector<char> buffer(1 << 20);
    off_t offset = 0;
    while (true) {
        // Explicit offsets leave the file positions alone, so each call starts at byte 0, even
        // though the target is first read and then written through one descriptor.
        const ssize_t count = ::pread(from, buffer.data(), buffer.size(), offset);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return false;
        if (count == 0) break;
        for (ssize_t done = 0; done < count;) {
            const ssize_t written = ::pwrite(to, buffer.data() + done, count - done, offset + done);
            if (written < 0 && errno != EINTR) return false;
            if (written > 0) done += written;
        }
        offset += count;
    }
    // Cuts off the rest of a longer target: when 100 bytes replace 300, bytes 100 to 299 go.
    return ::ftruncate(to, offset) == 0 && ::fsync(to) == 0;
}

}  // namespace

bool overwriteFile(TextView from, TextView to) {
    const Descriptor source(openShared(nativePath(from), O_RDONLY | O_CLOEXEC, {}));
    const Descriptor target(
        openShared(nativePath(to), O_RDWR | O_CLOEXEC, {.writes = true, .deniesWriting = true}));
    if (source < 0 || target < 0) return false;

    ReplacementFile old;
    if (old.createTemporary() != 0 || !copyBytes(target, old.descriptor())) return false;
    // The room for a longer file is taken first, while the target is whole.
    const off_t oldSize = sizeOf(target);
    // Going from 100 to 300 bytes gives a growth of 200, reserved from offset 100.
    const off_t growth = sizeOf(source) - oldSize;
    const bool hasRoom = growth <= 0 || ::posix_fallocate(target, oldSize, growth) == 0;
    if (hasRoom && copyBytes(source, target)) return true;
    // Also runs if only the reservation failed, and cuts the target back to its old length.
    copyBytes(old.descriptor(), target);
    return false;
}

}  // namespace varnock
