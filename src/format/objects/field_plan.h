// What all records of a page have in common in one field object, found with the first of them.
#pragma once

#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "fields/values/plain_dates.h"
#include "fields/values/plain_numbers.h"
#include "format/objects/formatted_object.h"

namespace varnock {

struct FieldPlan {
    // Stays false where a formula decides any of the formats.
    bool isFound = false;
    bool needsLines = false;
    CountedPtr<const RDFieldFormatInstance> fieldFormat;
    CountedPtr<const RDFontColourInstance> fontColour;
    ObjectFormats formats;
    RECT bounds;  // as designed

    // Made only where the format is plain, and for the second value: a single one doesn't pay for them.
    std::optional<PlainNumbers> numbers{};
    std::optional<PlainDates> dates{};
    BYTE valuesSeen = 0;
};

}  // namespace varnock
