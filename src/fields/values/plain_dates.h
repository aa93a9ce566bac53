// A fast way to write dates that consist of numbers.
#pragma once

#include <optional>
#include <string>

#include "fields/values/plain_text.h"

namespace varnock {

class RDDateFieldFormatInstance;

// Writes many dates in one format and font, for boxes of one width.
class PlainDates {
public:
    // Returns none unless the format writes year, month and day as Gregorian numbers. The font must be
    // selected in `context`.
    static std::optional<PlainDates> make(const RDDateFieldFormatInstance& format, CZDrawContext& context,
                                          LONG boxWidth);

    // Returns false for unusual years and for dates that might not fit into the box. The ValueFormatter must
    // write these.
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
    std::size_t maxCharacters_ = 0;
};

}  // namespace varnock
