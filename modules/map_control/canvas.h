// A canvas for shapes and texts on a device context. Coordinates are real numbers, measured from the corner
// of a rectangle.
#pragma once

#include "map_state.h"
#include "platform/drawing/device_context.h"

namespace varnock::map {

inline constexpr COLORREF ink = rgb(40, 44, 52);
inline constexpr COLORREF quietInk = rgb(104, 110, 120);

struct TextFont {
    DeviceFontPtr font;
    double height = 0;
};

// A drawing surface on a device context, whose state the destructor restores.
class Canvas {
public:
    // `point` is the length of a typographic point in the context's units.
    Canvas(DeviceContext& context, const RECT& rect, double point);
    ~Canvas() { context_.restore(saved_); }
    Canvas(const Canvas&) = delete;
    Canvas& operator=(const Canvas&) = delete;

    Point size() const { return size_; }
    // Returns the part that the context's clip doesn't cut off.
    const Box& visible() const { return visible_; }
    double points(double count) const { return count * point_; }
    Pen pen(COLORREF colour, double widthInPoints) const;
    static constexpr Pen noPen{PenStyle::none};

    void area(const std::vector<Ring>& rings, const Brush& brush, const Pen& pen);
    void box(const Box& box, const Brush& brush, const Pen& pen);
    void circle(Point centre, double diameter, const Brush& brush, const Pen& pen);
    void line(Point from, Point to, const Pen& pen);

    // Returns the font at `scale` times its own size.
    TextFont font(IFontDisp& font, double scale = 1);
    double widthOf(TextView text, const TextFont& font);
    // Returns the text as one line, which ends in an ellipsis if it would be too wide.
    CString fitted(TextView text, const TextFont& font, double width);
    // Breaks the text at blanks into at most `maxLines` lines.
    std::vector<CString> wrapped(TextView text, const TextFont& font, double width, std::size_t maxLines);
    void text(Point topLeft, TextView text, const TextFont& font, COLORREF colour);

private:
    POINT place(Point point) const;

    DeviceContext& context_;
    int saved_;
    POINT corner_;
    Point size_;
    Box visible_;
    double point_;
};

double pointSizeOf(IFontDisp& font);

}  // namespace varnock::map
