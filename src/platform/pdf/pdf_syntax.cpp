#include "platform/pdf/pdf_syntax.h"

namespace varnock::pdf {

void Syntax::grow(std::size_t count) {
    KeptVector<char> bytes(std::max(2 * bytes_.size(), size_ + count + 128));
    std::copy_n(bytes_.data(), size_, bytes.data());
    bytes_ = std::move(bytes);
}

Syntax& Syntax::operator<<(double number) {
    // Limits the number, because PDF viewers store whole numbers in 32 bits.
    constexpr double largest = 2e9;
    constexpr std::int64_t unit = 100'000;
    number = std::isnan(number) ? 0 : std::clamp(number, -largest, largest);
    const auto scaled = static_cast<std::int64_t>(std::abs(number) * unit + 0.5);
    if (number < 0 && scaled != 0) *this << "-";
    *this << scaled / unit;
    std::int64_t fraction = scaled % unit;
    if (fraction == 0) return *this;
    char* end = room(6) - 1;
    *end++ = '.';
    for (std::int64_t place = unit / 10; fraction != 0; fraction %= place, place /= 10) {
        *end++ = static_cast<char>('0' + fraction / place);
    }
    *end++ = ' ';
    endAt(end);
    return *this;
}

Syntax& Syntax::addHex(TextView units) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    *this << "<";
    for (const char16_t unit : units) {
        for (int shift = 12; shift >= 0; shift -= 4) *this << digits.substr(unit >> shift & 0xF, 1);
    }
    return *this << ">";
}

// Writes ASCII text with one byte per character, because not all programs read the UTF-16 form.
Syntax& Syntax::addText(TextView text) {
    if (!std::ranges::all_of(text, [](char16_t c) { return c >= u' ' && c <= u'~'; }))
        return addHex(u"\uFEFF" + CString(text));
    *this << "(";
    for (const char16_t c : text) {
        const char letters[] = {'\\', static_cast<char>(c)};
        const bool isPlain = c != u'(' && c != u')' && c != u'\\';
        *this << std::string_view(letters, 2).substr(isPlain);
    }
    return *this << ")";
}

}  // namespace varnock::pdf
