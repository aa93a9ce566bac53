// Targets for the committed states of a compound file: a named file, a caller's bytes, or a temporary file.
#pragma once

#include <memory>
#include <string>

#include "platform/files/share_locks.h"
#include "platform/storage/disk_bytes.h"
#include "platform/storage/workspace.h"
#include "platform/threads/forking.h"

struct stat;

namespace varnock {

// An open file with its share mode. The share mode ends with this object, even if a stream that wasn't
// released still has the file open.
class HeldFile final : public Counted<HeldFile> {
public:
    HeldFile(std::string path, CountedPtr<DiskBytes> bytes)
        : path_(std::move(path)), bytes_(std::move(bytes)) {}
    // Ends the share mode, but not in a forked child, whose parent still needs the common locks.
    ~HeldFile() {
        if (!isInherited()) dropShareMode(descriptor());
    }
    bool isInherited() const noexcept { return process_.isInherited(); }

    int descriptor() const noexcept { return bytes_->descriptor(); }
    const std::string& path() const noexcept { return path_; }
    // Whether the path leads to this file, even by another name.
    bool isAt(const std::string& path) const noexcept;

private:
    std::string path_;
    CountedPtr<DiskBytes> bytes_;
    const ProcessMark process_;
};

class CommitTarget {
public:
    virtual ~CommitTarget() = default;
    // Returns the file that this storage has open for writing, or null.
    virtual CountedPtr<HeldFile> heldForWriting() const { return {}; }
    // Creates the file for the next state.
    virtual HRESULT makeFile(ReplacementFile& file) = 0;
    // Commits the complete state in the workspace. After a failure, a file is unchanged, but a caller's bytes
    // may be incomplete.
    virtual HRESULT accept(Workspace& state, DWORD flags) = 0;
    // Called when the root storage is released.
    virtual void close() noexcept {}
};

// A named file, replaced as a whole.
class DiskTarget final : public CommitTarget {
public:
    // `held` is the file at `path` if it is open. It is null if there is no file yet, or if `path` is a hard
    // link to the file of the caller's own storage: commits then replace only this link. If `isAnew`, the
    // first commit replaces any file at `path`, even if others have changed it.
    DiskTarget(std::string path, CountedPtr<HeldFile> held, const ShareMode& share, bool deleteOnRelease,
               bool isAnew);

    CountedPtr<HeldFile> heldForWriting() const override { return share_.writes ? held_ : nullptr; }
    HRESULT makeFile(ReplacementFile& file) override;
    HRESULT accept(Workspace& state, DWORD flags) override;
    void close() noexcept override;

private:
    // Identifies a state of the file, to detect writes by others.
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

// Bytes that the caller owns.
class BytesTarget final : public CommitTarget {
public:
    explicit BytesTarget(CountedPtr<ILockBytes> bytes) : bytes_(std::move(bytes)) {}

    HRESULT makeFile(ReplacementFile& file) override;
    HRESULT accept(Workspace& state, DWORD flags) override;

private:
    CountedPtr<ILockBytes> bytes_;
};

// A temporary file without a name.
class TemporaryTarget final : public CommitTarget {
public:
    HRESULT makeFile(ReplacementFile& file) override;
    HRESULT accept(Workspace&, DWORD) override { return S_OK; }
};

}  // namespace varnock
