// The class `Value`, in which hosts pass and receive texts, numbers, dates, objects and lists.
#pragma once

#include <concepts>
#include <span>
#include <string>
#include <vector>

#include "platform/hosts/object.h"

namespace varnock {

namespace calling {

template <class T>
concept Text = std::convertible_to<const T&, std::string_view> && !std::same_as<T, std::nullptr_t>;
template <class T>
concept Character = std::same_as<T, char> || std::same_as<T, wchar_t> || std::same_as<T, char8_t> ||
    std::same_as<T, char16_t> || std::same_as<T, char32_t>;
template <class T>
concept Number = std::is_arithmetic_v<T> && !std::same_as<T, bool> && !Character<T>;
template <class T>
concept Enumeration = std::is_enum_v<T> && std::convertible_to<T, LONG>;
// Recognizes the types of <chrono> by their members, because that header takes long to compile.
template <class T>
concept CalendarDay = requires(const T& date) {
    date.year(), date.month(), date.day(), date.ok();
};
// A time of the system's clock, or a local time. Other clocks, such as the clock of files, count from other
// days.
template <class T>
concept PointOfTime = requires(const T& time) {
    time.time_since_epoch();
}
&&(
    requires { &T::clock::to_time_t; } || !requires { &T::clock::now; });
template <class T>
concept Duration = requires(const T& time) {
    time.count(), T::period::den;
};
// Returns whole seconds, rounded down.
template <Duration T>
constexpr std::int64_t secondsOf(const T& time) {
    const auto ticks = time.count() * std::intmax_t{T::period::num};
    const auto seconds = static_cast<std::int64_t>(ticks / T::period::den);
    return seconds - (seconds * T::period::den > ticks);
}
template <class T>
concept List = !Text<T> && requires(T & list, const typename T::value_type& one) {
    list.push_back(one);
};

}  // namespace calling

namespace host {

// Stands for an omitted optional argument in front of a given one.
inline constexpr struct Omitted {
} omitted;

class Value {
public:
    Value() noexcept = default;
    Value(Omitted) : value_(Variant::missing()) {}
    Value(const VARIANT& value) : value_(value) {}
    Value(const Object& object);
    template <std::same_as<bool> Flag>
    Value(Flag flag) : value_(flag) {}
    template <calling::Enumeration T>
    Value(T value) : value_(static_cast<LONG>(value)) {}
    template <calling::Number T>
    Value(T number) : value_(static_cast<double>(number)) {
        if constexpr (std::is_integral_v<T>) {
            if (std::in_range<LONG>(number)) value_ = Variant(static_cast<LONG>(number));
        }
    }
    template <calling::Text T>
    Value(const T& text) : value_(ofText(text)) {}
    template <calling::CalendarDay T>
    Value(const T& date)
        : value_(ofDay({static_cast<int>(date.year()), static_cast<unsigned>(date.month()),
                        static_cast<unsigned>(date.day())})) {}
    template <calling::PointOfTime T>
    Value(const T& time) : value_(ofSeconds(calling::secondsOf(time.time_since_epoch()))) {}
    // A time of day, since midnight.
    template <calling::Duration T>
    Value(const T& time) : value_(ofSeconds(calling::secondsOf(time) - secondsOfEmptyDate)) {}
    template <calling::List T>
    Value(const T& list) : value_(ofList(std::vector<Value>(list.begin(), list.end()))) {}

    // Whether the value was omitted, or is a null from the database.
    bool empty() const noexcept { return value_.vt <= VT_NULL || isMissing(value_); }

    // Converts the value to a text, number, bool, enumeration, date, time or object, or an array to a
    // std::vector of these. An array of bytes can also become a std::string. Throws Error if the value can't
    // be converted.
    template <class Wanted>
    Wanted as() const {
        if constexpr (std::same_as<Wanted, Value>) {
            return *this;
        } else if constexpr (std::same_as<Wanted, std::string>) {
            return text();
        } else if constexpr (std::same_as<Wanted, bool>) {
            return changed(VT_BOOL).boolean != 0;
        } else if constexpr (std::is_floating_point_v<Wanted>) {
            return static_cast<Wanted>(changed(VT_R8).r8);
        } else if constexpr (std::is_enum_v<Wanted>) {
            return static_cast<Wanted>(changed(VT_I4).i4);
        } else if constexpr (calling::Number<Wanted>) {
            const std::int64_t number = changed(VT_I8).i8;
            if (!std::in_range<Wanted>(number)) throw Error(DISP_E_OVERFLOW);
            return static_cast<Wanted>(number);
        } else if constexpr (calling::CalendarDay<Wanted>) {
            const Day date = day();
            return Wanted(decltype(Wanted().year())(date.year), decltype(Wanted().month())(date.month),
                          decltype(Wanted().day())(date.number));
        } else if constexpr (calling::PointOfTime<Wanted>) {
            using Period = typename Wanted::period;
            std::int64_t ticks = 0;
            // Fails for times that don't fit, because nanoseconds reach only to the year 2262.
            if (__builtin_mul_overflow(seconds(), std::int64_t{Period::den}, &ticks))
                throw Error(DISP_E_OVERFLOW);
            return Wanted(typename Wanted::duration(ticks / Period::num - (ticks % Period::num < 0)));
        } else if constexpr (calling::List<Wanted>) {
            Wanted list;
            for (std::size_t index = 0, count = elementCount(); index < count; ++index)
                list.push_back(element(index).template as<typename Wanted::value_type>());
            return list;
        } else {
            return object().as<Wanted>();
        }
    }

    // For calls through the library's interfaces, which take variants.
    const VARIANT& variant() const noexcept { return value_; }
    VARIANT* out() noexcept { return value_.out(); }
    VARIANT* inOut() noexcept { return &value_; }
    DATE date() const { return changed(VT_DATE).date; }

private:
    // A time of day without a date is stored as a time on 30 December 1899, which is this many seconds before
    // 1970.
    static constexpr std::int64_t secondsOfEmptyDate = 25569 * std::int64_t{86400};

    struct Day {
        int year;
        unsigned month, number;
    };

    static Variant ofText(std::string_view text);
    static Variant ofDay(const Day& day);
    // `seconds` are counted from the beginning of 1970.
    static Variant ofSeconds(std::int64_t seconds);
    static Variant ofList(std::span<const Value> elements);

    Variant changed(VARTYPE type) const;
    std::string text() const;
    Day day() const;
    std::int64_t seconds() const;
    Object object() const;
    std::size_t elementCount() const;
    Value element(std::size_t index) const;

    Variant value_;
};

// Combines several values for members that take them as one, such as the fields of a link. A std::vector has
// the same effect.
template <std::convertible_to<Value>... Element>
Value arrayOf(const Element&... elements) {
    return std::vector<Value>{Value(elements)...};
}

}  // namespace host

}  // namespace varnock
