// The text that a text object shows for one record.
#pragma once

#include <optional>

#include "format/text/styled_text.h"
#include "model/objects/lengths.h"

namespace varnock {

class FormatEnvironment;
class RDTextObject;
class RecordCursor;

// Builds the text for the current record, with the values of its fields and the changes of a host.
// `replacement` replaces the whole content. Values that must be complete, such as numbers, are made smaller
// or replaced by marks (#) if they are wider than `room`. Texts that are the same for all records don't need
// this function: see `PFFormattedTextObject::isSameForAllRecords`.
ErrorNumber buildRecordText(const RDTextObject& object, RecordCursor& cursor, FormatEnvironment& environment,
                            StyledText& text, const std::optional<CString>& replacement = {},
                            LONG room = maxLength);

}  // namespace varnock
