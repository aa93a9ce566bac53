// The plan for the query: what it reads, and how much of sorting, grouping and selecting the database does.
//
// The database may return too many records, because the library selects among them again: the comment in
// rows/selection/condition_tree.h has an example. But it may sort and group only if the results are exactly
// those of the report (`DatabaseCapability`).
#include <algorithm>

#include "database/definition/database_definition.h"
#include "database/definition/long_keys.h"
#include "database/queries/query_builder.h"
#include "database/queries/query_callback.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/summary_field.h"
#include "model/groups/sort_field.h"
#include "model/report/report_definition.h"
#include "model/settings/database_options.h"
#include "records/analysis/analysis_state.h"
#include "rows/parameters/prompting_value.h"
#include "rows/selection/condition_tree.h"
#include "rows/selection/selection_walker.h"

namespace varnock {

namespace {

// The setting under which the database's dates with times are read as dates.
constexpr LONG dateTimesAsDates = 1;

struct ServerSortKey {
    RDFieldDefinition* field;
    QuerySortOrder order;
};

bool canDatabase(const RDReportDefinition& report, DatabaseCapability capability) {
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(report);
    bool answer = false;
    return database && !database->getCapability(capability, answer) && answer;
}

bool selectsAnything(const RDFormulaFieldDefinition* selection) {
    return selection && (selection->code() || (!selection->hasCode() && !selection->text().empty()));
}

bool limitsRecords(const RDReportDefinition& report) {
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(report);
    const DBQueryCallback* limits = database ? database->getCallbackObject() : nullptr;
    return getDatabaseOptions().maxRecordsToRead > 0 ||
           (limits && (limits->getReadLimit() != 0 || limits->getRecordLimit() != 0));
}

// Whether formulas may carry values from one record to the next, as those with variables do.
bool formulasSeeArrivalOrder(const AnalysisState& state) {
    const auto seesOrder = [](const RDFormulaFieldDefinitionBase* formula) {
        return formula && !formula->isConstantFormula();
    };
    return seesOrder(state.context->getRecordSelectionFormula()) ||
           std::ranges::any_of(state.seen.formulasAt(EvaluationTime::whileReading), seesOrder,
                               &AnalysisFormulaFieldItem::formula);
}

// Whether the database should sort the records: if it groups them, if the result may otherwise differ, for
// example because it returns only the first ones, or if a host has read the query. Sorting here is several
// times faster.
bool mattersWhoSorts(const AnalysisState& state) {
    return !state.context->includesDetails() || limitsRecords(state.report()) ||
           formulasSeeArrivalOrder(state) || state.host.isQueryShown();
}

// Returns the sort keys for a database that can sort; none if the records are sorted here in any case.
std::optional<std::vector<ServerSortKey>> findSortKeysForServer(const AnalysisState& state) {
    const std::vector<DSKeyEntry>& keys = state.sortKeys.entries();
    // Returns an empty list if there is no field to sort by, because groups in record order follow the
    // database's own order.
    if (std::ranges::none_of(keys, [](const DSKeyEntry& key) { return static_cast<bool>(key.field); }))
        return std::vector<ServerSortKey>();
    const RDReportDefinition& report = state.report();
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(report);
    const bool canAsk = database && database->readsByOneQuery() && !database->hostClauses.orderBy.changed;
    if (!report.databaseSettings.useIndexForSpeed || report.alwaysSortLocally || !canAsk ||
        !mattersWhoSorts(state))
        return std::nullopt;

    std::vector<ServerSortKey> found;
    for (const DSKeyEntry& key : keys) {
        // The database sorts only its own values, and doesn't replace nulls.
        if (key.area != RecordArea::database || !key.field || key.nullValue ||
            key.condition != exactCondition(key.type))
            return std::nullopt;
        // Doesn't let the database sort by a date and time that the report uses as a date, if more keys
        // follow: the database would first compare the times, which the report ignores.
        const bool hidesTimes =
            key.type == ValueType::date && report.databaseSettings.convertDateTimeType == dateTimesAsDates;
        if (hidesTimes && &key != &keys.back()) return std::nullopt;
        if (std::ranges::find(found, key.field.get(), &ServerSortKey::field) != found.end()) continue;
        found.push_back({key.field.get(), key.direction == QVSortDirection::descending
                                              ? QuerySortOrder::descending
                                              : QuerySortOrder::ascending});
    }
    return found;
}

// Returns the sort keys for this database; none if it can't sort, or if the records are sorted here in any
// case.
std::optional<std::vector<ServerSortKey>> findServerSortKeys(const AnalysisState& state) {
    auto keys = findSortKeysForServer(state);
    if (keys && !keys->empty() && !canDatabase(state.report(), DatabaseCapability::pushDownSorting))
        keys.reset();
    return keys;
}

// Returns the fields to read. Columns that the report no longer uses stay in the records, so that using them
// again needs no new read.
std::vector<RDFieldDefinition*> findFieldsToRead(const AnalysisState& state) {
    const DSReportContext& context = *state.context;
    std::vector<RDFieldDefinition*> fields;
    if (context.includesDetails()) {
        for (const auto* items : {&state.seen.databaseItems, &state.seen.sqlExpressionItems}) {
            for (const AnalysisDatabaseFieldItem& item : *items) {
                if (item.field) fields.push_back(item.field.get());
            }
        }
    } else {
        fields = context.collectGroupFields(context.firstLevel(), context.lastLevel());
        std::ranges::copy(context.collectGroupSummaries(context.lastLevel()), std::back_inserter(fields));
    }
    return fields;
}

// Collects the conditions of everything that selects a source's records.
class SelectionGatherer {
public:
    SelectionGatherer(const AnalysisState& state, SelectionSource* source, SelectionConditionTree& tree,
                      bool formulasAsFields)
        : context_(*state.context), source_(source), tree_(tree), formulasAsFields_(formulasAsFields) {
        if (!source) return;
        parameters_ = [values = source->getParameterValues()](const RDPromptingVarFieldDefinition& field) {
            const auto found = std::ranges::find(values, &field, &DSPromptingVarValue::getParameterField);
            return found == values.end() ? nullptr : *found;
        };
    }

