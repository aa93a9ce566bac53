// The legend of a theme. It is laid out for the printed map, then scaled to the place where it is painted.
#include <charconv>
#include <cmath>

#include "drawing.h"
#include "platform/drawing/draw_target.h"
#include "platform/locale/locale_items.h"
#include "ranges.h"
#include "theme_marks.h"

namespace varnock::map {
namespace {

// The size of a legend's texts, as a share of their fonts' sizes.
constexpr double legendFontScale = 0.75;
// The usual width of a legend, as a share of its map's.
constexpr double legendShareOfMap = 1.0 / 3;
constexpr double widestLegendInPoints = 150;
constexpr double maxShrinkingForCounts = 1.3;

CString numberText(double value, int decimals) {
    char buffer[160];
    const bool isHuge = std::abs(value) >= 1e15;
    const auto format = isHuge ? std::chars_format::scientific : std::chars_format::fixed;
    const std::string_view digits(
        buffer, std::to_chars(buffer, std::end(buffer), std::abs(value), format, isHuge ? 2 : decimals).ptr);
    const std::size_t point = std::min(digits.find('.'), digits.size());
    CString text = value < 0 && digits.find_first_not_of("0.") != digits.npos ? u"-" : u"";
    for (std::size_t i = 0; i < digits.size(); ++i) {
        if (i > 0 && i < point && (point - i) % 3 == 0)
            text += localeItem(userDefaultLocale, locale_item::thousandSymbol);
        if (i == point) {
            text += localeItem(userDefaultLocale, locale_item::decimalSymbol);
        } else {
            text += static_cast<char16_t>(digits[i]);
        }
    }
    return text;
}

// Returns how many decimals the values need, but at most as many as show `span` with three significant
// digits.
int decimalsFor(const std::vector<double>& values, double span) {
    const int most = span > 0 ? static_cast<int>(std::clamp(2 - std::floor(std::log10(span)), 0.0, 14.0)) : 2;
    for (int decimals = 0; decimals < most; ++decimals) {
        const double factor = std::pow(10, decimals);
        const auto isExact = [&](double value) {
            return std::abs(value * factor - std::round(value * factor)) < 1e-6 &&
                   (value == 0 || std::abs(value * factor) > 0.5);
        };
        if (std::ranges::all_of(values, isExact)) return decimals;
    }
    return most;
}

CString numberText(double value) {
    return numberText(value, decimalsFor({value}, std::abs(value)));
}

struct LegendEntry {
    enum Mark { swatch, dot, symbol, hollowSymbol } mark;
    CString text;
    COLORREF colour = white;
    // The symbol's diameter, as a share of the largest.
    double share = 1;
    // Shown at the right.
    CString count{};
};

std::vector<LegendEntry> rangeEntries(const Theme& theme) {
    const Ranges ranges(theme);
    std::vector<double> limits;
    for (const Range& range : ranges.all()) limits.insert(limits.end(), {range.low, range.high});
    const int decimals = limits.empty() ? 0 : decimalsFor(limits, limits.back() - limits.front());
    const auto countText = [&](std::size_t count) {
        return theme.legend.isCompact ? CString() : u"(" + numberText(static_cast<double>(count), 0) + u')';
    };

    std::vector<LegendEntry> entries;
    for (auto range = ranges.all().rbegin(); range != ranges.all().rend(); ++range) {
        if (range->count == 0 && !theme.legend.listsEmptyRanges) continue;
        const CString low = numberText(range->low, decimals), high = numberText(range->high, decimals);
        entries.push_back({LegendEntry::swatch, low == high ? low : low + u" – " + high, range->colour, 1,
                           countText(range->count)});
    }
    const Layer& layer = *theme.table->layer;
    if (const std::size_t without = layer.content->shapes.size() - theme.table->rowsByFeature.size())
        entries.push_back({LegendEntry::swatch, u"No data", plainColourOf(layer), 1, countText(without)});
    return entries;
}

// Returns entries for up to three round values, beginning with the theme's largest value rounded down, and
// one for negative values.
std::vector<LegendEntry> symbolEntries(const Theme& theme) {
    std::vector<LegendEntry> entries;
    const double largest = largestValueOf(theme);
    if (largest < 1e-12) return entries;
    const double power = std::pow(10, std::floor(std::log10(largest)));
    const double first = std::floor(largest / power) * power;
    for (const double value : {first, roundUpward(first / 4), roundUpward(first / 20)}) {
        if (value >= 1 || first < 2)
            entries.push_back({LegendEntry::symbol, numberText(value), white, std::sqrt(value / largest)});
    }
    const auto isNegative = [&](const Row& row) { return theme.firstValue(row) < 0; };
    if (std::ranges::any_of(theme.table->rows, isNegative))
        entries.push_back({LegendEntry::hollowSymbol, u"< 0", white, entries.back().share});
    return entries;
}

std::vector<LegendEntry> entriesOf(const Theme& theme) {
    if (theme.type == rangeTheme) return rangeEntries(theme);
    if (theme.type == symbolTheme) return symbolEntries(theme);
    if (theme.type == dotTheme) return {{LegendEntry::dot, u"1 dot = " + numberText(valueOfDot(theme))}};
    std::vector<LegendEntry> entries;
    for (std::size_t i = 0; i < theme.shown.size(); ++i)
        entries.push_back({LegendEntry::swatch, theme.nameOf(i), seriesColour(i)});
    return entries;
}

class LegendPainter {
public:
    // `slack` is the share by which a line of the titles may exceed the width of the legend.
    LegendPainter(const Theme& theme, Canvas& canvas, double slack)
        : theme_(theme),
          canvas_(canvas),
          entries_(entriesOf(theme)),
          font_(fontOf(*theme.legend.entryLook)),
          gap_(font_.height * 0.5),
          slack_(slack) {}

