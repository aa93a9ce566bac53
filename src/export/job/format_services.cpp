// Services for the fonts, borders and other formats of objects and values, after condition formulas have
// changed them.
#include "export/job/export_services.h"
#include "export/records/format_records.h"
#include "model/text/text_object.h"

namespace varnock {

template <class Format, class Evaluate>
CountedPtr<const Format> ExportServices::evaluateOnce(CountedPtr<const Format> ShownFormats::*part,
                                                      const RecordOrigin& origin, const Format* designed,
                                                      Evaluate evaluate) {
    // Returns the formats that `GridCells` has evaluated for the cell. They can't be evaluated here, because
    // their formulas may use the groups of the cell's row and column.
    if (origin.object->isInGrid()) {
        const ShownFormats* const ofCell = origin.cellFormats;
        return ofCell && ofCell->*part ? ofCell->*part : CountedPtr<const Format>(designed);
    }
    if (!keepsFormatsOf(*origin.object)) return evaluate();
    const void* const key = origin.element ? static_cast<const void*>(origin.element) : origin.object;
    const auto known = keptFormats_.find(key);
    if (known != keptFormats_.end() && known->second.*part) return known->second.*part;
    const CountedPtr<const Format> evaluated = evaluate();
    // Stores only formats that formulas have changed, because most formats have no formulas.
    if (evaluated != designed) keptFormats_[key].*part = evaluated;
    return evaluated;
}

CountedPtr<const RDFieldFormatInstance> ExportServices::formatOf(ShownValue& shown) {
    return evaluateOnce<RDFieldFormatInstance>(&ShownFormats::field, shown.origin, shown.format,
                                               [&] { return shown.evaluateFormat(); });
}

CountedPtr<const RDFontColourInstance> ExportServices::fontOf(ShownValue& shown) {
    return evaluateOnce<RDFontColourInstance>(&ShownFormats::font, shown.origin, designedFontOf(shown.origin),
                                              [&] { return shown.evaluateFont(); });
}

CountedPtr<const RDReportObjectFormatInstance> ExportServices::objectFormatOf(ShownValue& shown) {
    const RDReportObjectFormat& own = shown.origin.object->getObjectFormat();
    if (!own.hasConditions()) return &own;
    return evaluateOnce<RDReportObjectFormatInstance>(&ShownFormats::object, shown.origin, &own, [&] {
        CountedPtr<const RDReportObjectFormatInstance> evaluated;
        orThrow(own.evaluateConditions(cursor_, shown.fetch().context(), evaluated));
        return evaluated;
    });
}

CountedPtr<const RDAdornmentTypeInstance> ExportServices::borderOf(ShownValue& shown) {
    const RDAdornmentType& own = shown.origin.object->getBorderFormat();
    return evaluateOnce<RDAdornmentTypeInstance>(&ShownFormats::border, shown.origin, &own, [&] {
        CountedPtr<const RDAdornmentTypeInstance> evaluated;
        orThrow(own.evaluate(cursor_, shown.fetch().context(), evaluated));
        return evaluated;
    });
}

ExportStatus ExportServices::getFontRecord(const void* record, const ExportFontRecord** font) {
    if (!record || !font || !originOf(record).object) return exportInvalid;
    ShownValue shown(originOf(record), *cursor_);
    const CountedPtr<const RDFontColourInstance> evaluated = fontOf(shown.fetch());
    if (!evaluated) return exportInvalid;
    job_.session().records().fonts().fill(font_, *evaluated);
    *font = &font_;
    return exportDone;
}

ExportStatus ExportServices::getBorderRecord(const void* record, const ExportBorderRecord** border) {
    if (!record || !border || !originOf(record).object) return exportInvalid;
    ShownValue shown(originOf(record), *cursor_);
    fillRecord(border_, *borderOf(shown), nullptr);
    *border = &border_;
    return exportDone;
}

ExportStatus ExportServices::getFormatRecord(const void* record, std::int32_t,
                                             const ExportRecordBlock** formats) {
    if (!record || !formats || !originOf(record).object) return exportInvalid;
    ShownValue shown(originOf(record), *cursor_);
    lentFormats_.reset();
    lentFormats_ = formatOf(shown.fetch());
    fillRecords(formats_, *lentFormats_, shown.type, nullptr);
    *formats = &formats_;
    return exportDone;
}

ExportStatus ExportServices::getObjectFormatRecord(const void* record,
                                                   const ExportObjectFormatRecord** format) {
    if (!record || !format || !originOf(record).object) return exportInvalid;
    ShownValue shown(originOf(record), *cursor_);
    lentObjectFormat_.reset();
    lentObjectFormat_ = objectFormatOf(shown);
    fillRecord(objectFormat_, *lentObjectFormat_, nullptr);
    setDisplayString(objectFormat_, shown.origin.object->getObjectFormat(), *lentObjectFormat_);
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
    const bool wasAtOtherRecord = std::exchange(isAtOtherRecord_, true);
    ExportStatus status = exportDone;
    const ErrorNumber error = guarded([&] { status = service(); });
    cursor_ = own;
    isAtOtherRecord_ = wasAtOtherRecord;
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
