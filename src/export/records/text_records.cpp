// Creates the records of fonts and texts, both for the report's description and for values.
#include "export/records/format_records.h"
#include "export/records/record_builder.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// Turns fonts, runs, fields and paragraphs into records that point to each other. A text is built
// in order: `beginParagraph` closes the paragraph before it, runs and fields then collect in
// `elements_`, and `finish` closes the last paragraph and ties them all to one text record. The
// records created here live in the arena, so `clear` ends their use.
LOGFONTW descriptionOfFont(const LogicalFont& font) {
    LOGFONTW description;
    font.toLogFont(description, false);
    return description;
}

}  // namespace

const RDFontColour* designedFontOf(const RecordOrigin& origin) {
    const RDParagraphElement* element = origin.element;
    // Takes the text's first element if the origin names none. An empty text has none either, and
    // falls back to the object's own font.
    if (!element && origin.object->isTextObject())
        element = static_cast<RDTextObject*>(origin.object)->content().firstElement();
    return element ? &element->fontColour() : origin.object->getFontColour();
}

// Members are initialised in the order of their declaration, so the class must declare
// `description` before `handle`, which is created from it.
ExportFonts::Font::Font(LogicalFont& logical)
    : font(&logical), description(descriptionOfFont(logical)), handle(DeviceFont::create(description)) {}

void ExportFonts::fill(ExportFontRecord& record, const RDFontColourInstance& fontColour) {
    static_assert(sizeof record.font == sizeof(LOGFONTW));
    constexpr LONG defaultSize = 200;
    record.colour = fontColour.colour;
    record.sizeInTwips = fontColour.font ? fontColour.font->size() : defaultSize;
    record.font = {};
    record.fontHandle = 0;
    if (!fontColour.font) return;
    // Creates the description and the handle only at the first use of a font object. The record
    // gets the bare handle, so it must not outlast the entry in `fonts_`.
    const Font& font = fonts_.try_emplace(fontColour.font.get(), *fontColour.font).first->second;
    std::memcpy(&record.font, &font.description, sizeof record.font);
    record.fontHandle = font.handle.get();
}

void TextRecordBuilder::clear() {
    paragraphs_.clear();
    elements_.clear();
    arena_.clear();
}

void TextRecordBuilder::beginParagraph(const ParagraphFormat& format) {
    endParagraph(false);
    auto& paragraph = *paragraphs_.emplace_back(&arena_.make<ExportParagraphRecord>());
    const auto upToFive = [](auto number) {
        // The cast makes negative numbers large, so one comparison covers both ends: 3 stays 3,
        // while 6 and -1 (4294967295) become 0.
        return static_cast<WORD>(static_cast<DWORD>(number) <= 5 ? static_cast<DWORD>(number) : 0);
    };
    paragraph.alignment = upToFive(format.alignment());
    paragraph.firstLineIndent = static_cast<WORD>(format.firstLineIndent);
    paragraph.leftIndent = static_cast<WORD>(format.leftIndent);
    paragraph.rightIndent = static_cast<WORD>(format.rightIndent);
    arena_.makeList(paragraph.tabStopCount, paragraph.tabStops, format.tabStops(),
                    [&](const RDTabStop& stop) {
                        auto& record = arena_.make<ExportTabStopRecord>();
                        record.position = static_cast<WORD>(stop.position);
                        record.alignment = upToFive(stop.alignment);
                        return &record;
                    });
}

void TextRecordBuilder::addRun(TextView text, const RDFontColourInstance& fontColour,
                               const RecordOrigin& origin) {
    auto& font = arena_.make<ExportFontRecord>(origin);
    fonts_.fill(font, fontColour);
    font.colourFormula = formulaTextOf(fontColour, ConditionId::fontColour, arena_);
    auto& run = arena_.make<ExportTextRunRecord>(origin);
    run.font = &font;
    run.text = arena_.copy(text);
    addElement(false, &run);
}

// Keeps the pointer without a copy, so the field's record must live as long as the text's records.
void TextRecordBuilder::addField(const ExportFieldValueRecord& field) {
    addElement(true, &field);
}

// `isField` alone tells which type `element` points to; `endParagraph` casts by it.
void TextRecordBuilder::addElement(bool isField, const void* element) {
    auto& record = arena_.make<ExportTextElementRecord>(originOf(element));
    record.isField = isField;
    record.element = element;
    elements_.push_back(&record);
}

// Unless the paragraph is the last, adds its line break: a final run "Total" is replaced by a new
// run "Total\n", so the count stays the same. After a field, an extra run with just "\n" follows
// in the field's font. A paragraph without elements gets no line break.
void TextRecordBuilder::endParagraph(bool isLast) {
    if (paragraphs_.empty()) return;
    if (!isLast && !elements_.empty()) {
        const ExportTextElementRecord& last = *elements_.back();
        auto& run = arena_.make<ExportTextRunRecord>(originOf(&last));
        if (last.isField) {
            run.font = static_cast<const ExportFieldValueRecord*>(last.element)->font;
        } else {
            run = *static_cast<const ExportTextRunRecord*>(last.element);
            elements_.pop_back();
        }
        run.text = arena_.copy(run.text ? run.text : u"", u"\n");
        addElement(false, &run);
    }
    ExportParagraphRecord& paragraph = *paragraphs_.back();
    arena_.makeList(paragraph.elementCount, paragraph.elements, elements_, std::identity());
    elements_.clear();
}

ExportTextRecord& TextRecordBuilder::finish(RDReportObject& object) {
    endParagraph(true);
    auto& record = arena_.make<ExportTextRecord>({.object = &object});
    arena_.makeList(record.paragraphCount, record.paragraphs, paragraphs_, std::identity());
    // Empties only the list, not the arena, so the returned record stays valid while the next text
    // is built.
    paragraphs_.clear();
    if (object.isTextObject()) {
        const auto& text = static_cast<const RDTextObject&>(object);
        record.suppressIfDuplicated = text.getSuppressIfDuplicated();
        record.suppressBlankFieldLines = text.getSuppressBlankFieldLines();
    }
    return record;
}

}  // namespace varnock
