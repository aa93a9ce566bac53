#include "format/records/record_pattern.h"

#include <algorithm>

#include "foundation/text/utf8.h"
#include "platform/base/byte_order.h"

namespace varnock {

namespace {

// A record begins with a word and the length of what follows.
constexpr std::size_t lengthPlace = 2;
constexpr std::size_t headSize = 4;
constexpr std::size_t longestBody = 0xFFFF;

// Whether the record's length has two bytes, no version comes before it, and strings are counted.
bool isUsual(std::span<const BYTE> record) {
    return record.size() >= headSize && (record[0] & 0xF4) == 0x90;
}

BYTE* writeUtf8(TextView text, BYTE* target) {
    const char16_t* source = text.data();
    const char16_t* const end = source + text.size();
    while (source != end && *source < 0x80) *target++ = static_cast<BYTE>(*source++);
    if (source != end) convertUtf16ToUtf8(source, end, target, target + 3 * (end - source));
    return target;
}

}  // namespace

RecordPattern::RecordPattern(std::span<const BYTE> record, std::size_t textEnd, TextView text) {
    std::vector<BYTE> encoded(3 * text.size() + 1);
    const auto textSize = static_cast<std::size_t>(writeUtf8(text, encoded.data()) - encoded.data()) + 1;
    if (!isUsual(record) || textEnd > record.size() || textEnd < headSize + sizeof(DWORD) + textSize) return;
    textPlace_ = textEnd - textSize - sizeof(DWORD);
    const std::span<const BYTE> before = record.first(textPlace_);
    const std::span<const BYTE> behind = record.subspan(textEnd);
    record_.assign(before.begin(), before.end());
    behind_.assign(behind.begin(), behind.end());
}

std::span<const BYTE> RecordPattern::fill(TextView text) {
    if (textPlace_ == 0) return {};
    const std::size_t textStart = textPlace_ + sizeof(DWORD);
    const std::size_t most = textStart + 3 * text.size() + 1 + behind_.size();
    if (record_.size() < most) record_.resize(most);
    BYTE* next = writeUtf8(text, &record_[textStart]);
    *next++ = 0;
    storeBig(&record_[textPlace_], static_cast<DWORD>(next - &record_[textStart]));
    next = std::ranges::copy(behind_, next).out;
    const auto size = static_cast<std::size_t>(next - record_.data());
    if (size - headSize > longestBody) return {};
    storeBig(&record_[lengthPlace], static_cast<WORD>(size - headSize));
    return std::span(record_).first(size);
}

}  // namespace varnock
