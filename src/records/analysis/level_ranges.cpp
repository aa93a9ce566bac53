#include "records/analysis/level_ranges.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <unordered_map>
#include <unordered_set>

#include "database/definition/database_definition.h"
#include "fields/definitions/field_collector.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/special_variable_field.h"
#include "formula/function_libraries/manager_module.h"
#include "formula/variables/variable.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/areas/section.h"
#include "model/groups/sort_field.h"
#include "model/report/bursting_field.h"
#include "model/report/report_alert.h"
#include "model/report/report_definition.h"
#include "rows/selection/condition_tree.h"
#include "rows/selection/selection_walker.h"
#include "rows/values/field_values.h"

namespace varnock {

namespace {

using LevelFields = std::vector<RDFieldDefinition*>;

// Returns the field as a formula whose value may differ between records; null for other fields, and for
// formulas that are constant or unused. Conditions in use are always included, because they run wherever they
// are needed.
const RDFormulaFieldDefinition* asRecordFormula(const RDFieldDefinition& field) {
    const auto* formula = objectCast<RDFormulaFieldDefinition>(&field);
    if (!formula || formula->useCount() == 0) return nullptr;
    const bool runsOnce =
        formula->isEvaluatedBeforeReading() && formula->formulaKind() != FormulaKind::condition;
    return runsOnce ? nullptr : formula;
}

bool hasSharedVariable(const RDFieldDefinition* field) {
    const auto* formula = objectCast<RDFormulaFieldDefinition>(field);
    return formula && std::ranges::any_of(formula->variables(), [](const FLFormulaVariable* variable) {
               return variable->scope() == FLScope::shared;
           });
}

// The analysis of how deep records must be read. Each rule requires a level, and the deepest of these is
// used.
class GroupByAnalysis {
public:
    GroupByAnalysis(const RDReportDefinition& report, GroupByPurpose purpose)
        : report_(report),
          groups_(report.groups()),
          details_(static_cast<WORD>(groups_.size() + 1)),
          purpose_(purpose),
          event_(u"Analyzing report for group by") {}

    LevelRanges run(bool groupingRefused) {
        event_.logBool(u"Analyzing for formatting", isFormatting());
        if (groupingRefused) note(u"Override group-by flag is set");
        const WORD firstVisible = getFirstVisibleLevel(report_);
        event_.logUShort(u"First visible level", firstVisible);
        // Requires at least one group, because the server isn't asked for totals of the whole report alone.
        level_ = isFormatting() ? firstVisible : std::max<WORD>(firstVisible, 1);
        if ((groupingRefused && !isFormatting()) || !report_.database()) require(details_);
        if (!isDone()) checkSettings();
        if (isDone()) return {{0, details_}};

        collectLevelFields();
        checkWholeReport();
        LevelRanges ranges;
        for (WORD start = 0; level_ <= details_; start = ++level_) {
            if (areDetailsShown()) checkFields(levelFields_[details_]);
            for (WORD level = start; level <= level_ && !isDone(); ++level) {
                checkGroupLevel(level);
                checkFields(levelFields_[level]);
                if (!isDone() && !isKeeping() && looksIntoGroup(*report_.getAreaPairForLevel(level)))
                    requireDetails(u"Formula reads records within a group");
                if (level == level_) checkTotalsTakenFurtherIn();
            }
            checkSharedVariables();
            ranges.push_back({0, level_});
        }
        return ranges;
    }

private:
    bool isGrouping() const { return purpose_ == GroupByPurpose::grouping; }
    bool isKeeping() const { return purpose_ == GroupByPurpose::keeping; }
    bool isFormatting() const { return purpose_ == GroupByPurpose::formatting; }
    bool isDone() const { return level_ >= details_; }
    void require(LONG level) { level_ = static_cast<WORD>(std::clamp<LONG>(level, level_, details_)); }
    void note(TextView line) { event_.logString(line, {}); }
    void requireDetails(TextView reason) {
        note(reason);
        require(details_);
    }
    bool areDetailsShown() const {
        return report_.getDetailArea() && !report_.getDetailArea()->isHiddenOrSuppressed();
    }

