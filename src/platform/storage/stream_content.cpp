/*
 * Holds the bytes of a stream in one of three states: in `bytes_`, in the parts of a file that
 * `extents_` lists, or not yet located in an image. Reading works in each state and locates the
 * parts first if necessary. Changes need bytes in memory or in an unsealed workspace, so `makeOwn`
 * must run before `write` or `setSize`. Content that outgrows 65536 bytes moves to the workspace,
 * and the same object doesn't return to memory when it shrinks.
 */
#include "platform/storage/stream_content.h"

#include "platform/storage/read_failures.h"

namespace varnock {

namespace {

// The most bytes that fit into a file with sectors of 512 bytes.
constexpr std::uint64_t maxStreamLength = std::uint64_t{compound::lastRegularSector} * 512;

}  // namespace

StreamContent::StreamContent(CountedPtr<ILockBytes> file, std::uint64_t offset, std::uint64_t size)
    : file_(std::move(file)), size_(size) {
    extents_.append(offset, size);
}

StreamContent::~StreamContent() {
    // The extents belong to this object only while `workspace_` is set. Parts of other files must
    // not be freed here.
    if (workspace_) workspace_->free(extents_.parts());
}

// Turns the image state into the file state. A failure other than damage keeps `image_`, so the
// next call tries again. Damage is final: it leaves `file_` set and `extents_` empty, which later
// calls recognize by the missing length.
HRESULT StreamContent::locate() {
    if (!image_) return S_OK;
    Extents extents;
    const HRESULT result = image_->locate(firstSector_, size_, extents);
    if (failed(result) && result != STG_E_DAMAGED) return result;
    file_ = std::exchange(image_, nullptr)->file();
    if (succeeded(result)) extents_ = std::move(extents);
    return result;
}

HRESULT StreamContent::read(std::uint64_t offset, void* buffer, ULONG count, ULONG* done) {
    *done = 0;
    if (count == 0 || offset >= size_) return S_OK;
    // With 100 bytes, a read of 20 at offset 90 gets 10.
    count = static_cast<ULONG>(std::min<std::uint64_t>(count, size_ - offset));
    // Must precede the test of `file_`: content that isn't located yet has no file either and
    // would be taken for bytes in memory.
    if (const HRESULT result = locate(); failed(result)) return result;
    if (!file_) {
        std::memcpy(buffer, bytes_.data() + offset, count);
        *done = count;
        return S_OK;
    }
    // Fails if an earlier call has found that the chain is damaged.
    if (extents_.length() < size_) return STG_E_DAMAGED;
    auto* next = static_cast<BYTE*>(buffer);
    const HRESULT result =
        extents_.forRange(offset, count, [&](std::uint64_t partStart, std::uint64_t length) {
            const HRESULT part = readExactly(*file_, partStart, next, length);
            next += length;
            return part;
        });
    if (succeeded(result)) *done = count;
    return result;
}

bool StreamContent::mayChange() const noexcept {
    return !isShared() && !image_ && (!file_ || (workspace_ && !workspace_->isSealed()));
}

// Completes the copy before it replaces `content`, so that a failure leaves the old bytes in place
// and other holders keep theirs.
HRESULT StreamContent::makeOwn(CountedPtr<StreamContent>& content, WorkspaceSource& source) {
    if (content->mayChange()) return S_OK;
    const CountedPtr<StreamContent> own(new StreamContent);
    StreamContent& old = *content;
    if (old.size_ <= maxBytesInMemory) {
        own->bytes_.resize(old.size_);
        ULONG done = 0;
        const HRESULT result = old.read(0, own->bytes_.data(), static_cast<ULONG>(old.size_), &done);
        if (failed(result)) return result;
    } else {
        // `own` is still empty, so this only attaches the workspace, and `copyTo` reserves the
        // space. If the copy fails, the destructor of `own` frees that space.
        if (const HRESULT result = own->moveToWorkspace(source); failed(result)) return result;
        if (const HRESULT result = old.copyTo(*own->workspace_, own->extents_); failed(result)) return result;
    }
    own->size_ = old.size_;
    content = own;
    return S_OK;
}

HRESULT StreamContent::moveToWorkspace(WorkspaceSource& source) {
    Workspace* workspace = nullptr;
    if (const HRESULT result = source.workspace(&workspace); failed(result)) return result;
    workspace_ = workspace;
    file_ = &workspace->bytes();
    HRESULT result = reserve(size_);
    if (succeeded(result)) result = writeThrough(0, bytes_.data(), size_);
    if (failed(result)) {
        // Returns to the state in memory. This works because `bytes_` is released only after the
        // whole write has succeeded.
        workspace_->free(extents_.parts());
        extents_ = {};
        workspace_.reset();
        file_.reset();
        return result;
    }
    // Swapping releases the memory, which `clear` would keep.
    std::vector<BYTE>().swap(bytes_);
    return S_OK;
}

HRESULT StreamContent::reserve(std::uint64_t size) {
    const std::uint64_t there = extents_.length();
    if (size <= there) return S_OK;
    // Reserves more than needed for a growing stream, so that its parts stay together.
    constexpr std::uint64_t maxReserve = 1 << 20;
    // With 102400 bytes there, a request for 102401 asks for 1 + 25600 more. From 4 MiB on, the
    // extra stays at 1 MiB; the first reservation has none.
    return workspace_->grow(extents_, size - there + std::min(there / 4, maxReserve));
}

HRESULT StreamContent::writeThrough(std::uint64_t offset, const void* buffer, std::uint64_t count) {
    const auto* next = static_cast<const BYTE*>(buffer);
    return extents_.forRange(offset, count, [&](std::uint64_t partStart, std::uint64_t length) {
        const HRESULT result = writeExactly(*file_, partStart, next, length);
        next += length;
        return result;
    });
}

// Needed because reused sectors, and the rest of the last sector after a stream has shrunk, can
// still hold old bytes.
HRESULT StreamContent::fillWithZeros(std::uint64_t start, std::uint64_t end) {
    static constexpr BYTE zeros[16384] = {};
    std::uint64_t fileSize = 0;
    if (const HRESULT result = file_->GetSize(&fileSize); failed(result)) return result;
    return extents_.forRange(start, end - start, [&](std::uint64_t partStart, std::uint64_t length) {
        // Extends the file instead of writing zeros after its end, because a file that grows is filled with
        // zeros.
        if (const std::uint64_t partEnd = partStart + length; partEnd > fileSize) {
            if (const HRESULT result = file_->SetSize(partEnd); failed(result)) return result;
            // Only bytes before the file's old end still need zeros. For a part of 4096 bytes at
            // 8192 in a file of 10240, the file grows to 12288 and 2048 zeros are written.
            length = fileSize > partStart ? fileSize - partStart : 0;
            fileSize = partEnd;
        }
        while (length > 0) {
            const std::uint64_t part = std::min<std::uint64_t>(length, sizeof zeros);
            if (const HRESULT result = writeExactly(*file_, partStart, zeros, part); failed(result))
                return result;
            partStart += part;
            length -= part;
        }
        return S_OK;
    });
}

HRESULT StreamContent::write(std::uint64_t offset, const void* buffer, ULONG count, WorkspaceSource& source) {
    const std::uint64_t end = offset + count;
    // Tests `offset` by itself too, because the sum could wrap around for a huge offset. With an
    // offset within the limit, adding a 32-bit count can't overflow.
    if (offset > maxStreamLength || end > maxStreamLength) return STG_E_MEDIUMFULL;
    if (!file_ && end <= maxBytesInMemory) {
        // This also fills a gap between the old end and `offset` with zeros.
        if (end > bytes_.size()) bytes_.resize(end);
        std::memcpy(bytes_.data() + offset, buffer, count);
        size_ = bytes_.size();
        return S_OK;
    }
    if (!file_) {
        if (const HRESULT result = moveToWorkspace(source); failed(result)) return result;
    }
    if (const HRESULT result = reserve(end); failed(result)) return result;
    if (offset > size_) {
        if (const HRESULT result = fillWithZeros(size_, offset); failed(result)) return result;
    }
    if (const HRESULT result = writeThrough(offset, buffer, count); failed(result)) return result;
    // Set last, so that a failed write doesn't make unwritten bytes part of the stream.
    size_ = std::max(size_, end);
    return S_OK;
}

HRESULT StreamContent::setSize(std::uint64_t size, WorkspaceSource& source) {
    if (size > maxStreamLength) return STG_E_MEDIUMFULL;
    if (!file_ && size <= maxBytesInMemory) {
        bytes_.resize(size);
        size_ = size;
        return S_OK;
    }
    if (!file_) {
        if (const HRESULT result = moveToWorkspace(source); failed(result)) return result;
    }
    if (size > size_) {
        if (const HRESULT result = reserve(size); failed(result)) return result;
        if (const HRESULT result = fillWithZeros(size_, size); failed(result)) return result;
    } else {
        workspace_->trim(extents_, size);
    }
    size_ = size;
    return S_OK;
}

HRESULT StreamContent::settle(WorkspaceSource& source) {
    // Content with an image is left alone, because it has no bytes in memory to move.
    if (!file_ && !image_ && size_ >= compound::smallStreamLimit) return moveToWorkspace(source);
    if (workspace_) workspace_->trim(extents_, size_);
    return S_OK;
}

const Extents* StreamContent::placeIn(const Workspace& workspace) {
    if (workspace_ != &workspace) return nullptr;
    // Gives back the spare space from `reserve`, so that the extents cover only sectors in use.
    workspace_->trim(extents_, size_);
    return &extents_;
}

// `extents` must be empty at first, because the bytes go to its start. The two sides can be split
// differently: with target parts of 4096 and 2048 bytes and source parts of 1024 and 5120, the
// copies have 1024, 3072 and 2048 bytes.
HRESULT StreamContent::copyTo(Workspace& workspace, Extents& extents) {
    if (const HRESULT result = locate(); failed(result)) return result;
    if (file_ && extents_.length() < size_) return STG_E_DAMAGED;
    if (const HRESULT result = workspace.grow(extents, size_); failed(result)) return result;
    std::uint64_t position = 0;
    return extents.forRange(0, size_, [&](std::uint64_t partStart, std::uint64_t length) {
        const std::uint64_t start = position;
        position += length;
        if (!file_) return writeExactly(workspace.bytes(), partStart, bytes_.data() + start, length);
        return extents_.forRange(start, length, [&](std::uint64_t from, std::uint64_t part) {
            const HRESULT result = copyBytes(*file_, from, workspace.bytes(), partStart, part);
            partStart += part;
            return result;
        });
    });
}

// Frees the old space before `extents_` changes. With `workspace_` null, the destructor leaves the
// new extents alone, and `mayChange` returns false, so the next change makes a copy.
void StreamContent::moveTo(CountedPtr<ILockBytes> file, Extents extents) noexcept {
    std::vector<BYTE>().swap(bytes_);
    if (workspace_) workspace_->free(extents_.parts());
    workspace_.reset();
    image_.reset();
    file_ = std::move(file);
    extents_ = std::move(extents);
}

}  // namespace varnock
