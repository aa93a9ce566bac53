// The reading half of TslvStream.
#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "foundation/records/record_stream.h"
#include "foundation/text/utf8.h"
#include "platform/threads/stack_room.h"

namespace varnock {

ErrorNumber TslvStream::readHeaderWords(WORD& tag, WORD& version, Record& record) {
    WORD header = 0;
    if (ErrorNumber error = read<WORD>(header)) return error;
    tag = header & maxShortTag;
    version = formatVersion_;
    countedStrings_ = header & stringsAreCounted;
    ErrorNumber error;
    if (header & tagFollows) error = read<WORD>(tag);
    if (!error && header & versionFollows) error = read<WORD>(version);
    DWORD length = 0;
    switch (header >> 14) {
        case 0:
            record.width = LengthWidth::none;
            break;
        case 1:
            record.width = LengthWidth::one;
            if (!error) error = readInt8(length);
            break;
        case 2:
            record.width = LengthWidth::two;
            if (!error) error = readInt16(length);
            break;
        default:
            record.width = LengthWidth::four;
            if (!error) error = readInt32(length);
            break;
    }
    record.start = getPosition();
    record.end = std::uint64_t{record.start} + length;
    record.mask = header & bodyIsMasked ? static_cast<BYTE>(tag) : 0;
    return error;
}

ErrorNumber TslvStream::readHeader(WORD& tag, WORD& version) {
    // Reads the whole header into the buffer, so that going back before it costs nothing.
    constexpr DWORD maxHeaderLength = 10;
    if (reading_.size() == deepestRecord) return setError(errors::invalidRecord);
    if (!hasStackRoom()) return setError(errors::resourcesExhausted);
    if (output_->buffered() < maxHeaderLength) {
        if (ErrorNumber error = output_->fillAt(getPosition())) return error;
    }
    Record record{};
    record.header = getPosition();
    record.outerCounted = countedStrings_;
    // Ignores the end of the outer record, which may be too early: old programs cut off the high bits of a
    // length that was too large for its field.
    const std::uint64_t outerEnd = std::exchange(recordEnd_, unbounded);
    if (ErrorNumber error = readHeaderWords(tag, version, record)) {
        recordEnd_ = outerEnd;
        countedStrings_ = record.outerCounted;
        return error;
    }
    reading_.push_back(record);
    recordEnd_ = record.end;
    mask_ ^= record.mask;
    return errors::none;
}

TslvStream::Record TslvStream::leaveRecord() noexcept {
    const Record record = reading_.back();
    reading_.pop_back();
    mask_ ^= record.mask;
    countedStrings_ = record.outerCounted;
    recordEnd_ = reading_.empty() ? unbounded : reading_.back().end;
    return record;
}

ErrorNumber TslvStream::leaveHeader() {
    DWORD position;
    return seek(leaveRecord().header, CZFileBase::Origin::begin, position);
}

bool TslvStream::atRecordEnd() const noexcept {
    if (reading_.empty()) return false;
    // A record with a short length field may continue after its apparent end, because old programs cut off
    // the high bits of larger lengths.
    return reading_.back().width == LengthWidth::four ? getPosition() >= recordEnd_
                                                      : getPosition() == recordEnd_;
}

// Skips records until one has either tag, and opens it.
ErrorNumber TslvStream::passRecords(WORD tag, WORD stopTag, WORD& found, WORD& version) {
    for (;;) {
        if (atRecordEnd()) return errors::recordNotFound;
        if (ErrorNumber error = readHeader(found, version)) return error;
        if (found == tag || found == stopTag) return errors::none;
        if (ErrorNumber error = closeRecord()) return error;
    }
}

ErrorNumber TslvStream::openRecord(WORD tag, WORD& version, WORD stopTag, DWORD* consumed) {
    const DWORD start = getPosition();
    WORD found = 0;
    WORD foundVersion = 0;
    ErrorNumber error = passRecords(tag, stopTag, found, foundVersion);
    if (!error && found != tag) {
        error = leaveHeader();
        if (!error) error = errors::recordNotFound;
    }
    if (consumed) *consumed += getPosition() - start;
    if (error) return error == errors::recordNotFound ? setError(error) : error;
    if (foundVersion > version) return errors::wrongVersion;
    version = foundVersion;
    return errors::none;
}

ErrorNumber TslvStream::findRecord(WORD tag, bool& found, WORD stopTag) {
    const DWORD start = getPosition();
    const CZErrorInfoPtr before = getCurrentError();
    WORD foundTag = 0;
    WORD version;
    const ErrorNumber error = passRecords(tag, stopTag, foundTag, version);
    found = !error && foundTag == tag;
    if (!error) leaveRecord();
    // Ignores the end of the data, which only means that the record isn't found.
    if (error == errors::endOfFile) {
        setCurrentError(before).ignore();
    } else if (error && error != errors::recordNotFound) {
        return error;
    }
    DWORD position;
    return seek(start, CZFileBase::Origin::begin, position);
}

ErrorNumber TslvStream::readRecordHeader(WORD& tag, WORD& version, DWORD* consumed) {
    const DWORD start = getPosition();
    const ErrorNumber error = readHeader(tag, version);
    if (consumed) *consumed += getPosition() - start;
    return error;
}

ErrorNumber TslvStream::peekNextTag(WORD& tag) {
    WORD version;
    const ErrorNumber error = readHeader(tag, version);
    return error ? error : leaveHeader();
}

ErrorNumber TslvStream::peekRecordTag(WORD tag, bool& matches) {
    WORD next = 0;
    const ErrorNumber error = peekNextTag(next);
    matches = !error && next == tag;
    return error;
}

ErrorNumber TslvStream::closeRecord() {
    if (reading_.empty()) return errors::notSupported;
    const Record record = leaveRecord();
    const DWORD position = getPosition();
    if (position > record.end) return errors::wrongVersion;
    return skipBytes(static_cast<DWORD>(record.end - position));
}

ErrorNumber TslvStream::holdInRecord(DWORD count) {
    const std::uint64_t end = std::uint64_t{getPosition()} + count;
    if (end <= recordEnd_) return errors::none;
    // If the record's length is stored in one or two bytes, it may be too small, because old programs cut off
    // the high bits of larger lengths. Assumes a longer record that contains the requested bytes.
    Record& record = reading_.back();
    if (record.width != LengthWidth::one && record.width != LengthWidth::two) {
        return setError(errors::pastEndOfRecord);
    }
    const std::uint64_t wrap = record.width == LengthWidth::one ? 0x100 : 0x10000;
    record.end += (end - record.end + wrap - 1) / wrap * wrap;
    recordEnd_ = record.end;
    return errors::none;
}

ErrorNumber TslvStream::readRaw(void* buffer, DWORD count) {
    if (ErrorNumber error = holdInRecord(count)) return error;
    DWORD done = 0;
    if (ErrorNumber error = output_->read(buffer, count, done)) return error;
    if (done < count) return setError(errors::endOfFile);
    auto* bytes = static_cast<BYTE*>(buffer);
    for (DWORD index = 0; index < count; ++index) bytes[index] ^= mask_;
    return errors::none;
}

ErrorNumber TslvStream::skipBytes(DWORD count) {
    if (!count || output_->take(count)) return errors::none;
    // Reads the last byte to skip, because moving the position past the end of the file is no error.
    DWORD position;
    if (ErrorNumber error = seek(count - 1, CZFileBase::Origin::current, position)) return error;
    BYTE last;
    DWORD done = 0;
    const ErrorNumber error = output_->read(&last, 1, done);
    return error || done ? error : setError(errors::endOfFile);
}

ErrorNumber TslvStream::readPackedInt31Pair(LONG& first, LONG& second) {
    const ErrorNumber error = readPackedInt31(first);
    return error ? error : readPackedInt31(second);
}

ErrorNumber TslvStream::readPackedRect(RECT& rectangle) {
    const ErrorNumber error = readPackedInt31Pair(rectangle.left, rectangle.top);
    return error ? error : readPackedInt31Pair(rectangle.right, rectangle.bottom);
}

// Reads the string's bytes without the zero at the end into `narrow_`.
ErrorNumber TslvStream::readEncodedString(bool& missing) {
    narrow_.clear();
    missing = false;
    if (!countedStrings_) {
        for (BYTE byte = 0;;) {
            if (ErrorNumber error = read<BYTE>(byte)) return error;
            if (!byte) return errors::none;
            narrow_.push_back(byte);
        }
    }
    DWORD count = 0;
    if (ErrorNumber error = read<DWORD>(count)) return error;
    missing = count == 0;
    if (ErrorNumber error = holdInRecord(count)) return error;
    // The buffer grows with the bytes that arrive, not with the count of a damaged file.
    while (count) {
        const std::size_t done = narrow_.size();
        const DWORD part = std::min<DWORD>(count, 0x10000);
        narrow_.resize(done + part);
        if (ErrorNumber error = readRaw(narrow_.data() + done, part)) return error;
        count -= part;
    }
    if (!narrow_.empty() && narrow_.back() == 0) narrow_.pop_back();
    return errors::none;
}

ErrorNumber TslvStream::readString(CString& text, bool* missing) {
    bool none;
    if (ErrorNumber error = readEncodedString(none)) return error;
    if (missing) *missing = none;
    if (narrow_.empty()) {  // most strings are empty
        text.clear();
        return errors::none;
    }
    if (wide_.size() < narrow_.size()) wide_.resize(narrow_.size());
    const BYTE* source = narrow_.data();
    char16_t* target = wide_.data();
    convertUtf8ToUtf16(source, source + narrow_.size(), target, target + wide_.size());
    text = TextView(wide_.data(), target - wide_.data());
    return errors::none;
}

}  // namespace varnock
