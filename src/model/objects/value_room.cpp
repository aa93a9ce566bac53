#include "model/objects/value_room.h"

#include <algorithm>

#include "fields/formats/default_formats.h"
#include "fields/values/value_formatter.h"
#include "foundation/dates/day_numbers.h"
#include "model/objects/field_object.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

class WidestValue {
public:
    WidestValue(RDFontColour& look, CZDrawContext& context) : context_(context) { box_.fontColour = &look; }

    LONG width() const noexcept { return width_; }

    template <class Value>
    void tryStored(ValueType type, const Value& value) {
        take(formatter_.formatStoredValue(type, &value, *getDefaultFieldFormats().getFormat(type), box_));
    }
    void trySample(ValueType type, DWORD length) { take(formatter_.formatSampleValue(type, length, box_)); }
    void tryText(const CString& text) { width_ = std::max(width_, context_.getTextExtent(text).cx); }

private:
    void take(ErrorNumber error) {
        if (!error) tryText(formatter_.getFormattedText());
    }

    CZDrawContext& context_;
    ValueFormatter formatter_;
    ValueBox box_;
    LONG width_ = 0;
};

// Returns null if the font can't be measured.
CZDrawContext* contextFor(const RDReportObject& object, LogicalFont* font) {
    const RDReportDefinition* const report = object.getReportDefinition();
    Printer* const printer = report ? report->page().printer() : nullptr;
    return printer && font && printer->getDrawContext().selectFont(font) ? &printer->getDrawContext()
                                                                         : nullptr;
}

// Returns the object's font in bold. Times are measured in bold, because "PM" is then wider, and hosts often
// make a new field bold.
LogicalFont* boldFontOf(const RDFieldObject& object) {
    const RDReportDefinition* const report = object.getReportDefinition();
    LogicalFont* const font = object.getFontColour()->font.get();
    FontManager* const fonts = report ? report->getFontCache() : nullptr;
    if (!fonts || !font) return font;
    FontStyle style = font->style();
    style.weight = boldWeight;
    return fonts->getFont(font->getFaceName(), font->getFamily(), font->getPitch(), style);
}

}  // namespace

LONG widthOfWords(const RDTextObject& text) {
    CZDrawContext* const context = contextFor(text, text.getFont());
    return context ? context->getTextExtent(text.getText()).cx : 0;
}

LONG widthOfWords(const RDFieldObject& object, const CString& text) {
    CZDrawContext* const context = contextFor(object, object.getFontColour()->font.get());
    return context ? context->getTextExtent(text).cx : 0;
}

LONG widthOfUsualValues(const RDFieldObject& object, ValueType type, DWORD length) {
    const bool hasTime = type == ValueType::time || type == ValueType::dateTime;
    RDFontColour& look = *object.getFontColour();
    CZDrawContext* const context = contextFor(object, hasTime ? boldFontOf(object) : look.font.get());
    if (!context) return 0;

    WidestValue widest(look, *context);
    // Leaves enough room for most other locales, in which the report may run: few write times in a longer
    // form.
    static constexpr TextView longTime = u"10:28:48p.m.";
    // The first date has a month and a day of two digits in the Gregorian calendar, and the second one in the
    // Umm al-Qura calendar, which some locales use.
    const LONG days[] = {makeDayNumber(2000, 12, 28), makeDayNumber(2001, 3, 17)};
    // Tries both halves of the day, because AM and PM may differ in width.
    const LONG times[] = {makeTimeSeconds(10, 28, 48), makeTimeSeconds(22, 28, 48)};
    switch (type) {
        case ValueType::int16s:
            widest.tryStored(type, std::int16_t{INT16_MIN});
            break;
        case ValueType::int32s:
            widest.tryStored(type, LONG{INT32_MIN});
            break;
        case ValueType::number:
        case ValueType::currency:
            widest.tryStored(type, -88'888'888.88 * 100);
            break;
        case ValueType::boolean:
            for (const WORD value : {0, 1}) widest.tryStored(type, value);
            break;
        case ValueType::date:
            for (const LONG day : days) widest.tryStored(type, day);
            break;
        case ValueType::time:
            for (const LONG time : times) widest.tryStored(type, time);
            widest.tryText(longTime);
            break;
        case ValueType::dateTime:
            for (const LONG day : days) {
                for (const LONG time : times) widest.tryStored(type, std::array{day, time});
            }
            widest.tryText(CString(u"2000-12-28  ") + longTime);
            break;
        default:
            widest.trySample(type, length);
    }
    return widest.width();
}

}  // namespace varnock
