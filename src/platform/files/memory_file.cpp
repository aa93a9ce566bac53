#include <algorithm>

#include "platform/files/file.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CMemFile, CFile)

void CMemFile::attach(std::vector<BYTE> content, std::uint32_t growBy) {
    content_ = std::move(content);
    canGrow_ = growBy != 0;
    position_ = 0;
}

std::vector<BYTE> CMemFile::detach() {
    position_ = 0;
    return std::exchange(content_, {});
}

void CMemFile::resize(std::uint64_t length) {
    if (length > content_.size() && (!canGrow_ || length >= 0xFFFFFFFF)) throw CMemoryException();
    content_.resize(length);
}

std::uint32_t CMemFile::read(void* buffer, std::uint32_t count) {
    const std::uint32_t left = position_ < length() ? length() - position_ : 0;
    const std::uint32_t done = std::min(count, left);
    if (done) std::memcpy(buffer, content_.data() + position_, done);
    position_ += done;
    return done;
}

void CMemFile::write(const void* buffer, std::uint32_t count) {
    if (count == 0) return;
    const std::uint64_t end = std::uint64_t{position_} + count;
    if (end > content_.size()) resize(end);
    std::memcpy(content_.data() + position_, buffer, count);
    position_ = static_cast<std::uint32_t>(end);
}

std::uint32_t CMemFile::seek(std::int64_t offset, Origin origin) {
    const std::int64_t base = origin == Origin::begin ? 0 : origin == Origin::current ? position_ : length();
    // Both bounds are tested before the sum, which may not overflow.
    if (offset < -base || offset >= 0xFFFFFFFF - base) throw CFileException(CFileException::Cause::badSeek);
    position_ = static_cast<std::uint32_t>(base + offset);
    return position_;
}

void CMemFile::setLength(std::uint32_t length) {
    resize(length);
    position_ = std::min(position_, length);
}

}  // namespace varnock
