// The former run: the last records of a source that were complete. A report and its subreports keep theirs
// until all of them have been read again. If this fails or is cancelled, or if the changes that needed other
// records are undone, the former runs return.
//
// What must always hold:
// - Former runs are dropped only when a report without subreports has been read, or when the last page, an
//   export or a save has also read the subreports (`releaseSubreportDataSources`).
// - If a search or a viewer's selection has read another column, the report then returns to the records that
//   it had before.
// - If the main report's former run returns, so do those of the subreports that were read in the meantime.
// - After a save with data, there are none: it has either completed the new records, or restored all former
//   ones (`DataSourceManager::prepareToStore`).
// - A subreport's records may be newer than the main report's, but never older. Older ones are read again
//   before they are shown, and no file contains them (`isOlderThanMainReport`).
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"

namespace varnock {

namespace {

bool isSameValue(ValueType type, const void* before, const void* now) noexcept {
    if (!before || !now) return before == now;
    const DWORD size = sizeOfValue(type, now);
    return sizeOfValue(type, before) == size && std::memcmp(before, now, size) == 0;
}

}  // namespace

void DSDataSource::setRecordsAside() {
    const bool hasRecords = run_.valid.savedRecords || run_.previousRecords;
    // Records that belong to another source (`root_`) aren't set aside, because that source keeps them.
    if (former_ || !hasRecords || root_) return forgetRecords();
    // If a pass is unfinished, drops its results and keeps only the older records that it was rereading.
    if (!run_.valid.savedRecords) invalidateSavedRecords();
    former_ = std::make_unique<RecordRun>(run_);
    former_->asideSince = document().getNextGeneration();
    run_.view = new DSDataView;
    forgetRecords();
}

// Called when a host's search for a record has read the records again with more columns. Fails if the records
// or their order have changed, because the existing pages must show the record that is found.
ErrorNumber DSDataSource::compareWithFormerRun() {
    DSDataView& former = *former_->view;
    const RecordLayoutPtr formerLayout = former_->layout;
    const auto refuse = [&] {
        const auto slots = run_.layout->slots(RecordArea::database);
        const auto added = std::ranges::find_if(slots, [&](const FieldSlot& slot) {
            return slot.field && !formerLayout->find(*slot.field.get());
        });
        return setError(sourceErrors::searchNeedsOtherRecords, errors::none,
                        added == slots.end() ? CString() : added->field->getName());
    };
    if (former.getRecordCount() != run_.view->getRecordCount()) return refuse();

    std::vector<std::pair<const FieldSlot*, const FieldSlot*>> compared;
    for (const FieldSlot& slot : formerLayout->slots(RecordArea::database)) {
        // Skips fields that weren't read again, because the report no longer uses them.
        const FieldSlot* now = slot.field ? run_.layout->find(*slot.field.get()) : nullptr;
        if (!now || !now->isInImage() || isBlobType(slot.type)) continue;
        if (now->type != slot.type) return refuse();
        compared.emplace_back(&slot, now);
    }
    const RecordParts parts{.formula = false, .memos = true};
    DSRecordValueBuffer formerRecord(formerLayout);
    DSRecordValueBuffer record(run_.layout);
    for (DWORD position = 0; position < run_.view->getRecordCount(); ++position) {
        formerRecord.forgetRecord();
        record.forgetRecord();
        if (ErrorNumber error = former.readRecord(position, formerRecord, parts)) return error;
        if (ErrorNumber error = run_.view->readRecord(position, record, parts)) return error;
        for (const auto& [formerSlot, slot] : compared) {
            const void* before = nullptr;
            const void* now = nullptr;
            if (ErrorNumber error = formerRecord.getValue(*formerSlot, before)) return error;
            if (ErrorNumber error = record.getValue(*slot, now)) return error;
            if (!isSameValue(slot->type, before, now)) return refuse();
        }
    }
    return errors::none;
}

bool DSDataSource::isWaiting() const noexcept {
    return former_ && !reader_ && !run_.valid.savedRecords && !run_.previousRecords;
}

void DSDataSource::dropFormerRun() noexcept {
    // Keeps the former run during a search or a viewer's selection, because the report returns to that run
    // afterwards.
    if (getDataSourceManager().isSearching() ||
        document().rootData().reportDefinition()->viewerSelection().formula())
        return;
    // A report without database columns reads nothing, so its former records haven't been replaced.
    const bool hasRead = !run_.layout->slots(RecordArea::database).empty();
    if (!isWaiting() && hasRead) former_.reset();
}

void DSDataSource::beginSearch() noexcept {
    beforeSearch_ = std::move(former_);
}

void DSDataSource::endSearch() {
    if (former_) restoreFormerRun();
    former_ = std::move(beforeSearch_);
}

void DSDataSource::restoreFormerRun() {
    DiagnosticsEvent event(u"Taking the former records back");
    const std::unique_ptr<RecordRun> former = std::move(former_);
    forgetRecords();
    run_ = std::move(*former);
    // The former run's totals weren't kept, so they are computed again.
    run_.valid.totaller = false;
    counts_.read = getSavedRecordCount();
    if (variables_->copyFrom(run_.finalVariables.get())) run_.valid.formulas = false;
    getDataSourceManager().storeColumnsOf(*this);
    // Subreports that were read in the meantime return to their former records, too.
    for (const DSDataSourceBase* linked : linkedDataSources()) {
        DSDataSource& subreport = linked->recordHolder();
        if (subreport.former_ && subreport.run_.reading > run_.asideSince &&
            subreport.former_->reading >= run_.reading)
            subreport.restoreFormerRun();
    }
}

void DSDataSource::followMainReport(const DSDataSource& source) {
    // If a viewer opens a group, its subreports still follow the whole report, although the group may have
    // read records of its own.
    const DSDataSource& report = source.getDataSourceManager().outermostSource(source);
    if (mainHandle_ != report.handle()) mainHandle_ = source.handle();
}

bool DSDataSource::isOlderThanMainReport() const {
    return run_.valid.savedRecords && document().isSubreport() &&
           run_.reading < document().rootData().dataSourceManager().readingOf(mainHandle_);
}

ErrorNumber DSDataSource::switchAnalysis(FirstPassAnalysisObject& analysis) {
    if (ErrorNumber error = moveSavedRecordsToPrevious()) return error;
    run_.analysis = &analysis;
    changesHandled_ = false;
    return errors::none;
}

void DSDataSource::shareAnalysis(FirstPassAnalysisObject& analysis) {
    if (run_.analysis == &analysis) return;
    // With another layout, everything derived from the records must be computed again.
    if (!run_.layout->isEqual(*analysis.layout())) changesHandled_ = false;
    run_.analysis = &analysis;
}

}  // namespace varnock
