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

class CommitTarget {
public:
    virtual ~CommitTarget() = default;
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
    // `held` is the file as it was opened, with its share mode, or none for a file that is still to come.
    DiskTarget(std::string path, CountedPtr<DiskBytes> held, const ShareMode& share, bool deleteOnRelease);

    HRESULT makeFile(ReplacementFile& file) override;
    HRESULT accept(Workspace& state, DWORD flags) override;
    void close() noexcept override;

private:
    // Enough to see that somebody else has written the file.
    struct Version {
        std::uint64_t device = 0;
        std::uint64_t number = 0;
        std::uint64_t size = 0;
        std::int64_t seconds = 0;
        std::int64_t nanoseconds = 0;

        friend bool operator==(const Version&, const Version&) = default;
    };

    static Version versionOf(const struct ::stat& status) noexcept;
    void hold(CountedPtr<DiskBytes> file);

    std::string path_;
    CountedPtr<DiskBytes> held_;
    Version version_;
    ShareMode share_;
    bool deleteOnRelease_;
    const ProcessMark process_;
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
