#include "format/objects/record_text.h"

#include <algorithm>

#include "fields/definitions/formula_field_base.h"
#include "fields/values/data_value.h"
#include "fields/values/date_texts.h"
#include "fields/values/stored_parts.h"
#include "fields/values/value_formatter.h"
#include "fields/values/value_marks.h"
#include "format/objects/field_value.h"
#include "format/objects/format_arguments.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/errors/error_chain.h"
#include "model/text/text_object.h"
#include "platform/text/characters.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

namespace {

constexpr ErrorNumber embeddedFieldNotFormatted{29792};

// Whether the paragraph has the reading direction of its fields, because its own text is only punctuation,
// such as the comma after a name. If the author has set right-to-left, its own text must be blank.
bool takesOrderOfFields(const RDParagraph& paragraph) {
    const auto isWithoutOrder = [&](TextView words) {
        return paragraph.format.rightToLeft ? trimmed(words).empty()
                                            : std::ranges::none_of(words, isAlphaChar);
    };
    return paragraph.hasFieldElement() && std::ranges::all_of(paragraph.elements(), [&](const auto& element) {
               return element->isField() || isWithoutOrder(element->getText());
           });
}

bool showsText(const RDParagraph& paragraph) {
    return std::ranges::any_of(paragraph.elements(), [](const auto& element) {
        if (!element->isField()) return false;
        const RDFieldDefinition* field = static_cast<const RDFieldElement&>(*element).getFieldDefinition();
        return field && !isNumericType(field->recordValueType());
    });
}

class RecordTextBuilder {
public:
    RecordTextBuilder(const RDTextObject& object, RecordCursor& cursor, FormatEnvironment& environment,
                      StyledText& text, LONG room)
        : object_(object),
          set_(object.temporary()),
          cursor_(cursor),
          environment_(environment),
          text_(text),
          room_(room) {}

    ErrorNumber build(const std::optional<CString>& replacement) {
        const auto& paragraphs = object_.content().paragraphs();
        for (const auto& paragraph : paragraphs) {
            if (paragraph->elements().empty()) continue;
            const TextStyle style = withHostsSettings(TextStyle::of(*paragraph->elements().front()));
            ParagraphFormat format = paragraph->format;
            if (set_.alignment) format.setAlignment(*set_.alignment);
            const bool isReplaced = replacement || set_.text;
            const bool isOthersText = isReplaced || takesOrderOfFields(*paragraph);
            // A paragraph with only numbers is read from left to right, as in field objects.
            const bool isNumber = isOthersText && !isReplaced && !showsText(*paragraph);
            if (isNumber) format.rightToLeft = false;
            text_.beginParagraph(format, style, isOthersText && !isNumber);
            if (isReplaced) {
                text_.append(replacement ? *replacement : *set_.text, style);
                break;
            }
            const std::size_t count = text_.paragraphs().size();
            if (ErrorNumber error = appendElements(*paragraph)) return error;

            const bool isEmpty = text_.paragraphs().size() == count && text_.paragraphs().back().text.empty();
            const bool isOnlyOne = count == 1 && paragraph == paragraphs.back();
            if (isEmpty && !isOnlyOne && object_.getSuppressBlankFieldLines() &&
                paragraph->hasFieldElement()) {
                text_.removeLastParagraph();
            }
        }
        return errors::none;
    }

private:
    TextStyle withHostsSettings(TextStyle style) const {
        if (set_.font) style.font = set_.font;
        if (set_.colour) style.colour = *set_.colour;
        return style;
    }

    ErrorNumber evaluateStyle(const RDParagraphElement& element, const EvaluationContext& context,
                              TextStyle& style) const {
        CountedPtr<const RDFontColourInstance> look;
        if (ErrorNumber error =
                element.fontColour().evaluate(&cursor_, context, environment_.fonts(), look)) {
            return error;
        }
        style = withHostsSettings({look->font, look->colour, element.characterSpacing});
        return errors::none;
    }

    ErrorNumber appendElements(const RDParagraph& paragraph) {
        for (const auto& element : paragraph.elements()) {
            if (element->isField()) {
                const std::size_t count = text_.paragraphs().size();
                if (ErrorNumber error = appendField(static_cast<const RDFieldElement&>(*element))) {
                    return setError(embeddedFieldNotFormatted, error);
                }
                text_.setGoesOnWithValue(count);
                continue;
            }
            TextStyle style;
            if (ErrorNumber error = evaluateStyle(*element, {}, style)) return error;
            text_.append(element->getText(), style);
        }
        return errors::none;
    }

