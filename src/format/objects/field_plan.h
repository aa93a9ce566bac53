// What all records of a page have in common in one field object, found with the first of them.
#pragma once

#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "fields/values/plain_dates.h"
#include "fields/values/plain_numbers.h"
#include "format/objects/formatted_object.h"

namespace varnock {

struct FieldPlan {
    // Never where a formula decides any of the formats.
    bool isFound = false;
    bool needsLines = false;
    CountedPtr<const RDFieldFormatInstance> fieldFormat;
    CountedPtr<const RDFontColourInstance> fontColour;
    ObjectFormats formats;
    RECT bounds;  // as designed

    // Made for the second value, since a single one doesn't pay for them. Neither where the format isn't
    // plain.
    std::optional<PlainNumbers> numbers{};
    std::optional<PlainDates> dates{};
    BYTE valuesSeen = 0;
};

}  // namespace varnock
