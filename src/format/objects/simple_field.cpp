// Values that are drawn as one line. A list has millions of them, so most need no memory beyond their object
// and are drawn with a single call.
#include <cstring>

#include "fields/formats/number_format.h"
#include "fields/values/data_value.h"
#include "fields/values/date_texts.h"
#include "fields/values/display_numbers.h"
#include "fields/values/stored_parts.h"
#include "fields/values/value_marks.h"
#include "format/objects/clip_scope.h"
#include "format/objects/field_plan.h"
#include "format/objects/field_value.h"
#include "format/objects/formatted_field.h"
#include "format/objects/shown_parts.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/errors/error_chain.h"
#include "model/objects/field_object.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

bool differOnlyInDigits(TextView one, TextView other) {
    return std::ranges::equal(
        one, other, [](char16_t a, char16_t b) { return a == b || (isAsciiDigit(a) && isAsciiDigit(b)); });
}

}  // namespace

PFFormattedOtherFieldObject::PFFormattedOtherFieldObject(RDReportObject& object) noexcept
    : PFFormattedFieldObject(object) {}

PFFormattedOtherFieldObject::~PFFormattedOtherFieldObject() = default;

void PFFormattedOtherFieldObject::keepValue(const void* value) {
    if (valueType() == ValueType::string) {
        text_.assign(static_cast<const char16_t*>(value));
    } else {
        std::memcpy(stored_, value, storedLength(valueType()));
    }
}

const void* PFFormattedOtherFieldObject::storedValue() const noexcept {
    if (valueType() != ValueType::string) return stored_;
    return wholeString_.empty() ? text_.c_str() : wholeString_.c_str();
}

ErrorNumber PFFormattedOtherFieldObject::layoutText(const FormatArguments& arguments) {
    CZDrawContext* const context = arguments.environment.measuringContext();
    if (!context) return setError(errors::notSupported);
    if (valueType() == ValueType::string) {
        placeLine(*context, arguments);
        return errors::none;
    }

    showsCurrencySymbol_ = showsCurrencySymbol(arguments.cursor, &reportObject(), valueType(), fieldFormat());
    PlannedTexts* const planned =
        arguments.plan && arguments.plan->isFound ? &arguments.plan->texts : nullptr;
    const LONG width = getBounds().width();
    if (planned && planned->width != width) *planned = {.width = width};
    if (planned && writePlainly(*planned, *context)) return errors::none;
    const RECT content = getContentRect({});
    SIZE size{content.width(), content.height()};
    ValueFormatter& formatter = arguments.environment.valueFormatter();
    if (ErrorNumber error = formatValue(formatter, size)) return error;
    const bool isMoment = isMomentType(valueType());
    if (isMoment && planned && fitLikeOther(*planned, arguments, formatter.parts().text)) return errors::none;
    const bool isFitted =
        mayBeSmaller(valueType(), reportObject().isInGrid()) &&
        fitToRoom(*context, arguments, isMoment ? formatter.parts().text : formatter.getTextWithRoom());
    if (isFitted) {
        size = {content.width(), content.height()};
        if (ErrorNumber error = formatValue(formatter, size)) return error;
    }
    if (!isSplitAtTop()) setHeight(getBounds().height() + size.cy - content.height());

    ValueFormatter::OneText one;
    if (borderFormat().tightHorizontal || !formatter.getOneText(*context, size.cx, one)) {
        formatter_ = arguments.environment.takeValueFormatter();
        if (mayBeCut()) formatter_->allowClipping();
        return errors::none;
    }
    text_.assign(one.pieces);
    anchor_ = one.anchor;
    endsAtAnchor_ = one.endsAtAnchor;
    // Whether the text follows from the value and the field's format alone: not if a formula replaces the
    // text, or if the value has another type than the field.
    isPlain_ = !displayString() && reportObject().getFieldDefinition()->valueType() == valueType();
    if (isFitted && isPlain_ && planned && size.cy == content.height()) keepFitted(*planned, *context);
    return errors::none;
}

bool PFFormattedOtherFieldObject::fitLikeOther(const PlannedTexts& planned, const FormatArguments& arguments,
                                               TextView text) {
    const std::vector<FittedMoment>& known = planned.fittedMoments;
    const auto other = std::ranges::find_if(
        known, [&](const FittedMoment& fitted) { return differOnlyInDigits(fitted.text, text); });
    if (other == known.end()) return false;
    text_.assign(other->showsDateAlone ? withoutTime(text) : text);
    setFont(other->fontColour, arguments);
    allowCut();
    lowered_ = other->lowered;
    anchor_ = other->anchor;
    endsAtAnchor_ = other->endsAtAnchor;
    isPlain_ = true;
    return true;
}

