#include "platform/fonts/symbol_letters.h"

#include <algorithm>

namespace varnock {

namespace {

constexpr SymbolLetters families[] = {
    {u"wingdings", u"(*AJLlmnopqrtuvx\u009FŸ¡§¨«Øßàáâèðûüýþ", u"☎✉✌☺☹●❍■□□❑❒⧫◆❖⌧••○▪◻★➢←→↑↓➔⇨✗✓☒☑"},
    {u"wingdings 2", u"OPQRST£", u"✗✓☒☑☒☒□"},
    {u"webdings", u"3456acgnr", u"◀▶▲▼✔□■●✖"},
    {u"symbol", u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz£¥«¬®¯±³´·¸¹»¼Öå",
     u"ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖαβχδεφγηιϕκλμνοπθρστυϖωξψζ≤∞↔←→↓±≥×•÷≠≈…√∑"},
};
static_assert(std::ranges::all_of(families, [](const SymbolLetters& family) {
    return family.letters.size() == family.symbols.size();
}));

}  // namespace

char32_t SymbolLetters::symbolFor(char32_t character) const {
    // Rich text may also store a letter of a symbol font as a private character, which is 0xF000 higher.
    const char32_t letter = character >= 0xF020 && character <= 0xF0FF ? character - 0xF000 : character;
    const auto at = std::ranges::find(letters, letter);
    return at == letters.end() ? letter : char32_t{symbols[static_cast<std::size_t>(at - letters.begin())]};
}

const SymbolLetters* SymbolLetters::of(TextView family) noexcept {
    const auto inSmall = [](char16_t c) { return c >= u'A' && c <= u'Z' ? char16_t(c + (u'a' - u'A')) : c; };
    const auto found = std::ranges::find_if(families, [&](const SymbolLetters& known) {
        return std::ranges::equal(known.family, family, {}, {}, inSmall);
    });
    return found == std::end(families) ? nullptr : found;
}

}  // namespace varnock
