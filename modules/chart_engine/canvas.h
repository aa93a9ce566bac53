// A canvas that measures texts for a layout, and collects its shapes.
#pragma once

#include <map>
#include <numbers>

#include "graph.h"
#include "scene.h"

namespace varnock::chart {

// The space between neighbouring elements, in twips.
inline constexpr double gap = 60;
inline constexpr double degree = std::numbers::pi / 180;

inline constexpr Pen axisPen{PenStyle::solid, 10, rgb(0x8C, 0x8C, 0x8C)};
inline constexpr Pen gridPen{PenStyle::solid, 8, rgb(0xD9, 0xD9, 0xD9)};
inline constexpr Pen minorGridPen{PenStyle::solid, 6, rgb(0xEC, 0xEC, 0xEC)};

// The colour and pattern of a series or group.
struct Paint {
    COLORREF colour = black;
    LONG pattern = 1;

    bool isHatched() const { return pattern > 1; }
    // Returns a darker paint if `light` is below 1, and a lighter one if it is above 1. Hatched paints stay
    // the same.
    Paint shaded(double light) const;
    Brush brush() const;
    // Returns the pen for the edge of an area: `ofSolidAreas`, or a pen in the area's colour if it is
    // hatched.
    Pen edge(const Pen& ofSolidAreas = noPen) const;
    Pen linePen() const;
};

struct Font {
    DeviceFontPtr upright;
    COLORREF colour = black;
    double height = 0;
};

struct TextPlace {
    Point anchor;  // where the text begins, is centred or ends, at half its height
    Align align = Align::left;
    int angle = 0;  // degrees, counter-clockwise
    // Whether the text has a white background, without which it would be lost among the data.
    bool hasPlate = false;
};

class Canvas {
public:
    Canvas(const Graph& graph, SIZE size);

    const Graph& graph() const { return graph_; }
    Box whole() const { return {0, 0, double(scene_.size.cx), double(scene_.size.cy)}; }
    // Returns the place to which the user has moved the element; none if it wasn't moved.
    std::optional<Box> movedPlace(Element element) const;

    // Sets the names of the chart. Names that begin alike are shortened so that they can be told apart.
    void tellApart(std::vector<CString> names);

    const Font& fontOf(short object);
    double widthOf(TextView text, const Font& font);
    Points cellOf(TextView text, const Font& font, const TextPlace& place);
    // Returns the text on one line, shortened with an ellipsis if necessary; empty if not even that fits.
    CString fitted(TextView text, const Font& font, double width);
    // Returns a name followed by a number. Shortens only the name, because a shortened number would be wrong.
    // Empty if the number has no room.
    CString fitted(TextView name, TextView number, const Font& font, double width);
    // Breaks the text at blanks and line ends, and shortens the last line. `isWhole` returns whether nothing
    // was lost.
    std::vector<CString> wrapped(TextView text, const Font& font, double width, int maxLines,
                                 bool* isWhole = nullptr);

    void area(Element element, Points points, const Brush& brush, const Pen& pen = noPen);
    void area(Element element, Points points, const Paint& paint) {
        area(element, std::move(points), paint.brush(), paint.edge());
    }
    // Adds an invisible area in which the element can be hit.
    void hitArea(Element element, Points points) { area(element, std::move(points), Brush::none()); }
    void line(Element element, Points points, const Pen& pen);
    void marker(Element element, Point centre, short shape, double size, const Paint& paint);
    void text(Element element, CString text, const Font& font, const TextPlace& place);

    // Draws a label that may be left out. Returns false, and draws nothing, if there is no room for it.
    bool label(Element element, CString text, const Font& font, const TextPlace& place);
    void keepLabelsOff(const Box& box) { labels_.push_back(box); }
    bool hasLabelAt(Point point) const;
    bool hasRoomFor(const Box& label) const;
    std::size_t shapeCount() const { return scene_.shapes.size(); }
    // Whether an area among the shapes from `firstShape` up to `endShape` covers the point.
    bool isCovered(Point point, std::size_t firstShape, std::size_t endShape) const;

    // Puts all further shapes below the existing ones, because titles and the legend are laid out first, but
    // may be moved over the data.
    void drawBeneathFromNow() { onTop_ = scene_.shapes.size(); }
    Scene finish() &&;

private:
    // Returns the length of the longest beginning that the name shares with any other in `names_`; 0 if the
    // name itself isn't among them.
    std::size_t sharedBeginning(TextView name) const;
    // Returns the last line of a name, which begins at `from`, shortened if necessary.
    CString fittedRest(TextView name, std::size_t from, const Font& font, double width);
    CString fitted(TextView text, const Font& font, double width, std::size_t shared);

    const Graph& graph_;
    Scene scene_;
    std::vector<CString> names_;
    DeviceContextPtr ruler_;
    std::map<short, Font> fonts_;
    std::map<std::pair<const DeviceFont*, int>, DeviceFontPtr> turnedFonts_;
    std::vector<Box> labels_;
    std::size_t onTop_ = 1;  // shapes from 1 up to this index stay on top; shape 0 is the background
};

// Joins the texts, each of which may be empty.
CString nameWithNumber(TextView name, TextView number);

// Return points on an ellipse. Angles are in degrees, clockwise from the top.
Point onEllipse(Point centre, Point radii, double angle);
Points arcOf(Point centre, Point radii, double from, double to);
// Returns the area between two arcs. If `innerShare` is 0, this is a slice.
Points ringSector(Point centre, Point radii, double innerShare, double from, double to);
// Divides the area into `count` equal cells, whose ratio of width and height is as near to `ratio` as
// possible.
std::vector<Box> cellsOf(const Box& area, int count, double ratio);

}  // namespace varnock::chart
