#include "fields/values/value_formatter.h"

#include <algorithm>
#include <optional>
#include <string>

#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/formats/default_formats.h"
#include "fields/formats/font_colour_format.h"
#include "fields/formats/object_format.h"
#include "fields/values/data_value.h"
#include "fields/values/date_texts.h"
#include "fields/values/display_numbers.h"
#include "fields/values/stored_parts.h"
#include "fields/values/value_marks.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

constexpr ErrorNumber notFormatted{30017};
constexpr ErrorNumber noBooleanWord{30020};
// The maximum length of a text that isn't wrapped. The rest is cut off.
constexpr LONG maxSingleTextLength = 32766;
constexpr LONG maxConvertedTextLength = 65534;

TextView readText(const void* value) noexcept {
    return value ? TextView(static_cast<const char16_t*>(value)) : TextView();
}

// Writes all values except texts and memos. `number` may differ from the field's own number format.
ErrorNumber writeValue(FormattedParts& parts, ValueType type, const void* value,
                       const RDFieldFormatInstance& format, const RDNumericFieldFormatInstance* number,
                       const NumberPlacement& placement) {
    if (isIntegerType(type)) {
        if (!number) return notFormatted;
        const StoredInteger whole = readStoredInteger(type, value);
        writeInteger(parts, whole.value, whole.isSigned, *number, placement);
        return errors::none;
    }
    switch (type) {
        case ValueType::number:
        case ValueType::currency:
            return number ? writeNumber(parts, readStored<double>(value), *number, placement) : notFormatted;
        case ValueType::boolean:
            if (!format.boolean()) return notFormatted;
            return format.boolean()->getWord(readStored<WORD>(value) != 0, parts.text)
                       ? errors::none
                       : setError(noBooleanWord);
        case ValueType::date:
            return format.date() ? formatDate(parts.text, readStored<LONG>(value), *format.date())
                                 : notFormatted;
        case ValueType::time:
            if (!format.time()) return notFormatted;
            formatTime(parts.text, readStored<LONG>(value), *format.time());
            return errors::none;
        case ValueType::dateTime:
            return format.date() && format.time() && format.dateTime()
                       ? formatDateTime(parts.text, readStored<LONG>(value), readStored<LONG>(value, 1),
                                        format)
                       : notFormatted;
        default:
            return notFormatted;
    }
}

const RDNumericFieldFormatInstance* numberFormatOf(ValueType type, const RDFieldFormatInstance& format) {
    return type == ValueType::currency ? format.currency() : format.number();
}

QVAlignment defaultAlignment(ValueType type) {
    return isNumericType(type) ? QVAlignment::right : QVAlignment::left;
}

// Whether the value is a total page count of -1, which means that the count isn't known yet.
bool isUnknownPageCount(const FormattedFieldObject& object, const void* value) {
    return object.field && value && object.field->getSpecialVarType() == QVSpecialVarType::totalPageCount &&
           storedLength(object.value->valueType()) == sizeof(LONG) && readStored<LONG>(value) == -1;
}

// Whether a cross-tab shows the field's counts as percentages. These are whole numbers, like the counts.
bool isCountPercentage(const RDFieldDefinition* field) {
    const auto* summary = objectCast<const RDSummaryFieldDefinition>(field);
    return summary && summary->crossTabPercentageKind() != 0 && isCount(summary->operation());
}

CString missingTimeText(const RDTimeFieldFormatInstance& format) {
    return format.timeBase == TimeBase::twelveHours ? u"12:00:00 " + format.amString : CString(u"0:00:00");
}

// Returns the date as users type it or, with `defaultDateForm`, in its default format.
CString dateText(LONG day, DWORD flags) {
    if (day == noDay) return u"0/0/0";
    CString text;
    const ErrorNumber error =
        flags & valueTextFlag::defaultDateForm
            ? formatDate(text, day, getDefaultFieldFormats().getFormat(ValueType::date)->date())
            : formatNumericShortDate(text, day);
    return error ? CString() : text;
}

