// Where the committed states of a compound file go.
#pragma once

#include <memory>
#include <string>

#include "platform/files/share_locks.h"
#include "platform/storage/disk_bytes.h"
#include "platform/storage/workspace.h"
#include "platform/threads/forking.h"

struct stat;

namespace varnock {

// An open file with its share mode, which ends with the last holder, even when a stream that nobody has
// released keeps the descriptor open.
class HeldFile final : public Counted<HeldFile> {
public:
    HeldFile(std::string path, CountedPtr<DiskBytes> bytes)
        : path_(std::move(path)), bytes_(std::move(bytes)) {}
    // A forked child shares the locks, and leaves them to its parent.
    ~HeldFile() {
        if (!isInherited()) dropShareMode(descriptor());
    }
    bool isInherited() const noexcept { return process_.isInherited(); }

    int descriptor() const noexcept { return bytes_->descriptor(); }
    const std::string& path() const noexcept { return path_; }
    // Whether the path leads to this file, under whatever name.
    bool isAt(const std::string& path) const noexcept;

private:
    std::string path_;
    CountedPtr<DiskBytes> bytes_;
    const ProcessMark process_;
};

class CommitTarget {
public:
    virtual ~CommitTarget() = default;
    // The file that this storage keeps other writers from, if any.
    virtual CountedPtr<HeldFile> heldForWriting() const { return {}; }
    // The file for the next state.
    virtual HRESULT makeFile(ReplacementFile& file) = 0;
    // Makes the complete state in the workspace the committed one, or leaves everything as it is.
    virtual HRESULT accept(Workspace& state, DWORD flags) = 0;
    // The root storage was released.
    virtual void close() noexcept {}
};

// A named file, replaced as a whole.
class DiskTarget final : public CommitTarget {
public:
    // `held` is the file as it was opened, with its share mode, or none for a file that is still to come and
    // for a second name of the caller's own file. `isAnew`: its first state keeps nothing of what was there.
    DiskTarget(std::string path, CountedPtr<HeldFile> held, const ShareMode& share, bool deleteOnRelease,
               bool isAnew);

    CountedPtr<HeldFile> heldForWriting() const override { return share_.writes ? held_ : nullptr; }
    HRESULT makeFile(ReplacementFile& file) override;
    HRESULT accept(Workspace& state, DWORD flags) override;
    void close() noexcept override;

private:
    // Tells whether somebody else has written the file.
    struct Version {
        std::uint64_t device = 0;
        std::uint64_t number = 0;
        std::uint64_t size = 0;
        std::int64_t seconds = 0;
        std::int64_t nanoseconds = 0;

        friend bool operator==(const Version&, const Version&) = default;
    };

    static Version versionOf(const struct ::stat& status) noexcept;
    Version presentVersion() const noexcept;

    std::string path_;
    CountedPtr<HeldFile> held_;
    Version version_;
    ShareMode share_;
    bool deleteOnRelease_;
};

// Bytes of a caller.
class BytesTarget final : public CommitTarget {
public:
    explicit BytesTarget(CountedPtr<ILockBytes> bytes) : bytes_(std::move(bytes)) {}

    HRESULT makeFile(ReplacementFile& file) override;
    HRESULT accept(Workspace& state, DWORD flags) override;

private:
    CountedPtr<ILockBytes> bytes_;
};

// A temporary file, which nobody sees.
class TemporaryTarget final : public CommitTarget {
public:
    HRESULT makeFile(ReplacementFile& file) override;
    HRESULT accept(Workspace&, DWORD) override { return S_OK; }
};

}  // namespace varnock