    ErrorNumber appendField(const RDFieldElement& element) {
        const RDFieldDefinition* const field = element.getFieldDefinition();
        if (!field || isBlobOrGraphicType(field->recordValueType())) return errors::none;
        const void* value = nullptr;
        CString name;
        if (ErrorNumber error = readFieldValue(*field, element.fieldFormat(), cursor_, name, value))
            return error;

        DataValueView current(field->recordValueType(), value);
        const EvaluationContext context{.currentFieldValue = &current};
        TextStyle style;
        CountedPtr<const RDFieldFormatInstance> format;
        ErrorNumber error = evaluateStyle(element, context, style);
        if (!error)
            error = element.fieldFormat().evaluate(&cursor_, context, field->recordValueType(), format);
        if (!error) error = dropUnshownValue(*field, *format, cursor_, value, &object_);
        if (error || !value) return error;

        if (plainType(field->recordValueType()) == ValueType::string) {
            const auto* const words = static_cast<const char16_t*>(value);
            const ValueType named = typeOfWholeNames(*field, *format, object_.getReportDefinition());
            if (named != ValueType::none)
                appendWhole(words, named, *format, style);
            else
                text_.appendInterpreted(words, format->string()->textFormat, style, environment_.report());
            return errors::none;
        }
        ValueFormatter& formatter = environment_.valueFormatter();
        error = formatter.formatForFieldElement(
            nullptr, *field, current, *format,
            showsCurrencySymbol(cursor_, &element, current.valueType(), *format));
        if (error) return error;
        const CString shown = formatter.getFormattedText();
        const bool hasDate = current.valueType() == ValueType::dateTime;
        appendWhole(shown, current.valueType(), *format, style,
                    hasDate ? findDate(shown, readStored<LONG>(value), *format) : TextView());
        return errors::none;
    }

    // `date` is the date within the text of a date-time, which may be shown without its time.
    void appendWhole(const CString& text, ValueType type, const RDFieldFormatInstance& format,
                     TextStyle style, TextView date = {}) {
        CZDrawContext* const context = environment_.measuringContext();
        WholeText whole{text, style.font.get()};
        if (room_ != maxLength && staysWhole(type, format) && context && style.font &&
            context->selectFont(style.font.get()) && context->getTextExtent(text).cx > room_) {
            const bool hasOneLine =
                object_.getMaxNumberOfLines() == 1 ||
                (!object_.getObjectFormat().mayGrow() && object_.getHeight() < 2 * style.font->height());
            if (!date.empty() && hasOneLine && room_ < findRoomForTimes(*context, format))
                return appendWhole(date, ValueType::date, format, style);
            whole = keptWhole(*context, environment_.fonts(), *style.font, text, type,
                              {room_, hasOneLine ? 0 : maxLength}, false, date);
            style.font = whole.font;
        }
        const bool isHard = isNumericType(type) || type == ValueType::time;
        if (date.empty() || whole.text != text) return appendUnit(whole.text, style, isHard);
        // Allows a line break between the date and the time, and at blanks in the date, but not inside the
        // time.
        const auto start = static_cast<std::size_t>(date.data() - text.view().data());
        const std::size_t second = start > 0 ? start : date.size();
        appendUnit(text.view().substr(0, second), style, start > 0);
        appendUnit(text.view().substr(second), style, start == 0);
    }

    // Appends a number, date or time that lines don't divide, because a part of it could be taken for the
    // whole. Without `hasHardBlanks`, it can wrap at its blanks.
    void appendUnit(TextView text, const TextStyle& style, bool hasHardBlanks) {
        text_.append(text, style);
        text_.keepTogether(text.size(), hasHardBlanks);
    }

    const RDTextObject& object_;
    const RDTextObject::Temporary& set_;
    RecordCursor& cursor_;
    FormatEnvironment& environment_;
    StyledText& text_;
    const LONG room_;
};

}  // namespace

ErrorNumber buildRecordText(const RDTextObject& object, RecordCursor& cursor, FormatEnvironment& environment,
                            StyledText& text, const std::optional<CString>& replacement, LONG room) {
    return RecordTextBuilder(object, cursor, environment, text, room).build(replacement);
}

}  // namespace varnock
