// The values of the formula language, as evaluator, built-in functions, constant folder and variables use
// them.
#pragma once

#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "formula/types.h"
#include "platform/text/string.h"

namespace varnock {

enum class FLValueKind : BYTE {
    none = 0,
    number,
    currency,
    integer,
    boolean,
    date,
    time,
    dateTime,
    string,
    range,
    array
};

// The flags for the bounds of a range.
namespace rangeFlag {
inline constexpr BYTE upperIncluded = 1;
inline constexpr BYTE lowerIncluded = 2;
inline constexpr BYTE noUpper = 4;
inline constexpr BYTE noLower = 8;
inline constexpr BYTE closed = upperIncluded | lowerIncluded;
}  // namespace rangeFlag

struct FLRange;
struct FLArray;

// A value. Numbers and currency are engine numbers: 64-bit floats that store the value times 100. Integers
// aren't multiplied. Dates are day numbers and times are seconds after midnight; -1 means null.
class FLValue {
public:
    // The part of the formula text that computed the value, for error messages.
    struct Source {
        LONG start = 0;
        LONG end = 0;

        friend bool operator==(const Source& a, const Source& b) = default;
    };

    FLValue() noexcept : number_(0) {}
    FLValue(const FLValue& other) : FLValue() { copyFrom(other); }
    FLValue(FLValue&& other) noexcept : FLValue() { takeFrom(other); }
    ~FLValue() { clear(); }
    FLValue& operator=(const FLValue& other) {
        if (ownsMemory() || other.ownsMemory()) return *this = FLValue(other);
        copyParts(other);
        return *this;
    }
    FLValue& operator=(FLValue&& other) noexcept {
        if (this != &other) {
            clear();
            takeFrom(other);
        }
        return *this;
    }

    static FLValue number(double engineNumber) { return {FLValueKind::number, engineNumber}; }
    static FLValue currency(double engineNumber) { return {FLValueKind::currency, engineNumber}; }
    static FLValue integer(LONG value) { return {FLValueKind::integer, value, 0}; }
    static FLValue boolean(bool value) { return {FLValueKind::boolean, value ? 1 : 0, 0}; }
    static FLValue date(LONG day) { return {FLValueKind::date, day, 0}; }
    static FLValue time(LONG seconds) { return {FLValueKind::time, 0, seconds}; }
    static FLValue dateTime(LONG day, LONG seconds) { return {FLValueKind::dateTime, day, seconds}; }
    static FLValue string(CString text) noexcept {
        FLValue value;
        value.kind_ = FLValueKind::string;
        new (&value.text_) CString(std::move(text));
        return value;
    }
    static FLValue range(FLValue lower, FLValue upper, BYTE flags);
    // `elementKind` is the kind of the elements, which an empty array needs. For arrays of ranges it is
    // `range`, and `rangeElementKind` is the kind of the bounds.
    static FLValue array(FLValueKind elementKind, std::vector<FLValue> elements = {},
                         FLValueKind rangeElementKind = FLValueKind::none);

    FLValueKind kind() const noexcept { return kind_; }
    bool isNone() const noexcept { return kind_ == FLValueKind::none; }
    bool isNumeric() const noexcept { return kind_ >= FLValueKind::number && kind_ <= FLValueKind::integer; }

    // Returns the value as an engine number; integers are multiplied by 100.
    double engineNumber() const noexcept {
        return kind_ == FLValueKind::integer ? moment_.day * 100.0 : number_;
    }
    LONG integerValue() const noexcept { return moment_.day; }
    bool truth() const noexcept { return moment_.day != 0; }
    LONG day() const noexcept { return moment_.day; }
    LONG seconds() const noexcept { return moment_.seconds; }
    const CString& text() const noexcept { return text_; }
    CString& text() noexcept { return text_; }
    const FLRange& asRange() const noexcept { return *range_; }
    FLRange& asRange() noexcept { return *range_; }
    // Arrays are shared between copies until one is changed through `ownArray`.
    const FLArray& asArray() const noexcept { return *array_; }
    FLArray& ownArray();

    const Source& source() const noexcept { return source_; }
    void setSource(Source source) noexcept { source_ = source; }
    // Change a value in place, which is faster than an assignment. Neither the old nor the new value may own
    // memory.
    void setNumeric(FLValueKind kind, double engineNumber) noexcept {
        number_ = engineNumber;
        kind_ = kind;
    }
    void setTruth(bool value) noexcept {
        moment_ = {value ? 1 : 0, 0};
        kind_ = FLValueKind::boolean;
    }

private:
    FLValue(FLValueKind kind, double engineNumber) noexcept : number_(engineNumber), kind_(kind) {}
    FLValue(FLValueKind kind, LONG day, LONG seconds) noexcept : moment_{day, seconds}, kind_(kind) {}

    bool ownsMemory() const noexcept { return kind_ >= FLValueKind::string; }
    void clear() noexcept {
        if (ownsMemory()) release();
        kind_ = FLValueKind::none;
    }
    void takeFrom(FLValue& other) noexcept {
        copyParts(other);
        other.kind_ = FLValueKind::none;
    }
    // Copies the members one by one, because reading the whole value at once is slow just after its members
    // were written.
    void copyParts(const FLValue& other) noexcept {
        std::memcpy(static_cast<void*>(&number_), static_cast<const void*>(&other.number_), sizeof number_);
        source_ = other.source_;
        kind_ = other.kind_;
    }
    void copyFrom(const FLValue& other) {
        if (other.ownsMemory()) {
            share(other);
        } else {
            copyParts(other);
        }
    }
    void release() noexcept;
    void share(const FLValue& other);

    union {
        double number_;
        struct {
            LONG day;
            LONG seconds;
        } moment_;
        CString text_;
        FLRange* range_;
        FLArray* array_;
    };
    Source source_;
    FLValueKind kind_ = FLValueKind::none;
};
static_assert(sizeof(FLValue) == 24);

struct FLRange {
    FLValue lower;
    FLValue upper;
    FLValueKind elementKind = FLValueKind::none;
    BYTE flags = rangeFlag::closed;
    bool ordered = false;
};

class FLArrayIndex;

struct FLArray {
    std::vector<FLValue> elements;
    FLValueKind elementKind = FLValueKind::none;
    FLValueKind rangeElementKind = FLValueKind::none;
    std::uint32_t uses = 1;
    // The number of times that comparisons have searched a long array for a value. After several searches,
    // they build `index` to find values faster. A change of the array resets `searches` and `index`.
    mutable std::uint32_t searches = 0;
    mutable std::shared_ptr<const FLArrayIndex> index = nullptr;
};

// Returns the value that stands for a missing one: 0, False, a null date or time, or an empty text.
FLValue defaultValue(FLValueKind kind);
// Returns the value of a variable before its first assignment. Ranges have two default bounds, and arrays are
// empty.
FLValue initialValue(FLType::Code type);
FLValueKind kindOfType(FLType::Code scalarType);

// Whether kind and content are equal. Compares strings by code unit, and numbers exactly.
bool operator==(const FLValue& a, const FLValue& b);

}  // namespace varnock