    // Draws the legend and returns its size.
    Point paint(double mapWidth) {
        const double strip = mapWidth * legendShareOfMap;
        double textWidth = 0;
        for (const LegendEntry& entry : entries_) {
            textWidth = std::max(textWidth, canvas_.widthOf(entry.text, font_));
            countWidth_ =
                std::max(countWidth_, entry.count.empty() ? 0 : canvas_.widthOf(entry.count, font_) + gap_);
        }
        // Reserves a share of the width for the symbols, so that they are as large as on the map if the
        // legend has its usual width.
        const double symbolShare =
            theme_.printedWidth > 0
                ? std::min(theme_.largestSymbol / (theme_.printedWidth * legendShareOfMap), 0.5)
                : 0.3;
        // Leaves out the counts in a narrow strip, because otherwise all texts would become too small to
        // read.
        if (3 * gap_ + textWidth + countWidth_ + font_.height * 1.3 > strip * maxShrinkingForCounts)
            countWidth_ = 0;
        const double besideMarks = 3 * gap_ + textWidth + countWidth_;
        const double needed =
            theme_.type == symbolTheme ? besideMarks / (1 - symbolShare) : besideMarks + font_.height * 1.3;
        width_ =
            std::max({strip, std::min(needed, canvas_.points(widestLegendInPoints)), canvas_.points(70)});
        markWidth_ = theme_.type == symbolTheme ? symbolShare * width_ : font_.height * 1.3;
        textWidth_ = std::min(textWidth, width_ - 3 * gap_ - markWidth_ - countWidth_);

        y_ = gap_;
        paintTitles();
        for (const LegendEntry& entry : entries_) paintEntry(entry);
        return {width_, y_ + gap_};
    }

private:
    TextFont fontOf(const Look& look) const { return canvas_.font(*look.textFont, legendFontScale); }

