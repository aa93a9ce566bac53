// Dates that consist of numbers.
#pragma once

#include <optional>
#include <string>

#include "fields/values/plain_text.h"

namespace varnock {

class RDDateFieldFormatInstance;

// Made once for many dates in one format and font, and in boxes of one width.
class PlainDates {
public:
    // The context has the font selected. None when the format isn't plain.
    static std::optional<PlainDates> make(const RDDateFieldFormatInstance& format, CZDrawContext& context,
                                          LONG boxWidth);

    // False for unusual years, and for dates that might not fit into the box.
    bool write(LONG day, PlainText& text) const noexcept;

private:
    enum Part : std::size_t { year, month, day, count };
    struct Element {
        Part part;
        int leastDigits;
        std::u16string before;
    };

    PlainDates() = default;

    Element elements_[count];
    std::u16string behind_;
    bool hasShortYear_ = false;
    std::size_t mostCharacters_ = 0;
};

}  // namespace varnock
