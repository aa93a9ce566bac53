// Pairs the fields that a report uses with the fields of another table.
#pragma once

#include <map>

#include "database/definition/table_ref.h"

namespace varnock {

class RDReportDocument;

// What to do with fields that have no match by name: delete them, ask the user, or ask the host.
enum class FieldMappingType : WORD { automatic = 0, prompt = 1, event = 2 };

// Whether the database's type can replace the report's. With `exact`, it must be of the same kind; otherwise,
// it is enough if the values can be shown.
bool areFieldTypesCompatible(bool exact, ValueType reportType, ValueType databaseType) noexcept;

class FieldMapping {
public:
    struct Pair {
        ColumnRefPtr reportField;
        ColumnRefPtr databaseField;
    };

    FieldMapping(QETableRef from, QETableRef to);

    // Pairs the field with one of `databaseFields` that has its name and a matching type, and returns true.
    // If there is none, adds it to `unmapped`.
    bool matchFieldNames(const ColumnRefPtr& reportField, bool exactTypes);

    const QETableRef oldTable;
    const QETableRef newTable;
    const std::vector<ColumnRefPtr> databaseFields;
    std::vector<Pair> mapped;
    std::vector<ColumnRefPtr> unmapped;
    // Whether a user has confirmed the mapping, and so has given up the unmapped columns.
    bool isOfUser = false;

private:
    // Indexes in `databaseFields`, by the keys that `foldedFieldName` returns for the names.
    std::map<std::vector<BYTE>, std::vector<std::size_t>> placesByName_;
};

enum class MapFieldsAnswer { mapped, cancelled, nobodyThere };
// Lets the user pair the unmapped fields in a dialog. If there is no dialog, the answer is `nobodyThere`.
Hook<MapFieldsAnswer(FieldMapping&)>& mapFieldsDialogHook();

struct FieldMappingEvent {
    struct Field {
        CString tableName;
        CString name;
        ValueType valueType;
        // For a field of the report, the host's choice: an index in `databaseFields`, or -1 to match the
        // field by its name.
        LONG mappingToFieldIndex = -1;
    };

    std::vector<Field> reportFields;
    std::vector<Field> databaseFields;
    bool useDefault = false;
};

// Asks the document's host for its mapping.
Hook<ErrorNumber(RDReportDocument&, FieldMappingEvent&)>& fieldMappingEventHook();

}  // namespace varnock
