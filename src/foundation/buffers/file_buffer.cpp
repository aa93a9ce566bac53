/*
 * Keeps a window of a file in memory: it starts at `offset_` in the file, holds `bytes_.end` valid
 * bytes, and the caller's position lies inside it. Reads and writes that fit are copied in or out
 * of the window; others first write the changed bytes back and then move it. `dirty_` covers the
 * window as a whole, so one changed byte makes `writeBack` write everything from its start to its
 * end. `readFile` and `writeFile` seek before each transfer, so the file may be moved by others in
 * between.
 */
#include "foundation/buffers/file_buffer.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"

namespace varnock {

ErrorNumber CZByteBuffer::allocate(std::uint32_t size) {
    clear();
    // Frees the old block first, so that both are never held at once. If the new one can't be had,
    // the capacity stays 0, which `read` and `write` handle by going to the file directly.
    block = KeptBytes();
    return guarded([&] { block = KeptBytes(size); });
}

CZFileBuffer::CZFileBuffer(CZFileBase* file, std::uint32_t capacity) : file_(file) {
    allocate(file ? capacity : 0).ignore();
}

CZFileBuffer::~CZFileBuffer() {
    writeBack().ignore();
}

ErrorNumber CZFileBuffer::setFile(CZFileBase* file) {
    // Has to come before `file_` changes, because the changed bytes belong to the old file.
    const ErrorNumber flushed = flush();
    const std::uint32_t capacity = bytes_.capacity() ? bytes_.capacity() : defaultCapacity;
    // If the flush failed, its bytes are given up here; otherwise `allocate` would write them into
    // the new file.
    dirty_ = false;
    file_ = file;
    const ErrorNumber allocated = allocate(file ? capacity : 0);
    return allocated ? allocated : flushed;
}

ErrorNumber CZFileBuffer::allocate(std::uint32_t capacity) {
    const ErrorNumber flushed = flush();
    dirty_ = false;
    const ErrorNumber allocated = bytes_.allocate(capacity);
    // The window restarts at the file's own position. After reading ahead, that is beyond the
    // bytes the caller has taken.
    offset_ = file_ ? file_->getPosition() : 0;
    return allocated ? allocated : flushed;
}

ErrorNumber CZFileBuffer::flush() {
    if (!dirty_) return errors::none;
    const ErrorNumber error = writeBack();
    if (!error) bytes_.position = bytes_.end;
    return error;
}

// Unlike `flush`, leaves the position and the window as they are, so callers can still compute
// where they stand. After a failure `dirty_` stays set, and the next call tries again.
ErrorNumber CZFileBuffer::writeBack() {
    if (!dirty_) return errors::none;
    const ErrorNumber error = writeFile(offset_, bytes_.block.data(), bytes_.end);
    if (!error) dirty_ = false;
    return error;
}

ErrorNumber CZFileBuffer::readFile(std::uint32_t offset, void* buffer, std::uint32_t count,
                                   std::uint32_t& done) {
    done = 0;
    if (!file_) return setError(errors::invalidFileHandle);
    if (ErrorNumber error = file_->seekTo(offset)) return error;
    // Restores the thread's previous error at the end of the data, which isn't an error here.
    const CZErrorInfoPtr before = getCurrentError();
    const ErrorNumber error = file_->read(buffer, count, done);
    if (error != errors::endOfFile) return error;
    setCurrentError(before).ignore();
    return errors::none;
}

ErrorNumber CZFileBuffer::writeFile(std::uint32_t offset, const void* buffer, std::uint32_t count) {
    if (!file_) return setError(errors::invalidFileHandle);
    // Refuses to write past the highest 32-bit position, which would wrap to the start of the file.
    if (count >= unknownPosition - offset) return setError(errors::diskFull);
    if (ErrorNumber error = file_->seekTo(offset)) return error;
    return file_->write(buffer, count);
}

// Bytes that the window already holds are moved to its front instead of being read again. With 500
// bytes from 1000 on, `fillAt(1400)` keeps the last 100 and reads from 1500.
ErrorNumber CZFileBuffer::fillAt(std::uint32_t offset) {
    if (ErrorNumber error = writeBack()) return error;
    std::uint32_t kept = 0;
    if (offset >= offset_ && offset - offset_ < bytes_.end) {
        kept = bytes_.end - (offset - offset_);
        std::memmove(bytes_.block.data(), bytes_.block.data() + bytes_.end - kept, kept);
    }
    offset_ = offset;
    bytes_.position = 0;
    bytes_.end = kept;
    std::uint32_t done = 0;
    const ErrorNumber error =
        readFile(offset + kept, bytes_.block.data() + kept, bytes_.capacity() - kept, done);
    // Counts what arrived even if the read failed, so the window still describes valid bytes.
    bytes_.end += done;
    return error;
}

// Works in up to three stages. With a capacity of 1000, 100 unread bytes and a count of 2350, 100
// come from the window, 2000 go directly to the caller, and the last 250 are taken after
// refilling.
ErrorNumber CZFileBuffer::read(void* buffer, std::uint32_t count, std::uint32_t& done) {
    auto* target = static_cast<BYTE*>(buffer);
    const auto takeBuffered = [&] {
        const std::uint32_t part = std::min(count - done, bytes_.unread());
        if (part) std::memcpy(target + done, take(part), part);
        done += part;
    };
    done = 0;
    takeBuffered();
    if (done == count) return errors::none;

    // Reads whole multiples of the buffer's size directly into the caller's memory.
    const std::uint32_t rest = count - done;
    if (const std::uint32_t direct = bytes_.capacity() ? rest - rest % bytes_.capacity() : rest) {
        if (ErrorNumber error = writeBack()) return error;
        // Must precede `clear`, because `getPosition` adds the position inside the window to
        // `offset_`.
        offset_ = getPosition();
        bytes_.clear();
        std::uint32_t part = 0;
        const ErrorNumber error = readFile(offset_, target + done, direct, part);
        offset_ += part;
        done += part;
        // A short read means the end of the file, so there is nothing to refill the window with.
        if (error || part < direct || done == count) return error;
    }
    const ErrorNumber error = fillAt(getPosition());
    takeBuffered();
    return error;
}

ErrorNumber CZFileBuffer::write(const void* buffer, std::uint32_t count) {
    const auto* source = static_cast<const BYTE*>(buffer);
    const auto putBuffered = [&](std::uint32_t part) {
        if (part) std::memcpy(place(part), source, part);
        source += part;
        count -= part;
    };
    // With a capacity of 1000 and position 900, writing 350 bytes puts 100 here, writes the window
    // back and starts a new one with 250. A rest of 1000 or more would go directly to the file. A
    // window that is exactly full is only written back later.
    putBuffered(std::min(count, bytes_.room()));
    if (!count) return errors::none;

    if (ErrorNumber error = writeBack()) return error;
    offset_ = getPosition();
    bytes_.clear();
    if (count < bytes_.capacity()) {
        putBuffered(count);
        return errors::none;
    }
    if (ErrorNumber error = writeFile(offset_, source, count)) return error;
    offset_ += count;
    return errors::none;
}

ErrorNumber CZFileBuffer::copyTo(CZFileBase& destination, std::uint32_t count) {
    const auto* buffer = dynamic_cast<CZFileBuffer*>(&destination);
    // Copying bytes onto their own place changes nothing, so this returns at once and moves
    // neither position.
    if (buffer && buffer->file_ == file_ && buffer->getPosition() == getPosition()) return errors::none;

    // An unbuffered object gets a block just for this copy.
    const bool borrowed = !bytes_.capacity();
    if (borrowed) {
        if (ErrorNumber error = bytes_.allocate(defaultCapacity)) return error;
    }
    ErrorNumber error;
    while (count && !error) {
        if (!bytes_.unread()) error = fillAt(getPosition());
        if (error) break;
        const std::uint32_t part = std::min(count, bytes_.unread());
        // Still empty after a successful fill: the file has ended. What was copied so far stays in
        // the destination.
        if (!part) {
            error = setError(errors::endOfFile);
            break;
        }
        error = destination.write(bytes_.next(), part);
        bytes_.position += part;
        count -= part;
    }
    if (borrowed) {
        // The file was read ahead, so the position is saved before the block goes. This object's
        // own `allocate` would take the file's position instead.
        offset_ = getPosition();
        bytes_.allocate(0).ignore();
    }
    return error;
}

// `file_` stays set, so later reads and writes still work, but unbuffered.
ErrorNumber CZFileBuffer::close() {
    return allocate(0);
}

// Differs from `close` only in dropping the error: changed bytes are still written.
void CZFileBuffer::abort() {
    close().ignore();
}

ErrorNumber CZFileBuffer::seek(std::int64_t offset, Origin origin, std::uint32_t& position) {
    std::int64_t target = offset;
    if (origin == Origin::current) target = getPosition() + offset;
    if (origin == Origin::end) {
        const std::uint32_t length = getLength();
        if (length == unknownPosition) return setError(errors::badSeek);
        target = length - offset;
    }
    if (target < 0 || target >= unknownPosition) return setError(errors::badSeek);
    position = static_cast<std::uint32_t>(target);
    // The end of the window counts as inside, so that appending can go on there. With 500 bytes
    // from 1000 on, 1500 only moves the position, while 1501 empties the window.
    if (position >= offset_ && position - offset_ <= bytes_.end) {
        bytes_.position = position - offset_;
        return errors::none;
    }
    if (ErrorNumber error = writeBack()) return error;
    offset_ = position;
    bytes_.clear();
    return errors::none;
}

ErrorNumber CZFileBuffer::seekToBegin() {
    return seekTo(0);
}

ErrorNumber CZFileBuffer::seekToEnd(std::uint32_t& position) {
    return seek(0, Origin::end, position);
}

std::uint32_t CZFileBuffer::getLength() const {
    const std::uint32_t length = file_ ? file_->getLength() : unknownPosition;
    // Bytes not yet written can lie beyond the file's end: a file of 1000 bytes with 300 buffered
    // from 900 on has length 1200. An unknown length stays unknown, being the highest value.
    return std::max(length, offset_ + bytes_.end);
}

ErrorNumber CZFileBuffer::setLength(std::uint32_t) {
    return errors::notImplemented;
}

bool CZFileBuffer::lock() {
    return file_ && file_->lock();
}

bool CZFileBuffer::unlock() {
    return file_ && file_->unlock();
}

}  // namespace varnock
