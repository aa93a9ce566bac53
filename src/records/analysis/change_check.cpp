// The check for changes: compares the report with its stored state, and updates this state.
#include <algorithm>

#include "database/definition/database_definition.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/field_collector.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/grid_object.h"
#include "model/groups/sort_field.h"
#include "model/report/report_alert.h"
#include "model/report/report_definition.h"
#include "platform/locale/locale_items.h"
#include "records/analysis/analysis_state.h"

namespace varnock {

namespace {

constexpr ErrorNumber groupWithoutField{29698};
constexpr ErrorNumber changeCheckFailed{29706};

bool isTextField(const RDFieldDefinition* field) {
    return field && plainType(field->valueType()) == ValueType::string;
}

// Whether the summary's result may differ when texts compare in another way.
bool summarizesTexts(const RDSummaryFieldDefinitionBase& summary) {
    return summary.dependsOnStringComparison() ||
           (isTextField(summary.getSummarizedField()) && summary.operation() == QVSummaryType::distinctCount);
}

class ChangeCheck {
public:
    explicit ChangeCheck(AnalysisState& state)
        : state_(state), context_(*state.context), seen_(state.seen), changes_(state.changes) {}

    ErrorNumber run() {
        if (RDReportDocument* document = context_.getDocument()) document->completePrintMoment();
        if (ErrorNumber error = checkSettings()) return error;
        findDeferredFormulas(state_);
        checkColumns();
        checkFormulas(state_, textOrderChanged_, changed_);
        checkRunningTotals();
        checkGroupSorting();
        checkSummaries();
        checkSelections();
        if (updateTableNames(state_)) changes_.set(DataChange::linking);
        checkRowsOrigin();
        checkGrouping();
        checkCrossTabs();
        checkAnalysisObjects();
        if (ErrorNumber error = renewLayout()) return error;
        checkSorting();

        if (changes_.needsTotalsRebuild()) state_.totallerInfo.reset();
        if (changes_.has(DataChange::runningTotalFields) || !state_.runningTotalInfos)
            renewRunningTotalInfos();
        state_.twoPassesNeeded = needsTwoPasses(state_);
        state_.lookAheadLevel = computeLookAheadLevel(state_);
        return errors::none;
    }

private:
    ErrorNumber checkSettings() {
        // Marks everything as changed if nulls are converted differently, because any selection, formula,
        // order or total may then differ.
        if (const NullConversion nulls = context_.getNullConversion();
            std::exchange(seen_.nulls, nulls) != nulls) {
            for (const DataChange change :
                 {DataChange::databaseFields, DataChange::constantFormulas, DataChange::recurringFormulas,
                  DataChange::printTimeFormulas, DataChange::summaryFields, DataChange::sorting}) {
                changes_.set(change);
            }
        }
        const TextOrder order = context_.getStringCompare();
        if (order != seen_.textOrder) {
            if (ErrorNumber error = state_.host.recompileForStringComparison()) return error;
            seen_.textOrder = order;
            textOrderChanged_ = true;
            // Reads the database again, because records that the selection rejected under the old text order
            // weren't stored.
            if (selectsByTextOrder()) changes_.set(DataChange::databaseFields);
        }
        // Treats the text order as changed after loading an older file, where texts were sorted by other
        // rules.
        if (std::exchange(seen_.mode, SeenReport::recordsAreRead) != SeenReport::recordsAreRead)
            textOrderChanged_ = true;
        // Treats the text order as changed if the locale has changed. Groups from the server keep their
        // order, because their details aren't available.
        if (const CString present = userCollationTag();
            seen_.collation.empty() || (seen_.collation != present && context_.includesDetails())) {
            textOrderChanged_ |= !seen_.collation.empty();
            seen_.collation = present;
        }
        return errors::none;
    }

    bool selectsByTextOrder() const {
        FieldCollector used;
        const auto add = [&](RDFieldDefinition* formula) {
            if (formula) formula->collectFields(used);
        };
        add(context_.getRecordSelectionFormula());
        add(context_.getViewTimeSelectionFormula());
        for (const RDGroupAreaPair* group : context_.groups()) {
            const RDGroupOptions& options = group->groupOptions();
            if (options.isSpecifiedOrderDiscardingOthers()) add(options.orderFormula());
        }
        return std::ranges::any_of(used.fields(), &RDFieldDefinition::dependsOnStringComparison);
    }

