// Which fields of another table take the place of those that a report uses.
#pragma once

#include <map>

#include "database/definition/table_ref.h"

namespace varnock {

class RDReportDocument;

// What happens when fields find no partner by their names: they go, the user is asked, or the host.
enum class FieldMappingType : WORD { automatic = 0, prompt = 1, event = 2 };

// `exact`: only the same kind of values; otherwise whatever can be shown in the place of the other.
bool areFieldTypesCompatible(bool exact, ValueType reportType, ValueType databaseType) noexcept;

class FieldMapping {
public:
    struct Pair {
        ColumnRefPtr reportField;
        ColumnRefPtr databaseField;
    };

    FieldMapping(QETableRef from, QETableRef to);

    // Pairs the field with the first of `databaseFields` that has its name and fits its type, or notes it as
    // unmapped; true for a pair.
    bool matchFieldNames(const ColumnRefPtr& reportField, bool exactTypes);

    const QETableRef oldTable;
    const QETableRef newTable;
    const std::vector<ColumnRefPtr> databaseFields;
    std::vector<Pair> mapped;
    std::vector<ColumnRefPtr> unmapped;
    // A user who was shown the columns that are left over has given them up.
    bool isOfUser = false;

private:
    // Places in `databaseFields`, by their folded names.
    std::map<std::vector<BYTE>, std::vector<std::size_t>> placesByName_;
};

enum class MapFieldsAnswer { mapped, cancelled, nobodyThere };
// Lets the user pair the unmapped fields. Without a dialog nobody is there.
Hook<MapFieldsAnswer(FieldMapping&)>& mapFieldsDialogHook();

struct FieldMappingEvent {
    struct Field {
        CString tableName;
        CString name;
        ValueType valueType;
        // The host's answer for a report field: a place in `databaseFields`, or -1 for its name to decide.
        LONG mappingToFieldIndex = -1;
    };

    std::vector<Field> reportFields;
    std::vector<Field> databaseFields;
    bool useDefault = false;
};

// Asks the document's host for its mapping.
Hook<ErrorNumber(RDReportDocument&, FieldMappingEvent&)>& fieldMappingEventHook();

}  // namespace varnock
