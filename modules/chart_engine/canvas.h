// What a layout measures with, and adds its shapes to.
#pragma once

#include <map>
#include <numbers>

#include "graph.h"
#include "scene.h"

namespace varnock::chart {

// The air between neighbours, in twips.
inline constexpr double gap = 60;
inline constexpr double degree = std::numbers::pi / 180;

inline constexpr Pen axisPen{PenStyle::solid, 10, rgb(0x8C, 0x8C, 0x8C)};
inline constexpr Pen gridPen{PenStyle::solid, 8, rgb(0xD9, 0xD9, 0xD9)};
inline constexpr Pen minorGridPen{PenStyle::solid, 6, rgb(0xEC, 0xEC, 0xEC)};

// How a series or group shows.
struct Paint {
    COLORREF colour = black;
    LONG pattern = 1;

    bool isHatched() const { return pattern > 1; }
    // Below 1 darker, above 1 lighter.
    Paint shaded(double light) const;
    Brush brush() const;
    // Around an area: hatches need an edge.
    Pen edge(const Pen& ofSolidAreas = noPen) const;
    Pen linePen() const;
};

struct Font {
    DeviceFontPtr upright;
    COLORREF colour = black;
    double height = 0;
};

struct TextPlace {
    Point anchor;  // at half the height of the text
    Align align = Align::left;
    int angle = 0;  // degrees, counter-clockwise
    // On a white ground, where it would be lost among the data.
    bool hasPlate = false;
};

class Canvas {
public:
    Canvas(const Graph& graph, SIZE size);

    const Graph& graph() const { return graph_; }
    Box whole() const { return {0, 0, double(scene_.size.cx), double(scene_.size.cy)}; }
    // Where the user has put an element, if anywhere.
    std::optional<Box> movedPlace(Element element) const;

    // Names that begin alike are shortened so that they can be told apart.
    void tellApart(std::vector<CString> names);

    const Font& fontOf(short object);
    double widthOf(TextView text, const Font& font);
    Points cellOf(TextView text, const Font& font, const TextPlace& place);
    // On one line, and shortened with an ellipsis where it must be; empty when not even that fits.
    CString fitted(TextView text, const Font& font, double width);
    // A name with its number. Only the name is shortened: a number would lie. Empty when that has no room.
    CString fitted(TextView name, TextView number, const Font& font, double width);
    // Broken at blanks and line ends; the last line is shortened. `isWhole` tells whether nothing was lost.
    std::vector<CString> wrapped(TextView text, const Font& font, double width, int mostLines,
                                 bool* isWhole = nullptr);

    void area(Element element, Points points, const Brush& brush, const Pen& pen = noPen);
    void area(Element element, Points points, const Paint& paint) {
        area(element, std::move(points), paint.brush(), paint.edge());
    }
    // Nothing is drawn, but the element can be hit there.
    void hitArea(Element element, Points points) { area(element, std::move(points), Brush::none()); }
    void line(Element element, Points points, const Pen& pen);
    void marker(Element element, Point centre, short shape, double size, const Paint& paint);
    void text(Element element, CString text, const Font& font, const TextPlace& place);

    // For labels that may be left out: false, and no text, where another text stands.
    bool label(Element element, CString text, const Font& font, const TextPlace& place);
    void keepLabelsOff(const Box& place) { labels_.push_back(place); }
    bool hasLabelAt(Point point) const;
    bool hasRoomFor(const Box& label) const;
    std::size_t shapeCount() const { return scene_.shapes.size(); }
    // Whether one of these shapes is an area that covers the point.
    bool isCovered(Point point, std::size_t firstShape, std::size_t endShape) const;

    // What is there already stays on top: titles and legend are laid out first, but may be moved over the
    // data.
    void drawBeneathFromNow() { onTop_ = scene_.shapes.size(); }
    Scene finish() &&;

private:
    // How much of a name another one has, too; 0 for other texts.
    std::size_t sharedBeginning(TextView name) const;
    // The last line of a name, which begins there.
    CString fittedRest(TextView name, std::size_t from, const Font& font, double width);
    CString fitted(TextView text, const Font& font, double width, std::size_t shared);

    const Graph& graph_;
    Scene scene_;
    std::vector<CString> names_;
    DeviceContextPtr ruler_;
    std::map<short, Font> fonts_;
    std::map<std::pair<const DeviceFont*, int>, DeviceFontPtr> turnedFonts_;
    std::vector<Box> labels_;
    std::size_t onTop_ = 1;  // the first shape is the background
};

// Either may be empty.
CString nameWithNumber(TextView name, TextView number);

// Clockwise from the top, in degrees.
Point onEllipse(Point centre, Point radii, double angle);
Points arcOf(Point centre, Point radii, double from, double to);
// Between two arcs; an inner radius of 0 makes a slice.
Points ringSector(Point centre, Point radii, double innerShare, double from, double to);
// So many equal cells, as near to this ratio of width and height as they can be.
std::vector<Box> cellsOf(const Box& area, int count, double ratio);

}  // namespace varnock::chart