    void paintTitles() {
        const Legend& legend = theme_.legend;
        const bool namesValuesInEntries = theme_.type == pieTheme || theme_.type == barTheme;
        const double top = y_;
        paintLines(legend.title.value_or(namesValuesInEntries ? CString() : theme_.nameOf(0)),
                   legend.isCompact ? *legend.compactTitleLook : *legend.titleLook, ink);
        const CString ownSubtitle =
            theme_.type == barTheme ? u"Tallest bar: " + numberText(largestValueOf(theme_)) : CString();
        if (!legend.isCompact)
            paintLines(legend.subtitle.value_or(ownSubtitle), *legend.subtitleLook, quietInk);
        if (y_ > top) y_ += gap_ * 0.7;
    }

    void paintLines(const CString& text, const Look& look, COLORREF colour) {
        const TextFont font = fontOf(look);
        for (const CString& line : canvas_.wrapped(text, font, (width_ - 2 * gap_) * (1 + slack_), 3)) {
            canvas_.text({gap_, y_}, line, font, colour);
            y_ += font.height;
        }
    }

    void paintEntry(const LegendEntry& entry) {
        const bool isSymbol = entry.mark == LegendEntry::symbol || entry.mark == LegendEntry::hollowSymbol;
        const double diameter = markWidth_ * entry.share;
        const double height = std::max(font_.height, isSymbol ? diameter : 0);
        const Point middle{gap_ + markWidth_ / 2, y_ + height / 2};
        if (isSymbol) {
            drawSymbol(canvas_, theme_, middle, diameter, entry.mark == LegendEntry::hollowSymbol);
        } else if (entry.mark == LegendEntry::dot) {
            canvas_.circle(middle, canvas_.points(dotDiameterInPoints(theme_)), Brush::solid(dotColour),
                           Canvas::noPen);
        } else {
            canvas_.box({{gap_, y_}, {gap_ + markWidth_, y_ + height}}, Brush::solid(entry.colour),
                        theme_.type == rangeTheme ? canvas_.pen(borderColour, 0.45) : Canvas::noPen);
        }
        const Point start{2 * gap_ + markWidth_, middle.y - font_.height / 2};
        canvas_.text(start, canvas_.fitted(entry.text, font_, textWidth_ + gap_ / 2), font_, ink);
        if (countWidth_ > 0) {
            const double right = start.x + textWidth_ + countWidth_;
            canvas_.text({right - canvas_.widthOf(entry.count, font_), start.y}, entry.count, font_,
                         quietInk);
        }
        y_ += height + gap_ * (theme_.legend.isCompact ? 0.3 : 0.6);
    }

    const Theme& theme_;
    Canvas& canvas_;
    std::vector<LegendEntry> entries_;
    TextFont font_;
    double gap_;
    double slack_;
    double width_ = 0;
    double markWidth_ = 0;
    double textWidth_ = 0;
    double countWidth_ = 0;
    double y_ = 0;
};

}  // namespace

Point measureLegend(const Theme& theme) {
    constexpr LONG printUnitsPerInch = 5080;
    const DeviceContextPtr ruler(
        new DeviceContext({{printUnitsPerInch, printUnitsPerInch}, {}, {}, {}}, nullptr));
    Canvas canvas(*ruler, {0, 0, 1, 1}, printUnitsPerPoint);
    return LegendPainter(theme, canvas, 0).paint(theme.printedWidth);
}

void paintLegend(const Theme& theme, DeviceContext& context, const RECT& rect) {
    if (!theme.legend.isVisible) return;
    const Point size = measureLegend(theme);
    const double scale = std::min(rect.width() / size.x, rect.height() / size.y);
    Canvas canvas(context, rect, printUnitsPerPoint * scale);
    // Allows titles to be a little too wide: font sizes are rounded, so a title could otherwise take more
    // lines at this scale than when it was measured.
    LegendPainter(theme, canvas, 0.02).paint(theme.printedWidth * scale);
}

}  // namespace varnock::map
