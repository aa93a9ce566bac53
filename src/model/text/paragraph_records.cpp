// Texts in report files: each paragraph, tab stop and element is a record, followed by the records of its
// parts.
#include <algorithm>

#include "fields/formats/default_formats.h"
#include "fields/manager/field_manager.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "model/text/text_content.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// One byte is enough for the length here, because the record holds only a few numbers. Tab stops
// and elements follow as records of their own, and the end mark closes the group.
constexpr RecordKind paragraphRecord{.tag = 192, .width = LengthWidth::one};
constexpr WORD paragraphEnd = 193;
// The record contains the text itself, which may be longer than the 65535 bytes that a two-byte
// length can count.
constexpr RecordKind textRecord{.tag = 194, .width = LengthWidth::four};
constexpr WORD textEnd = 195;
// The record's length needs two bytes, because the record contains the field's name, which may be long.
constexpr RecordKind fieldRecord{.tag = 196, .width = LengthWidth::two};
constexpr WORD fieldEnd = 197;
constexpr RecordKind tabStopRecord{.tag = 202, .width = LengthWidth::one};

// Replaces the line breaks in texts of old files by blanks, because elements never contain line breaks. A
// single CR or LF at the very end is only removed.
CString withoutLineBreaks(const CString& text) {
    if (text.findOneOf(u"\r\n") < 0) return text;
    CString clean;
    TextView rest = text;
    while (!rest.empty()) {
        // Without another line break `find_first_of` returns the largest size, and `min` then
        // takes the whole rest.
        const std::size_t length = std::min(rest.find_first_of(u"\r\n"), rest.size());
        clean += rest.substr(0, length);
        rest.remove_prefix(length);
        // Stops when nothing or one last break is left. "a\nb\n" gives "a", a blank and "b", and
        // then ends here, so the last LF leaves no blank behind.
        if (rest.size() <= 1) break;
        clean += u' ';
        rest.remove_prefix(newlineLength(rest));
    }
    return clean;
}

}  // namespace

// --- Elements

ErrorNumber RDParagraphElement::read(TslvStream& stream, RDReportDefinition& report,
                                     std::unique_ptr<RDParagraphElement>& element) {
    WORD tag = 0;
    element.reset();
    // Only peeks, because `load` reads the record from its tag onwards.
    if (ErrorNumber error = stream.peekNextTag(tag)) return error;
    if (tag == textRecord.tag) {
        element = std::make_unique<RDTextElement>();
    } else if (tag == fieldRecord.tag) {
        element = std::make_unique<RDFieldElement>();
    } else {
        return setError(errors::notSupported);
    }
    const ErrorNumber error = element->load(stream, report);
    const bool hasLostField =
        element->isField() && !static_cast<RDFieldElement&>(*element).getFieldDefinition();
    // A field that the report lacks gives null without an error. `load` has by then read up to the
    // end mark, so the caller can go on with the next element.
    if (error || hasLostField) element.reset();
    return error;
}

// Scales the font of a text from an old file to `multiplyFontSize` percent if the settings ask for it.
void RDParagraphElement::scaleFont(RDReportDefinition& report) {
    constexpr double maxFontSize = 32760;
    if (!report.use70TextCompatibility || !font()) return;
    FontStyle style = font()->style();
    // With `multiplyFontSize` at 50, a size of 240 becomes 120. The lower bound keeps a tiny font
    // from reaching size 0, and the cast drops any fraction.
    style.size = static_cast<LONG>(std::clamp(report.multiplyFontSize * 0.01 * style.size, 1.0, maxFontSize));
    LogicalFont* scaled =
        report.getFontCache()->getFont(font()->getFaceName(), font()->getFamily(), font()->getPitch(), style);
    // If the cache has no such font, the text keeps its unscaled one.
    if (scaled) setFont(scaled);
}

