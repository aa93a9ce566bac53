// Numbers that stand at the right edge of a box.
#pragma once

#include <optional>
#include <string>

#include "fields/value_types.h"
#include "fields/values/plain_text.h"

namespace varnock {

class RDNumericFieldFormatInstance;

// Made once for many numbers of one type, in one format and font, and in boxes of one width.
class PlainNumbers {
public:
    // The context has the font selected. None when the format isn't plain.
    static std::optional<PlainNumbers> make(ValueType type, const RDNumericFieldFormatInstance& format,
                                            CZDrawContext& context, LONG boxWidth);

    // `value` has the type's stored layout, and the text ends at `end` in the box. False for the few numbers
    // that need the ValueFormatter, among them all that might not fit.
    bool write(const void* value, PlainText& text, LONG& end) const noexcept;

private:
    // What stands beside the digits, and how the text is placed with it.
    struct Symbols {
        std::u16string before;
        std::u16string behind;
        LONG end = 0;
    };

    PlainNumbers() = default;
    bool placeSymbols(const RDNumericFieldFormatInstance& format, bool isNegative, CZDrawContext& context,
                      LONG boxWidth, LONG& room);
    // The magnitude in units of the last decimal; false when it is large, or its rounding in doubt.
    bool countUnits(const void* value, std::uint64_t& units, bool& isNegative) const noexcept;

    ValueType type_ = ValueType::number;
    int decimals_ = 0;
    char16_t point_ = 0;
    char16_t separator_ = 0;  // 0 for none
    bool reversesSign_ = false;
    bool writesZero_ = true;
    Symbols symbols_[2];  // for 0 and positive numbers, and for negative ones
    // So many fit, whichever they are.
    std::size_t mostCharacters_ = 0;
};

}  // namespace varnock
