// The text that a text object shows for one record.
#pragma once

#include <optional>

#include "format/text/styled_text.h"
#include "model/objects/lengths.h"

namespace varnock {

class FormatEnvironment;
class RDTextObject;
class RecordCursor;

// Builds the text with the values of its fields and with what a host has set for the record. `replacement`
// replaces the whole content. Numbers that are wider than `room` and must not lose digits are made smaller or
// replaced by marks. Texts that are the same for all records don't need this: see
// `PFFormattedTextObject::isSameForAllRecords`.
ErrorNumber buildRecordText(const RDTextObject& object, RecordCursor& cursor, FormatEnvironment& environment,
                            StyledText& text, const std::optional<CString>& replacement = {},
                            LONG room = longestLength);

}  // namespace varnock
