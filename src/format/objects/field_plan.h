// The formats of a field object that needn't be evaluated again: those that all records of a page have in
// common, found with the first of them, or those that a divided object keeps for its next piece.
#pragma once

#include <vector>

#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "fields/values/plain_dates.h"
#include "fields/values/plain_numbers.h"
#include "format/objects/formatted_object.h"

namespace varnock {

// How a date or time that was too wide for the field fits into it. Those that have other digits in the same
// places take as much room.
struct FittedMoment {
    CString text;
    CountedPtr<const RDFontColourInstance> fontColour;
    LONG lowered;
    LONG anchor;
    bool endsAtAnchor;
};

// How the values of a field are written that has this much room. In a hierarchy, the margin leaves less of it
// to records that stand deeper.
struct PlannedTexts {
    LONG width = 0;
    // Made only where the format is plain, and for the second value: a single one doesn't pay for them.
    std::optional<PlainNumbers> numbers{};
    std::optional<PlainDates> dates{};
    BYTE valuesSeen = 0;
    std::vector<FittedMoment> fittedMoments{};
};

struct FieldPlan {
    // For all records of a page, it stays false where a formula decides any of the formats. What a divided
    // object keeps is always found, whoever has decided it.
    bool isFound = false;
    bool needsLines = false;
    CountedPtr<const RDFieldFormatInstance> fieldFormat;
    CountedPtr<const RDFontColourInstance> fontColour;
    ObjectFormats formats;
    RECT bounds;  // as designed; only for all records of a page

    PlannedTexts texts{};
    // The last value was written in smaller letters than the field's.
    bool hasSmallerFont = false;
};

}  // namespace varnock
