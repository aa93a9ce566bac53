#include "canvas.h"

#include <cmath>

#include "platform/drawing/draw_target.h"

namespace varnock::chart {
namespace {

// Measures only this many characters of a line, because measuring takes time, and no chart is wide enough for
// more.
constexpr std::size_t maxLineLength = 400;

bool isBreak(char16_t c) {
    return c <= u' ';
}

TextView trimmed(TextView text) {
    while (!text.empty() && isBreak(text.front())) text.remove_prefix(1);
    while (!text.empty() && isBreak(text.back())) text.remove_suffix(1);
    return text;
}

}  // namespace

Paint Paint::shaded(double light) const {
    if (isHatched()) return *this;
    const auto shade = [&](BYTE channel) {
        return BYTE(light <= 1 ? channel * light : channel + (255 - channel) * std::min(light - 1, 1.0));
    };
    return {rgb(shade(redOf(colour)), shade(greenOf(colour)), shade(blueOf(colour))), pattern};
}

Brush Paint::brush() const {
    constexpr Hatch hatches[] = {Hatch::forwardDiagonal, Hatch::cross,         Hatch::backwardDiagonal,
                                 Hatch::horizontal,      Hatch::diagonalCross, Hatch::vertical};
    return isHatched() ? Brush::hatched(hatches[(pattern - 2) % 6], colour) : Brush::solid(colour);
}

Pen Paint::edge(const Pen& ofSolidAreas) const {
    return isHatched() ? Pen{PenStyle::solid, 8, colour} : ofSolidAreas;
}

Pen Paint::linePen() const {
    return {isHatched() ? PenStyle(1 + (pattern - 2) % 4) : PenStyle::solid, isHatched() ? 15 : 30, colour};
}

Canvas::Canvas(const Graph& graph, SIZE size)
    : graph_(graph), scene_{size, {}}, ruler_(new DeviceContext({{1440, 1440}, {}, {}, {}}, nullptr)) {
    hitArea({}, whole().corners());
}

std::optional<Box> Canvas::movedPlace(Element element) const {
    if (!graph_.hasOwn(attribute::movedPlace.number, element)) return std::nullopt;
    const Box pointBox = scene_.fromVirtual(graph_.get(attribute::movedPlace, element));
    return pointBox.width() > 0 && pointBox.height() > 0 ? std::optional(pointBox) : std::nullopt;
}

const Font& Canvas::fontOf(short object) {
    Font& font = fonts_[object];
    if (font.upright) return font;
    const FontFace face = graph_.get(attribute::fontFace, {object});
    const short style = graph_.get(attribute::fontStyle, {object});
    LOGFONTW description;
    description.lfHeight = -2 * std::clamp<LONG>(graph_.get(attribute::fontSize, {object}), 10, 2000);
    description.lfWeight = style & boldBit ? boldWeight : normalWeight;
    description.lfItalic = (style & italicBit) != 0;
    description.lfUnderline = (style & underlineBit) != 0;
    description.lfStrikeOut = (style & strikeOutBit) != 0;
    description.lfCharSet = face.charSet;
    description.lfPitchAndFamily = face.pitchAndFamily;
    description.setFaceName({std::begin(face.name), std::ranges::find(face.name, u'\0')});

    font.upright = DeviceFont::create(description);
    font.colour = graph_.get(attribute::textColour, {object}).packed();
    ruler_->select(font.upright);
    font.height = std::max(ruler_->textMetrics().height, -description.lfHeight);
    return font;
}

double Canvas::widthOf(TextView text, const Font& font) {
    ruler_->select(font.upright);
    return ruler_->textExtent(text.substr(0, maxLineLength)).cx;
}

void Canvas::tellApart(std::vector<CString> names) {
    names_ = std::move(names);
    for (CString& name : names_) name = trimmed(name);
    std::ranges::sort(names_);
    const auto repeated = std::ranges::unique(names_);
    names_.erase(repeated.begin(), repeated.end());
}

std::size_t Canvas::sharedBeginning(TextView name) const {
    const auto place = std::ranges::lower_bound(names_, name, {}, &CString::view);
    if (place == names_.end() || place->view() != name) return 0;
    const auto sharedWith = [&](TextView other) {
        return std::size_t(std::ranges::mismatch(name, other).in1 - name.begin());
    };
    return std::max(place == names_.begin() ? 0 : sharedWith(*std::prev(place)),
                    std::next(place) == names_.end() ? 0 : sharedWith(*std::next(place)));
}

CString Canvas::fitted(TextView text, const Font& font, double width) {
    return fittedRest(trimmed(text), 0, font, width);
}

CString Canvas::fittedRest(TextView name, std::size_t from, const Font& font, double width) {
    const auto usual = [&](TextView of) {
        const std::size_t shared = sharedBeginning(of);
        return fitted(of.substr(from), font, width, shared - std::min(shared, from));
    };
    const CString shown = usual(name);
    // Doesn't look for differences between more names than this, because nobody reads so many one by one.
    constexpr std::size_t maxNames = 100;
    const std::size_t dots = shown.view().find(u'…'), shared = sharedBeginning(name);
    if (dots == TextView::npos || names_.size() > maxNames) return shown;
    // Keeps the word that differs from another name if both would be shortened to the same text. For
    // instance, "Region North 1" and "Region South 1" could both become "Reg…1".
    for (const TextView other : names_) {
        const auto place = std::size_t(std::ranges::mismatch(name, other).in1 - name.begin());
        if (place < from || place >= shared || usual(other) != shown) continue;
        const std::size_t word = std::max(name.find_last_of(u' ', place) + 1, from);
        for (std::size_t end = std::min(name.find(u' ', place), name.size()); end > place; --end) {
            const CString ending =
                CString(word > from ? u"…" : u"") + name.substr(word, end - word) + shown.view().substr(dots);
            const double room = width - widthOf(ending, font);
            if (room < 0) continue;
            std::size_t kept = std::min(word - from, dots);
            while (kept > 0 && widthOf(name.substr(from, kept), font) > room) --kept;
            return CString(trimmed(name.substr(from, kept))) + ending;
        }
    }
    return shown;
}

CString Canvas::fitted(TextView text, const Font& font, double width, std::size_t shared) {
    std::u16string line(trimmed(text).substr(0, maxLineLength));
    std::ranges::replace_if(line, isBreak, u' ');
    if (widthOf(line, font) <= width + 1) return TextView(line);

    std::vector<LONG> ends(line.size());
    ruler_->characterPositions(line, ends);
    // Returns the part of the line that begins at `from` and fits in `room`.
    const auto part = [&](std::size_t from, double room) {
        const LONG start = from ? ends[from - 1] : 0;
        auto end = std::size_t(std::ranges::find_if(ends, [&](LONG at) { return at - start > room; }) -
                               ends.begin());
        if (end > from && (line[end - 1] & 0xFC00) == 0xD800) --end;
        return trimmed(TextView(line).substr(from, std::max(end, from) - from));
    };
    // The longest number that is kept at the end of a shortened name. Names such as "Customer 117" differ in
    // nothing else.
    constexpr std::size_t maxNumberLength = 6;
    const std::size_t digits = line.size() - 1 - line.find_last_not_of(u"0123456789");
    std::size_t tail = line.size() - (digits <= maxNumberLength ? digits : 0);
    const CString dots = u"…";
    const double ofDots = widthOf(dots, font), maxTailWidth = width * 0.7;
    const bool isLikeAnother = shared < line.size() && part(0, width - ofDots).size() <= shared;
    if (isLikeAnother) tail = std::min(tail, line.find_last_of(u' ', shared) + 1);

    CString ending = dots + TextView(line).substr(tail);
    if (widthOf(ending, font) > maxTailWidth) {
        const TextView difference = isLikeAnother ? part(tail, maxTailWidth - 2 * ofDots) : TextView();
        ending = difference.empty() ? dots : dots + difference + dots;
    }
    const TextView beginning = part(0, width - widthOf(ending, font));
    return beginning.empty() ? CString() : beginning + ending;
}

CString Canvas::fitted(TextView name, TextView number, const Font& font, double width) {
    if (number.empty()) return fitted(name, font, width);
    if (widthOf(number, font) > width + 1) return {};
    return nameWithNumber(fitted(name, font, width - widthOf(u" " + CString(number), font)), number);
}

std::vector<CString> Canvas::wrapped(TextView text, const Font& font, double width, int maxLines,
                                     bool* isWhole) {
    std::vector<CString> lines;
    bool isLost = false;
    text = trimmed(text);
    const TextView whole = text;
    const std::size_t shared = sharedBeginning(whole);
    while (!text.empty()) {
        std::size_t length = text.size();
        if (std::ssize(lines) + 1 < maxLines) {
            length = 0;
            for (std::size_t end = 1; end <= std::min(text.size(), maxLineLength); ++end) {
                if (end < text.size() && !isBreak(text[end])) continue;
                if (length && widthOf(text.substr(0, end), font) > width) break;
                length = end;
                if (end < text.size() && text[end] == u'\n') break;
            }
            if (!length) length = text.size();
        }
        isLost |= widthOf(text.substr(0, length), font) > width;
        const auto before = std::size_t(text.data() - whole.data());
        lines.push_back(length == text.size()
                            ? fittedRest(whole, before, font, width)
                            : fitted(text.substr(0, length), font, width, shared - std::min(shared, before)));
        text = trimmed(text.substr(length));
    }
    if (isWhole) *isWhole = !isLost;
    return lines;
}

void Canvas::area(Element element, Points points, const Brush& brush, const Pen& pen) {
    if (points.size() > 2) scene_.shapes.push_back({element, Shape::area, std::move(points), brush, pen});
}

void Canvas::line(Element element, Points points, const Pen& pen) {
    if (points.size() > 1)
        scene_.shapes.push_back({element, Shape::line, std::move(points), Brush::none(), pen});
}

void Canvas::marker(Element element, Point centre, short shape, double size, const Paint& paint) {
    const auto corners = [&](int count, double radius, double first = 0) {
        Points points;
        for (int i = 0; i < count; ++i)
            points.push_back(onEllipse(centre, {radius, radius}, first + 360.0 * i / count));
        return points;
    };
    Points points = shape == 4   ? corners(20, size * 0.56)
                    : shape == 5 ? corners(4, size * 0.7)
                    : shape == 8 ? corners(3, size * 0.72)
                                 : corners(4, size * 0.7, 45);
    area(element, std::move(points), Brush::solid(paint.isHatched() ? white : paint.colour), paint.edge());
}

Points Canvas::cellOf(TextView text, const Font& font, const TextPlace& place) {
    const Point along{std::cos(place.angle * degree), -std::sin(place.angle * degree)};
    const Point length = along * widthOf(text, font), down = Point{-along.y, along.x} * font.height;
    const Point start = place.anchor - length * (int(place.align) / 2.0) - down * 0.5;
    return {start, start + length, start + length + down, start + down};
}

void Canvas::text(Element element, CString text, const Font& font, const TextPlace& place) {
    if (text.empty()) return;
    DeviceFontPtr& turned = turnedFonts_[{font.upright.get(), place.angle}];
    if (!turned) {
        LOGFONTW description = font.upright->description();
        description.lfEscapement = description.lfOrientation = place.angle * 10;
        turned = place.angle ? DeviceFont::create(description) : font.upright;
    }
    Points cell = cellOf(text, font, place);
    labels_.push_back(Box::around(cell).inset(-gap / 2, font.height * 0.05));
    scene_.shapes.push_back({element, Shape::text, std::move(cell), Brush::none(), Pen{.colour = font.colour},
                             std::move(text), turned, place.align});
}

bool Canvas::label(Element element, CString characters, const Font& font, const TextPlace& place) {
    const Box box = Box::around(cellOf(characters, font, place));
    if (!hasRoomFor(box)) return false;
    if (place.hasPlate && !characters.empty())
        area(element, box.inset(-gap / 5, font.height * 0.08).corners(), Brush::solid(white));
    text(element, std::move(characters), font, place);
    return true;
}

bool Canvas::hasLabelAt(Point point) const {
    const Box pointBox = Box::around({point}).inset(-1, -1);
    return std::any_of(labels_.rbegin(), labels_.rend(),
                       [&](const Box& box) { return box.overlaps(pointBox); });
}

bool Canvas::hasRoomFor(const Box& label) const {
    const Box all = whole();
    return label.left >= 0 && label.top >= 0 && label.right <= all.right && label.bottom <= all.bottom &&
           std::ranges::none_of(labels_, [&](const Box& other) { return other.overlaps(label); });
}

bool Canvas::isCovered(Point point, std::size_t firstShape, std::size_t endShape) const {
    const auto begin = scene_.shapes.begin();
    return std::any_of(
        begin + std::ptrdiff_t(firstShape), begin + std::ptrdiff_t(endShape), [&](const Shape& shape) {
            return shape.kind == Shape::area && shape.brush.style != BrushStyle::none && shape.isHit(point);
        });
}

// Leaves out the elements that the user has removed, and centres moved texts in their new places.
Scene Canvas::finish() && {
    std::rotate(scene_.shapes.begin() + 1, scene_.shapes.begin() + std::ptrdiff_t(onTop_),
                scene_.shapes.end());
    for (const auto& [key, bytes] : graph_.attributes()) {
        const auto isThat = [&](const Shape& shape) { return shape.element == key.element; };
        if (key.attribute == attribute::isRemoved.number && graph_.get(attribute::isRemoved, key.element))
            std::erase_if(scene_.shapes, isThat);
        if (key.attribute != attribute::movedPlace.number) continue;
        const auto place = movedPlace(key.element);
        const auto node = place ? scene_.nodeOf(key.element) : std::nullopt;
        if (!node) continue;
        const Point shift = place->centre() - scene_.fromVirtual(node->bounds).centre();
        // Skips the legend and the frame, which were already laid out in their new places.
        if (key.element.object == object::legendBox || key.element.object == object::frame) continue;
        for (Shape& shape : scene_.shapes) {
            if (!isThat(shape)) continue;
            for (Point& point : shape.points) point = point + shift;
        }
    }
    return std::move(scene_);
}

CString nameWithNumber(TextView name, TextView number) {
    return CString(name) + (name.empty() || number.empty() ? u"" : u" ") + number;
}

Point onEllipse(Point centre, Point radii, double angle) {
    return {centre.x + radii.x * std::sin(angle * degree), centre.y - radii.y * std::cos(angle * degree)};
}

Points arcOf(Point centre, Point radii, double from, double to) {
    // The steps are so short that no chord can be seen: each is within half a twip of the curve.
    const double step = std::clamp(2 / std::sqrt(std::max(radii.x, 1.0)) / degree, 2.0, 20.0);
    const int steps = std::max(1, int(std::ceil(std::abs(to - from) / step)));
    Points points;
    for (int i = 0; i <= steps; ++i)
        points.push_back(onEllipse(centre, radii, from + (to - from) * i / steps));
    return points;
}

Points ringSector(Point centre, Point radii, double innerShare, double from, double to) {
    Points points = arcOf(centre, radii, from, to);
    if (innerShare > 0) {
        const Points inner = arcOf(centre, radii * innerShare, to, from);
        points.insert(points.end(), inner.begin(), inner.end());
    } else if (to - from < 359.999) {
        points.push_back(centre);
    }
    return points;
}

std::vector<Box> cellsOf(const Box& area, int count, double ratio) {
    int columns = 1;
    const auto rowsFor = [&](int across) { return (count + across - 1) / across; };
    const auto sizeFor = [&](int across) {
        return std::min(area.width() / across / ratio, area.height() / rowsFor(across));
    };
    for (int across = 2; across <= count; ++across) {
        if (sizeFor(across) > sizeFor(columns)) columns = across;
    }
    std::vector<Box> cells;
    for (int i = 0; i < count; ++i) {
        const double width = area.width() / columns, height = area.height() / rowsFor(columns);
        const double left = area.left + i % columns * width, top = area.top + i / columns * height;
        cells.push_back({left, top, left + width, top + height});
    }
    return cells;
}

}  // namespace varnock::chart
