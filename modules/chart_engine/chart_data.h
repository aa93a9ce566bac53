// The data of a graph as it is drawn: swapped, reversed, and with its colours.
#pragma once

#include "canvas.h"

namespace varnock::chart {

enum class Family { bars, lines, areas, pies, risers, surface, scatter, bubble, stock, spans, radar, dial };
enum class Stacking { sideBySide, stacked, percent };

class ChartData {
public:
    explicit ChartData(const Graph& graph);

    Family family() const { return family_; }
    short minorType() const { return type_.minor; }
    Stacking stacking() const { return stacking_; }

    int seriesCount() const { return seriesCount_; }
    int groupCount() const { return groupCount_; }
    const CString& seriesLabel(int series) const;
    const CString& groupLabel(int group) const;
    std::optional<double> value(int series, int group) const {
        return cell(series, hasPairs_ ? 2 * group + 1 : group);
    }

    // Return the sum of the values without their signs. If there isn't room for all names, those of the
    // series and groups with the greatest sums are shown.
    double sizeOfSeries(int series) const;
    double sizeOfGroup(int group) const;
    int largestSeries() const;
    int largestGroup() const;

    // Whether the graph's groups are alternately the x and the y values of points. Each such pair counts as
    // one group here, which is placed at x on an axis of numbers.
    bool hasPairs() const { return hasPairs_; }
    std::optional<double> x(int group) const { return cell(0, 2 * group); }

    bool coloursByGroup() const { return coloursByGroup_; }
    Paint paint(int index) const;
    Paint paint(int series, int group) const { return paint(coloursByGroup_ ? group : series); }

private:
    int givenSeries(int series) const { return reversesSeries_ ? seriesCount_ - 1 - series : series; }
    int givenGroup(int group) const { return reversesGroups_ ? givenGroupCount_ - 1 - group : group; }
    std::optional<double> cell(int series, int group) const;

    const Graph& graph_;
    EngineType type_;
    Family family_;
    Stacking stacking_ = Stacking::sideBySide;
    bool isSwapped_;
    bool reversesSeries_;
    bool reversesGroups_;
    bool hasPairs_;
    bool coloursByGroup_;
    int seriesCount_;
    int givenGroupCount_;
    int groupCount_;
    Paint palette_[paletteSize];
};

inline Element markOf(short object, int series, int group = none) {
    return {object, short(series), short(group)};
}

}  // namespace varnock::chart
