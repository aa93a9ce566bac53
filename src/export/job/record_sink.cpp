#include "export/job/record_sink.h"

#include <algorithm>

#include "export/export_errors.h"
#include "foundation/text/message_texts.h"
#include "model/areas/area.h"
#include "model/areas/section.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/source/subreport_data.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

ErrorNumber RecordExportSink::runRecords(bool& done, const bool* pause) {
    done = job_.mode() != ExportMode::records;
    if (done) return errors::none;
    const RDReportDefinition& report = *source_->document().reportDefinition();
    groupCount_ = static_cast<WORD>(report.getGroupCount());
    if (job_.session().records().settings().linesAndColumns)
        refusedGrid_ = ExportRecordBuilder::findLeadingGrid(report);

    while (!cursor_.isAtEnd()) {
        if (pause && *pause) return errors::none;
        if (job_.pollCancel()) return setError(errors::userCancelled);
        const bool isLast = !cursor_.hasNextRecord();
        if (isLast || isRecordHandedOver()) {
            if (ErrorNumber error = processRecord(countHeadersAndFooters())) return error;
        }
        if (!isNested_) job_.noteProgress(++recordsDone_, totalRecords_);
        if (isLast) break;
        if (ErrorNumber error = cursor_.next()) return error;
    }
    if (!hasHandedOverLast_) {
        // Exports the headers and footers even without records, and also the groups and details if the report
        // reads no data at all.
        if (ErrorNumber error = cursor_.showsDetails(showsDetailsWithoutRecord_)) return error;
        const WORD groups = showsDetailsWithoutRecord_ ? groupCount_ : WORD{0};
        if (ErrorNumber error = processRecord(
                {sizeof(ExportRecordPosition), showsDetailsWithoutRecord_, groups, groups, true}))
            return error;
    }
    done = true;
    // Drops the former records, as the last page does, unless the module has left out subreports that pages
    // show: these haven't been read again.
    const auto isOnPages = [](const RDSubreportObject* subreport) {
        const RDSection* section = subreport->getSection();
        return section && !section->area()->isHiddenOrSuppressed();
    };
    if (!isNested_ && (hasSubreports_ || std::ranges::none_of(report.subreports().all(), isOnPages)))
        source_->releaseSubreportDataSources(true);
    return errors::none;
}

// Whether the module gets the current record. If the deeper levels of a group are hidden, it only gets
// records at which a visible group begins or ends.
bool RecordExportSink::isRecordHandedOver() const {
    const SkipLevel hidden = cursor_.getSkipLevel();
    return !hidden || (cursor_.startsGroups() && cursor_.startLevel() < *hidden) ||
           (cursor_.endsGroups() && cursor_.endLevel() < *hidden);
}

ExportRecordPosition RecordExportSink::countHeadersAndFooters() const {
    const SkipLevel hidden = entries_.processRecordEx ? cursor_.getSkipLevel() : SkipLevel();
    const LONG deepest = hidden ? std::min<LONG>(*hidden - 1, groupCount_) : groupCount_;
    const auto groupsFrom = [deepest](LONG level) {
        return static_cast<WORD>(std::max(0, deepest - std::max(level, 1) + 1));
    };
    const bool isLast = !cursor_.hasNextRecord();
    return {sizeof(ExportRecordPosition), cursor_.getCurrentRecordNumber() + 1,
            !cursor_.hasPreviousRecord() ? groupsFrom(0)
            : cursor_.startsGroups()     ? groupsFrom(cursor_.startLevel())
                                         : WORD{0},
            isLast                 ? groupsFrom(0)
            : cursor_.endsGroups() ? groupsFrom(cursor_.endLevel())
                                   : WORD{0},
            isLast};
}

ErrorNumber RecordExportSink::processRecord(const ExportRecordPosition& position) {
    constexpr LONG gridsNotSupported = 17553;
    services().takePageNumber();
    if (refusedGrid_ && (position.footerCount || position.isLast) &&
        services().findValueGrid(*refusedGrid_)) {
        return setError(errors::exportFailed, errors::none, messageText(gridsNotSupported));
    }
    hasHandedOverLast_ = position.isLast;
    const ErrorNumber error = entries_.processRecordEx
                                  ? callModule(entries_.processRecordEx, &position)
                                  : callModule(entries_.processRecord, position.footerCount, position.isLast);
    if (error || services().hasCursor()) return error;
    return setErrorWithCause(errors::exportFailed, services().fatalError());
}

ExportStatus RecordExportSink::getRecordPosition(ExportRecordPosition* position) {
    if (!position || !services().hasCursor()) return exportInvalid;
    *position = {sizeof *position, showsDetailsWithoutRecord_, 0, 0, false};
    if (cursor_.isAtEnd()) return exportDone;
    *position = {sizeof *position, cursor_.getCurrentRecordNumber() + 1, cursor_.startLevel(),
                 cursor_.endLevel(), !cursor_.hasNextRecord()};
    return exportDone;
}

ExportStatus RecordExportSink::exportSubreport(const ExportSubreportRecord* record, void* context) {
    if (isNested_) return exportNotImplemented;
    RDReportObject* object = record ? originOf(record).object : nullptr;
    if (!services().hasCursor() || !object || !object->isSubreportObject() || !job_.parameters())
        return exportInvalid;
    const auto& subreport = static_cast<RDSubreportObject&>(*object);
    if (subreport.checkSectionAndLinks(source_.get())) return exportDone;
    services().runExported(subreport, [&] {
        DSDataSourceBase* source = nullptr;
        orThrow(openSubreportSource(subreport, *job_.parameters(), cursor_, source));
        const SharedVariablesScope sharing(*source, cursor_);
        RecordExportSink nested(job_, *source, context);
        nested.isNested_ = true;
        bool done = false;
        orThrow(nested.exportStep(done, nullptr));
    });
    hasSubreports_ = true;
    return exportDone;
}

}  // namespace varnock