    bool isExact() const noexcept { return exact_; }

    ErrorNumber addSelections() {
        if (ErrorNumber error = addRecordSelection()) return error;
        for (const RDGroupAreaPair* group : context_.groups()) {
            if (!group->groupOptions().isSpecifiedOrderDiscardingOthers()) continue;
            OwnFormula filter;
            filter.set(group->groupOptions().makeSpecifiedGroupsFilter());
            if (filter.get() && !asksOnlyAbout(group->groupField(), *filter.get())) {
                exact_ = false;
                continue;
            }
            add(filter.get());
        }
        add(context_.getViewTimeSelectionFormula());
        if (source_) {
            for (const RDFormulaFieldDefinition* alert : source_->getParameterSelections()) add(alert);
        }
        if (!formulasAsFields_) adaptToDatabase();
        RDFieldDefinition* key = tree_.fieldOfLongKey();
        return key ? checkLongKeys(*key) : errors::none;
    }

    // Always adds these conditions, because nothing else restricts a drill-down that reads the database
    // itself.
    ErrorNumber addDrillDownRanges() {
        std::vector<SelectionNode> ranges;
        if (ErrorNumber error = source_ ? source_->collectDrillDownRanges(ranges) : errors::none)
            return error;
        for (SelectionNode& range : ranges) tree_.andCondition(std::move(range));
        return errors::none;
    }

private:
    // Whether the filter of a specified group order uses only the group's field and parameters. The database
    // can't apply other filters: if another field is null, it would reject the record, but the report moves
    // it to the next specified group.
    static bool asksOnlyAbout(const RDFieldDefinition* groupField, const RDFormulaFieldDefinition& filter) {
        for (std::size_t index = 0; index < filter.getUsedFieldCount(); ++index) {
            const RDFieldDefinition* field = filter.getUsedField(index);
            if (field != groupField && !objectCast<RDPromptingVarFieldDefinition>(field)) return false;
        }
        return true;
    }

    void add(const RDFormulaFieldDefinition* formula) {
        if (formula && !analyzeSelectionFormula(*formula, parameters_, tree_, formulasAsFields_))
            exact_ = false;
    }

    // Compiles a copy of the selection with the parameter values of this run. The report's own code can't
    // contain them, because all runs use it.
    ErrorNumber addRecordSelection() {
        const RDFormulaFieldDefinition* selection = context_.getRecordSelectionFormula();
        if (!source_ || !selection || !selection->code()) {
            add(selection);
            return errors::none;
        }
        auto made = std::make_unique<RDFormulaFieldDefinition>(context_.report().getFieldManager(), CString(),
                                                               FormulaKind::recordSelection);
        made->setName(u"Simplified Record Selection");
        made->setFormulaText(selection->text(), selection->syntax());
        OwnFormula copy;
        copy.set(std::move(made));
        copy->setOptionWord(1);
        if (ErrorNumber error = source_->compileWithValues(*copy.get())) return error;
        add(copy.get());
        return errors::none;
    }

    void adaptToDatabase() {
        if (tree_.adaptToNullConversion(context_.getNullConversion())) exact_ = false;
        if (tree_.isEmpty() || tree_.isAlwaysFalse()) return;
        if (tree_.adaptToDatabase(canDatabase(context_.report(), DatabaseCapability::pushDownOrSelections),
                                  canDatabase(context_.report(), DatabaseCapability::pushDownSelectIsNull))) {
            exact_ = false;
        }
    }

