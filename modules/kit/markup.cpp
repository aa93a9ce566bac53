#include "kit/markup.h"

#include <algorithm>
#include <array>
#include <new>
#include <optional>

#include "kit/output.h"
#include "platform/base/mul_div.h"
#include "platform/drawing/packed_bitmap.h"
#include "platform/drawing/png_encoding.h"

namespace varnock::kit {

std::string joined(std::initializer_list<std::string_view> parts) {
    std::size_t length = 0;
    for (const std::string_view part : parts) length += part.size();
    std::string text;
    text.reserve(length);
    for (const std::string_view part : parts) text += part;
    return text;
}

namespace {

constexpr bool isMarkup(char16_t unit) {
    return unit == u'<' || unit == u'>' || unit == u'&' || unit == u'"' || unit == u'\'';
}

// Whether each of the first 128 characters needs no escaping.
constexpr auto arePlain = [] {
    std::array<bool, 128> plain{};
    for (char16_t unit = u' '; unit < plain.size(); ++unit) plain[unit] = !isMarkup(unit);
    return plain;
}();

}  // namespace

void appendEscaped(std::string& bytes, TextView text) {
    std::size_t plainStart = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char16_t unit = text[i];
        if (unit < arePlain.size() ? arePlain[unit] : unit < 0xFFFE) continue;
        const bool isBreak = unit == u'\t' || unit == u'\n' || unit == u'\r';
        appendUtf8(bytes, text.substr(plainStart, i - plainStart));
        plainStart = i + 1;
        bytes += unit == u'<'                ? "&lt;"
                 : unit == u'>'              ? "&gt;"
                 : unit == u'&'              ? "&amp;"
                 : unit == u'"'              ? "&quot;"
                 : isMarkup(unit) || isBreak ? "&#" + std::to_string(unit) + ";"
                                             : "\uFFFD";
    }
    appendUtf8(bytes, text.substr(plainStart));
}

std::string escaped(TextView text) {
    std::string bytes;
    appendEscaped(bytes, text);
    return bytes;
}

std::string base64(std::span<const BYTE> bytes) {
    constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string text;
    for (std::size_t i = 0; i < bytes.size(); i += 3) {
        const std::size_t count = std::min<std::size_t>(bytes.size() - i, 3);
        DWORD group = 0;
        for (std::size_t j = 0; j < count; ++j) group |= DWORD{bytes[i + j]} << (16 - 8 * j);
        for (std::size_t j = 0; j < 4; ++j) text += j <= count ? letters[group >> (18 - 6 * j) & 0x3F] : '=';
    }
    return text;
}

namespace {

// Throws if memory is short, because a file without the picture must not pass for a complete one.
std::vector<BYTE> encoded(const BitmapPtr& bitmap, LONG width, LONG height) {
    const bool isPossible = width > 0 && height > 0 && std::max(width, height) <= Bitmap::maximumExtent &&
                            std::int64_t{width} * height <= Bitmap::maximumPixels;
    if (!isPossible) return {};
    std::vector<BYTE> png = bitmap ? encodePng(*bitmap) : std::vector<BYTE>();
    if (png.empty()) throw std::bad_alloc();
    return png;
}

}  // namespace

std::vector<BYTE> pngOf(std::span<const BYTE> packedBitmap) {
    const std::optional<PackedBitmapLayout> layout = readPackedBitmap(packedBitmap);
    if (!layout) return {};
    return encoded(Bitmap::fromPacked(packedBitmap), layout->width, layout->height);
}

std::vector<BYTE> pngOf(const Metafile& drawing) {
    // Twice the resolution of screens, so that small texts stay sharp.
    constexpr LONG dotsPerInch = 192;
    constexpr LONG framePerInch = 2540;
    const RECT box{0, 0, mulDiv(drawing.frame().width(), dotsPerInch, framePerInch),
                   mulDiv(drawing.frame().height(), dotsPerInch, framePerInch)};
    const BitmapPtr bitmap = Bitmap::create(box.right, box.bottom);
    if (!bitmap) return encoded({}, box.right, box.bottom);
    const DeviceContextPtr context = createBitmapContext(bitmap);
    context->patBlt(box, rasterOperation::whiteness);
    return drawing.play(*context, box) ? encoded(bitmap, box.right, box.bottom) : std::vector<BYTE>();
}

}  // namespace varnock::kit
