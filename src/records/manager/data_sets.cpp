// The ranges of levels that are read together, each with its data set. There is one range, unless the server
// groups the records.
#include <algorithm>
#include <array>

#include "database/definition/database_definition.h"
#include "fields/definitions/custom_function_field.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/manager/data_set.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"

namespace varnock {

namespace {

// Whether the compiled code contains constants that may have changed: the current date or, if `full`,
// comparisons between constant texts.
bool isCodeOutdated(const RDFormulaFieldDefinitionBase& formula, bool full) {
    return formula.facts().usesCurrentDateTime || (full && formula.facts().usesStringComparison);
}

// Compiles the formula if it is in use and has no valid code. Never passes a cursor, because all data sources
// use the code, and it must not contain the values of parameters.
ErrorNumber compileUsedFormula(RDFormulaFieldDefinitionBase* formula, bool full) {
    if (!formula || formula->useCount() == 0) return errors::none;
    if (formula->hasCode() && !isCodeOutdated(*formula, full)) return errors::none;
    const ErrorNumber error = formula->compile();
    return error ? setError(sourceErrors::compiling, error) : errors::none;
}

// Compiles the condition or the message of an alert. Links it to the `other` one meanwhile, because the
// fields of both must be available at the same time.
ErrorNumber compileAlertFormula(RDFormulaFieldDefinition* formula, RDFormulaFieldDefinition* other,
                                bool full) {
    if (!formula) return errors::none;
    formula->setLinkedField(other);
    const ErrorNumber error = compileUsedFormula(formula, full);
    formula->setLinkedField(nullptr);
    return error;
}

// Returns the selection formulas; any may be null. Includes the report's own record selection even while a
// viewer's formula replaces it, because the stored records were selected by it.
std::array<RDFormulaFieldDefinition*, 4> selectionFormulasOf(const RDReportDefinition& report) {
    using enum SpecialFormula;
    return {report.ownRecordSelection(), report.getSpecialFormula(recordSelection),
            report.getSpecialFormula(groupSelection), report.getSpecialFormula(additionalSelection)};
}

ErrorNumber compileSelectionFormulas(const RDReportDefinition& report, bool full) {
    for (RDFormulaFieldDefinition* formula : selectionFormulasOf(report)) {
        if (ErrorNumber error = compileUsedFormula(formula, full)) return error;
    }
    return errors::none;
}

// Whether the formula belongs to an alert. These formulas are compiled separately, and only if the alert is
// enabled.
bool isOfAlert(const RDFormulaFieldDefinitionBase& formula) {
    return formula.formulaKind() == FormulaKind::alertCondition ||
           formula.formulaKind() == FormulaKind::alertMessage;
}

// Accesses the fields by index, because compiling may add fields to the lists.
ErrorNumber compileFormulasOfKind(const RDFieldManager& fields, FieldKind kind, bool full) {
    for (std::size_t index = 0; index < fields.getFields(kind).size(); ++index) {
        auto* formula = static_cast<RDFormulaFieldDefinitionBase*>(fields.getFields(kind)[index]);
        if (isOfAlert(*formula)) continue;
        if (ErrorNumber error = compileUsedFormula(formula, full)) return error;
    }
    return errors::none;
}

// Whether a formula in use has lost its code through a change in the middle of a job, such as a new type for
// a linked parameter.
bool lostCode(const RDReportDefinition& report) {
    const auto lacksCode = [](const RDFieldDefinition* field) {
        const auto* formula = static_cast<const RDFormulaFieldDefinitionBase*>(field);
        return formula && formula->useCount() > 0 && !formula->hasCode() && !isOfAlert(*formula);
    };
    return std::ranges::any_of(selectionFormulasOf(report), lacksCode) ||
           std::ranges::any_of(report.getFieldManager()->getFields(FieldKind::formula), lacksCode);
}

ErrorNumber prepareSqlExpressionFields(const RDFieldManager& fields) {
    for (RDFieldDefinition* field : fields.getFields(FieldKind::sqlExpression)) {
        auto& expression = static_cast<RDSQLExpressionFieldDefinition&>(*field);
        if (expression.useCount() == 0 || expression.isPrepared()) continue;
        if (ErrorNumber error = expression.prepare()) return setError(sourceErrors::compiling, error);
    }
    return errors::none;
}

}  // namespace

ErrorNumber DataSourceManager::compileReportFormulas(bool full) {
    const RDFieldManager& fields = *report().getFieldManager();
    if (ErrorNumber error = compileFormulasOfKind(fields, FieldKind::customFunction, full)) return error;
    if (ErrorNumber error = compileSelectionFormulas(report(), full)) return error;
    if (ErrorNumber error = compileFormulasOfKind(fields, FieldKind::formula, full)) return error;
    // Compiles selections again if they have lost their code because a formula that they use got another
    // type.
    if (ErrorNumber error = compileSelectionFormulas(report(), false)) return error;
    for (const auto& alert : report().alerts().all()) {
        if (!alert->isEnabled()) continue;
        if (ErrorNumber error = compileAlertFormula(alert->conditionFormula(), alert->messageFormula(), full))
            return error;
        if (ErrorNumber error = compileAlertFormula(alert->messageFormula(), alert->conditionFormula(), full))
            return error;
    }
    for (const DataDocument* subreport : document_.subreportDocuments()) {
        if (ErrorNumber error = compileSelectionFormulas(*subreport->reportDefinition(), false)) return error;
    }
    return errors::none;
}

ErrorNumber DataSourceManager::recompileForStringComparison() {
    return compileReportFormulas(true);
}

// --- Ranges

// Marks formulas for another evaluation if the special fields that they use have changed.
void DataSourceManager::followSpecialValues() {
    std::vector<SpecialValue> values = specialValuesOf(document_);
    if (values == specialValues_) return;
    const std::vector<SpecialValue> former = std::exchange(specialValues_, std::move(values));
    if (former.empty()) return;
    const RDFieldManager& fields = *report().getFieldManager();
    std::vector<RDFieldDefinition*> changed;
    for (std::size_t i = 0; i < former.size(); ++i) {
        RDFieldDefinition* const field = fields.findSpecialVarField(former[i].type);
        if (field && former[i] != specialValues_[i]) changed.push_back(field);
    }
    const auto isOutdated = [&](const RDFieldDefinition* formula) {
        return formula && formula->useCount() > 0 && formula->dependsOnAnyOf(changed);
    };
    const bool selectsOthers = isOutdated(report().getSpecialFormula(SpecialFormula::recordSelection));
    if (selectsOthers || isOutdated(report().getSpecialFormula(SpecialFormula::groupSelection)) ||
        std::ranges::any_of(fields.getFields(FieldKind::formula), isOutdated))
        markFormulasDirty();
    if (selectsOthers) markRecordSelectionChanged();
}

void DataSourceManager::resetDataSetStates() {
    levelRangesStale_ = rootsAreStale_ = true;
    for (const auto& dataSet : dataSets_) dataSet->markStale();
}

ErrorNumber DataSourceManager::updateLevelRanges(bool isForRun) {
    if (!document_.reportDefinition()) return setError(errors::notSupported);
    document_.completePrintMoment();
    // Compiles formulas only if the report or the print date and time have changed, because this function is
    // called for each instance of a subreport.
    const std::pair printMoment(document_.getPrintDate(), document_.getPrintTime());
    if (std::exchange(compiledForMoment_, printMoment) != printMoment) resetDataSetStates();
    followSpecialValues();
    if (!levelRangesStale_ && !lostCode(report())) return errors::none;

    // Prepares expressions and compiles formulas twice: formulas need the types of SQL expressions, which
    // only the database knows, and compiled formulas may use further expressions.
    for (int time = 0; time < 2; ++time) {
        if (ErrorNumber error = prepareSqlExpressionFields(*report().getFieldManager())) return error;
        if (ErrorNumber error = compileReportFormulas(false)) return error;
    }
    LevelRanges ranges = analyzeGroupBy(report(), GroupByPurpose::grouping, serverGroupingRefused_);
    const auto fitsRecords = [this](const LevelRanges& found) {
        return std::ranges::mismatch(levelRanges_, found).in1 == levelRanges_.end();
    };
    // Keeps the levels by which the records of a loaded file were grouped until the records are read again,
    // even if the server would now group other levels.
    hasRangesOfFile_ = hasRangesOfFile_ && !fitsRecords(ranges) && hasCurrentRows() && hasRecords();
    if (hasRangesOfFile_) {
        LevelRanges kept = analyzeGroupBy(report(), GroupByPurpose::keeping, serverGroupingRefused_);
        hasRangesOfFile_ = fitsRecords(kept);
        if (hasRangesOfFile_) ranges = std::move(kept);
    }
    if (ranges.size() > 1 && hasDetailsOfAll())
        ranges = {{0, static_cast<WORD>(report().getGroupCount() + 1)}};
    // Keeps records that the server has grouped for other levels until a run replaces them, and also if the
    // run can't connect to the database.
    const bool hasDetails = ranges.size() == 1 && isOneRange();
    if (!hasDetails && !fitsRecords(ranges) && hasRecords()) {
        if (!isForRun) return errors::none;
        if (ErrorNumber error = DBDatabaseDefinition::of(report())->openConnections()) return error;
    }
    setLevelRanges(std::move(ranges));
    formattingLevelRanges_ = analyzeGroupBy(report(), GroupByPurpose::formatting);
    levelRangesStale_ = false;
    return errors::none;
}

bool DataSourceManager::isOneRange() const {
    return levelRanges_.size() == 1 && dataSets_.size() == 1 &&
           dataSets_.front()->context().includesDetails();
}

// Whether there are records that contain all details, and so can be used for all levels. This is so if the
// server couldn't group the records, or wasn't asked to.
bool DataSourceManager::hasDetailsOfAll() const {
    return isOneRange() && std::ranges::any_of(nodes_, [](const auto& node) {
               const DSDataSourceBase& source = *node.second.source;
               return source.hasSavedRecords() || source.recordHolder().formerRun();
           });
}

void DataSourceManager::setLevelRanges(LevelRanges ranges) {
    // Keeps records that have all their details, because they can be used for any groups.
    if (ranges.size() == 1 && isOneRange()) {
        dataSets_.front()->setLevels(ranges.front());
    } else if (const auto [old, fresh] = std::ranges::mismatch(levelRanges_, ranges);
               old != levelRanges_.end()) {
        deleteDataSourcesFromLevel(old == levelRanges_.begin() ? 0
                                                               : static_cast<WORD>(std::prev(old)->last + 1));
    }
    levelRanges_ = std::move(ranges);
    std::erase_if(dataSets_, [this](const auto& dataSet) {
        return dataSet->nodeCount == 0 &&
               std::ranges::find(levelRanges_, dataSet->range()) == levelRanges_.end();
    });
}

const LevelRange* DataSourceManager::findLevelRange(WORD level) const {
    const auto found =
        std::ranges::find_if(levelRanges_, [level](LevelRange range) { return level <= range.last; });
    return found == levelRanges_.end() ? nullptr : &*found;
}

WORD DataSourceManager::getFormattingRangeEnd(const DSDataSourceBase& source) const {
    const WORD openedLevel = source.getDrillDownLevel();
    for (const LevelRange range : formattingLevelRanges_) {
        if (openedLevel == 0 || openedLevel < range.last) return range.last;
    }
    return static_cast<WORD>(report().getGroupCount() + 1);
}

// --- Data sets

void DataSourceManager::prepare(DSDataSet& dataSet) const {
    dataSet.prepare(findRangeStart(levelRanges_, dataSet.range()));
}

DSDataSet& DataSourceManager::findOrAddDataSet(LevelRange range) {
    const auto found = std::ranges::find(dataSets_, range, &DSDataSet::range);
    AnalysisHost& host = *this;
    DSDataSet& dataSet = found != dataSets_.end()
                             ? **found
                             : *dataSets_.emplace_back(std::make_unique<DSDataSet>(report(), host, range));
    prepare(dataSet);
    return dataSet;
}

const DSSummaryInfoList* DataSourceManager::getSummaryInfoList(const DSDataSourceBase& source) {
    const FirstPassAnalysisObject* analysis = source.firstPassAnalysis();
    return analysis ? analysis->getSummaryInfoList() : nullptr;
}

}  // namespace varnock
