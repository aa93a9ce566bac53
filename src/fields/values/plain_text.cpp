#include "fields/values/plain_text.h"

#include <algorithm>

#include "foundation/drawing/draw_context.h"

namespace varnock {

std::size_t countFitting(CZDrawContext& context, TextView characters, LONG room) {
    const ScaledFont* const font = context.measuringFont();
    if (!font || room <= 0 || !isPlainText(*font, characters)) return 0;
    const char16_t widest = *std::ranges::max_element(
        characters, {}, [&](char16_t character) { return font->face->plainGlyph(character).advance; });
    char16_t line[PlainText::maxCharacters];
    std::ranges::fill(line, widest);
    const auto widthOf = [&](std::size_t count) { return context.getTextExtent({line, count}).cx; };
    const LONG longest = std::max<LONG>(widthOf(std::size(line)), 1);
    std::size_t count = std::min(std::size(line), static_cast<std::size_t>(room) * std::size(line) / longest);
    while (count > 0 && widthOf(count) > room) --count;
    return count;
}

bool hasEvenDigits(CZDrawContext& context, TextView text) {
    constexpr TextView digits = u"0123456789";
    const ScaledFont* const font = context.measuringFont();
    return font && isPlainText(*font, text) && isPlainText(*font, digits) &&
           std::ranges::all_of(digits, [&](char16_t digit) {
               return font->face->plainGlyph(digit).advance == font->face->plainGlyph(u'0').advance;
           });
}

}  // namespace varnock
