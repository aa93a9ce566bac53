// Stored formats of a field object, which needn't be evaluated again: for all records of a page, or for the
// next piece of an object that a page break has divided.
#pragma once

#include <vector>

#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "fields/values/plain_dates.h"
#include "fields/values/plain_numbers.h"
#include "format/objects/formatted_object.h"

namespace varnock {

// How a date or time that was too wide has been fitted into the field. Values that differ only in their
// digits take the same room, so they reuse this.
struct FittedMoment {
    CString text;
    CountedPtr<const RDFontColourInstance> fontColour;
    LONG lowered;
    LONG anchor;
    bool endsAtAnchor;
    bool showsDateAlone;
};

// How values are written in a field of this width. The width can change within a hierarchy, because deeper
// records are indented and may reach the right margin.
struct PlannedTexts {
    LONG width = 0;
    // Fast writers for numbers and dates in plain formats. Created at the second value, because they don't
    // pay for a single one.
    std::optional<PlainNumbers> numbers{};
    std::optional<PlainDates> dates{};
    BYTE valuesSeen = 0;
    std::vector<FittedMoment> fittedMoments{};
};

struct FieldPlan {
    // Whether the formats are known. In the plan for a page, this stays false if a formula determines any of
    // them. In the plan for the next piece of an object, it is always true.
    bool isFound = false;
    bool needsLines = false;
    CountedPtr<const RDFieldFormatInstance> fieldFormat;
    CountedPtr<const RDFontColourInstance> fontColour;
    ObjectFormats formats;
    RECT bounds;  // as designed; unset in the plan for the next piece of an object

    PlannedTexts texts{};
    // See `findRoomForTimes`. Also set if a formula determines the colour; 0 if not yet known.
    LONG roomForTimes = 0;
    // Whether the last value was written in a smaller font than the field's.
    bool hasSmallerFont = false;
};

}  // namespace varnock
