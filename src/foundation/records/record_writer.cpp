// The writing half of TslvStream.
#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "foundation/records/record_stream.h"
#include "foundation/text/utf8.h"

namespace varnock {

// Writes nested records made of a header, an optional length and a body, although a length is
// known only once its body is complete. `beginRecord` writes the header, keeps room for the length
// and pushes the record onto `writing_`; after the body, `endRecord` pops it and goes back to fill
// the length in. The two calls must therefore pair like brackets. `mask_` follows the nesting, and
// strings and raw bytes written in between are combined with it.
ErrorNumber TslvStream::writeHeader(WORD tag, WORD version, LengthWidth width) {
    const bool extended = tag > maxShortTag;
    const bool versioned = modes_.alwaysVersion || version != formatVersion_;
    // The top two bits tell the width of the length: 0, 1, 2 and 4 have bit widths of 0, 1, 2 and
    // 3, so a length of four bytes gives 3 << 14 = 0xC000.
    WORD header = static_cast<WORD>(std::bit_width(static_cast<BYTE>(width)) << 14);
    if (versioned) header |= versionFollows;
    if (modes_.countedStrings) header |= stringsAreCounted;
    if (modes_.masked) header |= bodyIsMasked;
    header |= extended ? tagFollows : tag;

    ErrorNumber error = write(header);
    if (!error && extended) error = write(tag);
    return error || !versioned ? error : write(version);
}

ErrorNumber TslvStream::beginRecord(WORD tag, WORD version, LengthWidth width) {
    if (!modes_.shortLengths && width != LengthWidth::none) width = LengthWidth::four;
    // Taken before the header is written, because `widenLength` has to come back to the header's
    // first byte.
    const DWORD position = getPosition();
    ErrorNumber error = writeHeader(tag, version, width);
    // Reserves room for the length, which `endRecord` fills in.
    constexpr BYTE room[4]{};
    if (!error && !output_->place(static_cast<DWORD>(width)))
        error = writeRaw(room, static_cast<DWORD>(width));
    if (error) return error;

    const BYTE mask = modes_.masked ? static_cast<BYTE>(tag) : 0;
    writing_.push_back({.header = position,
                        .start = getPosition(),
                        .end = 0,
                        .width = width,
                        .mask = mask,
                        .outerCounted = modes_.countedStrings});
    // Changes the mask only now, so that header and length still carry the outer record's mask.
    // Masks of nested records combine: 0x12 inside 0x30 gives 0x22.
    mask_ ^= mask;
    return errors::none;
}

ErrorNumber TslvStream::endRecord() {
    if (writing_.empty()) return errors::notSupported;
    const Record record = writing_.back();
    writing_.pop_back();
    // XOR with the same mask restores the outer one. This must precede the writing of the length,
    // which lies outside the record's own mask.
    mask_ ^= record.mask;
    modes_.countedStrings = record.outerCounted;

    const DWORD end = getPosition();
    const DWORD length = end - record.start;
    const DWORD width = static_cast<DWORD>(record.width);
    // A length that doesn't fit leaves a rest after the shift: with one byte, 255 >> 8 is 0, but
    // 256 >> 8 is 1. A record without a length must have an empty body. Four bytes are excluded
    // first, since a shift by 32 bits is undefined.
    if (width < 4 && length >> (8 * width)) return width ? widenLength(record, length) : errors::notSupported;
    if (!width) return errors::none;

    // While the reserved bytes are still in the buffer, they are filled there without a seek, the
    // lowest byte last: 0x1234 becomes 0x12, 0x34.
    if (BYTE* destination = output_->written(record.start - width, width)) {
        for (DWORD index = width, rest = length; index > 0; rest >>= 8)
            destination[--index] = masked(static_cast<BYTE>(rest));
        return errors::none;
    }
    DWORD position;
    if (ErrorNumber error = seek(record.start - width, CZFileBase::Origin::begin, position)) return error;
    ErrorNumber error = record.width == LengthWidth::one   ? writeInt8(length)
                        : record.width == LengthWidth::two ? writeInt16(length)
                                                           : writeInt32(length);
    if (!error) error = seek(end, CZFileBase::Origin::begin, position);
    return error;
}

// Moves the body back by two or three bytes to make room for a length of four. Outer records stay
// correct: they start before this one, and their lengths are taken from the position at their own
// end.
ErrorNumber TslvStream::widenLength(const Record& record, DWORD length) {
    std::vector<BYTE> body(length);
    const auto readAt = [this](DWORD offset, void* bytes, DWORD count) {
        DWORD done = 0;
        ErrorNumber error = seek(offset, CZFileBase::Origin::begin, done);
        if (!error) error = output_->read(bytes, count, done);
        return error || done == count ? error : errors::notSupported;
    };
    BYTE header = 0;
    if (ErrorNumber error = readAt(record.header, &header, 1)) return error;
    if (ErrorNumber error = readAt(record.start, body.data(), length)) return error;
    DWORD position;
    ErrorNumber error = seek(record.header, CZFileBase::Origin::begin, position);
    // Removes the mask before setting the width bits, which are in the header's first byte;
    // `write` applies it again.
    if (!error) error = write(static_cast<BYTE>((header ^ mask_) | widestLength));
    if (!error) {
        const auto start = record.start - static_cast<DWORD>(record.width);
        error = seek(start, CZFileBase::Origin::begin, position);
    }
    if (!error) error = write(length);
    // The body was read with its masks on, so it goes back unchanged. This also leaves the
    // position at the new end.
    return error ? error : output_->write(body.data(), length);
}

ErrorNumber TslvStream::writePackedInt31Pair(LONG first, LONG second) {
    const ErrorNumber error = writePackedInt31(first);
    return error ? error : writePackedInt31(second);
}

ErrorNumber TslvStream::writePackedRect(const RECT& rectangle) {
    const ErrorNumber error = writePackedInt31Pair(rectangle.left, rectangle.top);
    return error ? error : writePackedInt31Pair(rectangle.right, rectangle.bottom);
}

ErrorNumber TslvStream::writeString(TextView text) {
    // Cuts off an uncounted string at its first zero, where its readers stop.
    if (!modes_.countedStrings) text = text.substr(0, text.find(u'\0'));
    // Writes short strings of ASCII characters directly into the buffer, because page data is full of them.
    if (std::ranges::all_of(text, [](char16_t unit) { return unit < 0x80; })) {
        const auto size = static_cast<DWORD>(text.size() + 1);
        // The size includes the closing zero: "abc" takes 4 bytes, or 8 with the count in front.
        // Without room in the buffer, the general path below writes the same bytes.
        if (BYTE* next = output_->place(size + (modes_.countedStrings ? sizeof size : 0))) {
            if (modes_.countedStrings) {
                storeBig(next, masked(size));
                next += sizeof size;
            }
            for (const char16_t unit : text) *next++ = static_cast<BYTE>(unit) ^ mask_;
            *next = mask_;
            return errors::none;
        }
    }
    // One UTF-16 unit becomes at most three bytes, and a surrogate pair four for its two units;
    // the last byte is for the zero. `narrow_` only grows here, so later strings reuse it.
    const std::size_t maxBytes = 3 * text.size() + 1;
    if (narrow_.size() < maxBytes) narrow_.resize(maxBytes);
    const char16_t* source = text.data();
    BYTE* target = narrow_.data();
    convertUtf16ToUtf8(source, source + text.size(), target, target + maxBytes);
    *target++ = 0;
    return writeBytesWithLength(narrow_.data(), static_cast<DWORD>(target - narrow_.data()));
}

// With counts, a missing string has count 0, while an empty one has count 1 for its zero. Without
// counts, both are a single zero byte.
ErrorNumber TslvStream::writeMissingString() {
    return modes_.countedStrings ? write(DWORD{0}) : write(BYTE{0});
}

ErrorNumber TslvStream::writeBytesWithLength(const void* bytes, DWORD count) {
    if (modes_.countedStrings) {
        if (ErrorNumber error = write(count)) return error;
    }
    return writeRaw(bytes, count);
}

ErrorNumber TslvStream::writeRaw(const void* bytes, DWORD count) {
    const auto* source = static_cast<const BYTE*>(bytes);
    const auto copyMasked = [&](BYTE* target, DWORD part) {
        DWORD index = 0;
        // Eight bytes at a time, then the rest singly. Loading and storing use the same byte
        // order, so the bytes keep their places.
        for (; index + sizeof(std::uint64_t) <= part; index += sizeof(std::uint64_t))
            storeLittle(target + index, masked(loadLittle<std::uint64_t>(source + index)));
        for (; index < part; ++index) target[index] = source[index] ^ mask_;
    };
    if (BYTE* destination = output_->place(count)) {
        copyMasked(destination, count);
        return errors::none;
    }
    // Masks a copy in pieces, which leaves the caller's bytes untouched: 10000 bytes go out as
    // 4096, 4096 and 1808. After a failure, earlier pieces stay written.
    while (count) {
        BYTE piece[4096];
        const DWORD part = std::min<DWORD>(count, sizeof piece);
        copyMasked(piece, part);
        if (ErrorNumber error = output_->write(piece, part)) return error;
        source += part;
        count -= part;
    }
    return errors::none;
}

}  // namespace varnock
