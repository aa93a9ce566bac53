// The bytes of one stream: short ones in memory, others in a file.
#pragma once

#include "platform/storage/compound_image.h"
#include "platform/storage/workspace.h"

namespace varnock {

// The content of a stream, which the trees of open transactions share. It may change only if nobody else
// shares it and it is in memory or in the current workspace; `makeOwn` ensures this before the first change.
class StreamContent final : public Counted<StreamContent> {
public:
    StreamContent() = default;
    // Uses a part of a file, which must not change.
    StreamContent(CountedPtr<ILockBytes> file, std::uint64_t offset, std::uint64_t size);
    // Finds the stream's sectors on first use.
    StreamContent(CountedPtr<CompoundImage> image, DWORD firstSector, std::uint64_t size)
        : image_(std::move(image)), firstSector_(firstSector), size_(size) {}
    ~StreamContent();

    std::uint64_t size() const noexcept { return size_; }
    // Reads fewer than `count` bytes only at the end of the stream.
    HRESULT read(std::uint64_t offset, void* buffer, ULONG count, ULONG* done);

    static HRESULT makeOwn(CountedPtr<StreamContent>& content, WorkspaceSource& source);
    HRESULT write(std::uint64_t offset, const void* buffer, ULONG count, WorkspaceSource& source);
    HRESULT setSize(std::uint64_t size, WorkspaceSource& source);
    // Moves the bytes from memory to the workspace, unless the stream is short.
    HRESULT settle(WorkspaceSource& source);

    // Returns the place of the bytes in the workspace, or null if they must still be copied there.
    const Extents* placeIn(const Workspace& workspace);
    HRESULT copyTo(Workspace& workspace, Extents& extents);
    // Makes the stream read its bytes from a committed file.
    void moveTo(CountedPtr<ILockBytes> file, Extents extents) noexcept;

private:
    static constexpr std::size_t maxBytesInMemory = 65536;

    bool mayChange() const noexcept;
    HRESULT locate();
    HRESULT moveToWorkspace(WorkspaceSource& source);
    HRESULT reserve(std::uint64_t size);
    HRESULT writeThrough(std::uint64_t offset, const void* buffer, std::uint64_t count);
    HRESULT fillWithZeros(std::uint64_t start, std::uint64_t end);

    std::vector<BYTE> bytes_;  // used while there is no file
    CountedPtr<ILockBytes> file_;
    Extents extents_;
    CountedPtr<Workspace> workspace_;  // null unless `extents_` must be freed in this workspace
    CountedPtr<CompoundImage> image_;  // set until the extents are known
    DWORD firstSector_ = compound::endOfChain;
    std::uint64_t size_ = 0;
};

}  // namespace varnock