    const DSReportContext& context_;
    SelectionSource* source_;
    SelectionConditionTree& tree_;
    const bool formulasAsFields_;
    ParameterLookup parameters_;
    bool exact_ = true;
};

ErrorNumber addOrderAndGroups(const AnalysisState& state, QEQueryBuilder& query) {
    const DSReportContext& context = *state.context;
    for (const ServerSortKey& key : findServerSortKeys(state).value_or(std::vector<ServerSortKey>())) {
        if (ErrorNumber error = query.addSortField(*key.field, key.order)) return error;
    }
    if (context.includesDetails()) return errors::none;
    for (RDFieldDefinition* field : context.collectGroupFields(context.firstLevel(), context.lastLevel())) {
        if (ErrorNumber error = query.addGroupField(*field)) return error;
    }
    for (const FieldKind kind : {FieldKind::database, FieldKind::sqlExpression}) {
        for (RDFieldDefinition* field : state.report().getFieldManager()->getFields(kind)) {
            if (ErrorNumber error = field->useCount() > 0 ? query.addUsedField(*field) : errors::none)
                return error;
        }
    }
    return errors::none;
}

ErrorNumber checkKeys(const AnalysisState& state, SelectionSource& source) {
    SelectionConditionTree unused;
    return SelectionGatherer(state, &source, unused, false).addSelections();
}

ErrorNumber addSelection(const AnalysisState& state, SelectionSource& source, QEQueryBuilder& query,
                         PreparedQuery& prepared) {
    const DSReportContext& context = *state.context;
    SelectionConditionTree tree;
    SelectionGatherer gatherer(state, &source, tree, false);
    const bool isPushed = state.report().databaseSettings.useIndexForSpeed || !context.includesDetails();
    if (ErrorNumber error = isPushed ? gatherer.addSelections() : checkKeys(state, source)) return error;
    if (ErrorNumber error = gatherer.addDrillDownRanges()) return error;

    prepared.selectsNothing = tree.isAlwaysFalse();
    const bool hasSelection = selectsAnything(context.getRecordSelectionFormula()) ||
                              selectsAnything(context.getViewTimeSelectionFormula());
    prepared.selectionIsWhole = isPushed && gatherer.isExact();
    prepared.selectionIsDone =
        !hasSelection || (prepared.selectionIsWhole && state.host.getLevelRangeCount() > 1 &&
                          canDatabase(state.report(), DatabaseCapability::pushDownSelection));
    if (!prepared.selectionIsDone && !prepared.selectsNothing && !context.includesDetails()) {
        return setError(errors::notSupported, errors::none,
                        u"With these values the database can't apply the record selection. Turn off grouping "
                        u"on the server.");
    }
    return query.setSelection(tree);
}

}  // namespace

bool FirstPassAnalysisObject::decideSortPushDown() const {
    return findServerSortKeys(*state_).has_value();
}

DSKeyList FirstPassAnalysisObject::orderForReading() const {
    const auto keys = findSortKeysForServer(*state_);
    return keys && !keys->empty() ? sortKeys() : DSKeyList();
}

ErrorNumber FirstPassAnalysisObject::simplifyRecordSelection(SelectionConditionTree& tree,
                                                             SelectionSource* source, bool& exact,
                                                             bool formulasAsFields) const {
    tree.clear();
    exact = false;
    SelectionGatherer gatherer(*state_, source, tree, formulasAsFields);
    if (ErrorNumber error = gatherer.addSelections()) return error;
    if (ErrorNumber error = gatherer.addDrillDownRanges()) return error;
    exact = gatherer.isExact();
    return errors::none;
}

ErrorNumber FirstPassAnalysisObject::checkSelectedKeys(SelectionSource& source) const {
    return checkKeys(*state_, source);
}

bool FirstPassAnalysisObject::readsRecords() const {
    return !findFieldsToRead(*state_).empty();
}

ErrorNumber FirstPassAnalysisObject::prepareTablesForReading(SelectionSource& source, QEQueryBuilder& query,
                                                             PreparedQuery& prepared) const {
    prepared = {};
    const std::vector<RDFieldDefinition*> fields = findFieldsToRead(*state_);
    if (fields.empty()) {
        prepared.nothingToRead = true;
        query.setNothingToRead();
        return errors::none;
    }
    if (ErrorNumber error = query.prepareQuery()) return error;
    for (RDFieldDefinition* field : fields) {
        if (ErrorNumber error = query.addField(*field)) return error;
    }
    if (ErrorNumber error = addOrderAndGroups(*state_, query)) return error;
    if (ErrorNumber error = addSelection(*state_, source, query, prepared)) return error;
    if (ErrorNumber error = query.addLinks()) return error;
    for (const DSPromptingVarValue* value : source.getParameterValues()) {
        const RDPromptingVarFieldDefinition* field = value->getParameterField();
        if (!value->isGiven() || !field ||
            field->options().parameterType != QVParameterFieldType::storedProcedure)
            continue;
        if (ErrorNumber error = query.setParameterValue(*value)) return error;
    }
    const RDReportDefinition& report = state_->report();
    const bool isDistinct = DBDatabaseDefinition::readsDistinctRecords(report) &&
                            canDatabase(report, DatabaseCapability::selectDistinct);
    return isDistinct ? query.setDistinct(true) : errors::none;
}

}  // namespace varnock
