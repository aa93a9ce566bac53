// The fixed-width types that files, modules and automation hosts use.
#pragma once

#include <compare>
#include <cstdint>
#include <cstring>

namespace varnock {

using BYTE = std::uint8_t;
using WORD = std::uint16_t;
using DWORD = std::uint32_t;
using LONG = std::int32_t;
using ULONG = std::uint32_t;
using BOOL = std::int32_t;
using HRESULT = std::int32_t;
using LCID = std::uint32_t;
using LANGID = std::uint16_t;
using COLORREF = std::uint32_t;
// The type of message arguments, item data and notification hints, which may contain pointers.
using WordParam = std::uintptr_t;

struct GUID {
    std::uint32_t Data1 = 0;
    std::uint16_t Data2 = 0;
    std::uint16_t Data3 = 0;
    std::uint8_t Data4[8] = {};

    friend bool operator==(const GUID& a, const GUID& b) { return std::memcmp(&a, &b, sizeof(GUID)) == 0; }
    friend bool operator<(const GUID& a, const GUID& b) { return std::memcmp(&a, &b, sizeof(GUID)) < 0; }
};
static_assert(sizeof(GUID) == 16);
using IID = GUID;
using CLSID = GUID;

// Days since 30 December 1899, with the time of day as the fraction. A larger fraction is a later time even
// in negative dates: -1.25 is 6:00 on 29 December.
using DATE = double;

// An amount in ten-thousandths.
struct CY {
    std::int64_t int64;
};

// The 96-bit number in `high` and `low`, divided by 10^`scale`, which is 0 to 28. Fills a whole `VARIANT`,
// whose type is then in `reserved`.
struct DECIMAL {
    static constexpr BYTE negative = 0x80;

    WORD reserved = 0;
    BYTE scale = 0;
    BYTE sign = 0;
    std::uint32_t high = 0;
    std::uint64_t low = 0;
};

struct POINT {
    LONG x = 0;
    LONG y = 0;
    friend bool operator==(const POINT&, const POINT&) = default;
};

struct SIZE {
    LONG cx = 0;
    LONG cy = 0;
    friend bool operator==(const SIZE&, const SIZE&) = default;
};

struct RECT {
    LONG left = 0;
    LONG top = 0;
    LONG right = 0;
    LONG bottom = 0;
    friend bool operator==(const RECT&, const RECT&) = default;

    LONG width() const { return right - left; }
    LONG height() const { return bottom - top; }
};

}  // namespace varnock