CString timeText(LONG seconds, ValueType type) {
    const RDTimeFieldFormatInstance& format = getDefaultFieldFormats().getFormat(type)->time();
    if (seconds == noTime) return missingTimeText(format);
    CString text;
    formatTime(text, seconds, format);
    return text;
}

}  // namespace

bool formatValueToText(ValueType type, const void* value, CString& text, DWORD flags) {
    if (!value) {
        text.clear();
        return true;
    }
    switch (type) {
        case ValueType::string:
            text = readText(value).substr(0, maxConvertedTextLength);
            return true;
        case ValueType::date:
            text = dateText(readStored<LONG>(value), flags);
            return true;
        case ValueType::time:
            text = timeText(readStored<LONG>(value), type);
            return true;
        case ValueType::dateTime:
            text =
                dateText(readStored<LONG>(value), flags) + u" " + timeText(readStored<LONG>(value, 1), type);
            return true;
        default:
            break;
    }
    const RDFieldFormatInstance* format = getDefaultFieldFormats().getFormat(type);
    if (!format || isMemoType(type)) return false;
    const RDNumericFieldFormatInstance* number = numberFormatOf(type, *format);
    std::optional<RDNumericFieldFormatInstance> fitted;
    if ((flags & valueTextFlag::allDecimals) && (type == ValueType::number || type == ValueType::currency)) {
        number = &fitted.emplace(*number);
        fitDecimalsToValue(*fitted, readStored<double>(value));
    }
    FormattedParts parts;
    if (writeValue(parts, type, value, *format, number, {})) return false;
    CString written = parts.joined();
    if (written.empty()) return false;
    if (written.find(u'\u00A0') >= 0) written.replace(u"\u00A0", u" ");
    text = std::move(written);
    return true;
}

ValueFormatter::ValueFormatter() = default;
ValueFormatter::~ValueFormatter() = default;

ErrorNumber ValueFormatter::formatValue(ValueType type, DSFieldDataValue& value,
                                        const RDFieldFormatInstance& format, ValueBox& box) {
    const void* stored = nullptr;
    if (ErrorNumber error = value.getValue(stored)) return setError(notFormatted, error);
    return formatStoredValue(type, stored, format, box);
}

ErrorNumber ValueFormatter::formatStoredValue(ValueType type, const void* value,
                                              const RDFieldFormatInstance& format, ValueBox& box) {
    return formatWith(type, value, format, numberFormatOf(type, format), box);
}

ErrorNumber ValueFormatter::formatWith(ValueType type, const void* value, const RDFieldFormatInstance& format,
                                       const RDNumericFieldFormatInstance* number, ValueBox& box) {
    fontColour_ = box.fontColour;
    alignment_ = box.alignment == QVAlignment::standard ? defaultAlignment(type) : box.alignment;
    canGrow_ = box.canGrow;
    allowClipping_ = true;
    needsAllCharacters_ = needsAllCharacters(type);
    isDrawable_ = true;
    parts_.clearSymbols();
    layout_.lines.clear();
    layout_.continues = false;
    if (type == ValueType::string || type == ValueType::persistentMemo) {
        const ErrorNumber error = layoutStringLines(readText(value), format, box);
        return error ? setError(notFormatted, error) : errors::none;
    }
    // Empties the text, because `writeValue` writes nothing for a missing date or time.
    if (!value || !isNumericType(type)) parts_.text.truncate(0);
    if (value) {
        if (ErrorNumber error =
                writeValue(parts_, type, value, format, number, {alignment_, box.showCurrencySymbol})) {
            return error == notFormatted ? setError(notFormatted) : setError(notFormatted, error);
        }
        allowClipping_ = !staysWhole(type, format);
    }
    const bool hasBox = box.size.cx != 0 || box.size.cy != 0;
    if (fontColour_ && fontColour_->font && canGrow_ && hasBox) {
        box.size.cy = std::max(box.size.cy, fontColour_->font->height());
    }
    return errors::none;
}

ErrorNumber ValueFormatter::formatSimple(ValueType type, DSFieldDataValue& value,
                                         const RDFieldFormatInstance& format) {
    ValueBox box;
    return formatValue(type, value, format, box);
}

