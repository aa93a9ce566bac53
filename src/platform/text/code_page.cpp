#include "platform/text/code_page.h"

#include <unicode/ucnv.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <atomic>
#include <memory>

#include "platform/text/needed_memory.h"

namespace varnock {

namespace {

constexpr UChar32 replacement = 0xFFFD;

std::atomic<CodePage> ansi{1252};

struct CloseConverter {
    void operator()(UConverter* converter) const { ucnv_close(converter); }
};
using Converter = std::unique_ptr<UConverter, CloseConverter>;

Converter openNamed(const std::string& name) {
    UErrorCode status = U_ZERO_ERROR;
    Converter converter(ucnv_open(name.c_str(), &status));
    requireMemory(status);
    return converter;
}

Converter openConverter(CodePage codePage) {
    if (codePage == utf16CodePage) return openNamed("UTF-16LE");
    for (const char* family : {"windows-", "ibm-", "cp"}) {
        Converter converter = openNamed(family + std::to_string(codePage));
        if (!converter) continue;
        UErrorCode status = U_ZERO_ERROR;
        ucnv_setFallback(converter.get(), true);
        ucnv_setSubstString(converter.get(), u"?", 1, &status);
        return converter;
    }
    return nullptr;
}

// Returns this thread's converter, or null for an unknown code page. Keeps the last one open, because opening
// is slow, and each thread needs its own.
UConverter* converterFor(CodePage codePage) {
    thread_local CodePage current = 0;
    thread_local Converter converter;
    if (current != codePage || !converter) {
        converter = openConverter(codePage);
        current = codePage;
        // Reports too little memory, the only possible reason: the current code page had a converter when it
        // was set.
        if (!converter && codePage == ansiCodePage()) throw std::bad_alloc();
    }
    return converter.get();
}

// Returns the length for ICU's converters, which use 32 bits. Throws if the text is too long.
int32_t checkedLength(std::size_t length) {
    if (length > 0x7FFFFFF0) throw std::bad_alloc();
    return static_cast<int32_t>(length);
}

bool isAscii(TextView text) {
    return std::ranges::all_of(text, [](char16_t unit) { return unit < 0x80; });
}
bool isAscii(std::string_view text) {
    return std::ranges::all_of(text, [](char byte) { return static_cast<BYTE>(byte) < 0x80; });
}

CString widenAscii(std::string_view text) {
    CString result;
    std::ranges::copy(text, result.writable(static_cast<LONG>(text.size())));
    return result;
}

}  // namespace

CodePage ansiCodePage() noexcept {
    return ansi.load(std::memory_order_relaxed);
}

bool setAnsiCodePage(CodePage codePage) {
    if (!converterFor(codePage)) return false;
    ansi = codePage;
    return true;
}

CodePage codePageOfCharSet(LONG charSet) noexcept {
    constexpr LONG symbols = 2;  // the character set of symbol fonts, whose texts use Western European codes
    constexpr std::pair<LONG, CodePage> pages[] = {
        {symbols, 1252}, {128, 932},  {129, 949},  {134, 936},  {136, 950},  {161, 1253}, {162, 1254},
        {163, 1258},     {177, 1255}, {178, 1256}, {186, 1257}, {204, 1251}, {222, 874},  {238, 1250}};
    const auto* found = std::ranges::find(pages, charSet, &std::pair<LONG, CodePage>::first);
    return found != std::end(pages) ? found->second : CodePage{0};
}

std::string toMultiByte(TextView text, CodePage codePage) {
    if (codePage != utf16CodePage && isAscii(text)) return {text.begin(), text.end()};
    if (codePage == utf8CodePage) return toUtf8(text);
    UConverter* converter = converterFor(codePage);
    if (!converter) return {};
    const auto unitSize = static_cast<std::size_t>(ucnv_getMaxCharSize(converter));
    std::string result((text.size() + 10) * unitSize, '\0');
    UErrorCode status = U_ZERO_ERROR;
    const int32_t written = ucnv_fromUChars(converter, result.data(), checkedLength(result.size()),
                                            text.data(), checkedLength(text.size()), &status);
    result.resize(U_SUCCESS(status) ? static_cast<std::size_t>(written) : 0);
    return result;
}

CString toWideString(std::string_view text, CodePage codePage) {
    if (codePage != utf16CodePage && isAscii(text)) return widenAscii(text);
    if (codePage == utf8CodePage) return fromUtf8(text);
    UConverter* converter = converterFor(codePage);
    if (!converter) return {};
    const int32_t length = checkedLength(text.size());
    CString result;
    // Tries again if the text needs more than one unit per byte, which is rare: the first attempt returns the
    // required size.
    int32_t needed = length;
    UErrorCode status = U_BUFFER_OVERFLOW_ERROR;
    for (int tries = 0; tries < 2 && status == U_BUFFER_OVERFLOW_ERROR; ++tries) {
        status = U_ZERO_ERROR;
        const int32_t room = needed;
        needed = ucnv_toUChars(converter, result.writable(room), room, text.data(), length, &status);
    }
    result.truncate(U_SUCCESS(status) ? needed : 0);
    return result;
}

bool isLeadByte(BYTE byte, CodePage codePage) noexcept {
    switch (codePage) {
        case 932:
            return (byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC);
        case 936:
        case 949:
        case 950:
            return byte >= 0x81 && byte <= 0xFE;
        default:
            return false;
    }
}

std::string toUtf8(TextView text) {
    std::string result(text.size() * 3, '\0');
    int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strToUTF8WithSub(result.data(), checkedLength(result.size()), &length, text.data(),
                       checkedLength(text.size()), replacement, nullptr, &status);
    result.resize(U_SUCCESS(status) ? static_cast<std::size_t>(length) : 0);
    return result;
}

CString fromUtf8(std::string_view text) {
    // A text never has more units in UTF-16 than bytes in UTF-8.
    const int32_t room = checkedLength(text.size());
    if (room == 0) return {};
    if (isAscii(text)) return widenAscii(text);
    CString result;
    int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strFromUTF8WithSub(result.writable(room), room, &length, text.data(), room, replacement, nullptr,
                         &status);
    result.truncate(U_SUCCESS(status) ? length : 0);
    return result;
}

bool isUtf8(std::string_view text) noexcept {
    UErrorCode status = U_ZERO_ERROR;
    int32_t length = 0;
    if (!isAscii(text))
        u_strFromUTF8(nullptr, 0, &length, text.data(), static_cast<int32_t>(text.size()), &status);
    return status != U_INVALID_CHAR_FOUND;
}

}  // namespace varnock