ErrorNumber RDParagraphElement::loadFontColour(TslvStream& stream, RDReportDefinition& report) {
    constexpr WORD presentTexts = 8;
    if (ErrorNumber error = fontColour_.load(stream, *report.getFieldManager(), *report.getFontCache()))
        return error;
    const RDReportDocument* document = report.document();
    // Scales only for a document whose major version is below 8. Without a document the version is
    // unknown and the font stays as it was stored. Elements from an archive don't pass through
    // here; `finishArchive` scales them.
    if (document && document->version.major < presentTexts) scaleFont(report);
    return errors::none;
}

ErrorNumber RDParagraphElement::loadArchive(CArchive& archive) {
    // The base class reads its part of the archive before `fields` is set up, and its result is
    // handed on. The derived classes chain their calls in the same way, so the order of these
    // parts is fixed.
    ArchiveFields fields(archive, CZObjectWithDependencies::loadArchive(archive));
    fields.version();
    fields.skipObject();
    fields.part(fontColour_);
    return fields.error();
}

ErrorNumber RDTextElement::save(TslvStream& stream) const {
    if (ErrorNumber error = saveRecord(stream, textRecord, [this](RecordFields& record) {
            // The cast is needed because RecordFields also serves loading and so takes its values
            // by non-const reference.
            auto& self = const_cast<RDTextElement&>(*this);
            record.string(self.text_);
            record.int32(self.characterSpacing);
        })) {
        return error;
    }
    // Saves the stored font and colour, not those from `fontColour()`, so that changes a host has
    // made for the current record don't get into the file.
    if (ErrorNumber error = storedFontColour().save(stream)) return error;
    return saveMark(stream, textEnd);
}

ErrorNumber RDTextElement::load(TslvStream& stream, RDReportDefinition& report) {
    if (ErrorNumber error = loadRecord(stream, textRecord, [this](RecordFields& record) {
            record.string(text_);
            // A record may end here. The character spacing then keeps its default of 0.
            record.whileBytesRemain();
            record.int32(characterSpacing);
        })) {
        return error;
    }
    text_ = withoutLineBreaks(text_);
    if (ErrorNumber error = loadFontColour(stream, report)) return error;
    return loadMark(stream, textEnd);
}

ErrorNumber RDTextElement::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDParagraphElement::loadArchive(archive));
    fields.version();
    fields.string(text_);
    text_ = withoutLineBreaks(text_);
    return fields.error();
}

ErrorNumber RDFieldElement::save(TslvStream& stream) const {
    if (ErrorNumber error = saveRecord(stream, fieldRecord, [this](RecordFields& record) {
            StoredFieldReference field(field_.get());
            field.fields(record);
            record.spare32();
            record.int32(const_cast<RDFieldElement&>(*this).characterSpacing);
        })) {
        return error;
    }
    if (ErrorNumber error = storedFontColour().save(stream)) return error;
    {
        // `saved` gets the type of the field's values, or `none` without a field, and lives only
        // while the format is written. Like the font and colour, the format is the stored one and
        // not that of the current record.
        const SavedFormat saved(format_, field_ ? field_->valueType() : ValueType::none);
        if (ErrorNumber error = format_.save(stream)) return error;
    }
    return saveMark(stream, fieldEnd);
}

ErrorNumber RDFieldElement::load(TslvStream& stream, RDReportDefinition& report) {
    StoredFieldReference stored;
    // The reference is only read here and resolved further down, after the font, colour and
    // format, because those follow in the stream whether or not the field exists.
    if (ErrorNumber error = loadRecord(stream, fieldRecord, [&](RecordFields& record) {
            stored.fields(record);
            record.spare32();
            record.whileBytesRemain();
            record.int32(characterSpacing);
        })) {
        return error;
    }
    if (ErrorNumber error = loadFontColour(stream, report)) return error;
    if (ErrorNumber error = format_.load(stream, *report.getFieldManager())) return error;
    RDFieldDefinition* field = nullptr;
    // Ignores a missing field: `read` then drops the element.
    stored.resolve(*report.getFieldManager(), field).ignore();
    // Comes after the loading of font, colour and format, because it compiles their conditions for
    // the field. The element has no field yet, so the loaded format isn't adapted to another type.
    setFieldDefinition(field);
    // Needs the field to be set, because the defaults depend on its value type.
    takeUsersFormat();
    return loadMark(stream, fieldEnd);
}

