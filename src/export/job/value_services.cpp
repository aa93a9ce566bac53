// Services for the values of fields, both unformatted and formatted.
#include "export/job/export_services.h"
#include "export/records/format_records.h"
#include "fields/formats/default_formats.h"
#include "format/objects/field_value.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

bool isZeroValue(ValueType type, const void* value) {
    if (isIntegerType(type)) {
        const auto* bytes = static_cast<const BYTE*>(value);
        return std::all_of(bytes, bytes + storedLength(type), [](BYTE byte) { return byte == 0; });
    }
    double number;
    std::memcpy(&number, value, sizeof number);
    return number == 0;
}

RDFieldElement* fieldElementOf(const RecordOrigin& origin) {
    return origin.element && origin.element->isField() ? static_cast<RDFieldElement*>(origin.element)
                                                       : nullptr;
}

}  // namespace

ExportServices::ShownValue::ShownValue(const RecordOrigin& given, RecordCursor& at)
    : origin(given),
      cursor(at),
      field(fieldElementOf(given) ? fieldElementOf(given)->getFieldDefinition()
                                  : given.object->getFieldDefinition()),
      format(fieldElementOf(given) ? &fieldElementOf(given)->fieldFormat() : given.object->getFieldFormat()),
      type(!field || isMemoType(field->recordValueType()) ? ValueType::string : field->recordValueType()) {
    if (!format) format = getDefaultFieldFormats().getFormat(ValueType::string);
}

ExportServices::ShownValue& ExportServices::ShownValue::fetch(CString& name) {
    const void* fetched = nullptr;
    // Skips the cells of a grid, which have no value in a record.
    if (field && !isBlobOrGraphicType(type) && !origin.object->isInGrid()) {
        orThrow(readFieldValue(*field, *format, cursor, name, fetched));
    }
    setValue(fetched);
    return *this;
}

CountedPtr<const RDFieldFormatInstance> ExportServices::ShownValue::evaluateFormat() {
    CountedPtr<const RDFieldFormatInstance> evaluated;
    orThrow(format->evaluate(&cursor, context(), type, evaluated));
    return evaluated;
}

CountedPtr<const RDFontColourInstance> ExportServices::ShownValue::evaluateFont() {
    CountedPtr<const RDFontColourInstance> evaluated;
    if (const RDFontColour* own = designedFontOf(origin)) {
        orThrow(own->evaluate(&cursor, context(), origin.object->getReportDefinition()->getFontCache(),
                              evaluated));
    }
    return evaluated;
}

bool ExportServices::ShownValue::isSuppressed(const RDFieldFormatInstance& evaluated) const {
    if (!field || !value) return false;
    if (isNumericType(type)) {
        const RDNumericFieldFormatInstance* number =
            type == ValueType::currency ? evaluated.currency() : evaluated.number();
        if (number && number->suppressIfZero && isZeroValue(type, value)) return true;
    }
    if (!evaluated.common() || !evaluated.common()->suppressIfDuplicated) return false;
    bool isSame = false;
    orThrow(cursor.isSameAsShown(*field, origin.object->getSection(), isSame));
    return isSame;
}

ExportStatus ExportServices::getValue(const void* record, const void** value, std::int32_t* shown) {
    if (!record || !value || !originOf(record).object) return exportInvalid;
    ShownValue field(originOf(record), *cursor_);
    if (field.origin.object->isTextObject() && !field.field) {
        objectText_ = textOf(static_cast<RDTextObject&>(*field.origin.object)).getText(true);
        field.setValue(objectText_.c_str());
    } else {
        field.fetch(objectText_);
    }
    if (shown) *shown = !field.isSuppressed(*formatOf(field));
    *value = field.value;
    return exportDone;
}

ExportStatus ExportServices::getText(const void* record, const ExportFormattedValue** text,
                                     std::int32_t* shown) {
    const void* value = nullptr;
    if (const ExportStatus status = getValue(record, &value, nullptr); status != exportDone || !text)
        return exportInvalid;
    ShownValue field(originOf(record), *cursor_);
    field.setValue(value);
    const CountedPtr<const RDFieldFormatInstance> format = formatOf(field);
    if (shown) *shown = !field.isSuppressed(*format);
    return lendFormatted(field, *format, text);
}

