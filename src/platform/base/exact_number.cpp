#include "platform/base/exact_number.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <limits>

namespace varnock {

namespace {

constexpr int maxScale = 28;
constexpr int maxPower = 38;

constexpr auto powersOfTen = [] {
    std::array<unsigned __int128, maxPower + 1> powers{1};
    for (int i = 1; i <= maxPower; ++i) powers[i] = powers[i - 1] * 10;
    return powers;
}();

// Doubles from here on are more than 100 apart, so several whole numbers times 100 share one double.
constexpr double firstShared = 0x1p59;

constexpr unsigned __int128 decimalLimit = static_cast<unsigned __int128>(1) << 96;

// Rounds to 15 digits without converting the number to text. None if the remaining digits are too close to a
// half to decide, or if the number is very small or very large.
std::optional<double> roundByArithmetic(double value) noexcept {
    constexpr double log10Of2 = 0.30102999566398120;
    // All powers of ten that are exact as doubles.
    static constexpr auto powers = [] {
        std::array<double, 23> made{1};
        for (std::size_t i = 1; i < made.size(); ++i) made[i] = made[i - 1] * 10;
        return made;
    }();
    const double size = std::abs(value);
    if (size < exactLimit && size == std::trunc(size)) return value;
    if (!(size > 1e-7 && size < 1e21)) return {};
    int places = exactDigits - 1 - static_cast<int>(std::floor(std::ilogb(size) * log10Of2));
    const auto power = [&] { return powers[static_cast<std::size_t>(std::abs(places))]; };
    const auto scale = [&] { return places >= 0 ? size * power() : size / power(); };
    double scaled = scale();
    if (scaled >= exactLimit) {
        --places;
        scaled = scale();
    }
    double whole = std::trunc(scaled);
    const double rest = scaled - whole;
    if (std::abs(rest - 0.5) < 0.2) return {};
    if (rest > 0.5) ++whole;
    return std::copysign(places >= 0 ? whole / power() : whole * power(), value);
}

}  // namespace

void DigitRun::append(int digit) noexcept {
    if (count == 0 && digit == 0) return;
    if (count == capacity) {
        ++exponent;
        return;
    }
    digits[count++] = static_cast<char>('0' + digit);
}

void DigitRun::round(int kept) noexcept {
    if (kept >= count) return;
    const bool up = kept >= 0 && digits[kept] >= '5';
    kept = std::max(kept, 0);
    exponent += count - kept;
    count = kept;
    if (!up) return;
    for (; count > 0 && digits[count - 1] == '9'; --count) ++exponent;
    if (count > 0) {
        ++digits[count - 1];
    } else {
        digits[count++] = '1';
    }
}

double DigitRun::toDouble() const noexcept {
    if (count == 0) return negative ? -0.0 : 0.0;
    char text[capacity + 16];
    char* end = std::copy_n(digits, count, text);
    *end++ = 'e';
    end = std::to_chars(end, std::end(text), exponent).ptr;
    double value = 0;
    if (std::from_chars(text, end, value).ec == std::errc::result_out_of_range) {
        value = exponent > 0 ? std::numeric_limits<double>::infinity() : 0;
    }
    return negative ? -value : value;
}

DigitRun DigitRun::fromDouble(double value, int precision) noexcept {
    DigitRun run;
    run.negative = std::signbit(value);
    char text[capacity];
    const char* const end =
        std::to_chars(text, std::end(text), std::fabs(value), std::chars_format::scientific, precision - 1)
            .ptr;
    const char* const mark = std::find(text, const_cast<char*>(end), 'e');
    for (const char* digit = text; digit != mark; ++digit) {
        if (*digit != '.') run.append(*digit - '0');
    }
    if (run.count == 0) return run;
    std::from_chars(mark + (mark[1] == '+' ? 2 : 1), end, run.exponent);
    run.exponent -= precision - 1;
    for (; run.digits[run.count - 1] == '0'; --run.count) ++run.exponent;
    return run;
}

ExactNumber::Magnitude ExactNumber::divided(Magnitude magnitude, int places) noexcept {
    if (places > maxPower) return 0;
    const Magnitude divisor = powersOfTen[places];
    const Magnitude quotient = magnitude / divisor;
    const Magnitude rest = magnitude % divisor;
    const Magnitude half = divisor / 2;
    const bool up = places > 0 && (rest > half || (rest == half && (quotient & 1)));
    return quotient + up;
}

std::optional<ExactNumber> ExactNumber::fromDecimal(const DECIMAL& value) noexcept {
    if (value.scale > maxScale) return std::nullopt;
    const Magnitude magnitude = static_cast<Magnitude>(value.high) << 64 | value.low;
    return ExactNumber(magnitude, value.scale, value.sign & DECIMAL::negative);
}

std::optional<ExactNumber> ExactNumber::fromDigits(const DigitRun& run) noexcept {
    Magnitude magnitude = 0;
    for (int i = 0; i < run.count; ++i)
        magnitude = magnitude * 10 + static_cast<unsigned>(run.digits[i] - '0');
    if (magnitude == 0) return ExactNumber(0, 0, false);
    if (run.exponent > 0) {
        if (run.exponent > maxScale || magnitude >= decimalLimit / powersOfTen[run.exponent] + 1)
            return std::nullopt;
        magnitude *= powersOfTen[run.exponent];
        if (magnitude >= decimalLimit) return std::nullopt;
        return ExactNumber(magnitude, 0, run.negative);
    }
    int scale = -run.exponent;
    // Drops surplus digits in a single division, because rounding several times could give a wrong result.
    int drop = std::max(scale - maxScale, 0);
    while (drop < scale && divided(magnitude, drop) >= decimalLimit) ++drop;
    magnitude = divided(magnitude, drop);
    scale -= drop;
    if (magnitude >= decimalLimit) return std::nullopt;
    return ExactNumber(magnitude, scale, run.negative && magnitude);
}

std::optional<std::int64_t> ExactNumber::signedAtScale(int scale) const noexcept {
    Magnitude magnitude = magnitude_;
    if (scale_ >= scale) {
        magnitude = divided(magnitude, scale_ - scale);
    } else {
        // Can't overflow: 96 bits and at most four more decimal places fit `Magnitude`.
        magnitude *= powersOfTen[scale - scale_];
    }
    const Magnitude limit = static_cast<Magnitude>(std::numeric_limits<std::int64_t>::max()) + negative_;
    if (magnitude > limit) return std::nullopt;
    const auto value = static_cast<std::uint64_t>(magnitude);
    return static_cast<std::int64_t>(negative_ ? -value : value);
}

std::optional<std::int64_t> ExactNumber::toInteger() const noexcept {
    return signedAtScale(0);
}

std::optional<std::uint64_t> ExactNumber::toUnsigned() const noexcept {
    const Magnitude magnitude = divided(magnitude_, scale_);
    if (magnitude > std::numeric_limits<std::uint64_t>::max() || (negative_ && magnitude))
        return std::nullopt;
    return static_cast<std::uint64_t>(magnitude);
}

std::optional<CY> ExactNumber::toCurrency() const noexcept {
    const auto value = signedAtScale(4);
    return value ? std::optional(CY{*value}) : std::nullopt;
}

DECIMAL ExactNumber::toDecimal() const noexcept {
    DECIMAL value;
    value.scale = static_cast<BYTE>(scale_);
    value.sign = negative_ ? DECIMAL::negative : 0;
    value.high = static_cast<std::uint32_t>(magnitude_ >> 64);
    value.low = static_cast<std::uint64_t>(magnitude_);
    return value;
}

DigitRun ExactNumber::digits() const noexcept {
    DigitRun run;
    run.negative = negative_;
    if (!magnitude_) return run;
    run.exponent = -scale_;
    Magnitude magnitude = magnitude_;
    for (; magnitude % 10 == 0; magnitude /= 10) ++run.exponent;
    for (; magnitude; magnitude /= 10)
        run.digits[run.count++] = static_cast<char>('0' + static_cast<int>(magnitude % 10));
    std::reverse(run.digits, run.digits + run.count);
    return run;
}

double roundToExactDigits(double value) noexcept {
    if (const std::optional<double> rounded = roundByArithmetic(value)) return *rounded;
    if (!std::isfinite(value)) return value;
    DigitRun run = DigitRun::fromDouble(value, std::numeric_limits<double>::max_digits10);
    run.round(exactDigits);
    const double rounded = run.toDouble();
    return std::isfinite(rounded) ? rounded : value;
}

double comparedHundredfold(double number) noexcept {
    return std::abs(number) < exactLimit * 100 ? roundToExactDigits(number) : std::round(number / 100) * 100;
}

double comparedNumber(double number) noexcept {
    const std::optional<double> rounded = roundByArithmetic(number);
    if (rounded && std::abs(*rounded) < exactLimit) return *rounded;
    return withPointMoved(comparedHundredfold(withPointMoved(number, 2)), -2);
}

double hundredfoldOf(std::int64_t number) noexcept {
    const double hundredfold = static_cast<double>(number) * 100;
    if (std::abs(hundredfold) < firstShared || standsForSeveral(hundredfold)) return hundredfold;
    while (number % 10 == 0) number /= 10;
    const bool isShort = std::abs(static_cast<double>(number)) < exactLimit;
    return isShort ? hundredfold : std::nextafter(hundredfold, 0);
}

bool standsForSeveral(double hundredfold) noexcept {
    return std::abs(hundredfold) >= firstShared && roundToExactDigits(hundredfold) != hundredfold;
}

double withPointMoved(double value, int places) noexcept {
    if (!std::isfinite(value)) return value;
    char text[40];
    char* const end = std::to_chars(text, std::end(text), value, std::chars_format::scientific).ptr;
    char* const exponentAt = std::find(text, end, 'e') + 1;
    int exponent = 0;
    std::from_chars(exponentAt + (*exponentAt == '+'), end, exponent);
    double moved = value * std::pow(10.0, places);
    std::from_chars(text, std::to_chars(exponentAt, std::end(text), exponent + places).ptr, moved);
    return moved;
}

double roundHalfToEven(double value) noexcept {
    const double whole = std::floor(value);
    const double rest = value - whole;
    if (rest < 0.5) return whole;
    if (rest > 0.5) return whole + 1;
    return std::fmod(whole, 2) == 0 ? whole : whole + 1;
}

}  // namespace varnock