    void checkSettings() {
        if (isFormatting()) {
            if (areDetailsShown()) requireDetails(u"Details section is visible (require all levels)");
            return;
        }
        if (!report_.groupingOnServer() || !report_.databaseSettings.useIndexForSpeed)
            requireDetails(u"User selected not to group on server");
        if (report_.databaseSettings.convertNullFieldToDefault)
            requireDetails(u"Converting null to default prevents group-by");
        // Requires details for distinct records, because the database would total the rows before it removes
        // duplicates.
        if (report_.databaseSettings.enableSelectDistinctRecords) require(details_);
        if (isGrouping() && std::ranges::any_of(groups_, [](const RDGroupAreaPair* group) {
                return group->groupOptions().isSpecifiedOrderDiscardingOthers();
            }))
            requireDetails(u"A group selects records, even while it is hidden");
        if (!isDone() && !canPushSelection()) requireDetails(u"Selection too complex to push down");
    }

    bool canPushSelection() const {
        // Returns false if the report has an additional selection formula. In some reports it applies only
        // when pages are made, and it then needs single records with all fields that it uses.
        const RDFormulaFieldDefinition* viewTime =
            report_.getSpecialFormula(SpecialFormula::additionalSelection);
        if (viewTime && !viewTime->text().empty()) return false;
        // Also checks a viewer's selection that isn't active yet, because it will select among the records
        // that are read now.
        return std::ranges::all_of(std::array{report_.getSpecialFormula(SpecialFormula::recordSelection),
                                              report_.viewerSelection().formula()},
                                   [](const RDFormulaFieldDefinition* selection) {
                                       SelectionConditionTree tree;
                                       return !selection || analyzeSelectionFormula(*selection, {}, tree);
                                   });
    }

    WORD levelOf(const RDAreaPair& pair) const {
        return pair.areaPairKind() == AreaPairKind::details ? details_ : static_cast<WORD>(pair.getLevel());
    }

    void collectLevelFields() {
        levelFields_.resize(details_ + 1u);
        for (const auto& pair : report_.areaPairs()) {
            // Leaves out the fields that summaries total, because only the database reads them.
            FieldCollector used(FieldCollector::Choice::all, true, false);
            pair->headerArea().collectFields(used, true);
            pair->footerArea().collectFields(used, true);
            LevelFields& fields =
                pair->areaPairKind() == AreaPairKind::page ? pageFields_ : levelFields_[levelOf(*pair)];
            fields = used.fields();
            if (const auto* group = objectCast<RDGroupAreaPair>(pair.get())) addOptionFields(*group, fields);
        }
        for (WORD level = 0; level <= details_; ++level) {
            for (const RDFieldDefinition* field : levelFields_[level]) noteSideEffects(*field, level);
        }
        if (!isGrouping()) return;
        // Treats formulas that are evaluated while reading as parts of the details, because they run for each
        // record, wherever they are shown.
        for (const RDFieldDefinition* formula : report_.getFieldManager()->getFields(FieldKind::formula)) {
            if (formula->isEvaluatedWhileReading()) noteSideEffects(*formula, details_);
        }
    }

    // Adds the fields of the group's options, except the column that it groups by: a group by month, for
    // example, doesn't need the single days. If objects show them, `fields` contains the column already.
    static void addOptionFields(const RDGroupAreaPair& group, LevelFields& fields) {
        FieldCollector used(FieldCollector::Choice::all, true, false);
        group.groupOptions().collectFields(used, true);
        std::ranges::copy_if(used.fields(), std::back_inserter(fields), [&](const RDFieldDefinition* field) {
            return field != group.groupField() || field->valueType() == ValueType::boolean;
        });
    }

    void noteSideEffects(const RDFieldDefinition& field, WORD level) {
        const RDFormulaFieldDefinition* formula = asRecordFormula(field);
        if (!formula) return;
        if (formula->facts().usesNonLocalVariables) {
            for (const FLFormulaVariable* variable : formula->variables()) variableLevels_[variable] = level;
        }
        for (const WORD function : formula->userLibraryFunctions()) {
            UserFunctionInfo info;
            if (getUserFunctionInfo(function, info) && info.keepsState) functionLevels_[function] = level;
        }
    }

