// The values with which stored procedures and commands were added to a report. They serve until a run has its
// own.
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

    // In the place of those that the table has.
    void replace(const CString& tableAlias, ParameterValueList values);
    void remove(const CString& tableAlias);
    void renameTable(const CString& oldAlias, const CString& newAlias);
    void clear() noexcept;

    // Where several tables have a value for the parameter, that of the table added last.
    const DSPromptingVarValue* find(WORD parameterNumber) const;
    // Those of the run where it has any for a parameter, else the stored ones.
    ErrorNumber argumentsFor(const QETable& table, const ProcedureParameterValues* run,
                             std::vector<QEArgument>& arguments) const;

    // In the report's file; loaded values find their fields once those are there.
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
