// The values that stored procedures and commands take.
#pragma once

#include <span>
#include <vector>

#include "model/report/report_parameters.h"
#include "platform/base/hook.h"

namespace varnock {

class DSPromptingVarValue;
class QETable;
struct QEArgument;

// What ReportParameters::collectValues makes.
class ProcedureParameterValues final : public ReportParameterValues {
public:
    ProcedureParameterValues();
    ~ProcedureParameterValues() override;

    // Takes a copy.
    void add(const DSPromptingVarValue& value);
    const std::vector<std::unique_ptr<DSPromptingVarValue>>& values() const noexcept { return values_; }

private:
    std::vector<std::unique_ptr<DSPromptingVarValue>> values_;
};

// Appends the values for the table's input parameter that their field stands for, where the table has one.
ErrorNumber passParameterValuesToQueryEngine(const DSPromptingVarValue& values, const QETable& table,
                                             std::vector<QEArgument>& arguments);

// Asks the user for the values with which a table that is being added is checked; false when the user
// cancels. Without a dialog nobody is asked.
Hook<bool(RDReportDocument&, std::span<DSPromptingVarValue* const>)>& procedurePromptHook();

}  // namespace varnock