    void checkColumns() {
        const auto note = [&](const RDFieldDefinition& field) {
            changes_.set(field.isEvaluatedBeforeReading() ? DataChange::constantDatabaseFields
                                                          : DataChange::databaseFields);
        };
        // Remains true if the report no longer wants distinct records, because the stored ones are still
        // distinct.
        seen_.hasDistinctRecords |= DBDatabaseDefinition::readsDistinctRecords(state_.report());
        for (const auto& [kind, items] : {std::pair(FieldKind::database, &seen_.databaseItems),
                                          std::pair(FieldKind::sqlExpression, &seen_.sqlExpressionItems)}) {
            const std::vector<RDFieldDefinition*>& read = state_.fieldsOf(kind);
            for (const RDFieldDefinition* field : read) {
                if (field->useCount() > 0 && !findItem(*items, *field)) note(*field);
            }
            for (const AnalysisDatabaseFieldItem& item : *items) {
                // Reads the database again if a column isn't needed any more and duplicate records were left
                // out: with fewer columns, there are more duplicates. `isInUse` isn't enough to detect this,
                // because it is also true for a column that only unused totals refer to.
                if (seen_.hasDistinctRecords &&
                    (!item.isInUse() || std::ranges::count(read, item.field.get()) == 0))
                    changes_.set(DataChange::databaseFields);
                if (!item.isChanged()) continue;
                note(*item.field.get());
                // Marks the column as changed for the following checks, because totals and sort keys depend
                // on its type.
                changed_.push_back(item.field.get());
            }
        }
        for (const AnalysisDatabaseFieldItem& item : seen_.totalledItems) {
            if (item.isInUse() && item.isChanged()) changes_.set(DataChange::databaseFields);
        }
    }

    void checkRowsOrigin() {
        const DWORD origin = state_.host.rowsOrigin();
        if (std::exchange(seen_.rowsOrigin, origin) == origin) return;
        changes_.set(DataChange::linking);
        state_.previousState.reset();
    }

    void checkRunningTotals() {
        const auto& totals = state_.fieldsOf(FieldKind::runningTotal);
        if (totals.size() != seen_.runningTotalItems.size()) changes_.set(DataChange::runningTotalFields);
        for (RDFieldDefinition* field : totals) {
            const AnalysisRunningTotalFieldItem* item = findItem(seen_.runningTotalItems, *field);
            const bool comparesOtherwise =
                textOrderChanged_ && summarizesTexts(static_cast<RDSummaryFieldDefinitionBase&>(*field));
            if (item && !item->isChanged(changed_) && !comparesOtherwise) continue;
            changes_.set(DataChange::runningTotalFields);
            changed_.push_back(field);
        }
        if (changes_.has(DataChange::runningTotalFields)) updateRunningTotals(state_);
    }

    void renewRunningTotalInfos() {
        state_.runningTotalInfos = DSSummaryInfoList::create();
        for (const AnalysisRunningTotalFieldItem& item : seen_.runningTotalItems) {
            state_.runningTotalInfos->add(DSSummaryInfo(
                static_cast<RDSummaryFieldDefinitionBase&>(*item.field.get()), seen_.textOrder));
        }
    }

    void checkGroupSorting() {
        const auto isSame = [&](const SortFieldItem& item, const RDSortField* sort) {
            const auto* total = objectCast<RDSummaryFieldDefinition>(sort->getField());
            return item.field.get() == sort->getField() && item.direction == sort->getSortDirection() &&
                   !(total && item.computes.isChanged(*total, changed_)) &&
                   !(textOrderChanged_ && total && summarizesTexts(*total));
        };
        if (std::ranges::equal(seen_.groupSortFields, context_.groupSortFields(), isSame)) return;
        changes_.set(DataChange::groupSorting);
        updateGroupSortFields(state_);
    }

    // Compares the list of summaries. Deleting one is a change too, because totals are stored by the indexes
    // of their summaries in this list.
    void checkSummaries() {
        const DSReportContext::Summaries summaries = context_.collectSummaries(true);
        const auto isSame = [&](const AnalysisSummaryFieldItem& item,
                                const RDSummaryFieldDefinition* summary) {
            return item.field.get() == summary && !item.isChanged(*summary, changed_) &&
                   !(textOrderChanged_ && summarizesTexts(*summary));
        };
        if (context_.hasMissingLevelSummaries() ||
            !std::ranges::equal(seen_.summaryItems, summaries, isSame)) {
            changes_.set(DataChange::summaryFields);
        }
        if (!changes_.has(DataChange::summaryFields)) return;
        state_.totallerInfo.reset();
        context_.rebuildLevelSummaries();
        const bool areThere = updateSummaries(state_);
        const auto isOutdated = [&](const RDSummaryFieldDefinition* summary) {
            return dependsOnChanges(summary, changed_) || (textOrderChanged_ && summarizesTexts(*summary));
        };
        if (!context_.includesDetails() &&
            (!areThere || std::ranges::any_of(context_.collectSummaries(true), isOutdated))) {
            changes_.set(DataChange::databaseFields);
        }
    }

