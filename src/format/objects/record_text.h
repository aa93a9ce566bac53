// What a text object says for one record.
#pragma once

#include "format/text/styled_text.h"

namespace varnock {

class FormatEnvironment;
class RDTextObject;
class RecordCursor;

// With the values of its fields, and with what a host has set for the record.
ErrorNumber buildRecordText(const RDTextObject& object, RecordCursor& cursor, FormatEnvironment& environment,
                            StyledText& text);

}  // namespace varnock
