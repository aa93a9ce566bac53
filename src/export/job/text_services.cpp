// Services for texts with paragraphs and fonts: text objects, and values that contain rich text or HTML.
#include "export/job/export_services.h"
#include "format/jobs/paged_document.h"
#include "format/objects/record_text.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

bool isSameForEveryRecord(const RDTextObject& object) {
    bool isSame = !object.hasTemporaryState();
    object.content().forEachElement([&](const RDParagraphElement& element) {
        isSame &= !element.isField() && !element.fontColour().hasConditions();
    });
    return isSame;
}

}  // namespace

StyledText ExportServices::interpretTextValue(ShownValue& shown, const RDStringFieldFormatInstance& format,
                                              QVAlignment alignment) {
    ParagraphFormat paragraph;
    paragraph.setAlignment(alignment);
    paragraph.firstLineIndent = format.firstLineIndent;
    paragraph.leftIndent = format.leftIndent;
    paragraph.rightIndent = format.rightIndent;
    const CountedPtr<const RDFontColourInstance> font = fontOf(shown);
    const TextStyle style = font ? TextStyle{font->font, font->colour} : TextStyle();
    StyledText text;
    text.beginParagraph(paragraph, style, true);
    if (shown.value)
        text.appendInterpreted(static_cast<const char16_t*>(shown.value), format.textFormat, style,
                               *document_.reportDefinition());
    return text;
}

const StyledText& ExportServices::textOf(const RDTextObject& object) {
    std::optional<StyledText>& kept = keptFormats_[&object].text;
    if (kept && keepsFormatsOf(object)) return *kept;
    if (!environment_) environment_.emplace(*document_.reportDefinition());
    StyledText text;
    orThrow(buildRecordText(object, *cursor_, *environment_, text));
    return kept.emplace(std::move(text));
}

const ExportTextRecord& ExportServices::lendText(const StyledText& text, const RecordOrigin& origin) {
    textBuilder_.clear();
    for (const StyledParagraph& paragraph : text.paragraphs()) {
        textBuilder_.beginParagraph(paragraph.format);
        std::size_t start = 0;
        for (const auto& [end, style] : paragraph.spans) {
            textBuilder_.addRun(TextView(paragraph.text).substr(start, end - start),
                                RDFontColourInstance(style.font.get(), style.colour), origin);
            start = end;
        }
    }
    return textBuilder_.finish(*origin.object);
}

ExportStatus ExportServices::getTextObjectLayout(const ExportTextRecord* record,
                                                 const ExportTextRecord** text) {
    RDReportObject* origin = record ? originOf(record).object : nullptr;
    if (!text || !origin || !origin->isTextObject()) return exportInvalid;
    auto& object = static_cast<RDTextObject&>(*origin);
    *text =
        isSameForEveryRecord(object)
            ? static_cast<const ExportTextRecord*>(job_.session().records().describeObject(object).kindRecord)
            : &lendText(textOf(object), {.object = &object});
    return exportDone;
}

ExportStatus ExportServices::getTextLayout(const ExportFieldValueRecord* field, const ExportTextRecord** text,
                                           std::int32_t* shown) {
    if (!field || !text || !originOf(field).object) return exportInvalid;
    ShownValue value(originOf(field), *cursor_);
    if (value.type != ValueType::string || !value.field) return exportInvalid;
    const CountedPtr<const RDFieldFormatInstance> format = formatOf(value.fetch());
    if (shown) *shown = !value.isSuppressed(*format);
    const QVAlignment alignment = objectFormatOf(value)->horAlignment;
    *text = &lendText(interpretTextValue(value, *format->string(), alignment), value.origin);
    return exportDone;
}

}  // namespace varnock
