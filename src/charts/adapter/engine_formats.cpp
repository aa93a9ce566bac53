/*
 * Builds the engine's fonts and number formats from the settings of a chart, and finds the named
 * format that an engine format stands for. Both directions of the number formats use one table, so
 * what toEngineFormat builds is found again by fromEngineFormat. New number formats start from the
 * engine's own defaults, which engineFormatOfKind fetches, and then get their decimals, scale or
 * date pattern. No state is kept between calls, but date formats follow the default field formats
 * at the time of the call.
 */
#include "charts/adapter/engine_formats.h"

#include <algorithm>
#include <span>

#include "charts/engine/engine_functions.h"
#include "fields/formats/default_formats.h"

namespace varnock {

namespace {

struct NumberFormatRow {
    ChartNumberFormat format;
    chart::FormatKind kind;
    LONG decimals;
    double divisor = 1;
    TextView suffix = {};
};

// The combination of kind, decimals and divisor must be unique, because fromEngineFormat returns
// the first row that has all three. It doesn't compare the suffix. The custom format has no row.
constexpr NumberFormatRow numberFormatRows[] = {
    {ChartNumberFormat::noDecimal, chart::FormatKind::number, 0},
    {ChartNumberFormat::oneDecimal, chart::FormatKind::number, 1},
    {ChartNumberFormat::twoDecimals, chart::FormatKind::number, 2},
    {ChartNumberFormat::currencyNoDecimal, chart::FormatKind::currency, 0},
    {ChartNumberFormat::currencyTwoDecimals, chart::FormatKind::currency, 2},
    {ChartNumberFormat::percentNoDecimal, chart::FormatKind::percent, 0},
    {ChartNumberFormat::percentOneDecimal, chart::FormatKind::percent, 1},
    {ChartNumberFormat::percentTwoDecimals, chart::FormatKind::percent, 2},
    {ChartNumberFormat::thousands, chart::FormatKind::number, 0, 1e3, u"K"},
    {ChartNumberFormat::millions, chart::FormatKind::number, 0, 1e6, u"M"},
    {ChartNumberFormat::currencyThousands, chart::FormatKind::currency, 0, 1e3, u"K"},
    {ChartNumberFormat::currencyMillions, chart::FormatKind::currency, 0, 1e6, u"M"},
};

// The room must not be empty. It is cleared first and its last place is never written, so the text
// always ends with a zero: of 40 characters, a room of 32 keeps 31.
void putEngineText(std::span<char16_t> room, TextView text) {
    std::ranges::fill(room, u'\0');
    text.copy(room.data(), room.size() - 1);
}

chart::NumberFormat engineFormatOfKind(chart::FormatKind kind) {
    chart::NumberFormat format;
    chart::InitAdvFormat(&format);
    format.kind = kind;
    return format;
}

}  // namespace

chart::FontFace toEngineFace(const LOGFONTW& font) {
    chart::FontFace face{.pitchAndFamily = font.lfPitchAndFamily};
    putEngineText(face.name, font.faceName());
    // A character set of 0 leaves the default of FontFace in place.
    if (font.lfCharSet != 0) face.charSet = font.lfCharSet;
    return face;
}

std::optional<chart::NumberFormat> toEngineFormat(ChartNumberFormat format) {
    const auto row = std::ranges::find(numberFormatRows, format, &NumberFormatRow::format);
    if (row == std::end(numberFormatRows)) return std::nullopt;
    chart::NumberFormat result = engineFormatOfKind(row->kind);
    (row->kind == chart::FormatKind::currency ? result.currencyDecimals : result.decimals) = row->decimals;
    result.scaleDivisor = row->divisor;
    putEngineText(result.scaleSuffix, row->suffix);
    return result;
}

ChartNumberFormat fromEngineFormat(const chart::NumberFormat& format) {
    // General formats, such as that of generalAxisFormat, have no row and would otherwise end as
    // custom.
    if (format.kind >= chart::FormatKind::general && format.kind < chart::FormatKind::number)
        return ChartNumberFormat::noDecimal;
    const bool isCurrency = format.kind == chart::FormatKind::currency;
    // A named format can't hold a currency symbol. If one that differs from the engine's default
    // were given a name, it would be lost when the format is applied again.
    if (isCurrency &&
        engineText(format.currencySymbol) != engineText(engineFormatOfKind(format.kind).currencySymbol))
        return ChartNumberFormat::custom;
    const LONG decimals = isCurrency ? format.currencyDecimals : format.decimals;
    const bool isPercent = format.kind == chart::FormatKind::percent;
    // Ignores the divisor of percentages, because scalePercentFormats sets it to 100 or 1
    // depending on the data. A divisor of 0 counts as 1.
    const double divisor = isPercent || format.scaleDivisor == 0 ? 1 : format.scaleDivisor;
    for (const NumberFormatRow& row : numberFormatRows) {
        if (row.kind == format.kind && row.decimals == decimals && row.divisor == divisor) return row.format;
    }
    return ChartNumberFormat::custom;
}

chart::NumberFormat generalAxisFormat() {
    return engineFormatOfKind(chart::FormatKind::general);
}

chart::NumberFormat buildDateAxisFormat() {
    const RDDateFieldFormatInstance& date = getDefaultFieldFormats().getFormat(ValueType::date)->date();
    const auto joined = [&](const CString& first, TextView second, TextView third) {
        return first + date.firstSeparator + second + date.secondSeparator + third;
    };
    // Remains if the order is none of the three below. With dayMonthYear and the separator "."
    // twice, the pattern becomes dd.MM.yyyy.
    CString pattern = u"M'/'d'/'yyyy";
    if (date.dateOrder == DateOrder::yearMonthDay) pattern = joined(u"yyyy", u"MM", u"dd");
    if (date.dateOrder == DateOrder::dayMonthYear) pattern = joined(u"dd", u"MM", u"yyyy");
    if (date.dateOrder == DateOrder::monthDayYear) pattern = joined(u"MM", u"dd", u"yyyy");
    chart::NumberFormat format = engineFormatOfKind(chart::FormatKind::date);
    putEngineText(format.datePattern, pattern);
    return format;
}

}  // namespace varnock
