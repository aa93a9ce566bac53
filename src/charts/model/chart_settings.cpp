/*
 * Sets a chart's starting fonts and keeps the sizes of its bars and markers in two forms, a step
 * for choosing and a measure for drawing. Each setter takes one form and derives the other, so the
 * two should only be changed through them.
 */
#include "charts/model/chart_settings.h"

#include <algorithm>

#include "model/settings/new_object_defaults.h"
#include "platform/drawing/device_context.h"

namespace varnock {
namespace {

using SizeSteps = std::array<short, 5>;
constexpr SizeSteps barWidthSteps{11, 36, 51, 81, 99};
constexpr SizeSteps markerSizeSteps{250, 500, 750, 1000, 1250};
constexpr LONG middleSizeStep = 2;

// A step outside the table gives the middle one: bar step 7 gives 51.
short measureOfStep(const SizeSteps& steps, LONG step) {
    return steps[static_cast<std::size_t>(step >= 0 && step < std::ssize(steps) ? step : middleSizeStep)];
}

}  // namespace

ChartCommonSettings::ChartCommonSettings() {
    struct Look {
        ChartFont font;
        LONG points;
        bool isBold = false;
        bool isItalic = false;
    };
    using enum ChartFont;
    static constexpr Look looks[] = {{title, 14, true},     {subtitle, 10},       {footnote, 8, true, true},
                                     {groupTitle, 8, true}, {dataTitle, 8, true}, {seriesTitle, 8, true},
                                     {legend, 7},           {groupLabel, 7},      {dataLabel, 7},
                                     {seriesLabel, 7}};
    // All fonts start as copies of the default chart font, so whatever the table doesn't set keeps
    // that font's value.
    fonts_.fill(*getNewObjectDefaults().getFontRecord(object_font::chart));
    for (const Look& look : looks) {
        LOGFONTW& record = font(look.font);
        // A negative height means the height of the characters without internal leading. At 96
        // dots per inch, 14 points give -1344 / 72 = -18.
        record.lfHeight = -look.points * DeviceInfo().dotsPerInch.cy / 72;
        if (look.isBold) record.lfWeight = boldWeight;
        if (look.isItalic) record.lfItalic = 1;
    }
}

void ChartCommonSettings::setBarSize(LONG step) noexcept {
    barSize_ = step;
    barWidth_ = measureOfStep(barWidthSteps, step);
}

void ChartCommonSettings::setBarWidth(short percent) noexcept {
    barWidth_ = percent;
    // Finds the last step not above the width: 60 gives step 2, and a width under 11 gives step 0.
    // The exact width is kept.
    const auto reached = std::ranges::upper_bound(barWidthSteps, percent) - barWidthSteps.begin();
    barSize_ = std::max(static_cast<LONG>(reached) - 1, 0);
}

void ChartCommonSettings::setMarkerSize(LONG step) noexcept {
    markerSize_ = step;
    markerSizeEngine_ = measureOfStep(markerSizeSteps, step);
}

void ChartCommonSettings::setMarkerSizeEngine(short size) noexcept {
    markerSizeEngine_ = size;
    // Only an exact size has its own step. 600 is kept as the size but shown as the middle step.
    const auto found = std::ranges::find(markerSizeSteps, size);
    markerSize_ =
        found == markerSizeSteps.end() ? middleSizeStep : static_cast<LONG>(found - markerSizeSteps.begin());
}

}  // namespace varnock