    void checkWholeReport() {
        checkWithUsedFields(report_.getSpecialFormula(SpecialFormula::groupSelection));
        for (const auto& bursting : report_.burstingFields().all()) checkWithUsedFields(bursting->getField());
        checkFields(pageFields_);
        if (!isKeeping() && report_.getPageAreaPair() && looksIntoGroup(*report_.getPageAreaPair()))
            requireDetails(u"Formula reads records within a group");
        if (!isFormatting()) checkFields(collectConditionValues());
        for (const auto& pair : report_.areaPairs()) {
            const bool isOfPage = pair->areaPairKind() == AreaPairKind::page;
            if (!isDone() && !isKeeping() && !isOfPage && pair->isHiddenOrSuppressed())
                checkPageBreaks(*pair);
        }
        for (const auto& alert : report_.alerts().all()) {
            if (!alert->isEnabled()) continue;
            // Requires details, because each record can trigger the alert, and a row from the server stands
            // for many records.
            if (isGrouping() && alert->isDetailLevel()) requireDetails(u"Alert is about single records");
            checkWithUsedFields(alert->conditionFormula());
            checkWithUsedFields(alert->messageFormula());
        }
    }

    // Returns the values that conditions read, directly or through formulas. Records must contain them,
    // because all conditions are evaluated.
    LevelFields collectConditionValues() const {
        FieldCollector used(FieldCollector::Choice::all, true, false);
        for (const auto& pair : report_.areaPairs()) pair->collectConditionFields(used);
        LevelFields values = used.fields();
        std::erase_if(values, [](const RDFieldDefinition* field) {
            return field->getKind() == FieldKind::specialVariable || field->getKind() == FieldKind::formula;
        });
        return values;
    }

    // Requires the level of a hidden area that ends pages if it matters after which of its groups or records
    // a page ends.
    void checkPageBreaks(const RDAreaPair& pair) {
        FieldCollector used(FieldCollector::Choice::all, true, false);
        bool endsPages = false;
        const auto add = [&](const RDSectionOptions& options) {
            endsPages = endsPages || options.newPageBefore || options.newPageAfter ||
                        options.isConditionActive(ConditionId::newPageBefore) ||
                        options.isConditionActive(ConditionId::newPageAfter);
            for (const ConditionId id :
                 {ConditionId::newPageBefore, ConditionId::newPageAfter, ConditionId::resetPageNumberAfter}) {
                if (options.isConditionActive(id)) options.getConditionFormula(id)->collectFields(used);
            }
        };
        for (const RDArea* area : {&pair.headerArea(), &pair.footerArea()}) {
            add(area->options());
            for (const auto& section : area->sections()) add(section->getOptions());
        }
        // The next page repeats the headers of groups that continue there, so the level at which the page
        // ends matters.
        if (endsPages && std::ranges::any_of(groups_, &RDGroupAreaPair::repeatGroupHeader))
            require(levelOf(pair));
        if (used.fields().empty()) return;
        if (isFormatting()) require(levelOf(pair));
        checkFields(used.fields());
        if (looksAround(used, true, true)) requireDetails(u"Page break depends on records within a group");
    }

    // Whether a formula reads a neighbouring record inside the group. For a header, this is the next record,
    // because headers are printed with the group's first one; for a footer, it is the previous record, and
    // for a page area either.
    static bool looksIntoGroup(const RDAreaPair& pair) {
        const bool isOfPage = pair.areaPairKind() == AreaPairKind::page;
        FieldCollector header(FieldCollector::Choice::all, true, false);
        FieldCollector footer(FieldCollector::Choice::all, true, false);
        pair.headerArea().collectFields(header, true);
        pair.footerArea().collectFields(footer, true);
        return looksAround(header, isOfPage, true) || looksAround(footer, true, isOfPage);
    }

    static bool looksAround(const FieldCollector& used, bool back, bool ahead) {
        return std::ranges::any_of(used.fields(), [&](const RDFieldDefinition* field) {
            const RDFormulaFieldDefinition* formula = asRecordFormula(*field);
            return formula &&
                   ((back && formula->facts().looksBack) || (ahead && formula->facts().looksAhead));
        });
    }

    void checkWithUsedFields(RDFieldDefinition* field) {
        if (!field || isDone()) return;
        FieldCollector used(FieldCollector::Choice::all, true, false);
        field->collectFields(used);
        checkFields(used.fields());
    }

