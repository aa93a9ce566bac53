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
constexpr std::size_t longestBody = 0xFFFF;

constexpr BYTE mask = TslvStream::initialMask;

// Whether the record's length has two bytes, and no version comes before it.
bool isUsual(std::span<const BYTE> record) {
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
    if (!isUsual(record)) return;
    const std::span<const BYTE> before = record.first(text.start);
    const std::span<const BYTE> behind = record.subspan(text.end);
    before_.assign(before.begin(), before.end());
    behind_.assign(behind.begin(), behind.end());
    countsText_ = hasCountedStrings(record);
}

DWORD RecordPattern::mostBytes(TextView text) const noexcept {
    const std::size_t most = before_.size() + sizeof(DWORD) + 3 * text.size() + 1 + behind_.size();
    return before_.empty() || most > longestBody ? 0 : static_cast<DWORD>(most);
}

DWORD RecordPattern::write(TextView text, BYTE* target) const noexcept {
    BYTE* const start = std::copy(before_.begin(), before_.end(), target) + (countsText_ ? sizeof(DWORD) : 0);
    const auto plainEnd = std::ranges::find_if(text, [](char16_t unit) { return unit == 0 || unit >= 0x80; });
    BYTE* next = std::transform(text.begin(), plainEnd, start,
                                [](char16_t unit) { return static_cast<BYTE>(unit ^ mask); });
    if (plainEnd != text.end()) {
        const TextView rest(plainEnd, text.end());
        // Readers find the end of an uncounted string at its first zero.
        next = writeMaskedUtf8(countsText_ ? rest : rest.substr(0, rest.find(u'\0')), next);
    }
    *next++ = mask;  // the closing zero
    if (countsText_) storeMasked<DWORD>(start - sizeof(DWORD), static_cast<std::size_t>(next - start));
    next = std::copy(behind_.begin(), behind_.end(), next);
    const auto length = static_cast<std::size_t>(next - target);
    storeMasked<WORD>(target + lengthPlace, length - headSize);
    return static_cast<DWORD>(length);
}

}  // namespace varnock
