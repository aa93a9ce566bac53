#include "records/analysis/first_pass_analysis.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/manager/saved_data_fields.h"
#include "model/olap/olap_grid_object.h"
#include "model/report/report_definition.h"
#include "records/analysis/analysis_state.h"
#include "rows/buffers/record_value_cache.h"

namespace varnock {

namespace {

constexpr ErrorNumber printTimeFormulaFailed{29737};

}  // namespace

// --- The state

AnalysisState::AnalysisState(DSReportContext& reportContext, AnalysisHost& analysisHost)
    : context(&reportContext), host(analysisHost) {
    reset();
}

void AnalysisState::reset() {
    seen = SeenReport();
    seen.textOrder = context->getStringCompare();
    seen.nulls = context->getNullConversion();
    seen.rowsOrigin = host.rowsOrigin();
    if (const RDFormulaFieldDefinition* viewTime = context->getViewTimeSelectionFormula())
        seen.viewTimeSelectionText = viewTime->text();
    layout = RecordLayout::forFields({});
    sortKeys = DSKeyList(seen.textOrder);
    deferredFormulas.clear();
    totallerInfo.reset();
    runningTotalInfos.reset();
    widening.reset();
    previousState.reset();
    archiveIsFinished = false;
    analysed = false;
}

const std::vector<RDFieldDefinition*>& AnalysisState::fieldsOf(FieldKind kind) const {
    return context->fields().getFields(kind);
}

std::vector<RDFormulaFieldDefinition*> AnalysisState::formulasInUse() const {
    std::vector<RDFormulaFieldDefinition*> formulas;
    for (RDFieldDefinition* field : fieldsOf(FieldKind::formula)) {
        if (field->useCount() > 0) formulas.push_back(static_cast<RDFormulaFieldDefinition*>(field));
    }
    return formulas;
}

EvaluationTime AnalysisState::evaluationTimeOf(const RDFieldDefinition& field) const {
    return deferredFormulas.contains(&field) ? EvaluationTime::whilePrinting : field.getEvaluationTime();
}

// --- Changes

FirstPassAnalysisObject::FirstPassAnalysisObject(DSReportContext& context, AnalysisHost& host)
    : state_(std::make_unique<AnalysisState>(context, host)) {}

FirstPassAnalysisObject::~FirstPassAnalysisObject() = default;

DSReportContext& FirstPassAnalysisObject::context() const noexcept {
    return *state_->context;
}

void FirstPassAnalysisObject::reset() {
    state_->reset();
}

CountedPtr<FirstPassAnalysisObject> FirstPassAnalysisObject::copy() const {
    if (state_->previousState) return {};
    CountedPtr<FirstPassAnalysisObject> made(new FirstPassAnalysisObject(context(), state_->host));
    static_cast<AnalysisFindings&>(*made->state_) = *state_;
    if (state_->widening) made->state_->widening = std::make_unique<ReportRecordLayout>(*state_->widening);
    return made;
}

DWORD FirstPassAnalysisObject::rowsOrigin() const noexcept {
    return state_->seen.rowsOrigin;
}

bool FirstPassAnalysisObject::hasPresentTextOrder() const {
    return state_->seen.textOrder == context().getStringCompare();
}

bool FirstPassAnalysisObject::compareRecordSelection() {
    const bool isChanged = state_->seen.recordSelection.compare(context().getRecordSelectionFormula(),
                                                                context().getStringCompare().ignoresCase());
    return std::exchange(state_->forcesSelectionChange, false) || isChanged;
}

void FirstPassAnalysisObject::markRecordSelectionChanged() noexcept {
    state_->forcesSelectionChange = true;
}

ErrorNumber FirstPassAnalysisObject::checkForChanges(ReportChangeSet& changes, bool recordSelectionChanged) {
    if (std::exchange(state_->changesAreTold, false)) state_->changes = {};
    if (recordSelectionChanged) state_->changes.set(DataChange::recordSelection);
    state_->analysed = false;
    if (ErrorNumber error = varnock::checkForChanges(*state_)) return error;
    state_->analysed = state_->changesAreTold = true;
    changes = state_->changes;
    return errors::none;
}

bool FirstPassAnalysisObject::isAnalysed() const noexcept {
    return state_->analysed;
}

const ReportChangeSet& FirstPassAnalysisObject::getChangeSet() const noexcept {
    return state_->changes;
}

bool FirstPassAnalysisObject::checkOlapColumnDimensions() {
    const bool hasDimension = std::ranges::any_of(context().olapGrids(), [](RDGridObject* grid) {
        return asOlapGrid(grid) && asOlapGrid(grid)->hasPendingSelections();
    });
    return std::exchange(state_->hasOlapColumnDimension, hasDimension) && !hasDimension;
}

bool FirstPassAnalysisObject::selectionUsesOnlyReadFields() const {
    if (context().includesDetails()) return true;
    FieldCollector used;
    for (RDFormulaFieldDefinition* selection :
         {context().getRecordSelectionFormula(), context().getViewTimeSelectionFormula()}) {
        if (selection) selection->collectFields(used);
    }
    return std::ranges::all_of(used.fields(), [&](const RDFieldDefinition* field) {
        const FieldKind kind = field->getKind();
        const bool needsPlace = kind == FieldKind::database || kind == FieldKind::sqlExpression ||
                                (kind == FieldKind::formula &&
                                 hasValueSlot(static_cast<const RDFormulaFieldDefinition&>(*field)));
        return !needsPlace || layout()->find(*field);
    });
}

void FirstPassAnalysisObject::forgetUnreadSummaries() noexcept {
    for (AnalysisSummaryFieldItem& item : state_->seen.spareSummaryItems)
        item.computes.summarizedField.set(nullptr);
}

void FirstPassAnalysisObject::markRecordsRead() noexcept {
    state_->seen.mode = SeenReport::recordsAreRead;
}

// --- Results of the last check

const RecordLayoutPtr& FirstPassAnalysisObject::layout() const noexcept {
    return state_->layout;
}

const DSKeyList& FirstPassAnalysisObject::sortKeys() const noexcept {
    return state_->sortKeys;
}

const RecordSizes& FirstPassAnalysisObject::sizes() const noexcept {
    return state_->seen.sizes;
}

std::size_t FirstPassAnalysisObject::crossTabCount() const noexcept {
    return state_->seen.crossTabItems.size();
}

EvaluationTime FirstPassAnalysisObject::getFieldEvaluationTime(const RDFieldDefinition& field) const {
    const FieldSlot* slot = layout()->find(field);
    return slot ? slot->evaluationTime() : field.getEvaluationTime();
}

bool FirstPassAnalysisObject::readsMemoFieldsFirst() const noexcept {
    return state_->readsMemoFieldsFirst;
}

bool FirstPassAnalysisObject::isTwoPassesNeeded() const noexcept {
    return state_->twoPassesNeeded;
}

// Records are read to the end of this level's groups before they are printed, because pages can't get totals
// later.
WORD FirstPassAnalysisObject::getLookAheadLevel() const noexcept {
    return state_->lookAheadLevel;
}

// --- Printing

ErrorNumber FirstPassAnalysisObject::evaluatePrintTimeFormulas(const RDSection& section,
                                                               DSRecordCursor& cursor,
                                                               DSRecordValueCache& record) {
    const auto& order = state_->seen.printTimeOrder;
    const auto found = order.empty() ? order.end() : order.find(&section);
    if (found == order.end()) return errors::none;
    for (const FieldReference& formula : found->second.formulas) {
        const FieldSlot* slot = formula ? record.layout().find(*formula.get()) : nullptr;
        if (!slot || slot->area != RecordArea::printTime) continue;
        if (ErrorNumber error = record.evaluateFormula(*slot, &cursor))
            return setError(printTimeFormulaFailed, error);
    }
    return errors::none;
}

const std::vector<FieldReference>& FirstPassAnalysisObject::watchedFormulas() const noexcept {
    return state_->seen.watchedFormulas;
}

bool FirstPassAnalysisObject::watchedShareVariables() const noexcept {
    return state_->seen.watchedShareVariables;
}

bool FirstPassAnalysisObject::hasPrintTimeFormulas(const RDSection& section) const {
    return state_->seen.printTimeOrder.contains(&section);
}

bool FirstPassAnalysisObject::usesPreviousOrNext(const RDSection& section) const {
    const auto found = state_->seen.printTimeOrder.find(&section);
    return found != state_->seen.printTimeOrder.end() && found->second.usesPreviousOrNext;
}

// --- For the totallers

ErrorNumber FirstPassAnalysisObject::getSharedTotallerInfo(CountedPtr<DSTotallerInfo>& info) {
    info.reset();
    if (!state_->totallerInfo) {
        if (ErrorNumber error =
                DSTotallerInfo::create(info, context(), !context().includesDetails(), context().rangeStart()))
            return error;
        state_->totallerInfo = info;
    }
    info = state_->totallerInfo;
    return errors::none;
}

DSSummaryInfoList* FirstPassAnalysisObject::getSummaryInfoList() const noexcept {
    return state_->runningTotalInfos.get();
}

}  // namespace varnock
