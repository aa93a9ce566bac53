#include "format/records/record_pattern.h"

#include <algorithm>

#include "foundation/records/record_stream.h"
#include "foundation/text/utf8.h"
#include "platform/base/byte_order.h"

namespace varnock {

namespace {

// A record begins with a word and the length of what follows.
constexpr std::size_t lengthPlace = 2;
constexpr std::size_t headSize = 4;
constexpr std::size_t maxBodyLength = 0xFFFF;

constexpr BYTE mask = TslvStream::initialMask;

// Whether the record's length has two bytes, and no version comes before it.
bool hasPlainHead(std::span<const BYTE> record) {
    return record.size() >= headSize && ((record[0] ^ mask) & 0xE4) == 0x80;
}

bool hasCountedStrings(std::span<const BYTE> record) {
    return (record[0] ^ mask) & 0x10;
}

template <class Stored>
void storeMasked(BYTE* target, std::size_t value) {
    storeBig(target, static_cast<Stored>(value ^ mask * 0x01010101u));
}

BYTE* writeMaskedUtf8(TextView text, BYTE* target) {
    const char16_t* source = text.data();
    const char16_t* const end = source + text.size();
    BYTE* next = target;
    convertUtf16ToUtf8(source, end, next, next + 3 * text.size());
    std::for_each(target, next, [](BYTE& byte) { byte ^= mask; });
    return next;
}

}  // namespace

RecordPattern::RecordPattern(std::span<const BYTE> record, const TextPlace& text) {
    if (!hasPlainHead(record)) return;
    bytes_.assign(record.begin(), record.end());
    bytes_.erase(bytes_.begin() + text.start, bytes_.begin() + text.end);
    textPlace_ = text.start;
    countsText_ = hasCountedStrings(record);
}

DWORD RecordPattern::maxBytes(TextView text) const noexcept {
    const std::size_t most = bytes_.size() + sizeof(DWORD) + 3 * text.size() + 1;
    return bytes_.empty() || most > maxBodyLength ? 0 : static_cast<DWORD>(most);
}

DWORD RecordPattern::write(TextView text, BYTE* target) const noexcept {
    const auto behind = bytes_.begin() + static_cast<std::ptrdiff_t>(textPlace_);
    BYTE* const start = std::copy(bytes_.begin(), behind, target) + (countsText_ ? sizeof(DWORD) : 0);
    BYTE* next = start;
    auto unit = text.begin();
    for (; unit != text.end() && *unit != 0 && *unit < 0x80; ++unit)
        *next++ = static_cast<BYTE>(*unit ^ mask);
    if (unit != text.end()) {
        const TextView rest(unit, text.end());
        // Cuts off an uncounted string at its first zero, where readers would find its end.
        next = writeMaskedUtf8(countsText_ ? rest : rest.substr(0, rest.find(u'\0')), next);
    }
    *next++ = mask;  // the closing zero, masked like all other bytes
    if (countsText_) storeMasked<DWORD>(start - sizeof(DWORD), static_cast<std::size_t>(next - start));
    next = std::copy(behind, bytes_.end(), next);
    const auto length = static_cast<std::size_t>(next - target);
    storeMasked<WORD>(target + lengthPlace, length - headSize);
    return static_cast<DWORD>(length);
}

}  // namespace varnock
