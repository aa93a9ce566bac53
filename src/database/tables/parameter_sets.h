// The parameter values with which stored procedures and commands were added to a report. They are used if a
// run has no values of its own.
#pragma once

#include "database/tables/procedure_values.h"
#include "platform/text/string.h"

namespace varnock {

class RDFieldManager;
class RecordFields;

class ProcedureParameterSets {
public:
    ProcedureParameterSets();
    ~ProcedureParameterSets();

    // Replaces the values of the table.
    void replace(const CString& tableAlias, ParameterValueList values);
    void remove(const CString& tableAlias);
    void renameTable(const CString& oldAlias, const CString& newAlias);
    void clear() noexcept;

    // Returns the value for the parameter, or null. If several tables have one, returns that of the table
    // added last.
    const DSPromptingVarValue* find(WORD parameterNumber) const;
    // Appends the run's values for the table's parameters and then the stored ones, which are used for
    // parameters without a value in the run.
    ErrorNumber argumentsFor(const QETable& table, const ProcedureParameterValues* run,
                             std::vector<QEArgument>& arguments) const;

    // Saves or loads the values. Loaded values need `findFields` once the report's fields are loaded.
    void fields(RecordFields& record);
    ErrorNumber findFields(const RDFieldManager& manager);

private:
    struct Set {
        CString tableAlias;
        ParameterValueList values;
    };

    std::vector<Set> sets_;
};

}  // namespace varnock
