// The markers of points, and the labels that tell the values of all marks.
#pragma once

#include <limits>

#include "chart_data.h"

namespace varnock::chart {

// As asked, but with decimals where whole numbers below ten would show different values alike, or as 0.
NumberFormat tellingFormat(const ChartData& data, const NumberFormat& asked);

struct MarkerStyle {
    bool isShown;
    short shape;
    double size;
};
MarkerStyle markerStyleOf(const Graph& graph, const ChartData& data, int series);

// The labels at data marks. They are collected while the marks are drawn, and go over them all.
class ValueLabels {
public:
    ValueLabels(Canvas& canvas, const ChartData& data, short font = object::dataLabel);

    bool areShown() const { return areShown_; }
    // Of each pile, where all piles are 100 %, the format is one of percent, and the values aren't shares of
    // something else.
    bool tellShares() const {
        return data_.stacking() == Stacking::percent && format_.kind == FormatKind::percent &&
               format_.scaleDivisor <= 1;
    }
    double height() const { return font_.height; }
    // Beside `at` in the given direction.
    void add(int series, int group, double value, Point at, Point direction);
    // In the middle of its mark, in a colour that shows there, or on a white ground where it is wider. Left
    // out where it is wider than `room`.
    void addOn(const Box& mark, int series, int group, double value, double room);
    // Around the point of a line, in the given direction where no line crosses it there. Left out where it
    // would seem to belong to another line.
    void addAround(Point at, double markSize, int series, int group, double value, Point direction);
    // Of a series, or `none` for the line of zero.
    void noteLine(int series, Point from, Point to);
    // Labels that fall on it get a white ground.
    void noteMark(const Box& mark);
    // Centred labels are pushed in between the sides of `plot`.
    void draw(const std::optional<Box>& plot = {});
    double widthOf(double value) const { return canvas_.widthOf(textOf(0, 0, value), font_); }

private:
    struct Label {
        int series;
        int group;
        double value;
        Point at;
        Point direction;
        std::size_t shape;     // the next one to be drawn
        double markWidth = 0;  // of a label on its mark, or around it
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
