// When a field's value is shown at all; the same for field objects and for fields inside texts.
#pragma once

#include "fields/value_types.h"
#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDFieldDefinition;
class RDFieldFormat;
class RDFieldFormatInstance;
class RDGroupOptions;
class RDReportDefinition;
class RDReportObject;
class RecordCursor;

// Otherwise somebody has written the names of the groups.
bool isNamedByValues(const RDGroupOptions& group) noexcept;
// The names of groups are texts, but those of numbers and dates would be read as others without their ends.
bool namesWholeValues(const RDFieldDefinition& field, const RDFieldFormatInstance& format,
                      const RDReportDefinition* report);

// Until the object's section has shown details since the top of the page and the last header or footer,
// values are shown even when they repeat.
bool showsValuesInFull(const RecordCursor& cursor, const RDReportObject& object) noexcept;
// Where only one amount of a page has a currency symbol, it is the first that the object or text element
// shows since then.
bool showsCurrencySymbol(RecordCursor& cursor, const void* place, ValueType type,
                         const RDFieldFormatInstance& format);

// That of the current record. The name of a group of dates or numbers is a text that is written in the
// format, and stands in `name`.
ErrorNumber readFieldValue(const RDFieldDefinition& field, const RDFieldFormat& format, RecordCursor& cursor,
                           CString& name, const void*& value);

// The value becomes none when it is empty, a suppressed zero or duplicate, or a page count that isn't known
// yet. Only values of records have duplicates, in the object `ofRecord`; those of grids don't.
ErrorNumber dropUnshownValue(const RDFieldDefinition& field, const RDFieldFormatInstance& format,
                             RecordCursor& cursor, const void*& value, const RDReportObject* ofRecord);

}  // namespace varnock