void PFFormattedOtherFieldObject::keepFitted(PlannedTexts& planned, CZDrawContext& context) const {
    const TextView text = showsDateAlone() ? wholeString_.view() : text_.view();
    if (!hasEvenDigits(context, text)) return;
    planned.fittedMoments.push_back({text, sharedFont(), lowered_, anchor_, endsAtAnchor_, showsDateAlone()});
}

void PFFormattedOtherFieldObject::planText(PlannedTexts& planned, CZDrawContext& context) const {
    const RDReportObjectFormatInstance& format = objectFormat();
    const bool isNumber = isNumericType(valueType());
    const QVAlignment usual = isNumber ? QVAlignment::right : QVAlignment::left;
    if ((format.horAlignment != usual && format.horAlignment != QVAlignment::standard) ||
        format.rotation != 0 || format.canGrow || borderFormat().tightHorizontal ||
        reportObject().getFieldDefinition()->valueType() != valueType() ||
        !context.selectFont(fontColour().font.get())) {
        return;
    }
    const LONG width = getContentRect({}).width();
    if (isNumber) {
        const RDNumericFieldFormatInstance* const number =
            valueType() == ValueType::currency ? fieldFormat().currency() : fieldFormat().number();
        planned.numbers = PlainNumbers::make(valueType(), *number, context, width);
    } else if (valueType() == ValueType::date) {
        planned.dates = PlainDates::make(*fieldFormat().date(), context, width);
    }
}

bool PFFormattedOtherFieldObject::writePlainly(PlannedTexts& planned, CZDrawContext& context) {
    if (planned.valuesSeen < 2) {
        ++planned.valuesSeen;
        if (planned.valuesSeen == 2) planText(planned, context);
    }
    PlainText text;
    if (planned.numbers) {
        endsAtAnchor_ = planned.numbers->write(stored_, text, anchor_);
        if (!endsAtAnchor_) return false;
    } else if (!planned.dates || !planned.dates->write(readStored<LONG>(stored_), text)) {
        return false;
    }
    text_.assign(text.view());
    isPlain_ = true;
    return true;
}

ErrorNumber PFFormattedOtherFieldObject::formatValue(ValueFormatter& formatter, SIZE& size) const {
    const bool isDate = showsDateAlone();
    DataValueView value(isDate ? ValueType::date : valueType(), stored_);
    ValueBox box{.fontColour = &fontColour(), .size = size, .showCurrencySymbol = showsCurrencySymbol_};
    const ErrorNumber error =
        formatter.formatForFieldObject({.field = isDate ? nullptr : reportObject().getFieldDefinition(),
                                        .value = &value,
                                        .format = &fieldFormat(),
                                        .objectFormat = &objectFormat(),
                                        .showsDisplayString = displayString() != nullptr},
                                       box);
    size = box.size;
    return error;
}

bool PFFormattedOtherFieldObject::fitToRoom(CZDrawContext& context, const FormatArguments& arguments,
                                            TextView text) {
    LogicalFont* const font = fontColour().font.get();
    if (displayString() || !font || !context.selectFont(font)) return false;
    const WORD rotation = objectFormat().rotation;
    const RECT content = getContentRect({});
    const LONG room = rotation == 90 || rotation == 270 ? content.height() : content.width();
    // Doesn't measure the column's times if the format shows only the date or the time. This would take long,
    // because such formats usually come from a formula, which makes a new format for each record.
    const bool hasBothParts =
        valueType() == ValueType::dateTime && fieldFormat().dateTime()->order < DateTimeOrder::dateOnly;
    if (!hasBothParts && context.getTextExtent(text).cx <= room) return false;
    if (valueType() == ValueType::dateTime && room < findRoomForTime(context, arguments.plan))
        text = withoutTime(text);
    if (rotation != 0 || context.getTextExtent(text).cx <= room) return showsDateAlone();

    FontManager* const fonts = arguments.environment.fonts();
    ValueType type = namedType() == ValueType::none ? valueType() : namedType();
    if (showsDateAlone()) type = ValueType::date;
    LogicalFont* smaller = fontWithRoom(context, fonts, *font, text, room);
    const bool showsEnd = showsEndOf(text, objectFormat().horAlignment);
    if (!smaller && !showsEnd && type == ValueType::date && isCutInNumber(context, text, room)) {
        // Tries again without the weekday after the date. Keeps one character after the last digit, because
        // it may belong to the number.
        const auto lastDigit = std::find_if(text.rbegin(), text.rend(), isDigitChar);
        text = text.substr(0, static_cast<std::size_t>(text.rend() - lastDigit) + 1);
        smaller = fontWithRoom(context, fonts, *font, text, room);
    }
    if (smaller) {
        lowered_ = font->ascent() - smaller->ascent();
        setFont(*smaller, arguments);
    }
    if (smaller || (!needsAllCharacters(type) && !isCutInNumber(context, text, room, showsEnd))) allowCut();
    return smaller || showsDateAlone();
}