    void checkFields(const LevelFields& fields) {
        for (const RDFieldDefinition* field : fields) {
            if (isDone() || field->useCount() == 0) continue;
            require(levelNeededBy(*field));
            if (const auto* summary = objectCast<RDSummaryFieldDefinition>(field)) totals_.insert(summary);
        }
    }

    // Extends the range to the first deeper level that needs a total of an outer group, unless an outer level
    // shows this total. A drill-down finds totals only in the records of the outer levels, which contain just
    // those shown there.
    void checkTotalsTakenFurtherIn() {
        if (!isGrouping()) return;
        for (WORD level = level_ + 1; level <= details_; ++level) {
            if (canBeOpened(*report_.getAreaPairForLevel(level)) &&
                std::ranges::any_of(levelFields_[level], [this](auto* field) { return lacksTotal(*field); }))
                return require(level);
        }
    }

    static bool canBeOpened(const RDAreaPair& pair) {
        return !pair.isHiddenOrSuppressed() || pair.isHiddenWithDrillDown();
    }

    bool lacksTotal(const RDFieldDefinition& field) const {
        const auto* summary = objectCast<RDSummaryFieldDefinition>(&field);
        if (!summary || !summary->areaPair() || summary->useCount() == 0) return false;
        if (summary->getGroupLevel() <= level_) return !totals_.contains(summary);
        return summary->isPercentage() && summary->percentageOfLevel() <= level_ &&
               std::ranges::none_of(totals_, [&](const RDSummaryFieldDefinition* total) {
                   return !total->isPercentage() && total->getGroupLevel() == summary->percentageOfLevel() &&
                          total->computation() == summary->computation();
               });
    }

    LONG levelNeededBy(const RDFieldDefinition& field) const {
        switch (field.getKind()) {
            case FieldKind::summary:
                return isFormatting() ? 0
                                      : levelOfSummary(static_cast<const RDSummaryFieldDefinition&>(field));
            case FieldKind::formula:
                return levelOfFormula(field);
            case FieldKind::database:
            case FieldKind::sqlExpression:
                return isFormatting() || field.isEvaluatedBeforeReading() ? 0 : levelOfColumn(field);
            case FieldKind::specialVariable:
                if (field.getSpecialVarType() == QVSpecialVarType::groupNumber) return details_ - 1;
                return field.getSpecialVarType() == QVSpecialVarType::recordNumber ? details_ : 0;
            case FieldKind::groupName: {
                const auto& name = static_cast<const RDGroupNameFieldDefinition&>(field);
                return isFormatting() || !name.isReportGroup() ? 0 : name.getGroupNumber() + 1;
            }
            case FieldKind::runningTotal:
                return levelOfRunningTotal(static_cast<const RDRunningTotalFieldDefinition&>(field));
            default:
                return 0;
        }
    }

    LONG levelOfSummary(const RDSummaryFieldDefinition& summary) const {
        const RDFieldDefinition* summarized = summary.getSummarizedField();
        const bool isOfColumn = summarized && (summarized->getKind() == FieldKind::database ||
                                               summarized->getKind() == FieldKind::sqlExpression);
        const bool isForServer = summary.areaPair() && isOfColumn &&
                                 summarized->valueType() != ValueType::boolean &&
                                 isServerSummaryOperation(summary.operation());
        return isForServer ? summary.getGroupLevel() : details_;
    }

    LONG levelOfFormula(const RDFieldDefinition& field) const {
        const RDFormulaFieldDefinition* formula = asRecordFormula(field);
        if (!formula) return 0;
        WORD level = 0;
        const auto raise = [&level](const auto& levels, const auto& key) {
            if (const auto found = levels.find(key); found != levels.end())
                level = std::max(level, found->second);
        };
        for (const FLFormulaVariable* variable : formula->variables()) raise(variableLevels_, variable);
        for (const WORD function : formula->userLibraryFunctions()) raise(functionLevels_, function);
        return level;
    }

    // Returns the outermost level whose groups have a single value of the column. Groups by month, for
    // example, have many days.
    LONG levelOfColumn(const RDFieldDefinition& column) const {
        const LONG exact = exactCondition(column.valueType());
        const auto group = std::ranges::find_if(groups_, [&](const RDGroupAreaPair* pair) {
            return pair->groupField() == &column &&
                   (!isGrouping() || pair->groupOptions().condition() == exact);
        });
        return group == groups_.end() || column.valueType() == ValueType::boolean ? details_
                                                                                  : (*group)->getLevel();
    }

