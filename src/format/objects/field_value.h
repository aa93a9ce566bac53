// The rules for how a field's value is read and whether it is shown, for field objects and for fields inside
// texts.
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

// Returns the type of the values that name the groups: `date` for date-times grouped by days or longer
// periods, because these names have no time. Returns `none` if a formula or a user names the groups.
ValueType typeOfNames(const RDGroupOptions& group);
// Returns the type of the numbers or dates that the field shows as names of groups; otherwise `none`. These
// names are texts, but must not be cut off, because they would look like other values.
ValueType typeOfWholeNames(const RDFieldDefinition& field, const RDFieldFormatInstance& format,
                           const RDReportDefinition* report);

// Whether values are shown even if they repeat the previous ones, because the object's section hasn't been
// printed since the top of the page or the last header or footer.
bool showsValuesInFull(const RecordCursor& cursor, const RDReportObject& object) noexcept;
// Whether the value gets a currency symbol. If the format allows one symbol per page, only the first amount
// in `source` (an object or text element) gets it, counted from the top of the page or the last header or
// footer.
bool showsCurrencySymbol(RecordCursor& cursor, const void* source, ValueType type,
                         const RDFieldFormatInstance& format);

// Reads the field's value from the current record. The name of a group of dates or numbers is written as text
// to `name`, in the given format, and `value` points to it.
ErrorNumber readFieldValue(const RDFieldDefinition& field, const RDFieldFormat& format, RecordCursor& cursor,
                           CString& name, const void*& value);

// Sets `value` to null if it is empty, a suppressed zero or duplicate, or a page count that isn't known yet.
// `ofRecord` is the object that shows the value; null for values of grids, which have no duplicates.
ErrorNumber dropUnshownValue(const RDFieldDefinition& field, const RDFieldFormatInstance& format,
                             RecordCursor& cursor, const void*& value, const RDReportObject* ofRecord);

}  // namespace varnock