LONG PFFormattedOtherFieldObject::findRoomForTime(CZDrawContext& context, FieldPlan* plan) const {
    const bool isRotated = objectFormat().rotation != 0;
    const auto& object = static_cast<const RDFieldObject&>(reportObject());
    const bool isAsDesigned =
        &fieldFormat() == object.getFieldFormat() && fontColour().font == object.getFontColour()->font;
    if (!plan || !isAsDesigned) return findRoomForTimes(context, fieldFormat(), isRotated);
    if (plan->roomForTimes == 0) plan->roomForTimes = findRoomForTimes(context, fieldFormat(), isRotated);
    return plan->roomForTimes;
}

TextView PFFormattedOtherFieldObject::withoutTime(TextView text) {
    const TextView date = findDate(text, readStored<LONG>(stored_), fieldFormat());
    if (date.empty()) return text;
    wholeString_ = text;
    return date;
}

void PFFormattedOtherFieldObject::placeLine(CZDrawContext& context, const FormatArguments& arguments) {
    const auto isControl = [](char16_t character) { return character == u'\t' || beginsNewLine(character); };
    if (displayString() || std::ranges::any_of(text_.view(), isControl)) {
        wholeString_ = text_.view();
        const TextView whole = displayString() ? *displayString() : wholeString_;
        CString line(TextView(whole.begin(), std::ranges::find_if(whole, beginsNewLine)));
        line.replace(u"\t", u" ");
        text_.assign(line);
    }
    if (mayBeSmaller(namedType(), reportObject().isInGrid())) fitToRoom(context, arguments, text_.view());
    context.selectFont(fontColour().font.get());
    const LONG boxWidth = getContentRect({}).width();
    const LONG spare = boxWidth - context.getTextExtent(text_.view()).cx;
    isClipped_ = spare < 0;
    const bool isCentred = objectFormat().horAlignment == QVAlignment::centred;
    // A text that is too long is cut off at its end, which is on the left for right-to-left text. Only
    // right-aligned text that is read from left to right loses its beginning.
    const bool beginsAtRight = isClipped_ && isReadFromRight(text_.view());
    endsAtAnchor_ = objectFormat().horAlignment == QVAlignment::right || beginsAtRight;
    anchor_ = endsAtAnchor_ ? boxWidth : isCentred ? std::max<LONG>(spare / 2, 0) : 0;
}

void PFFormattedOtherFieldObject::findParts(ShownParts& parts) const {
    if (isPlain_ && addHiddenSymbols(parts.hiddenSymbols)) {
        parts.symbols = &parts.hiddenSymbols;
        parts.text = text_.view();
        return;
    }
    const ValueFormatter* formatter = formatter_.get();
    if (!formatter) {
        SIZE size;
        if (valueType() == ValueType::string || !value() || formatValue(parts.formatter.emplace(), size))
            return;
        formatter = &*parts.formatter;
    }
    parts.symbols = &formatter->parts();
    parts.text = parts.symbols->text;
}

const RDNumericFieldFormatInstance& PFFormattedOtherFieldObject::numberFormat() const {
    return valueType() == ValueType::currency ? *fieldFormat().currency() : *fieldFormat().number();
}

bool PFFormattedOtherFieldObject::isDigits() const {
    const TextView text = text_.view();
    return numberFormat().currencySymbolType == CurrencySymbolType::noSymbol && !text.empty() &&
           isAsciiDigit(text.front()) && isAsciiDigit(text.back());
}

std::optional<TextView> PFFormattedOtherFieldObject::onlyText() const {
    const TextView text = text_.view();
    const bool isAlike = valueType() == ValueType::string
                             ? text.find(u'\u00A0') == text.npos
                             : isPlain_ && (!isNumericType(valueType()) || isDigits());
    return isAlike ? std::optional(text) : std::nullopt;
}

std::optional<TextView> PFFormattedOtherFieldObject::cutText() const {
    if (const CString* const shown = valueType() == ValueType::string ? displayString() : nullptr)
        return *shown;
    return wholeString_.empty() ? std::nullopt : std::optional<TextView>(wholeString_);
}

