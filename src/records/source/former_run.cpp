// What was read stays until something has taken its place: a pass that fails, is cancelled or never begins
// gives the records back that it was to replace.
#include "records/source/former_run.h"

#include "foundation/logs/diagnostics_log.h"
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
    const bool hasRecords = valid_.savedRecords || previousRecords_;
    // Those of another source are kept there.
    if (former_ || !hasRecords || root_) return forgetRecords();
    former_ = std::make_unique<FormerRun>(FormerRun{.analysis = std::exchange(recordsAnalysis_, {}),
                                                    .layout = layout_,
                                                    .plan = plan_,
                                                    .valid = valid_,
                                                    .selectionPending = selectionPending_,
                                                    .formulasDirty = formulasDirty_,
                                                    .recordsPreSorted = recordsPreSorted_,
                                                    .recordsUnicode = recordsUnicode_,
                                                    .records = valid_.savedRecords ? savedRecords_ : nullptr,
                                                    .previousRecords = previousRecords_,
                                                    .view = std::exchange(view_, CountedPtr(new DSDataView)),
                                                    .finalVariables = finalVariables_,
                                                    .constants = constants_,
                                                    .narrowConstants = narrowConstants_,
                                                    .dataDate = dataDate_,
                                                    .dataTime = dataTime_});
    getDataSourceManager().noteRecordsAside(*this);
    forgetRecords();
}

// A search answers for the pages that the report has, so it must see the same records in the same order.
ErrorNumber DSDataSource::compareWithFormerRun() {
    DSDataView& former = *former_->view;
    const RecordLayoutPtr formerLayout = former_->layout;
    const auto refuse = [&] {
        const auto places = layout_->places(RecordArea::database);
        const auto added = std::ranges::find_if(places, [&](const FieldPlace& place) {
            return place.field && !formerLayout->find(*place.field.get());
        });
        return setError(sourceErrors::searchNeedsOtherRecords, errors::none,
                        added == places.end() ? CString() : added->field->getName());
    };
    if (former.getRecordCount() != view_->getRecordCount()) return refuse();

    std::vector<std::pair<const FieldPlace*, const FieldPlace*>> compared;
    for (const FieldPlace& place : formerLayout->places(RecordArea::database)) {
        // What the report has ceased to use isn't read again.
        const FieldPlace* now = place.field ? layout_->find(*place.field.get()) : nullptr;
        if (!now || !now->isInImage() || isBlobType(place.type)) continue;
        if (now->type != place.type) return refuse();
        compared.emplace_back(&place, now);
    }
    const RecordParts parts{.formula = false, .memos = true};
    DSRecordValueBuffer formerRecord(formerLayout);
    DSRecordValueBuffer record(layout_);
    for (DWORD position = 0; position < view_->getRecordCount(); ++position) {
        formerRecord.forgetRecord();
        record.forgetRecord();
        if (ErrorNumber error = former.readRecord(position, formerRecord, parts)) return error;
        if (ErrorNumber error = view_->readRecord(position, record, parts)) return error;
        for (const auto& [formerPlace, place] : compared) {
            const void* before = nullptr;
            const void* now = nullptr;
            if (ErrorNumber error = formerRecord.getValue(*formerPlace, before)) return error;
            if (ErrorNumber error = record.getValue(*place, now)) return error;
            if (!isSameValue(place->type, before, now)) return refuse();
        }
    }
    return errors::none;
}

bool DSDataSource::hasRecordsOfItsOwn() const noexcept {
    return !former_ && !recordsAnalysis_ && (valid_.savedRecords || previousRecords_ || reader_);
}

void DSDataSource::markOutOfDate(FirstPassAnalysisObject& analysis) {
    if (reader_ || !analysis_) return;
    analysis_ = &analysis;
    changesHandled_ = false;
}

void DSDataSource::takeRecordsBack(FirstPassAnalysisObject& analysis) {
    if (!former_ || (former_->analysis && former_->analysis != &analysis)) {
        // This source hasn't handled the change that is taken back.
        if (recordsAnalysis_ == &analysis) {
            recordsAnalysis_.reset();
            pendingChanges_ = {};
        }
        return markOutOfDate(analysis);
    }
    DiagnosticsEvent event(u"Taking the former records back");
    const std::unique_ptr<FormerRun> former = std::move(former_);
    forgetRecords();
    analysis_ = &analysis;
    layout_ = former->layout;
    plan_ = std::move(former->plan);
    // Totals are made of the records again.
    valid_ = former->valid;
    valid_.totaller = false;
    selectionPending_ = former->selectionPending;
    formulasDirty_ = former->formulasDirty;
    recordsPreSorted_ = former->recordsPreSorted;
    recordsUnicode_ = former->recordsUnicode;
    savedRecords_ = former->records;
    previousRecords_ = former->previousRecords;
    view_ = former->view;
    finalVariables_ = former->finalVariables;
    constants_ = std::move(former->constants);
    narrowConstants_ = std::move(former->narrowConstants);
    dataDate_ = former->dataDate;
    dataTime_ = former->dataTime;
    counts_.read = getSavedRecordCount();
    if (variables_->copyFrom(finalVariables_.get())) valid_.formulas = false;
    pendingChanges_ = {};
}

}  // namespace varnock