// Applies the defaults of this system to a format that uses them, because the file may come from another
// system.
void RDFieldElement::takeUsersFormat() {
    if (field_ && format_.common().useSystemDefaults)
        getDefaultFieldFormats().applySystemDefaults(format_, field_->valueType());
}

ErrorNumber RDFieldElement::loadArchive(CArchive& archive) {
    constexpr WORD laterSettings = 1282;
    ArchiveFields fields(archive, RDParagraphElement::loadArchive(archive));
    fields.version();
    RDFieldDefinition* field = nullptr;
    fields.reference(field);
    fields.part(format_);
    fields.side(laterSettings, [](ArchiveFields& more) { more.skip32(); });
    if (fields.error()) return fields.error();
    // Set only after the whole element has been read without error, since this compiles the
    // conditions that were just loaded.
    setFieldDefinition(field);
    takeUsersFormat();
    return errors::none;
}

void RDTabStop::fields(RecordFields& record) {
    record.int32(position);
    record.packed15(alignment);
}

ErrorNumber RDTabStop::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    fields.skipObject();
    fields.int32(position);
    fields.int16(alignment);
    return fields.error();
}

// --- Paragraphs

void RDParagraph::fields(RecordFields& record, WORD& tabStopCount, WORD& elementCount) {
    record.int32(format.leftIndent);
    record.int32(format.rightIndent);
    record.int32(format.firstLineIndent);
    // The local variable serves both directions. When saving, it carries the current value to the
    // record and the call below changes nothing; when loading, `setAlignment` turns a stored
    // `standard` into `left`.
    QVAlignment alignment = format.alignment();
    record.packed15(alignment);
    format.setAlignment(alignment);
    record.int16(tabStopCount);
    record.int16(elementCount);
    // The line spacing and the direction may be absent from a record. The format then keeps its
    // defaults of one line and left to right.
    record.whileBytesRemain();
    record.packed15(format.lineSpacingType);
    record.int32(format.lineSpacing);
    // A multiple of 0 would give lines without height, so it is read as one line, which is 65536.
    // Exact spacings in twips are left alone, and saving never alters the format.
    if (record.loading() && format.lineSpacingType == LineSpacingType::multiple && format.lineSpacing == 0) {
        format.lineSpacing = ParagraphFormat::oneLine;
    }
    record.packed15(format.rightToLeft);
}

ErrorNumber RDParagraph::save(TslvStream& stream) const {
    auto tabStopCount = static_cast<WORD>(format.tabStops().size());
    auto elementCount = static_cast<WORD>(elements_.size());
    // The record has 16 bits for each count. 65536 elements would be cast to 0, so the sizes are
    // compared before anything is written.
    if (tabStopCount != format.tabStops().size() || elementCount != elements_.size()) {
        return setError(errors::notSupported);
    }
    if (ErrorNumber error = saveRecord(stream, paragraphRecord, [&](RecordFields& record) {
            const_cast<RDParagraph&>(*this).fields(record, tabStopCount, elementCount);
        })) {
        return error;
    }
    for (const RDTabStop& stop : format.tabStops()) {
        if (ErrorNumber error = saveRecord(stream, tabStopRecord, stop)) return error;
    }
    for (const auto& element : elements_) {
        if (ErrorNumber error = element->save(stream)) return error;
    }
    return saveMark(stream, paragraphEnd);
}