bool PFFormattedOtherFieldObject::addHiddenSymbols(FormattedParts& symbols) const {
    if (!isNumericType(valueType())) return true;
    if (!isDigits()) return false;
    const RDNumericFieldFormatInstance& format = numberFormat();
    const bool isSigned = !isIntegerType(valueType()) || readStoredInteger(valueType(), stored_).isSigned;
    addSymbols(symbols, format, {}, isSigned, false);
    return true;
}

bool PFFormattedOtherFieldObject::splitAt(const FormatArguments& arguments) {
    // Rotated text can't continue on another page: the section cuts it off.
    if (isVisible() && objectFormat().rotation != 0) return true;
    // The line is only cut through if no page has room for it.
    const LogicalFont* font = isVisible() ? fontColour().font.get() : nullptr;
    const LONG missing = font && consumedHeight() == 0
                             ? reportObject().insets().top + font->height() - roomAbove(arguments.bottomLimit)
                             : 0;
    if (missing > 0 && (!arguments.atColumnTop || getBorderRect().top > 0)) return false;
    // Ignores the lowest tenth of a line, which is nearly empty and not worth another page.
    const bool cutsLetters = font && missing > font->height() / 10;
    return cutsLetters ? PFFormattedFieldObject::splitAt(arguments) : splitFrameAt(arguments);
}

void PFFormattedOtherFieldObject::updateForPage(FormatEnvironment& environment) {
    if (!borderFormat().tightHorizontal || !isVisible() || !value() || isClipped_ ||
        objectFormat().horAlignment == QVAlignment::justified) {
        return;
    }
    CZDrawContext& context = *environment.measuringContext();
    const RECT content = getContentRect({});
    RECT text = content;
    if (formatter_) {
        formatter_->getTextBounds(content, text, true, false, context, objectFormat().rotation);
        // Adds a twip for rounding, so that the box isn't too narrow when the parts are measured again.
        if (text.width() < content.width()) ++text.right;
    } else {
        context.selectFont(fontColour().font.get());
        const LONG width = context.getTextExtent(text_.view()).cx;
        text.left += endsAtAnchor_ ? anchor_ - width : anchor_;
        text.right = text.left + width;
        anchor_ = endsAtAnchor_ ? width : 0;
    }
    const RECT bounds = getBounds();
    setPosition({bounds.left + text.left - content.left, bounds.top});
    setSize({bounds.width() - content.width() + text.width(), bounds.height()});
}

void PFFormattedOtherFieldObject::drawContent(CZDrawContext& context, POINT origin) const {
    if (!context.device()) return;
    LogicalFont* const font = fontColour().font.get();
    // Numbers and dates can be exported as texts without a font, but a drawn page would lack them.
    if (!font || !font->getDeviceFont()) orThrow(failWithoutFont());
    if (consumedHeight() >= reportObject().insets().top + font->height()) return;
    RECT box = getContentRect(origin);
    // The upper part of a divided line is on the previous page.
    std::optional<ClipScope> clip;
    if (isSplitAtTop()) clip.emplace(context, box);
    box.top += lowered_ - consumedHeight();
    if (formatter_) {
        RECT bounds;
        return formatter_->draw(context, box, bounds);
    }
    context.device()->setBackgroundMode(BackgroundMode::transparent);
    context.device()->setTextColour(fontColour().colour);
    context.selectFont(font);
    POINT start{box.left + anchor_, box.top};
    TextView shown = text_.view();
    CString marks;
    if (isClipped_ && mustStayWhole() && std::ranges::any_of(shown, isAsciiDigit) &&
        needsMarks(context, context.getTextExtent(shown).cx, box.width())) {
        shown = marks = valueMarks(context, box.width());
        start.x = std::max(start.x, box.left);
    }
    // Clips the line only at its left and right ends, because accents may extend above its letters.
    box.bottom = std::max(box.bottom, box.top + font->height());
    box.top -= font->height();
    // Numbers are read from left to right, whatever the script of their currency symbol.
    const DWORD order = isNumericType(valueType()) ? textOption::tellsOrder : 0;
    context.drawText(start, order | (isClipped_ ? textOption::clipped : 0), box, shown, {},
                     endsAtAnchor_ ? textAlign::right : textAlign::left);
}

CString PFFormattedOtherFieldObject::getText() const {
    if (isSplitAtTop()) return {};
    CString text = formatter_ ? formatter_->getFormattedText() : CString(text_.view());
    text.replace(u"\u00A0", u" ");
    return text;
}

bool PFFormattedOtherFieldObject::findText(const TextSearch& search, LONG& position) const {
    return isVisible() && findShownText(getText(), search.text, position, search.matchCase, search.wholeWord);
}

}  // namespace varnock
