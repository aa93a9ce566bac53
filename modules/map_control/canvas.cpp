#include "canvas.h"

#include <bit>
#include <cmath>

#include "platform/text/characters.h"

namespace varnock::map {
namespace {

// No map is wide enough for longer texts, and measuring takes time.
constexpr std::size_t maxTextLength = 300;

LONG wholeUnits(double value) {
    return static_cast<LONG>(std::lround(std::clamp(value, -1e8, 1e8)));
}

}  // namespace

double pointSizeOf(IFontDisp& font) {
    CY size{};
    font.get_Size(&size);
    return std::clamp(static_cast<double>(std::bit_cast<std::int64_t>(size)) / 10000, 1.0, 200.0);
}

Canvas::Canvas(DeviceContext& context, const RECT& rect, double point)
    : context_(context),
      saved_(context.save()),
      corner_{rect.left, rect.top},
      size_{static_cast<double>(rect.width()), static_cast<double>(rect.height())},
      point_(point) {
    context.intersectClip(rect);
    const RECT clip = context.clipBox();
    visible_ = {
        {std::max(0.0, 1.0 * clip.left - rect.left), std::max(0.0, 1.0 * clip.top - rect.top)},
        {std::min(size_.x, 1.0 * clip.right - rect.left), std::min(size_.y, 1.0 * clip.bottom - rect.top)}};
    context.setFillMode(FillMode::alternate);
    context.setBackgroundMode(BackgroundMode::transparent);
    context.setTextAlignment(textAlign::left | textAlign::top);
}

POINT Canvas::place(Point point) const {
    return {wholeUnits(corner_.x + point.x), wholeUnits(corner_.y + point.y)};
}

Pen Canvas::pen(COLORREF colour, double widthInPoints) const {
    return {PenStyle::solid, std::max<LONG>(wholeUnits(points(widthInPoints)), 1), colour};
}

void Canvas::area(const std::vector<Ring>& rings, const Brush& brush, const Pen& pen) {
    std::vector<POINT> corners;
    std::vector<DWORD> counts;
    for (const Ring& ring : rings) {
        for (const Point point : ring) corners.push_back(place(point));
        counts.push_back(static_cast<DWORD>(ring.size()));
    }
    if (corners.empty()) return;
    context_.select(brush);
    context_.select(pen);
    context_.polyPolygon(corners, counts);
}

void Canvas::box(const Box& box, const Brush& brush, const Pen& pen) {
    Pen cornered = pen;
    cornered.join = LineJoin::miter;
    area({{box.low, {box.high.x, box.low.y}, box.high, {box.low.x, box.high.y}}}, brush, cornered);
}

void Canvas::circle(Point centre, double diameter, const Brush& brush, const Pen& pen) {
    const POINT low = place({centre.x - diameter / 2, centre.y - diameter / 2});
    const POINT high = place({centre.x + diameter / 2, centre.y + diameter / 2});
    context_.select(brush);
    context_.select(pen);
    context_.ellipse({low.x, low.y, high.x, high.y});
}

void Canvas::line(Point from, Point to, const Pen& pen) {
    const POINT ends[] = {place(from), place(to)};
    context_.select(pen);
    context_.polyline(ends);
}

TextFont Canvas::font(IFontDisp& font, double scale) {
    Bstr name;
    VARIANT_BOOL bold = VARIANT_FALSE, italic = VARIANT_FALSE;
    font.get_Name(name.out());
    font.get_Bold(&bold);
    font.get_Italic(&italic);

    LOGFONTW description;
    description.lfHeight = -std::max<LONG>(wholeUnits(points(pointSizeOf(font) * scale)), 1);
    description.lfWeight = bold ? boldWeight : normalWeight;
    description.lfItalic = italic != 0;
    description.setFaceName(name.view());
    const DeviceFontPtr made = DeviceFont::create(description);
    context_.select(made);
    return {made, static_cast<double>(std::max(context_.textMetrics().height, -description.lfHeight))};
}

double Canvas::widthOf(TextView text, const TextFont& font) {
    context_.select(font.font);
    return context_.textExtent(text.substr(0, maxTextLength)).cx;
}

CString Canvas::fitted(TextView text, const TextFont& font, double width) {
    std::u16string line(trimmed(text).substr(0, maxTextLength));
    std::ranges::replace_if(
        line, [](char16_t c) { return c < u' '; }, u' ');
    if (widthOf(line, font) <= width + 1) return TextView(line);

    std::vector<LONG> ends(line.size());
    const double room = width - widthOf(u"…", font);
    context_.characterPositions(line, ends);
    auto kept = static_cast<std::size_t>(std::ranges::find_if(ends, [&](LONG end) { return end > room; }) -
                                         ends.begin());
    if (kept > 0 && (line[kept - 1] & 0xFC00) == 0xD800) --kept;
    return kept > 0 ? CString(trimmed(TextView(line).substr(0, kept))) + u'…' : CString();
}

std::vector<CString> Canvas::wrapped(TextView text, const TextFont& font, double width,
                                     std::size_t maxLines) {
    std::vector<CString> lines;
    for (text = trimmed(text).substr(0, maxTextLength); !text.empty();) {
        std::size_t length = text.size();
        while (lines.size() + 1 < maxLines && widthOf(text.substr(0, length), font) > width) {
            const std::size_t blank = text.rfind(u' ', length - 1);
            if (blank == text.npos) break;
            length = blank;
        }
        lines.push_back(fitted(text.substr(0, length), font, width));
        text = trimmed(text.substr(length));
    }
    return lines;
}

void Canvas::text(Point topLeft, TextView text, const TextFont& font, COLORREF colour) {
    context_.select(font.font);
    context_.setTextColour(colour);
    context_.textOut(place(topLeft), 0, nullptr, text);
}

}  // namespace varnock::map
