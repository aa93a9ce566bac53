// Draws lines, areas and pictures on a page, inside the current clip, and adds links.
#include "platform/pdf/pdf_page.h"

#include "platform/text/link_address.h"

namespace varnock::pdf {

namespace {

void addColour(Syntax& out, COLORREF colour) {
    out << redOf(colour) / 255.0 << greenOf(colour) / 255.0 << blueOf(colour) / 255.0;
}

void addBox(Syntax& out, const RECT& box) {
    out << box.left << box.top << std::int64_t{box.right} - box.left << std::int64_t{box.bottom} - box.top
        << "re ";
}

}  // namespace

Page::Bounds Page::Bounds::of(std::span<const PathPoint> points, double margin) {
    Bounds b;
    for (const PathPoint& point : points) {
        b = {std::min(b.left, point.x), std::min(b.top, point.y), std::max(b.right, point.x),
             std::max(b.bottom, point.y)};
    }
    return {b.left - margin, b.top - margin, b.right + margin, b.bottom + margin};
}

bool Page::Bounds::liesIn(const RECT& box) const {
    return left >= box.left && top >= box.top && right <= box.right && bottom <= box.bottom;
}

bool Page::Bounds::misses(const RECT& box) const {
    return isEmpty(box) || left >= box.right || top >= box.bottom || right < box.left || bottom < box.top;
}

Page::Page(const DeviceInfo& device, Fonts& fonts, Pictures& pictures, std::size_t likelyStreamSize)
    : fonts_(fonts),
      pictures_(pictures),
      paper_{-device.printableOffset.x, -device.printableOffset.y,
             device.physicalSize.cx - device.printableOffset.x,
             device.physicalSize.cy - device.printableOffset.y},
      pointsAcross_(72.0 / device.dotsPerInch.cx),
      pointsDown_(72.0 / device.dotsPerInch.cy),
      screenPixel_(screenPixelAt(device.dotsPerInch.cx)),
      clipBox_(paper_) {
    out_.room(likelyStreamSize);
    // Saves the graphics state before changing the units: other programs may append content to the page, and
    // expect the paper's own units there.
    out_ << "q " << pointsAcross_ << "0 0 " << -pointsDown_ << -paper_.left * pointsAcross_
         << paper_.bottom * pointsDown_ << "cm\n";
}

Syntax Page::finish() {
    endClip();
    endText();
    out_ << "Q\n";
    return std::move(out_);
}

void Page::addResources(Syntax& dictionary) const {
    if (blends_) dictionary << "/ExtGState<</Multiply<</BM/Multiply>>/Screen<</BM/Screen>>>>";
    if (usedPictures_.empty()) return;
    dictionary << "/XObject<<";
    for (const Reference picture : usedPictures_)
        dictionary << "/P" << static_cast<std::uint32_t>(picture) << picture;
    dictionary << ">>";
}

void Page::addLinks(Syntax& dictionary, File& file) const {
    if (links_.empty()) return;
    dictionary << "/Annots[";
    for (const auto& [area, address] : links_) {
        const Reference number = file.reserve();
        Syntax link;
        link << "<</Type/Annot/Subtype/Link/F 4/Border[0 0 0]/Rect["
             << (area.left - paper_.left) * pointsAcross_ << (paper_.bottom - area.bottom) * pointsDown_
             << (area.right - paper_.left) * pointsAcross_ << (paper_.bottom - area.top) * pointsDown_
             << "]/A<</S/URI/URI(" << address << ")>>>>";
        file.put(number, std::move(link));
        dictionary << number;
    }
    dictionary << "]";
}

void Page::addLink(const RECT& area, TextView address) {
    const RECT shown = intersection(area, paper_);
    if (!isEmpty(shown) && isSafeLink(address)) links_.push_back({shown, plainAddress(address)});
}

void Page::setClip(const Clip& clip) {
    clipBox_ = clip.region ? intersection(clip.region->box(), paper_) : paper_;
    shapedClip_.reset();
    shapeIsWritten_ = false;
    if (!clip.shapes.empty() || (clip.region && clip.region->rectangles().size() > 1)) shapedClip_ = clip;
}

bool Page::prepare(const Bounds& bounds) {
    if (bounds.misses(clipBox_)) return false;
    if (!shapedClip_ && (bounds.liesIn(clipBox_) || clipBox_ == paper_)) {
        if (isClipped_ && !(writtenBox_ && bounds.liesIn(*writtenBox_))) endClip();
    } else if (!isClipped_ || (shapedClip_ ? !shapeIsWritten_ : writtenBox_ != clipBox_)) {
        endClip();
        beginClip();
    }
    return true;
}

void Page::beginClip() {
    endText();
    out_ << "q ";
    unclippedSettings_ = settings_;
    isClipped_ = true;
    shapeIsWritten_ = shapedClip_.has_value();
    if (!shapedClip_) {
        writtenBox_ = clipBox_;
        addBox(out_, clipBox_);
        out_ << "W n\n";
        return;
    }
    writtenBox_.reset();
    if (shapedClip_->region) {
        for (const RECT& box : shapedClip_->region->rectangles()) addBox(out_, intersection(box, paper_));
        out_ << "W n\n";
    }
    for (const auto& shape : shapedClip_->shapes) {
        if (shape->path.points().empty()) addBox(out_, {});
        addPath(shape->path);
        out_ << (shape->mode == FillMode::winding ? "W n\n" : "W* n\n");
    }
}

void Page::endClip() {
    if (!std::exchange(isClipped_, false)) return;
    endText();
    out_ << "Q\n";
    settings_ = unclippedSettings_;
}

void Page::addPath(const Path& path, PathPoint shift) {
    const PathPoint* next = path.points().data();
    const auto addPoints = [&](int count) {
        for (; count > 0; --count, ++next) out_ << next->x + shift.x << next->y + shift.y;
    };
    bool isBegun = false;
    for (const Path::Step step : path.steps()) {
        if (step == Path::Step::close) {
            if (isBegun) out_ << "h ";
            continue;
        }
        if (step != Path::Step::move && !isBegun) out_ << next->x + shift.x << next->y + shift.y << "m ";
        isBegun = true;
        addPoints(step == Path::Step::curve ? 3 : 1);
        out_ << (step == Path::Step::move ? "m " : step == Path::Step::line ? "l " : "c ");
    }
}

void Page::setFillColour(COLORREF colour) {
    if (colour == settings_.fillColour) return;
    settings_.fillColour = colour;
    addColour(out_, colour);
    out_ << "rg\n";
}

void Page::setStroke(const StrokeStyle& style, COLORREF colour, double miterLimit) {
    Syntax& operators = strokeOperators_;
    operators.clear();
    addColour(operators, colour);
    operators << "RG " << style.width << "w " << std::max(1.0, miterLimit) << "M "
              << (style.cap == LineCap::flat     ? "0 J "
                  : style.cap == LineCap::square ? "2 J "
                                                 : "1 J ")
              << (style.join == LineJoin::miter   ? "0 j["
                  : style.join == LineJoin::bevel ? "2 j["
                                                  : "1 j[");
    for (int i = 0; i < style.dashCount; ++i) operators << style.dashes[i];
    operators << "]0 d\n";
    if (operators.view() == settings_.strokeOperators) return;
    settings_.strokeOperators = operators.view();
    out_ << operators.view();
}

void Page::fill(const Path& path, FillMode mode, const Brush& brush, POINT brushOrigin) {
    const Bounds bounds = Bounds::of(path.points());
    if (!prepare(bounds)) return;
    endText();
    if (brush.style != BrushStyle::hatched) {
        setFillColour(brush.colour);
        addPath(path);
        out_ << (mode == FillMode::winding ? "f\n" : "f*\n");
        return;
    }
    const PathPoint topLeft{std::max<double>(bounds.left, clipBox_.left),
                            std::max<double>(bounds.top, clipBox_.top)};
    const PathPoint bottomRight{std::min<double>(bounds.right, clipBox_.right),
                                std::min<double>(bounds.bottom, clipBox_.bottom)};
    const Path lines = hatchLines(brush.hatch, topLeft, bottomRight, brushOrigin, screenPixel_);
    if (lines.empty()) return;
    setStroke(hatchStyle(screenPixel_), brush.colour, 1);
    out_ << "q ";
    addPath(path);
    out_ << (mode == FillMode::winding ? "W n\n" : "W* n\n");
    addPath(lines);
    out_ << "S Q\n";
}

void Page::stroke(const Path& path, const Pen& pen, double miterLimit) {
    const StrokeStyle style = strokeStyleOf(pen, path, screenPixel_);
    const double corners = style.join == LineJoin::miter ? std::max(2.0, miterLimit) : 2;
    if (!prepare(Bounds::of(path.points(), style.width * corners / 2))) return;
    endText();
    setStroke(style, pen.colour, miterLimit);
    addPath(path, style.shift);
    out_ << "S\n";
}

void Page::drawBitmap(const Bitmap& bitmap, const RECT& source, const RECT& target, StretchMode mode,
                      Blend blend) {
    const auto between = [](double at, double from, double to, double start, double end) {
        return start + (at - from) * (end - start) / (to - from);
    };
    RECT part = intersection(source, {0, 0, bitmap.width(), bitmap.height()});
    // Cuts off the pixels that the clip hides, because readers can extract pictures from the file. Keeps
    // pixels less than a unit outside the clip, because only rounding may have put them there.
    const auto cut = [&](LONG RECT::*first, LONG RECT::*last) {
        if (target.*first == target.*last || part.*first >= part.*last) return;
        const auto pixelAt = [&](double place) {
            return between(place, target.*first, target.*last, source.*first, source.*last);
        };
        const auto [low, high] = std::minmax({pixelAt(clipBox_.*first - 1.0), pixelAt(clipBox_.*last + 1.0)});
        const RECT before = part;
        part.*first = static_cast<LONG>(std::clamp<double>(std::floor(low), before.*first, before.*last));
        part.*last = static_cast<LONG>(std::clamp<double>(std::ceil(high), before.*first, before.*last));
    };
    cut(&RECT::left, &RECT::right);
    cut(&RECT::top, &RECT::bottom);
    if (isEmpty(part)) return;
    const auto place = [&](double x, double y) {
        return PathPoint{between(x, source.left, source.right, target.left, target.right),
                         between(y, source.top, source.bottom, target.top, target.bottom)};
    };
    const PathPoint corners[] = {place(part.left, part.top), place(part.right, part.bottom)};
    if (!prepare(Bounds::of(corners))) return;
    endText();
    const bool smooth = mode == StretchMode::halftone;
    constexpr double pointsPerInch = 72;
    const SIZE shown{
        pixelsInPrint(part.width(), (corners[1].x - corners[0].x) * pointsAcross_ / pointsPerInch),
        pixelsInPrint(part.height(), (corners[1].y - corners[0].y) * pointsDown_ / pointsPerInch)};
    // Doesn't shrink blended pictures, because they are the mask and the image of one picture, whose pixels
    // must match.
    const Reference picture = smooth && blend == Blend::copy ? pictures_.printedObjectFor(bitmap, part, shown)
                                                             : pictures_.objectFor(bitmap, part, smooth);
    usedPictures_.insert(picture);
    out_ << "q ";
    if (blend != Blend::copy) {
        blends_ = true;
        out_ << "/Multiply gs ";
    }
    if (blend == Blend::screen) {
        // First paints the paper white, which changes nothing that is already drawn, because colours are
        // multiplied here. PDF viewers treat empty paper as transparent, and would show the picture without
        // blending it.
        out_ << "1 1 1 rg ";
        addBox(out_, paper_);
        out_ << "f/Screen gs ";
    }
    // Moves the unit square to the picture's place, because PDF files draw each picture into that square,
    // with its first row at the top.
    out_ << corners[1].x - corners[0].x << "0 0 " << corners[0].y - corners[1].y << corners[0].x
         << corners[1].y << "cm/P" << static_cast<std::uint32_t>(picture) << "Do Q\n";
}

}  // namespace varnock::pdf
