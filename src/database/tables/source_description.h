// What a host wants to add to a report's database.
#pragma once

#include <optional>

#include "database/engine/engine_tables.h"
#include "fields/values/value_copy.h"
#include "platform/com/unknown.h"

namespace varnock {

struct QESourceDescription {
    QETableKind kind = QETableKind::table;
    CString alias;  // empty: the name, made valid
    CString tableName;
    // A command has one of these two.
    CString commandText;
    CountedPtr<IUnknown> dataObject;
    // Without a table name, all tables of the file are meant.
    bool isDataFile = false;

    bool isComplete() const noexcept {
        return kind == QETableKind::command ? !commandText.empty() || dataObject
                                            : !tableName.empty() || isDataFile;
    }
};

// A value or range that a host gives for a parameter of the stored procedure that it adds. It takes the
// stored form of the parameter's type once that is known.
struct DBParameterValueItem {
    Variant start;
    Variant end;
    bool isRange = false;
    BYTE rangeInfo = 0;
};

struct SuppliedParameter {
    CString name;
    // None takes the parameter out of the values.
    std::optional<std::vector<DBParameterValueItem>> values;
};
using SuppliedParameters = std::vector<SuppliedParameter>;

// Where a table that is being added gets the values of its parameters.
struct TableValueSource {
    bool prompt = false;
    const SuppliedParameters* supplied = nullptr;
};

}  // namespace varnock
