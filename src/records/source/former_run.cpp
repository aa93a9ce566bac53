// The former run: its records are kept until a new pass has replaced them, and are restored if that pass
// fails, is cancelled or never begins.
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

void DSDataSource::dropFormerRun(bool evenForViewer) noexcept {
    // Keeps the former run during a viewer's selection, because the report returns to that run afterwards.
    if (document().rootData().reportDefinition()->viewerSelection().isOn() && !evenForViewer) return;
    // A report without database columns reads nothing, so its former records haven't been replaced.
    const bool hasRead = !run_.layout->slots(RecordArea::database).empty();
    if (!isWaiting() && (hasRead || getDataSourceManager().isSearching())) former_.reset();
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
}

void DSDataSource::followRecordsAround(const DSDataSource& source) {
    // If the subreport follows the source of the whole report, it continues to do so when a viewer opens a
    // group, although the group may have read records of its own.
    const DSDataSource& report = source.getDataSourceManager().outermostSource(source);
    const DSDataSource& main = mainHandle_ == report.handle() ? report : source;
    const DWORD reading = main.run().reading;
    // Keeps newer records that belong to another source of the main report.
    if (mainHandle_ != main.handle() && run_.valid.savedRecords && run_.reading > reading) return;
    mainHandle_ = main.handle();
    readingAround_ = reading;
    if (isBelowOtherRecords() && former_ && former_->readingAround == reading) restoreFormerRun();
}

bool DSDataSource::isOlderThanMainReport(const RecordRun& run) const {
    if (!run.valid.savedRecords) return false;
    const std::vector<DSDataSourceBase*> sources = document().rootData().dataSourceManager().dataSources();
    const auto main = std::ranges::find(sources, mainHandle_, &DSDataSourceBase::handle);
    return main != sources.end() && run.readingAround < (*main)->recordHolder().run().reading;
}

bool DSDataSource::isFormerRunOutdated() const {
    return former_ && run_.valid.savedRecords &&
           (!former_->layout->hasAllColumnsOf(*run_.layout) || isOlderThanMainReport(*former_));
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
