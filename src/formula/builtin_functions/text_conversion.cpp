#include "formula/builtin_functions/text_conversion.h"

#include "fields/formats/default_formats.h"
#include "fields/values/date_texts.h"
#include "fields/values/display_numbers.h"
#include "formula/errors/evaluation_errors.h"
#include "foundation/text/message_texts.h"

namespace varnock {

namespace {

const RDFieldFormat& defaultFormat(ValueType type) {
    return *getDefaultFieldFormats().getFormat(type);
}

ErrorNumber numberText(double engineNumber, const RDNumericFieldFormatInstance& format, CString& text) {
    FormattedParts parts;
    const ErrorNumber error = writeNumber(parts, engineNumber, format);
    if (!error) text = parts.joined();
    return error;
}

ErrorNumber booleanText(bool value, CString& text) {
    constexpr LONG firstWord = 20576;
    const auto type = static_cast<LONG>(defaultFormat(ValueType::boolean).boolean().outputType);
    return loadMessageText(firstWord + 2 * type + (value ? 1 : 0), text) ? errors::none
                                                                         : evaluationErrors::badCode;
}

}  // namespace

ErrorNumber valueToDisplayText(const FLValue& value, CString& text) {
    text.clear();
    switch (value.kind()) {
        case FLValueKind::number:
        case FLValueKind::integer:
            return numberText(value.engineNumber(), defaultFormat(ValueType::number).number(), text);
        case FLValueKind::currency:
            return numberText(value.engineNumber(), defaultFormat(ValueType::currency).currency(), text);
        case FLValueKind::boolean:
            return booleanText(value.truth(), text);
        case FLValueKind::date:
            return formatDate(text, value.day(), defaultFormat(ValueType::date).date());
        case FLValueKind::time:
            formatTime(text, value.seconds(), defaultFormat(ValueType::time).time());
            return errors::none;
        case FLValueKind::dateTime:
            return formatDateTime(text, value.day(), value.seconds(), defaultFormat(ValueType::dateTime));
        case FLValueKind::string:
            text = value.text();
            return errors::none;
        default:
            return evaluationErrors::badCode;
    }
}

}  // namespace varnock
