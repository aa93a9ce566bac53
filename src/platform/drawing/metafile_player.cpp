#include "platform/drawing/metafile_player.h"

namespace varnock {

namespace {

constexpr int deepest = 64;

}  // namespace

MetafilePlayer::MetafilePlayer(DeviceContext& context, const Transform& toLogical, SIZE dotsPerInch)
    : context_(context),
      outerState_(context.enterPicture(toLogical.then(context.deviceTransform()), dotsPerInch)) {
    context_.setStretchMode(StretchMode::halftone);
}

void MetafilePlayer::save() {
    if (depth_ == deepest) return;
    context_.save();
    ++depth_;
}

void MetafilePlayer::restore(LONG state) {
    // Counted back from the newest, or forward from the first.
    const std::int64_t wanted = state < 0 ? std::int64_t{depth_} + state : std::int64_t{state} - 1;
    if (state == 0 || wanted < 0 || wanted >= depth_) return;
    context_.restore(static_cast<int>(wanted) - depth_);
    depth_ = static_cast<int>(wanted);
}

void MetafilePlayer::select(const Tool& tool) {
    if (const Pen* pen = std::get_if<Pen>(&tool)) {
        context_.select(*pen);
    } else if (const Brush* brush = std::get_if<Brush>(&tool)) {
        context_.select(*brush);
    } else if (const DeviceFontPtr* font = std::get_if<DeviceFontPtr>(&tool)) {
        context_.select(*font);
    }
}

void MetafilePlayer::setText(const CString& text, POINT start, DWORD options, const RECT& box,
                             std::span<const LONG> advances) {
    // With this option the text is made of glyph numbers, which mean nothing in another font.
    constexpr DWORD glyphNumbers = 0x10;
    if (options & glyphNumbers) return;
    context_.textOut(start, options, options & (textOption::opaque | textOption::clipped) ? &box : nullptr,
                     text, advances);
}

void MetafilePlayer::drawBitmap(std::span<const BYTE> header, std::span<const BYTE> bits, RECT source,
                                bool fromBottom, const RECT& target, DWORD operation, bool transparent) {
    if (header.empty()) {
        context_.patBlt(target, operation);
        return;
    }
    std::vector<BYTE> packed(header.begin(), header.end());
    packed.insert(packed.end(), bits.begin(), bits.end());
    if (context_.isInformationOnly()) return;
    const BitmapPtr bitmap = Bitmap::fromPacked(packed, transparent);
    if (!bitmap) return;
    const RECT whole{0, 0, bitmap->width(), bitmap->height()};
    if (isEmpty(source)) source = whole;
    if (fromBottom) {
        const std::int64_t top = std::int64_t{bitmap->height()} - source.bottom;
        const std::int64_t bottom = std::int64_t{bitmap->height()} - source.top;
        source.top = static_cast<LONG>(std::clamp<std::int64_t>(top, 0, bitmap->height()));
        source.bottom = static_cast<LONG>(std::clamp<std::int64_t>(bottom, 0, bitmap->height()));
    }
    context_.stretchBitmap(target, *bitmap, intersection(source, whole), operation);
}

SIZE MetafilePlayer::scaled(SIZE extent, LONG xNumerator, LONG xDenominator, LONG yNumerator,
                            LONG yDenominator) {
    const auto part = [](LONG value, LONG numerator, LONG denominator) {
        const std::int64_t result = denominator ? std::int64_t{value} * numerator / denominator : value;
        return static_cast<LONG>(std::clamp<std::int64_t>(result, -0x7FFFFFFF, 0x7FFFFFFF));
    };
    return {part(extent.cx, xNumerator, xDenominator), part(extent.cy, yNumerator, yDenominator)};
}

Brush MetafilePlayer::makeBrush(DWORD style, COLORREF colour, DWORD hatch) {
    colour &= 0xFFFFFF;
    switch (static_cast<BrushStyle>(style)) {
        case BrushStyle::none:
            return Brush::none();
        case BrushStyle::hatched:
            return hatch > static_cast<DWORD>(Hatch::diagonalCross)
                       ? Brush::solid(colour)
                       : Brush::hatched(static_cast<Hatch>(hatch), colour);
        default:
            return Brush::solid(colour);
    }
}

Pen MetafilePlayer::makePen(DWORD style, LONG width, COLORREF colour) {
    Pen pen;
    const DWORD line = style & 0xF;
    pen.style =
        line > static_cast<DWORD>(PenStyle::insideFrame) ? PenStyle::solid : static_cast<PenStyle>(line);
    pen.width = std::clamp<LONG>(width, 0, 1 << 24);
    pen.colour = colour & 0xFFFFFF;
    pen.cap = static_cast<LineCap>(std::min<DWORD>(style >> 8 & 0xF, 2));
    pen.join = static_cast<LineJoin>(std::min<DWORD>(style >> 12 & 0xF, 2));
    return pen;
}

}  // namespace varnock
