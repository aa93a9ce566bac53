#include "query_engine/drivers/driver.h"

#include "query_engine/failure.h"

namespace varnock::engine {

QEField fieldOfType(ValueType type) {
    QEField field;
    field.type = type;
    field.length = plainType(type) == ValueType::string ? longestStringLength : storedLength(type);
    return field;
}

QEField stringField(std::uint64_t characters) {
    QEField field = fieldOfType(ValueType::string);
    if (characters > 0 && characters < longestStringLength / 2)
        field.length = static_cast<DWORD>(2 * (characters + 1));
    return field;
}

void failAsCancelled() {
    fail(u"The query was cancelled.", E_ABORT);
}

void failForColumn(const CString& reason) {
    fail(reason +
             u". Check the column's name; if the database has changed, use Verify Database to update the "
             u"report.",
         engine_result::columnGone);
}

}  // namespace varnock::engine