ErrorNumber RDParagraph::load(TslvStream& stream) {
    WORD tabStopCount = 0;
    WORD elementCount = 0;
    if (ErrorNumber error = loadRecord(stream, paragraphRecord, [&](RecordFields& record) {
            fields(record, tabStopCount, elementCount);
        })) {
        return error;
    }
    std::vector<RDTabStop> tabStops;
    // The counts from the record alone tell how many records to read, first all tab stops and then
    // the elements, in the order in which `save` writes them.
    for (; tabStopCount > 0; --tabStopCount) {
        if (ErrorNumber error = loadRecord(stream, tabStopRecord, tabStops.emplace_back())) return error;
    }
    // The file's order needn't be trusted to be sorted, because `setTabStops` sorts the stops, and
    // `findTabStop` relies on that.
    format.setTabStops(std::move(tabStops));
    for (; elementCount > 0; --elementCount) {
        std::unique_ptr<RDParagraphElement> element;
        if (ErrorNumber error = RDParagraphElement::read(stream, *report_, element)) return error;
        // Uses `insert` rather than `addElement`, so neighbouring runs stay separate as they were
        // stored. A dropped field still counts as one of the `elementCount` records.
        if (element) insert(elements_.size(), std::move(element));
    }
    return loadMark(stream, paragraphEnd);
}

ErrorNumber RDParagraph::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObjectWithDependencies::loadArchive(archive));
    fields.version();
    fields.skipObject();
    // Elements are collected here first and join the paragraph only once everything has been read
    // without error. The indents and the alignment are set at once, even if a later part fails.
    std::vector<std::unique_ptr<RDParagraphElement>> elements;
    fields.objects(elements);
    fields.int32(format.leftIndent);
    fields.int32(format.rightIndent);
    fields.int32(format.firstLineIndent);
    std::vector<std::unique_ptr<RDTabStop>> archivedStops;
    fields.objects(archivedStops);
    QVAlignment alignment = QVAlignment::left;
    fields.int16(alignment);
    format.setAlignment(alignment);
    if (fields.error()) return fields.error();
    for (auto& element : elements) {
        // Tests for null before looking at the kind. A field element without its field is left
        // out, as when loading from a stream.
        const bool isWhole =
            element && (!element->isField() || static_cast<RDFieldElement&>(*element).getFieldDefinition());
        if (isWhole) insert(elements_.size(), std::move(element));
    }
    std::vector<RDTabStop> tabStops;
    for (const auto& stop : archivedStops) {
        if (stop) tabStops.push_back(*stop);
    }
    format.setTabStops(std::move(tabStops));
    return errors::none;
}

void RDParagraph::finishArchive(RDReportDefinition& report) {
    // Paragraphs from an archive may have been created without a report, so they get it here.
    report_ = &report;
    for (const auto& element : elements_) {
        element->fontColour().takeArchivedFont(*report.getFontCache());
        // Must follow `takeArchivedFont`, because `scaleFont` does nothing for an element without
        // a font.
        element->scaleFont(report);
    }
}

// --- Whole texts

ErrorNumber RDTextContent::save(TslvStream& stream) const {
    // Writes no count of the paragraphs. `load` expects it as an argument, so the caller has to
    // store it.
    for (const auto& paragraph : paragraphs_) {
        if (ErrorNumber error = paragraph->save(stream)) return error;
    }
    return errors::none;
}

ErrorNumber RDTextContent::load(TslvStream& stream, RDReportDefinition& report, WORD paragraphCount) {
    for (; paragraphCount > 0; --paragraphCount) {
        auto paragraph = std::make_unique<RDParagraph>(&report);
        if (ErrorNumber error = paragraph->load(stream)) return error;
        // A paragraph joins the text only when it has loaded completely. After an error, those
        // before it remain.
        appendParagraph(std::move(paragraph));
    }
    return errors::none;
}

ErrorNumber RDTextContent::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    std::vector<std::unique_ptr<RDParagraph>> paragraphs;
    fields.objects(paragraphs);
    if (fields.error()) return fields.error();
    for (auto& paragraph : paragraphs) {
        if (paragraph) appendParagraph(std::move(paragraph));
    }
    return errors::none;
}

void RDTextContent::finishArchive(RDReportDefinition& report) {
    // Must run after `loadArchive`, as it reaches only paragraphs that have already been appended.
    for (const auto& paragraph : paragraphs_) paragraph->finishArchive(report);
}

}  // namespace varnock
