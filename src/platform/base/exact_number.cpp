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

constexpr unsigned __int128 decimalLimit = static_cast<unsigned __int128>(1) << 96;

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
    // Digits that the scale or the 96 bits can't hold are dropped in one division, since each division
    // rounds.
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
        // 96 bits and at most four more places fit `Magnitude`.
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
    if (!std::isfinite(value)) return value;
    DigitRun run = DigitRun::fromDouble(value, std::numeric_limits<double>::max_digits10);
    run.round(exactDigits);
    const double rounded = run.toDouble();
    return std::isfinite(rounded) ? rounded : value;
}

double roundHalfToEven(double value) noexcept {
    const double whole = std::floor(value);
    const double rest = value - whole;
    if (rest < 0.5) return whole;
    if (rest > 0.5) return whole + 1;
    return std::fmod(whole, 2) == 0 ? whole : whole + 1;
}

}  // namespace varnock
