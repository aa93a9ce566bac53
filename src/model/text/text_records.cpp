// Text objects in report files and in formatted pages.
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// Follows the text and the data of a subclass. `loadBody` expects it there, so a reader that has
// lost its place fails.
constexpr WORD endOfTextObject = 166;
constexpr RecordKind textWithFieldsPage{.tag = 27, .version = formatPageVersion};
constexpr RecordKind plainTextPage{.tag = 28, .version = formatPageVersion};
constexpr WORD endOfTextPage = 29;
constexpr ErrorNumber printerFailed = 31569;

}  // namespace

// Serves both saving and loading, so the order of these calls is the order in the file.
// `paragraphCount` is a reference because loading returns it to `loadBody`, while a loaded
// `isHeading` only reaches the local copy and is dropped.
void RDTextObject::fields(RecordFields& record, WORD& paragraphCount, bool isHeading) {
    commonFields(record);
    record.spare16();
    record.int16(suppressIfDuplicated_);
    record.int16(suppressBlankFieldLines_);
    record.int16(maxNumberOfLines_);
    record.int16(paragraphCount);
    record.whileBytesRemain();
    record.int32(reservedValue_);
    record.int16(isHeading);
}

ErrorNumber RDTextObject::saveContent(TslvStream& stream) const {
    // Formats come before paragraphs, and `loadContent` must read them in the same order.
    if (ErrorNumber error = saveFormats(stream)) return error;
    return content_->save(stream);
}

ErrorNumber RDTextObject::loadContent(TslvStream& stream, RDSection& section, WORD paragraphCount) {
    RDReportDefinition* report = section.getReportDefinition();
    if (!report) return setError(errors::notSupported);
    if (ErrorNumber error = loadFormats(stream, section)) return error;
    if (ErrorNumber error = content_->load(stream, *report, paragraphCount)) return error;
    constexpr ReportVersion lastOldTexts{8, 0, 0xFF};
    // Runs after both loads, because it looks for page counts in the content and overrides the
    // loaded `canGrow`. Version {8, 0, 0xFF} itself is included.
    if (report->document() && report->document()->version <= lastOldTexts) keepHeightOfPageCounts();
    return errors::none;
}

ErrorNumber RDTextObject::save(TslvStream& stream) const {
    auto paragraphCount = static_cast<WORD>(content_->paragraphs().size());
    // The record has 16 bits for the count. 70,000 paragraphs would be written as 4,464, so saving
    // fails before any output.
    if (paragraphCount != content_->paragraphs().size()) return setError(errors::notSupported);
    if (ErrorNumber error = saveRecord(stream, textObjectRecord, [&](RecordFields& record) {
            const_cast<RDTextObject&>(*this).fields(record, paragraphCount, isHeading());
        })) {
        return error;
    }
    if (ErrorNumber error = saveContent(stream)) return error;
    if (ErrorNumber error = saveRest(stream)) return error;
    return saveMark(stream, endOfTextObject);
}

ErrorNumber RDTextObject::loadBody(TslvStream& stream, RDSection& section) {
    WORD paragraphCount = 0;
    if (ErrorNumber error = loadRecord(stream, textObjectRecord,
                                       [&](RecordFields& record) { fields(record, paragraphCount); })) {
        return error;
    }
    if (ErrorNumber error = loadContent(stream, section, paragraphCount)) return error;
    if (ErrorNumber error = loadRest(stream)) return error;
    if (ErrorNumber error = loadMark(stream, endOfTextObject)) return error;
    // Registers only after everything has loaded, so a failed load leaves no entry behind. The
    // report can't be null here, as `loadContent` has already checked it.
    if (!exchangeKey.empty()) section.getReportDefinition()->exchange().add(*this);
    return errors::none;
}

ErrorNumber RDTextObject::loadArchive(CArchive& archive) {
    constexpr WORD withLineLimit = 0x0501;
    // The base class must read its part of the archive first; its result is handed to `fields`.
    ArchiveFields fields(archive, RDReportObject::loadArchive(archive));
    const WORD version = fields.version(withLineLimit);
    fields.part(*content_);
    fields.skip16();
    fields.int16(suppressIfDuplicated_);
    // Older archives lack these two values, so the members keep what they had: `false` and no
    // limit in a new object.
    if (version >= withLineLimit) {
        fields.int16(suppressBlankFieldLines_);
        fields.int16(maxNumberOfLines_);
    }
    return fields.error();
}

ErrorNumber RDTextObject::writeGeometry(TslvStream& stream) const {
    const bool isPlain = isPlainText();
    if (ErrorNumber error =
            saveRecord(stream, isPlain ? plainTextPage : textWithFieldsPage, [this](RecordFields& record) {
                record.fail(RDReportObject::writeGeometry(record.stream()));
                record.spareString();
                CString name = const_cast<RDTextObject*>(this)->getName();
                record.string(name);
            })) {
        return error;
    }
    // Plain text is complete with this one record. Text with fields goes on with its lines and an
    // end mark.
    if (!isPlain) return errors::none;
    CountedPtr<const RDTextLayout> layout;
    if (ErrorNumber error = getLayout(layout)) return error;
    // `getLayout` reports no error when it has no printer or layouter, so the missing lines become
    // an error here.
    if (!layout) return setError(printerFailed);
    if (ErrorNumber error = layout->writePageRecords(stream)) return error;
    return saveMark(stream, endOfTextPage);
}

}  // namespace varnock
