// The tables, procedures, commands or rows that a host adds to a report's database.
#pragma once

#include <optional>

#include "database/engine/engine_tables.h"
#include "fields/values/value_copy.h"
#include "platform/com/unknown.h"

namespace varnock {

struct QESourceDescription {
    QETableKind kind = QETableKind::table;
    CString alias;  // empty: made from the name
    CString tableName;
    // A command has either an SQL text or a host's object with rows (`dataObject`).
    CString commandText;
    CountedPtr<IUnknown> dataObject;
    // Whether the table is in a data file. Without a table name, all tables of the file are added.
    bool isDataFile = false;

    bool isComplete() const noexcept {
        return kind == QETableKind::command ? !commandText.empty() || dataObject
                                            : !tableName.empty() || isDataFile;
    }
};

// A value or range that a host passes for a parameter of a stored procedure to be added. It is converted to
// the parameter's type once that is known.
struct DBParameterValueItem {
    Variant start;
    Variant end;
    bool isRange = false;
    BYTE rangeInfo = 0;
};

struct SuppliedParameter {
    CString name;
    // If missing, the procedure is added without a value for this parameter.
    std::optional<std::vector<DBParameterValueItem>> values;
};
using SuppliedParameters = std::vector<SuppliedParameter>;

// Where a table that is being added gets the values of its parameters.
struct TableValueSource {
    bool prompt = false;
    const SuppliedParameters* supplied = nullptr;
};

}  // namespace varnock
