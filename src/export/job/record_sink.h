// Exports a report record by record.
#pragma once

#include "export/job/export_sink.h"

namespace varnock {

// Also used if the module gets no records, but only the definition or a report file.
class RecordExportSink final : public ExportSink {
public:
    using ExportSink::ExportSink;

    ExportStatus getRecordPosition(ExportRecordPosition* position) override;
    ExportStatus exportSubreport(const ExportSubreportRecord* record, void* context) override;

private:
    ErrorNumber runRecords(bool& done, const bool* pause) override;
    bool isRecordHandedOver() const;
    ExportRecordPosition countHeadersAndFooters() const;
    ErrorNumber processRecord(const ExportRecordPosition& position);

    bool isNested_ = false;
    bool hasSubreports_ = false;  // whether the module has exported any
    WORD groupCount_ = 0;
    // The report's cross-tab or OLAP grid if the module is too old to export it; otherwise null.
    RDGridObject* refusedGrid_ = nullptr;
    DWORD recordsDone_ = 0;
    bool hasHandedOverLast_ = false;
    bool showsDetailsWithoutRecord_ = false;
};

}  // namespace varnock
