// What a text object says for one record.
#pragma once

#include <optional>

#include "format/text/styled_text.h"
#include "model/objects/lengths.h"

namespace varnock {

class FormatEnvironment;
class RDTextObject;
class RecordCursor;

// Texts that are the same for all records don't come here: see PFFormattedTextObject::isSameForAllRecords.
// With the values of its fields, and with what a host has set for the record. A replacement stands for
// the whole content. Marks stand for numbers that are wider than `room` and must not lose digits.
ErrorNumber buildRecordText(const RDTextObject& object, RecordCursor& cursor, FormatEnvironment& environment,
                            StyledText& text, const std::optional<CString>& replacement = {},
                            LONG room = longestLength);

}  // namespace varnock