    void checkSelections() {
        if (seen_.groupSelection.compare(context_.getGroupSelectionFormula(),
                                         seen_.textOrder.ignoresCase())) {
            changes_.set(DataChange::groupSelection);
        }
        const RDFormulaFieldDefinition* viewTime = context_.getViewTimeSelectionFormula();
        const CString text = viewTime ? viewTime->text() : CString();
        if (std::exchange(seen_.viewTimeSelectionText, text) != text)
            changes_.set(DataChange::viewTimeSelection);
        // A changed group selection also affects alerts, because only selected groups trigger them.
        if (updateAlerts(state_) ||
            (changes_.has(DataChange::groupSelection) && !seen_.alertFormulas.empty()))
            changes_.set(DataChange::alerts);
    }

    void checkGrouping() {
        const auto& groups = context_.groups();
        bool hasOtherGroups = groups.size() != seen_.groupItems.size();
        if (hasOtherGroups) changes_.set(DataChange::grouping);
        for (std::size_t index = 0; index < std::min(groups.size(), seen_.groupItems.size()); ++index) {
            const RDGroupOptions& options = groups[index]->groupOptions();
            const AnalysisGroupItem& item = seen_.groupItems[index];
            if (item.hasOtherDefinition(options, changed_) ||
                (textOrderChanged_ && isTextField(options.conditionField()))) {
                changes_.set(DataChange::grouping);
                hasOtherGroups |= textOrderChanged_ || !item.isOnlyReversed(options, changed_);
            }
            if (item.hasOtherLimit(options)) changes_.set(DataChange::topN);
            if (item.hasOtherNames(options, changed_)) changes_.set(DataChange::groupNameFormula);
        }
        if (changes_.has(DataChange::grouping)) checkDiscardedRecords();
        if (hasOtherGroups && !context_.includesDetails()) changes_.set(DataChange::databaseFields);
        // Stores the groups again even without a change, because a group may have been replaced by an equal
        // one.
        AnalysisGroupItems items;
        for (const RDGroupAreaPair* group : groups) items.emplace_back(group->groupOptions());
        seen_.groupItems.swap(items);
    }

    // Finds out whether records must be read or filtered again. A group in a specified order may discard the
    // records that belong to none of its specified groups. After a change, it may need these records, or
    // discard others.
    void checkDiscardedRecords() {
        changes_.set(DataChange::sorting);
        const auto& groups = context_.groups();
        const bool needsDroppedRecords =
            std::ranges::any_of(seen_.groupItems, [&](const AnalysisGroupItem& item) {
                const RDGroupAreaPair* group = item.options().ownerGroup();
                return item.wantsDiscardedRecords(group ? &group->groupOptions() : nullptr, changed_);
            });
        const bool dropsOtherRecords = std::ranges::any_of(groups, [&](const RDGroupAreaPair* group) {
            const auto item = std::ranges::find(seen_.groupItems, group,
                                                [](const auto& each) { return each.options().ownerGroup(); });
            return group->groupOptions().isSpecifiedOrderDiscardingOthers() &&
                   (item == seen_.groupItems.end() ||
                    item->hasOtherDefinition(group->groupOptions(), changed_));
        });
        if (needsDroppedRecords) {
            changes_.set(DataChange::groupingRequiresRefresh);
        } else if (dropsOtherRecords) {
            changes_.set(DataChange::groupingRequiresRefilter);
        }
    }

    void checkCrossTabs() {
        std::vector<AnalysisCrossTabItem> items;
        for (RDGridObject* crossTab : context_.crossTabs()) {
            const bool isTotalledWhileReading = items.emplace_back(*crossTab).wasTotalledWhileReading();
            const auto item = std::ranges::find(seen_.crossTabItems, crossTab, &AnalysisCrossTabItem::object);
            if (item == seen_.crossTabItems.end()) {
                if (isTotalledWhileReading) changes_.set(DataChange::crossTabGrouping);
                continue;
            }
            const bool isChanged = textOrderChanged_ || item->isChanged(*crossTab, changed_);
            if (isChanged && !isTotalledWhileReading) state_.host.discardCrossTabData(*crossTab);
            if (isChanged || item->wasTotalledWhileReading() != isTotalledWhileReading)
                changes_.set(DataChange::crossTabGrouping);
            seen_.crossTabItems.erase(item);
        }
        if (std::ranges::any_of(seen_.crossTabItems, &AnalysisCrossTabItem::wasTotalledWhileReading)) {
            changes_.set(DataChange::crossTabGrouping);
        }
        seen_.crossTabItems.swap(items);
    }