template <class Apply>
ExportStatus ExportServices::formatValue(const void* record, const void* value, bool applies, Apply apply,
                                         const ExportFormattedValue** text) {
    if (!record || !text || !originOf(record).object) return exportInvalid;
    ShownValue field(originOf(record), *cursor_);
    field.setValue(value);
    const CountedPtr<const RDFieldFormatInstance> format = formatOf(field);
    if (!applies) return lendFormatted(field, *format, text);
    RDDefaultFieldFormats::copyTypeOptions(*format, appliedFormat_, field.type);
    apply(field.type);
    return lendFormatted(field, appliedFormat_, text);
}

void ExportServices::keepPlainText(ShownValue& shown, const RDStringFieldFormatInstance& format,
                                   QVAlignment alignment) {
    if (format.textFormat != TextFormat::standard) {
        plainText_ = interpretTextValue(shown, format, alignment).getText(true).view();
    } else {
        plainText_ = shown.value ? static_cast<ExportText>(shown.value) : u"";
    }
}

ExportStatus ExportServices::lendFormatted(ShownValue& shown, const RDFieldFormatInstance& format,
                                           const ExportFormattedValue** text) {
    ValueBox box;
    box.alignment = shown.origin.object->getObjectFormat().horAlignment;
    const bool isText = shown.type == ValueType::string;
    if (isText) keepPlainText(shown, *format.string(), box.alignment);
    // Formats texts without the formatter, which would cut long ones.
    const void* value = isText ? nullptr : shown.value;
    if (ErrorNumber error = formatter_.formatStoredValue(shown.type, value, format, box))
        return giveUp(error);
    const FormattedParts& parts = formatter_.parts();
    formattedValue_ = {
        .size = sizeof formattedValue_,
        .leadingFixedRoom = parts.leadingFixed.full.c_str(),
        .leadingFixed = parts.leadingFixed.shown.c_str(),
        .leadingSignIsInside = parts.leadingFixedSignInside,
        .leadingFill = u"",
        .leadingFloatingRoom = parts.leadingFloating.full.c_str(),
        .leadingFloating = parts.leadingFloating.shown.c_str(),
        .text = isText ? plainText_.c_str() : parts.text.c_str(),
        .alignment = static_cast<WORD>(formatter_.alignment() <= QVAlignment::right ? formatter_.alignment()
                                                                                    : QVAlignment::standard),
        .trailingFloatingRoom = parts.trailingFloating.full.c_str(),
        .trailingFloating = parts.trailingFloating.shown.c_str(),
        .trailingFill = u"",
        .trailingFixedRoom = parts.trailingFixed.full.c_str(),
        .trailingFixed = parts.trailingFixed.shown.c_str(),
        .trailingSignIsInside = parts.trailingFixedSignInside,
    };
    *text = &formattedValue_;
    return exportDone;
}

ExportStatus ExportServices::giveUp(ErrorNumber error) {
    fatalError_ = ensureCurrentError(error);
    job_.noteFailure(error);
    cursor_ = nullptr;
    return exportInvalid;
}

ExportStatus ExportServices::getObjectValue(const ExportFieldDescriptor* object, const void** value,
                                            std::int32_t* shown) {
    return getValue(object, value, shown);
}

ExportStatus ExportServices::getObjectText(const ExportFieldDescriptor* object,
                                           const ExportFormattedValue** text, std::int32_t* shown) {
    return getText(object, text, shown);
}

ExportStatus ExportServices::formatObjectValue(const ExportFieldDescriptor* object, std::int32_t applyFormat,
                                               std::int32_t, const void* value,
                                               const ExportFormattedValue** text) {
    const auto apply = [&](ValueType type) { applyValueRecord(object->valueFormat, appliedFormat_, type); };
    return formatValue(object, value, applyFormat, apply, text);
}

ExportStatus ExportServices::getElementValue(const ExportFieldValueRecord* field, const void** value,
                                             std::int32_t* shown) {
    return getValue(field, value, shown);
}

ExportStatus ExportServices::getElementText(const ExportFieldValueRecord* field,
                                            const ExportFormattedValue** text, std::int32_t* shown) {
    return getText(field, text, shown);
}

ExportStatus ExportServices::formatElementValue(const ExportFieldValueRecord* field, std::int32_t applyFormat,
                                                std::int32_t, const void* value,
                                                const ExportFormattedValue** text) {
    const auto apply = [&](ValueType type) { applyRecords(*field->formats, appliedFormat_, type); };
    return formatValue(field, value, applyFormat, apply, text);
}

}  // namespace varnock
