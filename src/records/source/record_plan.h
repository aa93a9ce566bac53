// The plan of what a data source does with each record. It is made again when the report changes.
#pragma once

#include <array>
#include <vector>

#include "fields/definitions/special_variable_field.h"
#include "model/report/report_alert.h"
#include "rows/layout/record_layout.h"

namespace varnock {

class DSDataSourceParameters;
class DSRecordCursor;
class DSReportContext;
class FieldCollector;

// Formulas that must all be true. Those that have been deleted or emptied are ignored.
class Conditions {
public:
    // Adds a formula, unless it is empty. If it has a text but no compiled code, `evaluate` fails.
    void add(RDFormulaFieldDefinition* formula);
    bool empty() const noexcept { return formulas_.empty(); }
    // Whether a condition uses other formulas, or variables that formulas may change.
    bool dependsOnFormulas() const;
    void collectFields(FieldCollector& fields) const;
    // Sets `holds` if all formulas are true. Null is taken as false.
    ErrorNumber evaluate(DSRecordCursor& cursor, bool& holds) const;

private:
    std::vector<FieldReference> formulas_;
};

struct RecordPlan {
    RecordPlan() = default;
    RecordPlan(const DSReportContext& context, const RecordLayout& layout,
               const DSDataSourceParameters& parameters);

    // Returns the special field's slot in a record, or null if the report doesn't use the field.
    const FieldSlot* specialSlot(QVSpecialVarType type) const noexcept {
        return specialSlots[static_cast<std::size_t>(type)];
    }
    // Whether any selection can reject records while they are read.
    bool selectsRecords() const noexcept {
        return !recordSelection.empty() || !alertSelection.empty() || !discardingOrders.empty();
    }

    // --- While reading.
    Conditions recordSelection;
    Conditions alertSelection;
    // For groupings that name their groups and leave out all other records: the formulas that find the group
    // of a record.
    std::vector<const FieldSlot*> discardingOrders;
    // The enabled alerts by group level; those on details come last.
    std::vector<std::vector<CountedPtr<RDReportAlert>>> alertsByLevel;
    // Formulas that run for all records, because selections use them, and formulas that run only for selected
    // records.
    std::vector<const FieldSlot*> formulasToSelectBy;
    std::vector<const FieldSlot*> otherFormulas;
    // Whether formulas or selections keep values in variables from one record to the next.
    bool keepsVariables = false;
    // Whether selections use variables, and so may depend on earlier records.
    bool selectsByVariables = false;

    // --- While printing.
    Conditions fetchSelection;
    Conditions groupSelection;

    std::array<const FieldSlot*, static_cast<std::size_t>(QVSpecialVarType::count)> specialSlots{};

private:
    void planFormulas(const RecordLayout& layout);
};

}  // namespace varnock