    void checkAnalysisObjects() {
        std::vector<AnalysisObjectItem> items;
        for (RDReportObject* found : context_.collectAnalysisObjects()) {
            auto& object = static_cast<RDAnalysisObject&>(*found);
            const AnalysisObjectItem& now = items.emplace_back(object);
            const auto item = std::ranges::find(seen_.objectItems, &object, &AnalysisObjectItem::object);
            if (item == seen_.objectItems.end()) {
                if (now.wasComputedWhileReading()) changes_.set(DataChange::analysisObject);
                continue;
            }
            const AnalysisObjectItem::Difference difference =
                item->compare(object, changed_, textOrderChanged_);
            if (difference != AnalysisObjectItem::Difference::none) {
                state_.host.discardAnalysisData(object,
                                                difference == AnalysisObjectItem::Difference::instances);
                if (now.wasComputedWhileReading() || item->wasComputedWhileReading())
                    changes_.set(DataChange::analysisObject);
            }
            seen_.objectItems.erase(item);
        }
        if (std::ranges::any_of(seen_.objectItems, &AnalysisObjectItem::wasComputedWhileReading)) {
            changes_.set(DataChange::analysisObject);
        }
        seen_.objectItems.swap(items);
    }

    ErrorNumber renewLayout() {
        using enum DataChange;
        // Ignores changed links and groups while the records of an older file are still to be loaded: such a
        // file doesn't describe tables and groups, so all of them seem new.
        const bool readsOtherRows = !state_.previousState && changes_.has(linking, groupingRequiresRefresh);
        if (readsOtherRows || changes_.has(databaseFields, constantDatabaseFields) ||
            seen_.sizes.databaseLength == 0) {
            layOutDatabaseFields(state_);
            dropOlderLayout();
            seen_.hasDistinctRecords = DBDatabaseDefinition::readsDistinctRecords(state_.report());
        }
        if (ErrorNumber error = layOutSpecialFields(state_)) return error;
        RecordLayoutPtr layout = makeLayout(state_);
        if (!layout->isSound()) return errors::resourcesExhausted;
        if (!layout->isEqual(*state_.layout)) state_.layout = std::move(layout);
        return errors::none;
    }

    // Discards the layout of records from an older file, whose texts have one byte per character. Records
    // that are read again have two.
    void dropOlderLayout() {
        state_.previousState.reset();
        state_.widening.reset();
        if (!std::exchange(seen_.hasNarrowTexts, false)) return;
        layOutFormulas(state_, EvaluationTime::beforeReading);
        layOutFormulas(state_, EvaluationTime::whileReading);
    }

    void checkSorting() {
        DSKeyList keys = makeSortKeys(state_);
        const auto hasOtherValues = [&](const DSKeyEntry& key) {
            return dependsOnChanges(key.field.get(), changed_);
        };
        if (!keys.isEqual(state_.sortKeys) || (textOrderChanged_ && keys.hasTextKey()) ||
            std::ranges::any_of(keys.entries(), hasOtherValues)) {
            changes_.set(DataChange::sorting);
        }
        state_.sortKeys = std::move(keys);
        if (changes_.has(DataChange::sorting)) state_.host.discardDetailGrids();
    }

