// Separate passes go through valid saved records again to redo the formulas and the filter, then the order,
// then the totals. If the totaller can take records in stored order, the totals are computed together with
// the formulas and the filter.
#include <cassert>

#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_definition.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"
#include "rows/selection/condition_tree.h"

namespace varnock {

// Takes the records of `root_` for a source that selects by alerts, which then makes its own filter and
// totals.
ErrorNumber DSDataSource::takeOverDataSource(DSStatusSink* sink) {
    DSDataSource& root = root_->recordHolder();
    if (ErrorNumber error = root.readAll(sink, {})) return error;
    if (!root.run_.valid.all()) {
        halt();
        return errors::none;
    }
    rootVersion_ = root.totalsVersion();
    run_.records = root.run_.records;
    run_.finalVariables = root.run_.finalVariables;
    run_.constants = root.run_.constants;
    run_.dataDate = root.run_.dataDate;
    run_.dataTime = root.run_.dataTime;
    run_.isPreSorted = root.run_.isPreSorted;
    run_.view->setSavedRecords(run_.records.get());
    run_.view->buildBlocks();
    run_.view->setKeyList(run_.analysis->sortKeys());
    run_.valid = {
        .savedRecords = true, .formulas = true, .filter = false, .sort = !root.run_.view->hasSortOrder()};
    return errors::none;
}

ErrorNumber DSDataSource::recycleSavedRecords(const Slice& slice) {
    DiagnosticsEvent event(u"DSDataSource::recycle");
    while (run_.valid.savedRecords && !run_.valid.all() && !isStopped()) {
        if (!separatePass_ && run_.valid.formulas && run_.valid.filter && !run_.valid.sort) {
            if (ErrorNumber error = buildSortIndex(slice.sink)) return error;
            continue;
        }
        if (!separatePass_) {
            if (ErrorNumber error = beginSeparatePass()) return setError(sourceErrors::recordLoop, error);
            event.logBool(u"doingFilter", separatePass_->doingFilter);
            event.logBool(u"doingFormulas", separatePass_->doingFormulas);
            event.logBool(u"doingTotaller", separatePass_->doingTotaller);
            event.logBool(u"readFromDataView", separatePass_->readsFromView);
        }
        if (ErrorNumber error = readFromDataView(slice)) return setError(sourceErrors::separatePass, error);
        // Returns because the pass has only paused: the next call continues it.
        if (separatePass_ && !isStopped()) return errors::none;
    }
    if (isStopped() && run_.valid.savedRecords && !run_.valid.all()) {
        abandonSeparatePass();
        changesHandled_ = false;
    }
    return errors::none;
}

ErrorNumber DSDataSource::beginSeparatePass() {
    assert(!reader_ && run_.valid.savedRecords);
    SeparatePass pass{.doingFormulas = !run_.valid.formulas, .doingFilter = !run_.valid.filter};
    const bool needsViewOrder = !twoPassesNeeded_ && !run_.isPreSorted;
    pass.doingTotaller = !run_.valid.totaller && (!needsViewOrder || run_.valid.view());
    pass.readsFromView = needsViewOrder && pass.doingTotaller;
    if (pass.doingFilter) {
        if (ErrorNumber error = run_.analysis->checkSelectedKeys(*this)) return error;
        run_.view->clearRecordFilter();
        run_.view->createRecordFilter();
        if (ErrorNumber error = pass.doingFormulas ? errors::none : prepareQuickFilter(pass.quickFilter))
            return error;
    }
    if (ErrorNumber error = pass.doingTotaller ? createTotaller() : errors::none) return error;
    counts_ = {};
    separatePass_ = pass;
    return errors::none;
}

// Tries to select records by the indexes of the report's bursting fields (`RDBurstingField`), without reading
// the records.
ErrorNumber DSDataSource::prepareQuickFilter(BurstingResult& result) {
    result = BurstingResult::nothing;
    if (context_->report().burstingFields().all().empty()) return errors::none;
    SelectionConditionTree conditions;
    bool exact = false;
    if (ErrorNumber error = run_.analysis->simplifyRecordSelection(conditions, this, exact, true))
        return error;
    SRBurstingSelectionTree indexed(*run_.records);
    if (ErrorNumber error = indexed.build(conditions, exact)) return error;
    result = indexed.getResultKind();
    if (result == BurstingResult::nothing) return errors::none;
    return run_.view->applyBlockSelections([&](WORD batch, DWORD recordCount, std::span<BYTE> mask) {
        return indexed.getBatchRecordMask(batch, recordCount, mask);
    });
}

ErrorNumber DSDataSource::readFromDataView(const Slice& slice) {
    while (separatePass_ && !isStopped()) {
        const DWORD total =
            separatePass_->readsFromView ? run_.view->getRecordCount() : run_.records->recordCount();
        if (counts_.position >= total) return finishSeparatePass(slice.sink);
        if (slice.pausesAt(counts_.selected)) break;
        if (ErrorNumber error = recycleRecord(*separatePass_)) return error;
        counts_.read = ++counts_.position;
        if (slice.sink && isProgressUpdateDue()) {
            slice.sink->stageNotice(separatePass_->doingFormulas   ? StatusStage::evaluatingFormulas
                                    : separatePass_->doingTotaller ? StatusStage::totallingRecords
                                                                   : StatusStage::selectingRecords);
            slice.sink->setTotalRecords(total);
            slice.sink->recordProgress(counts_.position, total);
        }
        pollHost(false);
    }
    return errors::none;
}

ErrorNumber DSDataSource::recycleRecord(const SeparatePass& pass) {
    DSRecordValueCache& record = *currentRecord_;
    record.beginRecord();
    if (pass.readsFromView) {
        if (ErrorNumber error = run_.view->readRecord(counts_.position, record)) return error;
        record.clearOnDemandValues();
        ++counts_.selected;
        return totalRecord();
    }

    const RecordAddress address = run_.records->locateRecord(counts_.position);
    // Skips records that `root_` doesn't show, because alerts select only among the records shown.
    if (root_ && !root_->recordHolder().run_.view->isSelectedAt(address)) return errors::none;
    const bool isMarked = run_.view->isSelectedAt(address);
    bool keep = isMarked;
    bool evaluates = false;
    if (pass.doingFilter) {
        const bool marksSuffice =
            pass.quickFilter == BurstingResult::exact || pass.quickFilter == BurstingResult::sufficient;
        const bool marksAreNeeded =
            pass.quickFilter == BurstingResult::exact || pass.quickFilter == BurstingResult::necessary;
        keep = isMarked || !marksAreNeeded;
        evaluates = !(isMarked && marksSuffice);
    }
    if (!keep && !pass.doingFormulas) return errors::none;

    if (ErrorNumber error = run_.records->fetchRecordAt(address, record, {.formula = !pass.doingFormulas}))
        return error;
    record.clearOnDemandValues();
    if (pass.doingFormulas && (keep || pass.doingFilter)) {
        if (ErrorNumber error = evaluateReadTimeFormulas(run_.plan.formulasToSelectBy)) return error;
    }
    if (pass.doingFilter) {
        if (ErrorNumber error = selectRecord(evaluates && !root_, keep)) return error;
        if (keep != isMarked) {
            if (keep)
                run_.view->selectRecordAt(address);
            else
                run_.view->deselectRecordAt(address);
        }
    }
    if (keep) {
        if (ErrorNumber error =
                pass.doingFormulas ? evaluateReadTimeFormulas(run_.plan.otherFormulas) : errors::none)
            return error;
        ++counts_.selected;
        if (ErrorNumber error = pass.doingTotaller ? totalRecord() : errors::none) return error;
    }
    return pass.doingFormulas && run_.layout->formulaLength() > 0 ? run_.records->appendFormulaRecord(record)
                                                                  : errors::none;
}

ErrorNumber DSDataSource::finishSeparatePass(DSStatusSink* sink) {
    const SeparatePass pass = *separatePass_;
    currentRecord_->releaseRecord();
    if (pass.doingFormulas) {
        if (ErrorNumber error =
                run_.layout->formulaLength() > 0 ? run_.records->finishFormulaWriting() : errors::none)
            return error;
        if (ErrorNumber error = keepFinalVariables()) return error;
        run_.valid.formulasOfRejected = false;
    }
    separatePass_.reset();
    run_.valid.formulas = run_.valid.filter = true;
    if (!pass.doingTotaller) {
        if (!run_.valid.totaller) counts_.selected = 0;
        return errors::none;
    }
    // Sorts before finishing the totals, because the totaller and group alerts may read the records in print
    // order.
    if (ErrorNumber error = run_.valid.sort ? errors::none : buildSortIndex(sink)) return error;
    return run_.valid.view() && totaller_ ? finishTotals(sink) : errors::none;
}

// Drops the results of an unfinished separate pass.
void DSDataSource::abandonSeparatePass() {
    if (!run_.valid.savedRecords) return;
    if (separatePass_ && separatePass_->doingFormulas) run_.records->resetFormulaLayout(run_.layout);
    if (!run_.valid.totaller) invalidateTotaller();
    separatePass_.reset();
    counts_.sortedBatches = 0;
}

ErrorNumber DSDataSource::buildSortIndex(DSStatusSink* sink) {
    if (counts_.sortedBatches == 0) run_.view->clearSortIndex();
    while (run_.valid.savedRecords && !run_.valid.sort && !isStopped()) {
        const WORD batches = run_.records->getBatchCount();
        if (counts_.sortedBatches >= batches) {
            run_.view->finishSorting();
            run_.valid.sort = true;
            run_.analysis->markRecordsRead();
            break;
        }
        if (ErrorNumber error = run_.view->loadBlockIndex(counts_.sortedBatches++)) {
            return setError(sourceErrors::sorting, error);
        }
        if (sink && isProgressUpdateDue()) {
            sink->stageNotice(StatusStage::sortingRecords);
            sink->countProgress(counts_.sortedBatches, batches);
        }
        pollHost(false);
    }
    return errors::none;
}

}  // namespace varnock
