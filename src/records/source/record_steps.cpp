// The steps that passes carry out for each record, and the handling of formula variables.
#include <cassert>

#include "fields/definitions/formula_field.h"
#include "formula/environment/formula_interface.h"
#include "formula/function_libraries/function_usage.h"
#include "foundation/errors/error_chain.h"
#include "records/document/data_document.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"
#include "rows/buffers/group_names.h"

namespace varnock {

ErrorNumber DSDataSource::runReadTimeFormulas(const std::vector<const FieldSlot*>& formulas) {
    const ErrorNumber error = currentRecord_->evaluateFormulas(formulas, cursor_);
    return error ? setError(sourceErrors::readTimeFormulas, error) : errors::none;
}

// Decides whether to keep the current record. Without `evaluatesFormulas`, the record selection has already
// been applied: by the database, an index or `root_`.
ErrorNumber DSDataSource::selectRecord(bool evaluatesFormulas, bool& keep) {
    keep = true;
    currentRecord_->clearOnDemandValues();
    if (!run_.plan.selectsRecords()) return errors::none;
    ErrorNumber error = evaluatesFormulas ? run_.plan.recordSelection.evaluate(cursor_, keep) : errors::none;
    if (!error && keep) error = run_.plan.alertSelection.evaluate(cursor_, keep);
    if (error) return setError(sourceErrors::recordSelection, error);
    for (const FieldSlot* order : run_.plan.discardingOrders) {
        if (!keep) break;
        const void* code = nullptr;
        if (ErrorNumber failed = currentRecord_->getValue(*order, code, &cursor_)) {
            return setError(sourceErrors::checkingGroups, failed);
        }
        keep = code && groupCodeOf(code) != groupCode::discarded;
    }
    return errors::none;
}

ErrorNumber DSDataSource::totalRecord() {
    if (ErrorNumber error = totaller_->addRecord(*currentRecord_))
        return setError(sourceErrors::totalling, error);
    return run_.plan.alertsByLevel.back().empty() ? errors::none
                                                  : evaluateAlerts(run_.plan.alertsByLevel.back());
}

ErrorNumber DSDataSource::finishTotals(DSStatusSink* sink) {
    // Takes the totaller out of the source, because the sink lets the host process messages, which could
    // delete it.
    assert(totaller_ && run_.valid.view());
    std::unique_ptr<DSTotaller> finishing = std::move(totaller_);
    const DWORD version = totalsVersion_;
    if (ErrorNumber error = finishing->finish(sink)) return setError(sourceErrors::finishingTotals, error);
    if (version != totalsVersion_) return errors::none;
    totaller_ = std::move(finishing);
    ++totalsVersion_;
    if (ErrorNumber error = evaluateGroupAlerts()) return error;
    run_.valid.totaller = true;
    return errors::none;
}

ErrorNumber DSDataSource::selectForPrinting(DSRecordValueCache& record, bool applyGroupSelection,
                                            bool& keep) {
    keep = true;
    const bool selectsGroups = applyGroupSelection && !run_.plan.groupSelection.empty();
    if (!selectsGroups && run_.plan.fetchSelection.empty()) return errors::none;
    const CursorOn on(cursor_, record);
    // Sets the record number, because a group selection may use it. Rejected records are numbered too.
    if (const FieldSlot* number = run_.plan.specialSlot(QVSpecialVarType::recordNumber)) {
        const DWORD value = record.recordNumber + 1;
        record.storeFieldValue(*number, &value);
    }
    if (ErrorNumber error = run_.plan.fetchSelection.evaluate(cursor_, keep)) {
        return setError(sourceErrors::recordSelection, error);
    }
    const ErrorNumber error =
        keep && selectsGroups ? run_.plan.groupSelection.evaluate(cursor_, keep) : errors::none;
    return error ? setError(sourceErrors::groupSelection, error) : errors::none;
}

// --- Alerts

// Triggers the alerts whose conditions are true for the cursor's record.
ErrorNumber DSDataSource::evaluateAlerts(const std::vector<CountedPtr<RDReportAlert>>& alerts) {
    for (const auto& alert : alerts) {
        RDFormulaFieldDefinition* condition = alert->conditionFormula();
        if (!condition || !condition->code()) continue;
        if (ErrorNumber error = condition->evaluate(&cursor_)) return error;
        if (condition->result().kind() != FLValueKind::boolean || !condition->result().truth()) continue;

        addAlertInstance(*alert);
        CString text = alert->defaultMessage();
        if (RDFormulaFieldDefinition* message = alert->messageFormula();
            message && !message->text().empty()) {
            if (ErrorNumber error = message->hasCode() ? errors::none : message->compile()) return error;
            const CString standard = text;
            DataValueView fallback(ValueType::string, standard.c_str());
            if (ErrorNumber error = message->evaluateToString(&cursor_, {.valueSource = &fallback}, text))
                return error;
        }
        alert->setAlertMessage(text);
    }
    return errors::none;
}

// Evaluates group alerts once for each group, on its first record that the selections accept.
ErrorNumber DSDataSource::evaluateGroupAlerts() {
    for (auto level = static_cast<WORD>(run_.plan.alertsByLevel.size() - 1); level-- > 0;) {
        if (run_.plan.alertsByLevel[level].empty()) continue;
        std::optional<TotallerGroup> group;
        if (ErrorNumber error = totaller_->getGroupAt(level, 0, group)) return error;
        for (; group; group = group->getNext()) {
            bool keep = false;
            for (DWORD index = 0; !keep && index < group->recordCount(); ++index) {
                if (isJobCancelled()) return setError(errors::userCancelled);
                currentRecord_->releaseRecord();
                ErrorNumber error = totaller_->markRecord(group->firstRecord() + index, *currentRecord_);
                if (!error) error = selectForPrinting(*currentRecord_, true, keep);
                if (error) return error;
            }
            if (!keep) {
                // Skips groups whose records are all rejected. The whole report (level 0) still prints its
                // totals, so its alerts apply.
                if (level > 0 || group->recordCount() == 0) continue;
                currentRecord_->releaseRecord();
                currentRecord_->setAtEnd(true);
            }
            if (ErrorNumber error = evaluateAlerts(run_.plan.alertsByLevel[level])) return error;
        }
    }
    currentRecord_->releaseRecord();
    return errors::none;
}

// --- Variables

// Tells the function libraries when a run begins and ends, because they store data for each run.
void DSDataSource::connectFormulaInterface(bool connect) {
    const FLFormulaInterface* formulas = document().getFormulaInterface();
    FLUserFunctionUsage* libraries = formulas ? formulas->userFunctions() : nullptr;
    if (std::exchange(isConnected_, connect && libraries) && libraries) libraries->endJob(handle());
    if (isConnected_) libraries->startJob(handle());
}

ErrorNumber DSDataSource::snapshotFormulaVariables(FLFormulaVariableSet::Mode mode,
                                                   CountedPtr<FLFormulaVariableSet>& snapshot) {
    snapshot = FLFormulaVariableSet::create(*variables_, mode);
    if (!isConnected_) return errors::none;
    std::vector<CountedPtr<FLLibraryState>> states;
    if (ErrorNumber error =
            document().getFormulaInterface()->userFunctions()->saveLibraryStates(handle(), states)) {
        snapshot.reset();
        return setError(sourceErrors::formulaVariables, error);
    }
    snapshot->setLibraryStates(std::move(states));
    return errors::none;
}

// Saves the variables except those of printing, which may already have changed if the report is printed while
// it is read.
ErrorNumber DSDataSource::keepFinalVariables() {
    return snapshotFormulaVariables(FLFormulaVariableSet::Mode::beforePrinting, run_.finalVariables);
}

ErrorNumber DSDataSource::restoreFormulaVariables(const FLFormulaVariableSet* variables) {
    // Before the end of the first pass, clears only print-time variables, because the pass still needs the
    // others.
    const FLFormulaVariableSet beforeFirstPage(FLFormulaVariableSet::Mode::whilePrinting);
    if (!variables) variables = run_.finalVariables ? run_.finalVariables.get() : &beforeFirstPage;
    ErrorNumber error = variables_->copyFrom(variables);
    if (!error) error = FLUserFunctionUsage::restoreLibraryStates(handle(), variables->libraryStates());
    return error ? setError(sourceErrors::formulaVariables, error) : errors::none;
}

}  // namespace varnock