    AnalysisState& state_;
    DSReportContext& context_;
    SeenReport& seen_;
    ReportChangeSet& changes_;
    ChangedFields changed_;
    bool textOrderChanged_ = false;
};

}  // namespace

ErrorNumber checkForChanges(AnalysisState& state) {
    DiagnosticsEvent event(u"Checking for changes");
    for (const RDGroupAreaPair* group : state.context->groups()) {
        if (!group->groupField()) return setError(groupWithoutField, errors::none, group->getLongName());
    }
    if (ErrorNumber error = guarded([&] { return ChangeCheck(state).run(); }))
        return setError(changeCheckFailed, error);

    state.changes.log(event);
    event.logBool(u"Two passes needed", state.twoPassesNeeded);
    if (state.lookAheadLevel != FirstPassAnalysisObject::noLookAhead) {
        event.logUShort(u"Look ahead level", state.lookAheadLevel);
        event.logUShort(u"Look ahead level with placeholders", state.lookAheadLevel);
    }
    return errors::none;
}

void updateRunningTotals(AnalysisState& state) {
    state.seen.runningTotalItems.clear();
    for (RDFieldDefinition* field : state.fieldsOf(FieldKind::runningTotal)) {
        state.seen.runningTotalItems.emplace_back(static_cast<RDRunningTotalFieldDefinition&>(*field));
    }
}

SortFieldItem::SortFieldItem(const RDSortField& sort) : direction(sort.getSortDirection()) {
    field.set(sort.getField());
    if (objectCast<RDSummaryFieldDefinition>(sort.getField())) computes.take(*sort.getField());
}

void updateGroupSortFields(AnalysisState& state) {
    state.seen.groupSortFields.clear();
    for (const RDSortField* sort : state.context->groupSortFields())
        state.seen.groupSortFields.emplace_back(*sort);
}

bool updateAlerts(AnalysisState& state) {
    std::vector<RDFormulaFieldDefinition*> formulas;
    std::vector<CString> messages;
    for (const auto& alert : state.report().alerts().all()) {
        if (!alert->isEnabled()) continue;
        formulas.insert(formulas.end(), {alert->conditionFormula(), alert->messageFormula()});
        messages.push_back(alert->defaultMessage());
    }
    std::vector<AnalysisSelectionItem>& items = state.seen.alertFormulas;
    bool isChanged = std::exchange(state.seen.alertMessages, messages) != messages;
    isChanged = isChanged || items.size() != formulas.size();
    items.resize(formulas.size());
    for (std::size_t index = 0; index < items.size(); ++index) {
        if (items[index].compare(formulas[index], state.seen.textOrder.ignoresCase())) isChanged = true;
    }
    return isChanged;
}

namespace {

// Whether the query contains SQL that was written by a user, and so names the tables itself.
bool hasOwnSql(const RDReportDefinition& report) {
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(report);
    if (!database) return false;
    const SQLQueryChangeRecord& clauses = database->hostClauses;
    return clauses.from.changed || clauses.where.changed || clauses.orderBy.changed ||
           std::ranges::any_of(report.getFieldManager()->getFields(FieldKind::sqlExpression),
                               [](const RDFieldDefinition* field) { return field->useCount() > 0; });
}

// Adds the names of the tables whose columns the field uses.
void addTablesOf(const RDFieldDefinition* field, std::vector<CString>& names) {
    if (const auto* column = objectCast<RDDatabaseFieldDefinition>(field))
        names.push_back(column->tableName());
    if (const auto* expression = objectCast<RDSQLExpressionFieldDefinition>(field)) {
        for (const RDFieldDefinition* column : expression->usedFields()) addTablesOf(column, names);
    }
}

// Whether the table is linked. Linked tables stay in the query even if none of their columns is used.
bool isTableLinked(const RDReportDefinition& report, const CString& name) {
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(report);
    const QETableRef* table = database ? database->findTableByAlias(name) : nullptr;
    return table && !database->links.columnsOf(table->table()).empty();
}

}  // namespace

bool updateTableNames(AnalysisState& state) {
    const auto tidy = [](std::vector<CString>& names) {
        for (CString& name : names) name.trim();
        std::ranges::sort(names);
        names.erase(std::unique(names.begin(), names.end()), names.end());
    };
    std::vector<CString> names;
    for (const FieldKind kind : {FieldKind::database, FieldKind::sqlExpression}) {
        for (const RDFieldDefinition* field : state.fieldsOf(kind))
            if (field->useCount() > 0) addTablesOf(field, names);
    }
    tidy(names);
    tidy(state.seen.tableNames);
    const std::vector<CString> former = std::exchange(state.seen.tableNames, names);

    const bool hasOtherCount = former.size() != names.size();
    // The tables whose columns are shown or totalled. The next query leaves out all others unless they are
    // linked. Each row of such a table has repeated the rows of the others, so without it there are fewer
    // rows.
    std::vector<CString> shown = names;
    for (const AnalysisSummaryFieldItem& item : state.seen.summaryItems)
        addTablesOf(item.computes.summarizedField.get(), shown);
    tidy(shown);
    std::vector<CString> read;
    for (const auto* items :
         {&state.seen.databaseItems, &state.seen.sqlExpressionItems, &state.seen.totalledItems}) {
        for (const AnalysisDatabaseFieldItem& item : *items) {
            addTablesOf(item.field.get(), read);
            if (!item.field && hasOtherCount) return true;
        }
    }
    tidy(read);
    // A new table name matters only to SQL that names the table itself.
    if (hasOwnSql(state.report()) && !std::ranges::includes(read, former)) return true;
    return !std::ranges::includes(read, names) || std::ranges::any_of(read, [&](const CString& name) {
        // If no column is used any more, the report has no rows.
        return shown.empty() ||
               (!std::ranges::binary_search(shown, name) && !isTableLinked(state.report(), name));
    });
}

}  // namespace varnock
