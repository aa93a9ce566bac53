// The values that stored procedures and commands take.
#pragma once

#include <span>
#include <vector>

#include "model/report/report_parameters.h"
#include "platform/base/hook.h"

namespace varnock {

class DSPromptingVarValue;
class QETable;
class RDFieldManager;
struct QEArgument;
struct TableValueSource;

using ParameterValueList = std::vector<std::unique_ptr<DSPromptingVarValue>>;

// The values that `ReportParameters::collectValues` returns.
class ProcedureParameterValues final : public ReportParameterValues {
public:
    ProcedureParameterValues();
    ~ProcedureParameterValues() override;

    // Adds a copy of the value.
    void add(const DSPromptingVarValue& value);
    const ParameterValueList& values() const noexcept { return values_; }

private:
    ParameterValueList values_;
};

// Appends the values of a parameter field as an argument for the table's input parameter of that field. Does
// nothing if the table has none.
ErrorNumber passParameterValuesToQueryEngine(const DSPromptingVarValue& values, const QETable& table,
                                             std::vector<QEArgument>& arguments);

// Collects the values with which a table is added. Leaves out parameters without a value.
ErrorNumber collectProcedureValues(RDReportDocument& document, const RDFieldManager& fields,
                                   const QETable& table, const TableValueSource& source,
                                   ParameterValueList& values);

// Asks the user for the parameter values of a table that is being added. Returns false if the user cancels.
// Without a dialog, nobody is asked.
Hook<bool(RDReportDocument&, std::span<DSPromptingVarValue* const>)>& procedurePromptHook();

}  // namespace varnock
