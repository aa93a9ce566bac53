// Options as their condition formulas make them.
#include "export/job/export_services.h"
#include "export/records/format_records.h"
#include "model/text/text_object.h"

namespace varnock {

ExportStatus ExportServices::getFontRecord(const void* record, const ExportFontRecord** font) {
    if (!record || !font || !originOf(record).object) return exportInvalid;
    const CountedPtr<const RDFontColourInstance> evaluated =
        ShownValue(originOf(record), *cursor_).fetch().evaluateFont();
    if (!evaluated) return exportInvalid;
    job_.session().records().fonts().fill(font_, *evaluated);
    *font = &font_;
    return exportDone;
}

ExportStatus ExportServices::getBorderRecord(const void* record, const ExportBorderRecord** border) {
    if (!record || !border || !originOf(record).object) return exportInvalid;
    ShownValue shown(originOf(record), *cursor_);
    CountedPtr<const RDAdornmentTypeInstance> evaluated;
    orThrow(shown.origin.object->getBorderFormat().evaluate(cursor_, shown.fetch().context(), evaluated));
    fillRecord(border_, *evaluated, nullptr);
    *border = &border_;
    return exportDone;
}

ExportStatus ExportServices::getFormatRecord(const void* record, std::int32_t,
                                             const ExportRecordBlock** formats) {
    if (!record || !formats || !originOf(record).object) return exportInvalid;
    ShownValue shown(originOf(record), *cursor_);
    lentFormats_.reset();
    lentFormats_ = shown.fetch().evaluateFormat();
    fillRecords(formats_, *lentFormats_, shown.type, nullptr);
    *formats = &formats_;
    return exportDone;
}

ExportStatus ExportServices::getObjectFormatRecord(const void* record,
                                                   const ExportObjectFormatRecord** format) {
    if (!record || !format || !originOf(record).object) return exportInvalid;
    const RDReportObject& object = *originOf(record).object;
    const RDReportObjectFormat& own = object.getObjectFormat();
    if (own.hasConditions()) {
        orThrow(own.evaluateConditions(cursor_, ShownValue(originOf(record), *cursor_).fetch().context(),
                                       lentObjectFormat_));
    } else {
        lentObjectFormat_.reset();
    }
    fillRecord(objectFormat_, lentObjectFormat_ ? *lentObjectFormat_ : own, nullptr);
    *format = &objectFormat_;
    return exportDone;
}

template <class Service>
ExportStatus ExportServices::atRecord(DWORD recordNumber, Service service) {
    if (recordNumber == 0 || recordNumber > std::numeric_limits<LONG>::max() || !cursor_->dataSource())
        return exportInvalid;
    RecordCursor other(*cursor_->dataSource());
    ReadPosition position;
    position.current.record = static_cast<LONG>(recordNumber - 1);
    position.previous.record = position.current.record - 1;
    position.recordCounter = recordNumber - 1;
    orThrow(other.seek(position));
    if (other.isAtEnd()) return exportInvalid;
    RecordCursor* const own = std::exchange(cursor_, &other);
    ExportStatus status = exportDone;
    const ErrorNumber error = guarded([&] { status = service(); });
    cursor_ = own;
    orThrow(error);
    return status;
}

ExportStatus ExportServices::getFontRecordAt(const void* record, const ExportFontRecord** font,
                                             DWORD recordNumber) {
    return atRecord(recordNumber, [&] { return getFontRecord(record, font); });
}

ExportStatus ExportServices::getBorderRecordAt(const void* record, const ExportBorderRecord** border,
                                               DWORD recordNumber) {
    return atRecord(recordNumber, [&] { return getBorderRecord(record, border); });
}

ExportStatus ExportServices::getFormatRecordAt(const void* record, std::int32_t,
                                               const ExportRecordBlock** formats, DWORD recordNumber) {
    return atRecord(recordNumber, [&] { return getFormatRecord(record, 0, formats); });
}

ExportStatus ExportServices::getObjectFormatRecordAt(const void* record,
                                                     const ExportObjectFormatRecord** format,
                                                     DWORD recordNumber) {
    return atRecord(recordNumber, [&] { return getObjectFormatRecord(record, format); });
}

}  // namespace varnock
