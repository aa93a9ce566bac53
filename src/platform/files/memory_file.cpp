/*
 * Keeps a position and a view, `content_`, of bytes that the derived class owns in a vector or a
 * global block. Changes of length go through `resize`, which checks the limits and calls the
 * derived `resized`, while `attach` and `detach` swap the storage and call `restart`. The view
 * must be renewed whenever the storage may have moved, or it would point to freed memory.
 */
#include "platform/files/memory_file.h"

#include <algorithm>

namespace varnock {

VARNOCK_CLASS_RECORD(CMemFile, CFile)
VARNOCK_CLASS_RECORD(CSharedFile, CFile)

void MemoryFile::restart(std::span<BYTE> content, bool canGrow) noexcept {
    content_ = content;
    canGrow_ = canGrow;
    position_ = 0;
}

void MemoryFile::resize(std::uint64_t length) {
    // Shrinking is allowed even if the file can't grow. A file can grow to 0xFFFFFFFE bytes, which
    // is also the highest position that `seek` accepts.
    if (length > content_.size() && (!canGrow_ || length >= 0xFFFFFFFF)) throw CMemoryException();
    content_ = resized(static_cast<std::uint32_t>(length));
}

std::uint32_t MemoryFile::read(void* buffer, std::uint32_t count) {
    // After `seek` the position may lie past the end, where the unsigned subtraction would wrap
    // round to a huge count.
    const std::uint32_t left = position_ < length() ? length() - position_ : 0;
    const std::uint32_t done = std::min(count, left);
    if (done) std::memcpy(buffer, content_.data() + position_, done);
    position_ += done;
    return done;
}

void MemoryFile::write(const void* buffer, std::uint32_t count) {
    if (count == 0) return;
    const std::uint64_t end = std::uint64_t{position_} + count;
    // With 4 bytes of content and the position at 10, writing 2 bytes makes the length 12, and
    // bytes 4 to 9 become zero. The position stays put if this throws.
    if (end > content_.size()) resize(end);
    std::memcpy(content_.data() + position_, buffer, count);
    position_ = static_cast<std::uint32_t>(end);
}

std::uint32_t MemoryFile::seek(std::int64_t offset, Origin origin) {
    const std::int64_t base = origin == Origin::begin ? 0 : origin == Origin::current ? position_ : length();
    // Checks both bounds before adding, because the sum could overflow.
    if (offset < -base || offset >= 0xFFFFFFFF - base) throw CFileException(CFileException::Cause::badSeek);
    position_ = static_cast<std::uint32_t>(base + offset);
    return position_;
}

void MemoryFile::setLength(std::uint32_t length) {
    resize(length);
    position_ = std::min(position_, length);
}

void CMemFile::attach(std::vector<BYTE> content, std::uint32_t growBy) {
    bytes_ = std::move(content);
    restart(bytes_, growBy != 0);
}

std::vector<BYTE> CMemFile::detach() {
    restart({}, true);
    return std::exchange(bytes_, {});
}

std::span<BYTE> CMemFile::resized(std::uint32_t length) {
    bytes_.resize(length);
    return bytes_;
}

void CSharedFile::attach(GlobalBlockPtr block, bool canGrow) {
    block_ = std::move(block);
    restart(block_ ? block_->bytes() : std::span<BYTE>(), canGrow);
}

GlobalBlockPtr CSharedFile::detach() {
    restart({}, true);
    return std::move(block_);
}

std::span<BYTE> CSharedFile::resized(std::uint32_t length) {
    if (!block_) block_ = GlobalBlock::allocate(length);
    if (!block_ || !block_->resize(length)) throw CMemoryException();
    return block_->bytes();
}

}  // namespace varnock
