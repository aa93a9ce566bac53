// A fast way to write numbers at the right edge of a box.
#pragma once

#include <optional>
#include <string>

#include "fields/value_types.h"
#include "fields/values/plain_text.h"

namespace varnock {

class RDNumericFieldFormatInstance;

// Writes many numbers of one type, in one format and font, for boxes of one width.
class PlainNumbers {
public:
    // Returns none if the format has an option that `write` doesn't handle, so every new option must be
    // checked here. The font must be selected in `context`.
    static std::optional<PlainNumbers> make(ValueType type, const RDNumericFieldFormatInstance& format,
                                            CZDrawContext& context, LONG boxWidth);

    // Writes a value in the type's stored layout. The text ends at `end` in the box. Returns false for the
    // few numbers that the ValueFormatter must write, including all that might not fit.
    bool write(const void* value, PlainText& text, LONG& end) const noexcept;

private:
    // The symbols before and after the digits, and the position in the box at which the text ends.
    struct Symbols {
        std::u16string before;
        std::u16string behind;
        LONG end = 0;
    };

    PlainNumbers() = default;
    bool placeSymbols(const RDNumericFieldFormatInstance& format, bool isNegative, CZDrawContext& context,
                      LONG boxWidth, LONG& room);
    // Gets the magnitude in units of the last decimal. Returns false if it is too large, or if the rounding
    // is uncertain.
    bool countUnits(const void* value, std::uint64_t& units, bool& isNegative) const noexcept;

    ValueType type_ = ValueType::number;
    int decimals_ = 0;
    char16_t point_ = 0;
    char16_t separator_ = 0;  // 0 for none
    bool reversesSign_ = false;
    bool writesZero_ = true;
    Symbols symbols_[2];  // for 0 and positive numbers, and for negative ones
    // Texts of up to this length always fit into the box.
    std::size_t maxCharacters_ = 0;
};

}  // namespace varnock
