#include "foundation/text/scrambler.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <optional>
#include <string>

#include "platform/text/code_page.h"

namespace varnock {

namespace {

// Random bytes, none of them twice. They must never change, because a text in a file can only be read with
// the bytes with which it was written.
constexpr BYTE maskTable[128] = {
    0x13, 0xB6, 0xBC, 0x79, 0x6F, 0x7E, 0xD0, 0xE0, 0x07, 0x97, 0x24, 0xF7, 0x8A, 0xE6, 0xAF, 0x6A,
    0xC3, 0xBB, 0x55, 0xF5, 0x9D, 0x2D, 0xF3, 0xE8, 0xA8, 0xAC, 0x34, 0x36, 0xD8, 0x03, 0x70, 0x6E,
    0x84, 0xFE, 0xB2, 0x85, 0xDF, 0x3A, 0xE2, 0x20, 0xDD, 0x90, 0x94, 0xD6, 0xB9, 0x08, 0xDE, 0x96,
    0x02, 0xE5, 0x6B, 0x1F, 0x76, 0x1C, 0x41, 0xFC, 0x3D, 0x14, 0xBD, 0x01, 0x0D, 0xF6, 0x58, 0x89,
    0x5A, 0xA7, 0x95, 0xCA, 0xCB, 0x35, 0xA4, 0xFF, 0xF8, 0xE3, 0x8B, 0x48, 0xAE, 0xB5, 0xF9, 0xD2,
    0x7D, 0xB3, 0x10, 0xCC, 0xAD, 0xFB, 0xE1, 0xFD, 0x51, 0x32, 0x91, 0x40, 0x4D, 0xA2, 0x77, 0xB7,
    0xAA, 0x38, 0x7F, 0x0B, 0x81, 0x9F, 0x66, 0x47, 0x30, 0x4C, 0x3B, 0x50, 0xEE, 0x57, 0x15, 0x44,
    0x22, 0x54, 0x0A, 0x18, 0x42, 0x7C, 0xEF, 0x19, 0x72, 0x04, 0xDA, 0x46, 0x3C, 0xC4, 0xBE, 0x26};
constexpr std::size_t period = 61;
constexpr std::size_t step = 37;
constexpr std::size_t base = 11;
constexpr std::size_t currentOffset = 53;

enum class Variant { older, current };

std::string scrambleBytes(std::string bytes, Variant variant) {
    const std::size_t start = variant == Variant::current ? base + currentOffset : base;
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        const std::size_t index = (i + 1) % period + i / period * step + start;
        bytes[i] = static_cast<char>(bytes[i] ^ maskTable[index % std::size(maskTable)]);
    }
    return bytes;
}
// Applying a mask twice restores the byte.
constexpr auto unscrambleBytes = scrambleBytes;

// --- The text form: four characters, from "0" on, store three bytes. The first four store the byte count.

constexpr char16_t marker = u'z';
constexpr char16_t firstDigit = u'0';
constexpr char16_t lastDigit = u'o';
constexpr std::size_t groupLength = 4;
constexpr std::size_t groupBytes = 3;
constexpr std::size_t maxBytes = 0xFFFFFF;

constexpr std::size_t groupsFor(std::size_t byteCount) {
    return (byteCount + groupBytes - 1) / groupBytes;
}

// Writes three bytes as four characters of 6 bits: the low 6 bits of `first`, its high 2 bits with the low
// half of `second`, the high 2 bits of `third` with the high half of `second`, and the low 6 bits of `third`.
void encodeSixBitGroup(BYTE first, BYTE second, BYTE third, CString& text) {
    const int values[groupLength] = {first & 0x3F, first >> 6 << 4 | (second & 0x0F),
                                     third >> 6 << 4 | second >> 4, third & 0x3F};
    for (const int value : values) text += static_cast<char16_t>(firstDigit + value);
}

bool isSixBitGroup(TextView group) {
    return group.size() == groupLength &&
           std::ranges::all_of(group, [](char16_t c) { return c >= firstDigit && c <= lastDigit; });
}

void decodeSixBitGroup(TextView group, std::string& bytes) {
    const auto value = [group](std::size_t index) { return group[index] - firstDigit; };
    bytes += static_cast<char>(value(0) | value(1) >> 4 << 6);
    bytes += static_cast<char>((value(1) & 0x0F) | (value(2) & 0x0F) << 4);
    bytes += static_cast<char>(value(3) | value(2) >> 4 << 6);
}

void encodeSixBitText(const std::string& bytes, CString& text) {
    const std::size_t count = bytes.size();
    if (count > maxBytes) throw std::bad_alloc();
    encodeSixBitGroup(static_cast<BYTE>(count >> 16), static_cast<BYTE>(count >> 8), static_cast<BYTE>(count),
                      text);
    const auto byte = [&bytes](std::size_t at) {
        return static_cast<BYTE>(at < bytes.size() ? bytes[at] : 0);
    };
    for (std::size_t at = 0; at < count; at += groupBytes) {
        encodeSixBitGroup(byte(at), byte(at + 1), byte(at + 2), text);
    }
}

// Returns the bytes that `encodeSixBitText` has written as this text, or none if the text has another form.
std::optional<std::string> decodeSixBitText(TextView text) {
    if (!isSixBitGroup(text.substr(0, groupLength))) return {};
    std::string bytes;
    decodeSixBitGroup(text.substr(0, groupLength), bytes);
    std::size_t count = 0;
    for (const char byte : bytes) count = count << 8 | static_cast<BYTE>(byte);
    if (text.size() != (1 + groupsFor(count)) * groupLength) return {};
    bytes.clear();
    bytes.reserve(groupsFor(count) * groupBytes);
    for (std::size_t at = groupLength; at < text.size(); at += groupLength) {
        if (!isSixBitGroup(text.substr(at, groupLength))) return {};
        decodeSixBitGroup(text.substr(at, groupLength), bytes);
    }
    bytes.resize(count);
    return bytes;
}

CString scrambleAndEncode(std::string bytes) {
    CString text(1, marker);
    encodeSixBitText(scrambleBytes(std::move(bytes), Variant::current), text);
    return text;
}

std::optional<std::string> decodeMarkedText(TextView text) {
    return text.starts_with(marker) ? decodeSixBitText(text.substr(1)) : std::nullopt;
}

std::string decodeAndUnscramble(TextView text) {
    if (auto bytes = decodeMarkedText(text)) return unscrambleBytes(*std::move(bytes), Variant::current);
    if (auto bytes = decodeSixBitText(text)) return unscrambleBytes(*std::move(bytes), Variant::older);
    return unscrambleBytes(toMultiByte(text), Variant::older);
}

}  // namespace

CString scrambleText(TextView text) {
    if (text.empty()) return {};
    std::string bytes(text.size() * sizeof(char16_t), '\0');
    std::memcpy(bytes.data(), text.data(), bytes.size());
    return scrambleAndEncode(std::move(bytes));
}

bool isScrambledText(TextView text) {
    return decodeMarkedText(text).has_value();
}

CString unscrambleTextWide(TextView scrambled) {
    const std::string bytes = decodeAndUnscramble(scrambled);
    std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
    std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
    return CString(text);
}

CString unscrambleText(TextView scrambled) {
    return toWideString(decodeAndUnscramble(scrambled));
}

}  // namespace varnock
