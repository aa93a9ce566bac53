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

    // Opens the connections and begins an empty query. Must be called first.
    ErrorNumber prepareQuery();

    // Adds a database field, an SQL expression or, if the query has groups, a summary.
    ErrorNumber addField(RDFieldDefinition& field);
    // Makes the database sort, which takes time. Should be called only if the report relies on the order.
    ErrorNumber addSortField(RDFieldDefinition& field, QuerySortOrder order);
    ErrorNumber addGroupField(RDFieldDefinition& field);
    // Joins the field's tables without reading the field. Joins can drop or repeat rows, so a query for
    // groups must have the same joins as one for details.
    ErrorNumber addUsedField(RDFieldDefinition& field);
    // Selects all rows for an empty tree, and none for a tree that is always false.
    ErrorNumber setSelection(const SelectionConditionTree& selection);
    // Adds all links of the definition, in the order that its databases need.
    ErrorNumber addLinks();
    // Passes the values of a parameter field to each table that has an input parameter of the field's name.
    // Fails if no table has one.
    ErrorNumber setParameterValue(const DSPromptingVarValue& value);
    ErrorNumber setDistinct(bool distinct);

    void setNothingToRead() noexcept { nothingToRead_ = true; }
    bool isEmpty() const noexcept { return !query_ || nothingToRead_ || query_->fields.empty(); }

    // Runs the query. With `inBackground`, processes the thread's messages while it waits.
    ErrorNumber openRowset(QEFieldBinding& binding, bool caseInsensitive, bool inBackground);
    // Appends the query's SQL statements. Sets `holdSelection` to false if they don't contain all conditions
    // of the selection.
    ErrorNumber getSqlStatements(std::vector<CString>& statements, bool* holdSelection = nullptr);

private:
    template <class Add>
    ErrorNumber withOperand(RDFieldDefinition& field, Add&& add);

    DBDatabaseDefinition& definition_;
    std::optional<QEQuery> query_;
    bool nothingToRead_ = false;
};

}  // namespace varnock
