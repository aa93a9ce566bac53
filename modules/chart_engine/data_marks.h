// The markers of points, and the labels with the values of all marks.
#pragma once

#include <limits>

#include "chart_data.h"

namespace varnock::chart {

// Returns the format `asked` for. If it would round small values so much that different ones could look the
// same, or like 0, returns the general format instead.
NumberFormat tellingFormat(const ChartData& data, const NumberFormat& asked);

struct MarkerStyle {
    bool isShown;
    short shape;
    double size;
};
MarkerStyle markerStyleOf(const Graph& graph, const ChartData& data, int series);

// The labels at data marks. They are collected while the marks are drawn, and then drawn over all marks.
class ValueLabels {
public:
    ValueLabels(Canvas& canvas, const ChartData& data, short font = object::dataLabel);

    bool areShown() const { return areShown_; }
    // Whether labels show shares of each stack. This is the case if all stacks are 100 %, the format is a
    // percentage, and the values aren't percentages already.
    bool tellShares() const {
        return data_.stacking() == Stacking::percent && format_.kind == FormatKind::percent &&
               format_.scaleDivisor <= 1;
    }
    double height() const { return font_.height; }
    // Adds a label beside `at`, in the given direction.
    void add(int series, int group, double value, Point at, Point direction);
    // Adds a label in the middle of its mark. Labels that are wider than the mark get a white background.
    // Values that are wider than `room` are left out, and so are names if the mark is at least as wide as
    // `room`.
    void addOn(const Box& mark, int series, int group, double value, double room);
    // Adds a label near the point of a line, in the given direction if no line crosses it there. Leaves it
    // out if it would seem to belong to another line.
    void addAround(Point at, double markSize, int series, int group, double value, Point direction);
    // Adds a line that labels avoid. If there is no other room, labels of the same `series` may lie on it.
    // All labels may lie on the zero line, whose `series` is `none`.
    void noteLine(int series, Point from, Point to);
    // Adds a mark. Labels over it get a white background.
    void noteMark(const Box& mark);
    // Draws the labels. Moves centred labels inwards if they would cross the left or right side of `plot`.
    void draw(const std::optional<Box>& plot = {});
    double widthOf(double value) const { return canvas_.widthOf(textOf(0, 0, value), font_); }

private:
    struct Label {
        int series;
        int group;
        double value;
        Point at;
        Point direction;
        std::size_t shape;     // the number of shapes drawn before the label was added
        double markWidth = 0;  // the width of the mark, for a label on or around it
        double room = std::numeric_limits<double>::infinity();
    };
    struct Line {
        int series;
        Point from;
        Point to;
    };

    short modeOf(int series) const;
    CString textOf(int series, int group, double value) const;
    void keepExtremes();
    std::optional<TextPlace> placeAround(const Label& label, TextView text, const std::optional<Box>& plot);
    // `marksEnd` is the number of shapes below all labels.
    void drawByMark(const Element& element, const Label& label, const std::optional<Box>& plot,
                    std::size_t marksEnd);

    Canvas& canvas_;
    const ChartData& data_;
    const Font& font_;
    NumberFormat format_;
    bool areShown_ = false;
    bool isCrowded_;
    std::vector<Box> marks_;
    std::vector<Line> lines_;
    std::vector<Label> labels_;
};

inline constexpr Point above{0, -1};

}  // namespace varnock::chart
