#include "kit/markup.h"

#include <algorithm>

#include "kit/output.h"
#include "platform/base/mul_div.h"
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

std::string escaped(TextView text) {
    std::string bytes;
    std::size_t plainStart = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char16_t unit = text[i];
        const bool isBreak = unit == u'\t' || unit == u'\n' || unit == u'\r';
        const bool isMarkup =
            unit == u'<' || unit == u'>' || unit == u'&' || unit == u'"' || unit == u'\'';
        if (!isMarkup && unit >= u' ' && unit < 0xFFFE) continue;
        appendUtf8(bytes, text.substr(plainStart, i - plainStart));
        plainStart = i + 1;
        bytes += unit == u'<'          ? "&lt;"
                 : unit == u'>'        ? "&gt;"
                 : unit == u'&'        ? "&amp;"
                 : unit == u'"'        ? "&quot;"
                 : isMarkup || isBreak ? "&#" + std::to_string(unit) + ";"
                                       : "\uFFFD";
    }
    appendUtf8(bytes, text.substr(plainStart));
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

std::vector<BYTE> pngOf(std::span<const BYTE> packedBitmap) {
    const BitmapPtr bitmap = Bitmap::fromPacked(packedBitmap);
    return bitmap ? encodePng(*bitmap) : std::vector<BYTE>();
}

std::vector<BYTE> pngOf(const Metafile& drawing) {
    // Twice that of screens, so that small texts stay sharp.
    constexpr LONG dotsPerInch = 192;
    constexpr LONG framePerInch = 2540;
    const RECT box{0, 0, mulDiv(drawing.frame().width(), dotsPerInch, framePerInch),
                   mulDiv(drawing.frame().height(), dotsPerInch, framePerInch)};
    const BitmapPtr bitmap = Bitmap::create(box.right, box.bottom);
    if (!bitmap) return {};
    const DeviceContextPtr context = createBitmapContext(bitmap);
    context->patBlt(box, rasterOperation::whiteness);
    return drawing.play(*context, box) ? encodePng(*bitmap) : std::vector<BYTE>();
}

}  // namespace varnock::kit
