// The bytes of one stream: short ones in memory, others in a file.
#pragma once

#include "platform/storage/compound_image.h"
#include "platform/storage/workspace.h"

namespace varnock {

// Trees of open transactions share contents. Only a content that nobody shares, and that lies in memory or in
// the present workspace, may change: makeOwn sees to that before the first change.
class StreamContent final : public Counted<StreamContent> {
public:
    StreamContent() = default;
    // A part of a file that nobody changes.
    StreamContent(CountedPtr<ILockBytes> file, std::uint64_t offset, std::uint64_t size);
    // The stream's sectors are found when they are first needed.
    StreamContent(CountedPtr<CompoundImage> image, DWORD firstSector, std::uint64_t size)
        : image_(std::move(image)), firstSector_(firstSector), size_(size) {}
    ~StreamContent();

    std::uint64_t size() const noexcept { return size_; }
    // Fewer bytes than asked for only at the end.
    HRESULT read(std::uint64_t offset, void* buffer, ULONG count, ULONG* done);

    static HRESULT makeOwn(CountedPtr<StreamContent>& content, WorkspaceSource& source);
    HRESULT write(std::uint64_t offset, const void* buffer, ULONG count, WorkspaceSource& source);
    HRESULT setSize(std::uint64_t size, WorkspaceSource& source);
    // Brings all but a short stream from memory to the workspace.
    HRESULT settle(WorkspaceSource& source);

    // For the writer of a whole file: the place in the workspace where the bytes lie already, or none.
    const Extents* placeIn(const Workspace& workspace);
    HRESULT copyTo(Workspace& workspace, Extents& extents);
    // The bytes lie in a committed file from now on.
    void moveTo(CountedPtr<ILockBytes> file, Extents extents) noexcept;

private:
    static constexpr std::size_t longestInMemory = 65536;

    bool mayChange() const noexcept;
    HRESULT locate();
    HRESULT moveToWorkspace(WorkspaceSource& source);
    HRESULT reserve(std::uint64_t size);
    HRESULT writeThrough(std::uint64_t offset, const void* buffer, std::uint64_t count);
    HRESULT fillWithZeros(std::uint64_t start, std::uint64_t end);

    std::vector<BYTE> bytes_;  // while there is no file
    CountedPtr<ILockBytes> file_;
    Extents extents_;
    CountedPtr<Workspace> workspace_;  // while the extents are this content's own
    CountedPtr<CompoundImage> image_;  // until the extents are known
    DWORD firstSector_ = compound::endOfChain;
    std::uint64_t size_ = 0;
};

}  // namespace varnock
