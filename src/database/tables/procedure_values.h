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

// What ReportParameters::collectValues makes.
class ProcedureParameterValues final : public ReportParameterValues {
public:
    ProcedureParameterValues();
    ~ProcedureParameterValues() override;

    // Takes a copy.
    void add(const DSPromptingVarValue& value);
    const ParameterValueList& values() const noexcept { return values_; }

private:
    ParameterValueList values_;
};

// Appends the values for the table's input parameter that their field stands for, where the table has one.
ErrorNumber passParameterValuesToQueryEngine(const DSPromptingVarValue& values, const QETable& table,
                                             std::vector<QEArgument>& arguments);

// The values with which a table is added; those that nobody gave are left out.
ErrorNumber collectProcedureValues(RDReportDocument& document, const RDFieldManager& fields,
                                   const QETable& table, const TableValueSource& source,
                                   ParameterValueList& values);

// Asks the user for the values with which a table that is being added is checked; false when the user
// cancels. Without a dialog nobody is asked.
Hook<bool(RDReportDocument&, std::span<DSPromptingVarValue* const>)>& procedurePromptHook();

}  // namespace varnock