ErrorNumber ValueFormatter::formatForFieldElement(CZDrawContext* context, const RDFieldDefinition& field,
                                                  DSFieldDataValue& value,
                                                  const RDFieldFormatInstance& format,
                                                  bool showCurrencySymbol) {
    ValueBox box;
    box.context = context;
    box.showCurrencySymbol = showCurrencySymbol;
    return formatValue(field.valueType(), value, format, box);
}

ErrorNumber ValueFormatter::formatForFieldObject(const FormattedFieldObject& object, ValueBox& box) {
    const RDReportObjectFormatInstance& objectFormat = *object.objectFormat;
    isDrawable_ = false;
    if (!objectFormat.visible || !object.value) return errors::none;
    const void* value = nullptr;
    if (ErrorNumber error = object.value->getValue(value)) return setError(notFormatted, error);
    if (isUnknownPageCount(object, value)) return errors::none;

    rotation_ = objectFormat.rotation;
    box.alignment = objectFormat.horAlignment;
    box.canGrow = objectFormat.canGrow;
    const ValueType type = object.field ? object.field->valueType() : object.value->valueType();
    const RDNumericFieldFormatInstance* number = numberFormatOf(type, *object.format);
    std::optional<RDNumericFieldFormatInstance> whole;
    if (number && type != ValueType::currency && isCountPercentage(object.field)) {
        number = &whole.emplace(*number);
        whole->setDecimalPlaces(0);
    }
    if (ErrorNumber error = formatWith(type, value, *object.format, number, box)) return error;
    if (object.showsDisplayString) {
        parts_.clearSymbols();
        layout_.lines.clear();
        parts_.text = objectFormat.displayString;
        allowClipping_ = allowClipping_ || std::ranges::none_of(parts_.text, isAsciiDigit);
    }
    return errors::none;
}

ErrorNumber ValueFormatter::formatSampleValue(ValueType type, DWORD valueLength, ValueBox& box) {
    constexpr double sampleNumber = -5555555.555555556;
    constexpr DWORD maxSampleLength = 40;
    constexpr DWORD memoSample = 254;
    const auto text = [&](DWORD length) {
        return formatStoredValue(ValueType::string, std::u16string(length, u'X').c_str(),
                                 *getDefaultFieldFormats().getFormat(ValueType::string), box);
    };
    const auto sample = [&](ValueType sampleType, const auto& value) {
        return formatStoredValue(sampleType, &value, *getDefaultFieldFormats().getFormat(sampleType), box);
    };
    const LONG day = makeDayNumber(1999, 3, 1);
    const LONG seconds = makeTimeSeconds(13, 23, 45);
    const DWORD characters = valueLength / sizeof(char16_t);
    switch (type) {
        case ValueType::int8s:
        case ValueType::int8u:
            return sample(ValueType::int8s, std::int8_t{-55});
        case ValueType::int16s:
        case ValueType::int16u:
            return sample(ValueType::int16s, std::int16_t{-5555});
        case ValueType::int32s:
        case ValueType::int32u:
            return sample(ValueType::int32s, LONG{-5555555});
        case ValueType::number:
        case ValueType::currency:
            return sample(type, sampleNumber);
        case ValueType::boolean:
            return sample(type, WORD{1});
        case ValueType::date:
            return sample(type, day);
        case ValueType::time:
            return sample(type, seconds);
        case ValueType::dateTime: {
            const LONG moment[] = {day, seconds};
            return sample(type, moment);
        }
        case ValueType::string:
            return text(characters > 0 ? std::min(characters - 1, maxSampleLength) : 0);
        case ValueType::transientMemo:
        case ValueType::persistentMemo:
            return text(memoSample);
        default:
            return text(std::min(characters, maxSampleLength));
    }
}

