// What a text object says for one record.
#pragma once

#include <optional>

#include "format/text/styled_text.h"

namespace varnock {

class FormatEnvironment;
class RDTextObject;
class RecordCursor;

// With the values of its fields, and with what a host has set for the record. A replacement stands for
// the whole content.
ErrorNumber buildRecordText(const RDTextObject& object, RecordCursor& cursor, FormatEnvironment& environment,
                            StyledText& text, const std::optional<CString>& replacement = {});

}  // namespace varnock
