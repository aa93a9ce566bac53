// The saved records are valid, but something that was made of them is not. They are walked again for what is
// missing: first the formulas and the filter, then the order, then the totals. Where the totaller can take
// the records as they are stored, the first walk feeds it too.
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_definition.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"
#include "rows/selection/condition_tree.h"

namespace varnock {

// A source that selects by alerts shares the records of `root_`, and has a filter and totals of its own.
ErrorNumber DSDataSource::takeOverDataSource(DSStatusSink* sink) {
    DSDataSource& root = root_->recordHolder();
    if (ErrorNumber error = root.readAll(sink, {})) return error;
    if (!root.valid_.all()) {
        control_.cancelled = true;
        return errors::none;
    }
    rootVersion_ = root.totalsVersion();
    savedRecords_ = root.savedRecords_;
    finalVariables_ = root.finalVariables_;
    constants_ = root.constants_;
    dataDate_ = root.dataDate_;
    dataTime_ = root.dataTime_;
    recordsPreSorted_ = root.recordsPreSorted_;
    view_->setSavedRecords(savedRecords_.get());
    view_->buildBlocks();
    view_->setKeyList(analysis_->sortKeys());
    valid_ = {.savedRecords = true, .formulas = true, .filter = false, .sort = !root.view_->hasSortOrder()};
    return errors::none;
}

ErrorNumber DSDataSource::recycleSavedRecords(const Slice& slice) {
    DiagnosticsEvent event(u"DSDataSource::recycle");
    while (valid_.savedRecords && !valid_.all() && !isStopped()) {
        if (!separatePass_ && valid_.formulas && valid_.filter && !valid_.sort) {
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
        // The pass has only paused.
        if (separatePass_ && !isStopped()) return errors::none;
    }
    if (isStopped() && valid_.savedRecords && !valid_.all()) {
        abandonSeparatePass();
        changesHandled_ = false;
    }
    return errors::none;
}

ErrorNumber DSDataSource::beginSeparatePass() {
    SeparatePass pass{.doingFormulas = !valid_.formulas, .doingFilter = !valid_.filter};
    const bool needsViewOrder = !twoPassesNeeded_ && !recordsPreSorted_;
    pass.doingTotaller = !valid_.totaller && (!needsViewOrder || valid_.view());
    pass.readsFromView = needsViewOrder && pass.doingTotaller;
    if (pass.doingFilter) {
        view_->clearRecordFilter();
        view_->createRecordFilter();
        if (ErrorNumber error = pass.doingFormulas ? errors::none : prepareQuickFilter(pass.quickFilter))
            return error;
    }
    if (ErrorNumber error = pass.doingTotaller ? createTotaller() : errors::none) return error;
    counts_ = {};
    separatePass_ = pass;
    return errors::none;
}

// The indexes of bursting fields may tell which records pass, without one being read.
ErrorNumber DSDataSource::prepareQuickFilter(BurstingResult& result) {
    result = BurstingResult::nothing;
    if (context_->report().burstingFields().all().empty()) return errors::none;
    SelectionConditionTree conditions;
    bool exact = false;
    if (ErrorNumber error = analysis_->simplifyRecordSelection(conditions, this, exact, true)) return error;
    SRBurstingSelectionTree indexed(*savedRecords_);
    if (ErrorNumber error = indexed.build(conditions, exact)) return error;
    result = indexed.getResultKind();
    if (result == BurstingResult::nothing) return errors::none;
    return view_->applyBlockSelections([&](WORD batch, DWORD recordCount, std::span<BYTE> mask) {
        return indexed.getBatchRecordMask(batch, recordCount, mask);
    });
}

ErrorNumber DSDataSource::readFromDataView(const Slice& slice) {
    while (separatePass_ && !isStopped()) {
        const DWORD total =
            separatePass_->readsFromView ? view_->getRecordCount() : savedRecords_->recordCount();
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
        if (ErrorNumber error = view_->readRecord(counts_.position, record)) return error;
        record.clearOnDemandValues();
        ++counts_.selected;
        return totalRecord();
    }

    const BatchPlace place = savedRecords_->locateRecord(counts_.position);
    // Alerts select among the records that `root_` shows.
    if (root_ && !root_->recordHolder().view_->isSelectedAt(place)) return errors::none;
    const bool isMarked = view_->isSelectedAt(place);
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

    if (ErrorNumber error = savedRecords_->fetchRecordAt(place, record, {.formula = !pass.doingFormulas}))
        return error;
    record.clearOnDemandValues();
    if (pass.doingFormulas && (keep || pass.doingFilter)) {
        if (ErrorNumber error = evaluateReadTimeFormulas(plan_.formulasToSelectBy)) return error;
    }
    if (pass.doingFilter) {
        if (ErrorNumber error = selectRecord(evaluates && !root_, keep)) return error;
        if (keep != isMarked) keep ? view_->selectRecordAt(place) : view_->deselectRecordAt(place);
    }
    if (keep) {
        if (ErrorNumber error =
                pass.doingFormulas ? evaluateReadTimeFormulas(plan_.otherFormulas) : errors::none)
            return error;
        ++counts_.selected;
        if (ErrorNumber error = pass.doingTotaller ? totalRecord() : errors::none) return error;
    }
    return pass.doingFormulas && layout_->formulaLength() > 0 ? savedRecords_->appendFormulaRecord(record)
                                                              : errors::none;
}

ErrorNumber DSDataSource::finishSeparatePass(DSStatusSink* sink) {
    const SeparatePass pass = *separatePass_;
    currentRecord_->releaseRecord();
    if (pass.doingFormulas) {
        if (ErrorNumber error =
                layout_->formulaLength() > 0 ? savedRecords_->finishFormulaWriting() : errors::none)
            return error;
        if (ErrorNumber error = keepFinalVariables()) return error;
        valid_.formulasOfRejected = false;
    }
    separatePass_.reset();
    valid_.formulas = valid_.filter = true;
    if (!pass.doingTotaller) {
        counts_.selected = valid_.totaller ? counts_.selected : 0;
        return errors::none;
    }
    // The totaller may read records in their order when it finishes, and so do the alerts of groups.
    if (ErrorNumber error = valid_.sort ? errors::none : buildSortIndex(sink)) return error;
    return valid_.view() && totaller_ ? finishTotals(sink) : errors::none;
}

// What an unfinished walk has made is thrown away.
void DSDataSource::abandonSeparatePass() {
    if (!valid_.savedRecords) return;
    if (separatePass_ && separatePass_->doingFormulas) savedRecords_->resetFormulaLayout(layout_);
    if (!valid_.totaller) invalidateTotaller();
    separatePass_.reset();
    counts_.sortedBatches = 0;
}

ErrorNumber DSDataSource::buildSortIndex(DSStatusSink* sink) {
    if (counts_.sortedBatches == 0) view_->clearSortIndex();
    while (valid_.savedRecords && !valid_.sort && !isStopped()) {
        const WORD batches = savedRecords_->getBatchCount();
        if (counts_.sortedBatches >= batches) {
            view_->finishSorting();
            valid_.sort = true;
            analysis_->markRecordsRead();
            break;
        }
        if (ErrorNumber error = view_->loadBlockIndex(counts_.sortedBatches++)) {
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