ErrorNumber ValueFormatter::layoutStringLines(TextView text, const RDFieldFormatInstance& format,
                                              ValueBox& box) {
    LogicalFont* const font = fontColour_ ? fontColour_->font.get() : nullptr;
    const RDStringFieldFormatInstance* const options = format.string();
    const bool hasBox = box.size.cx != 0 && (box.size.cy != 0 || box.canGrow);
    if (!hasBox || !box.context || !font || !options) {
        parts_.text = text.substr(0, maxSingleTextLength);
        return errors::none;
    }
    parts_.text.clear();
    if (!box.context->selectFont(font)) return setError(errors::resourcesExhausted);
    const bool isFirstPage = continuation.startOffset == 0;
    leftIndent_ = options->leftIndent;
    firstLineIndent_ = isFirstPage ? options->firstLineIndent : leftIndent_;
    rightIndent_ = options->rightIndent;
    const LONG height = std::max<LONG>(lineHeight(), 1);

    if (!box.canGrow && box.size.cy <= height + height / 2) {
        CString line =
            text.substr(0, std::min<std::size_t>(text.find_first_of(u"\r\n"), maxSingleTextLength));
        line.replace(u"\t", u" ");
        layout_.lines.push_back({std::move(line), 0, true});
        return errors::none;
    }
    if (!isFirstPage) box.size.cy -= continuation.heightBefore;
    const TextBox lines{.width = box.size.cx,
                        .height = box.size.cy,
                        .canGrow = box.canGrow,
                        .pageRoom = box.pageRoom,
                        .lineHeight = height,
                        .firstLineIndent = firstLineIndent_,
                        .leftIndent = leftIndent_,
                        .rightIndent = rightIndent_,
                        .maximumLines = options->maximumLines,
                        .linesBefore = continuation.linesBefore};
    layoutLines(layout_, text, lines, *box.context, continuation.startOffset);
    const bool isTaller = layout_.height > box.size.cy;
    if (isTaller ? box.canGrow : layout_.continues) box.size.cy = layout_.height;
    // Resets the position, so that the next text begins at its start.
    if (!layout_.continues) continuation = {};
    return errors::none;
}

LONG ValueFormatter::lineHeight() const {
    const LogicalFont* font = fontColour_ ? fontColour_->font.get() : nullptr;
    return font ? font->height() + font->externalLeading() : 0;
}

CString ValueFormatter::getFormattedText() const {
    if (layout_.lines.empty()) return parts_.joined();
    std::u16string text;
    for (const FormattedTextLine& line : layout_.lines) text += line.text;
    return CString(text);
}

CString ValueFormatter::getTextWithRoom() const {
    CString text;
    assignJoined(text, {parts_.leadingFixed.full,
                        keepsRoomBefore() ? TextView(parts_.leadingFloating.full) : TextView(), parts_.text,
                        parts_.trailingFloating.full, parts_.trailingFixed.full});
    return text;
}

CString ValueFormatter::getFirstLineText() {
    if (!layout_.lines.empty() && !layout_.lines.front().text.empty()) {
        parts_.text = layout_.lines.front().text.left(maxSingleTextLength + 1);
    }
    return parts_.text;
}

void ValueFormatter::removeLinesFrom(std::size_t index) {
    if (index < layout_.lines.size()) layout_.lines.resize(index);
}

void ValueFormatter::reset() {
    parts_.clearSymbols();
    parts_.text.clear();
    layout_ = {};
    continuation.startOffset = 0;
    continuation.heightBefore = 0;
    firstLineIndent_ = leftIndent_ = rightIndent_ = 0;
    canGrow_ = allowClipping_ = isDrawable_ = true;
    alignment_ = QVAlignment::standard;
    fontColour_.reset();
}

bool ValueFormatter::findText(TextView wanted, LONG& position, bool matchCase, bool wholeWord) const {
    CString text = getFormattedText();
    text.replace(u"\u00A0", u" ");
    for (LONG from = std::max<LONG>(position, 0); from < text.length();) {
        const LONG found =
            findWholeWord(text.view().substr(static_cast<std::size_t>(from)), wanted, matchCase, wholeWord);
        if (found < 0) return false;
        // When searching whole words, also checks the letter before `from`, which `findWholeWord` didn't see.
        if (found > 0 || from == 0 || !wholeWord || !isAlphaChar(text[from - 1])) {
            position = from + found;
            return true;
        }
        ++from;
    }
    return false;
}

}  // namespace varnock
