/*
 * Creates, saves and loads the text objects that stand in a grid. In a stream, such a text is an
 * outer record around the usual text record, then its paragraphs, then an end mark, and loading
 * must follow the same order. Saving and loading share `fields` for the inner record, which also
 * carries the paragraph count that loading needs before it can read the content. Older archives
 * take a separate path.
 */
#include "model/grids/grid_text_object.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDTextObjectInCrossTab, RDTextObject)

namespace {

constexpr RecordKind textCellRecord{.tag = 167, .width = LengthWidth::four};
constexpr WORD endOfTextCell = 168;

}  // namespace

// `object` is cleared first and set only at the end, so it is null after any failure. A model
// without a font and colour still passes on its alignment and border, while the font comes from
// the report's defaults and the colour is 0. Without a model font or a report, creation fails.
ErrorNumber RDTextObjectInCrossTab::create(RDSection& section, const CString& text, RDGridObject& grid,
                                           const RDReportObject* model,
                                           std::unique_ptr<RDTextObjectInCrossTab>& object) {
    object.reset();
    const RDReportDefinition* report = section.getReportDefinition();
    const RDFontColour* looks = model ? model->getFontColour() : nullptr;
    LogicalFont* font = looks    ? looks->font.get()
                        : report ? getDefaultObjectFont(*report->getFontCache(), object_font::text)
                                 : nullptr;
    if (!font) return failWithoutFont();
    auto made =
        std::make_unique<RDTextObjectInCrossTab>(&section, text, font, looks ? looks->colour : 0, grid);
    if (model) {
        made->setHorAlignment(model->getObjectFormat().horAlignment);
        if (ErrorNumber error = made->setBorderFormat(model->getBorderFormat())) return error;
    }
    object = std::move(made);
    return errors::none;
}

// Chosen anew at each call, so the kind follows the present content. The two differ only in their
// fourth value, and both are static so that the returned reference stays valid.
const ReportObjectKind& RDTextObjectInCrossTab::kind() const {
    static constexpr ReportObjectKind plain{ReportObjectRecord::none, 2, 13, 28, u"", 25221, u"FormattedText",
                                            &host_id::textObjectClass};
    static constexpr ReportObjectKind withFields{
        ReportObjectRecord::none, 2, 13, 27, u"", 25221, u"FormattedText", &host_id::textObjectClass};
    return isPlainText() ? plain : withFields;
}

ErrorNumber RDTextObjectInCrossTab::save(TslvStream& stream) const {
    auto paragraphCount = static_cast<WORD>(content().paragraphs().size());
    // The count is stored as a WORD. With 65,536 paragraphs it would wrap to 0, so the comparison
    // fails the save before anything is written.
    if (paragraphCount != content().paragraphs().size()) return setError(errors::notSupported);
    if (ErrorNumber error = saveRecord(stream, textCellRecord, [&](RecordFields& record) {
            record.record(textObjectRecord, [&](RecordFields& inner) {
                // `fields` also fills the object when loading and therefore isn't const.
                const_cast<RDTextObjectInCrossTab&>(*this).fields(inner, paragraphCount);
            });
        })) {
        return error;
    }
    if (ErrorNumber error = saveContent(stream)) return error;
    return saveMark(stream, endOfTextCell);
}

ErrorNumber RDTextObjectInCrossTab::createFromRecords(TslvStream& stream, RDGridObject& grid,
                                                      std::unique_ptr<RDTextObjectInCrossTab>& object) {
    return read(grid, object, [&](RDTextObjectInCrossTab& made, RDSection& section) -> ErrorNumber {
        // Filled by the inner record, then tells `loadContent` how many paragraphs follow.
        WORD paragraphCount = 0;
        if (ErrorNumber error = loadRecord(stream, textCellRecord, [&](RecordFields& record) {
                record.record(textObjectRecord,
                              [&](RecordFields& inner) { made.fields(inner, paragraphCount); });
            })) {
            return error;
        }
        if (ErrorNumber error = made.loadContent(stream, section, paragraphCount)) return error;
        return loadMark(stream, endOfTextCell);
    });
}

// The base class reads its part first, followed by a version, which isn't used here, and the
// reference to the grid.
ErrorNumber RDTextObjectInCrossTab::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDTextObject::loadArchive(archive));
    fields.version();
    fields.reference(grid_);
    return fields.error();
}

}  // namespace varnock
