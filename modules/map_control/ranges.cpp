/*
 * Sorts the first shown value of each row, proposes starts for the ranges, drops the unusable
 * ones, then counts and colours what remains. `starts_` must stay sorted and hold one entry fewer
 * than `ranges_`, because `colourOf` uses a position in the one as an index into the other.
 */
#include "ranges.h"

#include <cmath>
#include <numeric>

namespace varnock::map {
namespace {

using Numbers = std::vector<double>;

// Returns the breaks that leave the least variance within the ranges. Uses only an even sample of many
// values, because the time grows with the square of their number.
Numbers findNaturalBreaks(const Numbers& sorted, std::size_t count) {
    const std::size_t size = std::min<std::size_t>(sorted.size(), 400);
    Numbers values, sums{0}, squares{0};
    for (std::size_t i = 0; i < size; ++i) {
        // The sample includes both the least and the greatest value. Of 1000 values, it takes
        // those at 0, 2, 5 and so on up to 999.
        values.push_back(sorted[size == 1 ? 0 : i * (sorted.size() - 1) / (size - 1)]);
        // Offsets from the least value keep the squares small, which preserves precision when
        // large values lie close together.
        const double offset = values.back() - sorted.front();
        sums.push_back(sums.back() + offset);
        squares.push_back(squares.back() + offset * offset);
    }
    const auto spread = [&](std::size_t from, std::size_t to) {
        const double sum = sums[to] - sums[from];
        // The sum of squared deviations from the mean, in constant time from the running sums. For
        // 1 and 3 the offsets are 0 and 2, which gives 4 - 4 / 2 = 2. `to` must be greater than
        // `from`.
        return squares[to] - squares[from] - sum * sum / static_cast<double>(to - from);
    };

    // Each range needs at least one value.
    count = std::min(count, size);
    // For the best division of the first `end` values into ranges, `least[end]` is the sum of the ranges'
    // spreads, and `lastStart[range][end]` is where the last range begins.
    Numbers least(size + 1);
    std::vector lastStart(count, std::vector<std::size_t>(size + 1));
    for (std::size_t end = 1; end <= size; ++end) least[end] = spread(0, end);
    for (std::size_t range = 1; range < count; ++range) {
        // Goes from the greatest end down, because `least[start]` must still describe the division
        // with one range fewer. Going upward would read entries that this round has already
        // replaced.
        for (std::size_t end = size; end > range; --end) {
            least[end] = std::numeric_limits<double>::infinity();
            for (std::size_t start = range; start < end; ++start) {
                const double total = least[start] + spread(start, end);
                if (total >= least[end]) continue;
                least[end] = total;
                lastStart[range][end] = start;
            }
        }
    }
    Numbers starts(count - 1);
    // Follows the stored starts back from the last range; the start of one range is the end of the
    // one before. For 1, 2, 10, 11 and two ranges, the last range starts at index 2, so the break
    // is 10.
    for (std::size_t range = count - 1, end = size; range > 0; --range) {
        end = lastStart[range][end];
        starts[range - 1] = values[end];
    }
    return starts;
}

// Expects at least one value. The results may repeat or lie outside the values, so the constructor
// filters them.
Numbers findRangeStarts(const Numbers& sorted, Distribution distribution, std::size_t count) {
    if (distribution == naturalBreaks) return findNaturalBreaks(sorted, count);
    const auto size = static_cast<double>(sorted.size());
    const double mean = std::accumulate(sorted.begin(), sorted.end(), 0.0) / size;
    double variance = 0;
    for (const double value : sorted) variance += (value - mean) * (value - mean) / size;

    Numbers starts;
    for (std::size_t i = 1; i < count; ++i) {
        const double share = static_cast<double>(i) / static_cast<double>(count);
        if (distribution == equalRanges) {
            starts.push_back(std::lerp(sorted.front(), sorted.back(), share));
        } else if (distribution == standardDeviation) {
            // Five ranges give steps of -1.5, -0.5, 0.5 and 1.5, so the mean lies in the middle
            // range. With four, the mean is itself a break.
            const double steps = static_cast<double>(i) - static_cast<double>(count) / 2;
            starts.push_back(mean + steps * std::sqrt(variance));
        } else if (distribution == quantiles) {
            // Interpolates between neighbours: for 10, 20, 30, 40 and four ranges, the first place
            // is 0.75 and the start 17.5. The limit on the index matters for a single value, which
            // has no neighbour.
            const double place = share * (size - 1);
            const auto below = static_cast<std::size_t>(place);
            const double above = sorted[std::min(below + 1, sorted.size() - 1)];
            starts.push_back(std::lerp(sorted[below], above, place - std::floor(place)));
        } else {
            // Ten values in four ranges start at the indexes 2, 5 and 7, so the counts are 2, 3, 2
            // and 3.
            starts.push_back(sorted[i * sorted.size() / count]);
        }
    }
    return starts;
}

}  // namespace

Ranges::Ranges(const Theme& theme) {
    Numbers values;
    for (const Row& row : theme.table->rows) values.push_back(theme.firstValue(row));
    // Without rows there are no ranges, and `colourOf` must not be called.
    if (values.empty()) return;
    std::ranges::sort(values);

    // Leaves out ranges that are entirely below or above all values.
    starts_ = findRangeStarts(values, theme.distribution, static_cast<std::size_t>(theme.rangeCount));
    // A start equal to the least value goes too, since nothing would lie below it. The first range
    // therefore has at least one value and is never skipped below.
    std::erase_if(starts_, [&](double start) { return start <= values.front() || start > values.back(); });
    // Equal values can give equal starts: 1, 2, 2, 2, 2, 3 in three equal counts gives 2 twice,
    // which leaves two ranges.
    starts_.erase(std::unique(starts_.begin(), starts_.end()), starts_.end());

    const bool namesValues = theme.distribution == equalCounts || theme.distribution == naturalBreaks;
    Numbers keptStarts;
    auto first = values.begin();
    for (std::size_t i = 0; i <= starts_.size(); ++i) {
        const bool isLast = i == starts_.size();
        // A value equal to a start belongs to the range that begins there. `colourOf` must treat
        // ties the same way.
        const auto end = isLast ? values.end() : std::ranges::lower_bound(values, starts_[i]);
        // For 1, 2, 10, 11 in two ranges, natural breaks show 1 to 2 and 10 to 11, whereas equal
        // ranges show 1 to 6 and 6 to 11.
        const Range range{i == 0 ? values.front() : starts_[i - 1],
                          namesValues && end != first ? *(end - 1)
                          : isLast                    ? values.back()
                                                      : starts_[i],
                          static_cast<std::size_t>(end - first)};
        first = end;
        if (range.count == 0 && !theme.keepsEmptyRanges) continue;
        // The start of a skipped range is dropped with it, which keeps the positions in both
        // vectors aligned.
        if (i > 0) keptStarts.push_back(range.low);
        ranges_.push_back(range);
    }
    starts_ = std::move(keptStarts);

    for (std::size_t i = 0; i < ranges_.size(); ++i) {
        // Five ranges get shares of 0, 0.25, 0.5, 0.75 and 1. A single range gets the colour
        // halfway.
        const double share =
            starts_.empty() ? 0.5 : static_cast<double>(i) / static_cast<double>(starts_.size());
        ranges_[i].colour = blend(theme.firstRangeLook->fillColour, theme.lastRangeLook->fillColour, share);
    }
}

COLORREF Ranges::colourOf(double value) const {
    // Counts the starts that aren't greater than the value, which is the index of its range.
    return ranges_[static_cast<std::size_t>(std::ranges::upper_bound(starts_, value) - starts_.begin())]
        .colour;
}

COLORREF blend(COLORREF from, COLORREF to, double share) {
    const auto mix = [&](auto channel) {
        return static_cast<BYTE>(std::lround(channel(from) + (channel(to) - channel(from)) * share));
    };
    return rgb(mix(redOf), mix(greenOf), mix(blueOf));
}

double roundUpward(double value) {
    // The power of ten at or below the value. For 30 it is 10, and the steps 10, 20 and 50 lead to
    // 50; for 70 none suffices, so the result is 100.
    const double power = std::pow(10, std::floor(std::log10(value)));
    for (const double step : {1, 2, 5}) {
        if (step * power >= value) return step * power;
    }
    return 10 * power;
}

}  // namespace varnock::map
