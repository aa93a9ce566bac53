// Puts a report's query together and opens it.
//
//     QEQueryBuilder query(definition);
//     query.prepareQuery(), addField()..., addLinks(), setSelection(), ...
//     QEFieldBinding binding(definition);
//     query.openRowset(binding, caseInsensitive, false);
#pragma once

#include "database/engine/engine_query.h"
#include "foundation/errors/error_number.h"

namespace varnock {

class DBDatabaseDefinition;
class DSPromptingVarValue;
class QEFieldBinding;
class RDFieldDefinition;
class SelectionConditionTree;

enum class QuerySortOrder { ascending, descending };

class QEQueryBuilder {
public:
    explicit QEQueryBuilder(DBDatabaseDefinition& definition) : definition_(definition) {}

    // Opens the connections and begins an empty query; all other steps need it first.
    ErrorNumber prepareQuery();

    // Database fields, SQL expressions, and the summaries of a query with groups.
    ErrorNumber addField(RDFieldDefinition& field);
    // Costs the database a sort: add them only where the report then relies on the order.
    ErrorNumber addSortField(RDFieldDefinition& field, QuerySortOrder order);
    ErrorNumber addGroupField(RDFieldDefinition& field);
    // The field isn't read, but its tables take part, so that groups have the rows that details would.
    ErrorNumber addUsedField(RDFieldDefinition& field);
    // An empty tree reads all rows, one that is always false none.
    ErrorNumber setSelection(const SelectionConditionTree& selection);
    // All links of the definition, in the order that its databases ask for.
    ErrorNumber addLinks();
    // Sets it for each table with an input parameter of the field's name; fails without any.
    ErrorNumber setParameterValue(const DSPromptingVarValue& value);
    ErrorNumber setDistinct(bool distinct);

    void setNothingToRead() noexcept { nothingToRead_ = true; }
    bool isEmpty() const noexcept { return !query_ || nothingToRead_ || query_->fields.empty(); }

    // In the background, the thread's messages are served meanwhile.
    ErrorNumber openRowset(QEFieldBinding& binding, bool caseInsensitive, bool inBackground);
    // Appends them. `holdSelection` is cleared where they don't name all conditions of the selection.
    ErrorNumber getSqlStatements(std::vector<CString>& statements, bool* holdSelection = nullptr);

private:
    template <class Add>
    ErrorNumber withOperand(RDFieldDefinition& field, Add&& add);

    DBDatabaseDefinition& definition_;
    std::optional<QEQuery> query_;
    bool nothingToRead_ = false;
};

}  // namespace varnock
