// Hands a report to the format module record by record.
#pragma once

#include "export/job/export_sink.h"

namespace varnock {

// It also serves the modes in which the module gets no records.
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
    WORD groupCount_ = 0;
    // Modules of lines and columns can't show it.
    RDGridObject* refusedGrid_ = nullptr;
    DWORD recordsDone_ = 0;
    bool hasHandedOverLast_ = false;
    bool showsDetailsWithoutRecord_ = false;
};

}  // namespace varnock
