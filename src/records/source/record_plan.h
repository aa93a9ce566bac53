// What a data source does with each record, looked up once for each state of its report.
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

// Formulas that must all hold. One that has been deleted or emptied holds.
class Conditions {
public:
    // Passes over one that says nothing. Without its code, one that says something fails.
    void add(RDFormulaFieldDefinition* formula);
    bool empty() const noexcept { return formulas_.empty(); }
    // Whether one of them uses other formulas, or variables, which these may change.
    bool dependsOnFormulas() const;
    void collectFields(FieldCollector& fields) const;
    // A null doesn't hold.
    ErrorNumber evaluate(DSRecordCursor& cursor, bool& holds) const;

private:
    std::vector<FieldReference> formulas_;
};

struct RecordPlan {
    RecordPlan() = default;
    RecordPlan(const DSReportContext& context, const RecordLayout& layout,
               const DSDataSourceParameters& parameters);

    // None for one that the report doesn't use.
    const FieldPlace* specialPlace(QVSpecialVarType type) const noexcept {
        return specialPlaces[static_cast<std::size_t>(type)];
    }
    // Whether reading can reject a record at all.
    bool selectsRecords() const noexcept {
        return !recordSelection.empty() || !alertSelection.empty() || !discardingOrders.empty();
    }

    // --- While reading.
    Conditions recordSelection;
    Conditions alertSelection;
    // The order formulas of the specified groups that discard all other records.
    std::vector<const FieldPlace*> discardingOrders;
    // The enabled ones, by their levels; those of the details come last.
    std::vector<std::vector<CountedPtr<RDReportAlert>>> alertsByLevel;
    // Formulas for all records, since the selections depend on them, and those for selected records only.
    std::vector<const FieldPlace*> formulasToSelectBy;
    std::vector<const FieldPlace*> otherFormulas;
    // Formulas or selections carry values from one record to the next.
    bool keepsVariables = false;
    // So what is selected may depend on the records before.
    bool selectsByVariables = false;

    // --- While printing.
    Conditions fetchSelection;
    Conditions groupSelection;

    std::array<const FieldPlace*, static_cast<std::size_t>(QVSpecialVarType::count)> specialPlaces{};

private:
    void planFormulas(const RecordLayout& layout);
};

}  // namespace varnock