    LONG levelOfRunningTotal(const RDRunningTotalFieldDefinition& total) const {
        using enum QVRunningTotalCondition;
        const RDRunningTotalCondition* evaluate = total.evaluateCondition();
        const RDRunningTotalCondition* reset = total.resetCondition();
        if (!evaluate || evaluate->kind() != changeOfGroup) return details_;
        if (!reset || reset->kind() == none) return evaluate->groupLevel();
        return reset->kind() == changeOfGroup ? std::max(evaluate->groupLevel(), reset->groupLevel())
                                              : details_;
    }

    void checkGroupLevel(WORD level) {
        if (isFormatting() || level == 0 || level >= details_) return;
        const RDGroupOptions& options = groups_[level - 1u]->groupOptions();
        const RDFieldDefinition* field = options.conditionField();
        const bool isByColumn = field && (field->getKind() == FieldKind::database ||
                                          field->getKind() == FieldKind::sqlExpression);
        const bool isByValue = options.sortDirection() == QVSortDirection::ascending ||
                               options.sortDirection() == QVSortDirection::descending;
        if (!isByColumn || !isByValue) return require(details_);
        for (const auto& sort : report_.groupSort().all()) {
            const auto* summary = objectCast<RDSummaryFieldDefinition>(sort->getField());
            if (summary && summary->areaPair() && summary->getGroupLevel() <= level_)
                checkWithUsedFields(sort->getField());
        }
    }

    bool sharesVariables() const {
        return (report_.document() && report_.document()->isSubreport()) ||
               (!isKeeping() &&
                std::ranges::any_of(report_.subreports().definitions(), [](const RDReportDefinition* inner) {
                    return inner->getFieldManager()->collectSharedVariables(nullptr);
                }));
    }

    // Requires details if deeper levels use shared variables, because the main report or a subreport may read
    // these.
    void checkSharedVariables() {
        if (isDone() || !sharesVariables()) return;
        for (WORD level = details_; level > level_; --level) {
            if (std::ranges::any_of(levelFields_[level], hasSharedVariable)) require(details_);
        }
    }

    const RDReportDefinition& report_;
    const std::vector<RDGroupAreaPair*> groups_;
    const WORD details_;
    const GroupByPurpose purpose_;
    DiagnosticsEvent event_;
    // The deepest level that is required so far.
    WORD level_ = 1;

    std::vector<LevelFields> levelFields_;
    LevelFields pageFields_;
    // The totals that the levels checked so far show.
    std::unordered_set<const RDSummaryFieldDefinition*> totals_;
    // The deepest level that changes each variable, and the deepest one that calls each function with a
    // state.
    std::unordered_map<const FLFormulaVariable*, WORD> variableLevels_;
    std::unordered_map<WORD, WORD> functionLevels_;
};

}  // namespace

LevelRanges analyzeGroupBy(const RDReportDefinition& report, GroupByPurpose purpose, bool groupingRefused) {
    return GroupByAnalysis(report, purpose).run(groupingRefused);
}

WORD findRangeStart(const LevelRanges& ranges, LevelRange range) noexcept {
    const auto found = std::ranges::find(ranges, range);
    return found == ranges.end() || found == ranges.begin() ? 0
                                                            : static_cast<WORD>(std::prev(found)->last + 1);
}

WORD getFirstVisibleLevel(const RDReportDefinition& report) {
    for (LONG level = report.getGroupCount(); level > 0; --level) {
        if (!report.getAreaPairForLevel(level)->isHiddenOrSuppressed()) return static_cast<WORD>(level);
    }
    return 0;
}

bool canGroupOnServer(const RDReportDefinition& report) {
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(report);
    bool answer = false;
    if (database && !database->getCapability(DatabaseCapability::pushDownGrouping, answer) && answer)
        return true;
    DiagnosticsEvent(u"Analyzing report for group by").logString(u"Database not capable of group-by", {});
    return false;
}

bool isServerSummaryOperation(QVSummaryType operation) noexcept {
    return operation == QVSummaryType::sum || operation == QVSummaryType::maximum ||
           operation == QVSummaryType::minimum || operation == QVSummaryType::count;
}

}  // namespace varnock
