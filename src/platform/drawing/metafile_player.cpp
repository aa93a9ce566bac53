#include "platform/drawing/metafile_player.h"

#include <algorithm>

#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr int deepest = 64;

}  // namespace

MetafilePlayer::MetafilePlayer(DeviceContext& context, Metafile::Form form, const Transform& toLogical,
                               SIZE dotsPerInch)
    : context_(context),
      form_(form),
      outerState_(context.enterPicture(toLogical.then(context.deviceTransform()), dotsPerInch)) {
    context_.setStretchMode(StretchMode::halftone);
}

bool MetafilePlayer::play(std::span<const BYTE> commands) {
    const DWORD end = form_ == Metafile::Form::windows ? 0 : static_cast<DWORD>(EnhancedCommand::endOfFile);
    bool sound = true;
    while (auto command = takeCommand(commands, form_)) {
        if (command->number == end) return sound;
        if (!command->fields) break;
        run(command->number, *command->fields);
        sound &= !command->fields->damaged();
    }
    return false;
}

void MetafilePlayer::runShared(EnhancedCommand command, CommandReader& r) {
    using enum EnhancedCommand;
    switch (command) {
        case setWindowExtent:
            context_.setWindowExtent(r.size());
            break;
        case setWindowOrigin:
            context_.setWindowOrigin(r.point());
            break;
        case scaleWindowExtent:
            context_.setWindowExtent(readScale(context_.windowExtent(), r));
            break;
        case EnhancedCommand::save:
            MetafilePlayer::save();
            break;
        case EnhancedCommand::restore:
            MetafilePlayer::restore(r.coordinate());
            break;

        case setBackgroundMode:
            context_.setBackgroundMode(r.number() == 1 ? BackgroundMode::transparent
                                                       : BackgroundMode::opaque);
            break;
        case setFillMode:
            context_.setFillMode(r.number() == 2 ? FillMode::winding : FillMode::alternate);
            break;
        case setTextAlignment:
            context_.setTextAlignment(r.number());
            break;
        case setTextColour:
            context_.setTextColour(r.next<DWORD>() & 0xFFFFFF);
            break;
        case setBackgroundColour:
            context_.setBackgroundColour(r.next<DWORD>() & 0xFFFFFF);
            break;
        case selectObject:
            select(r.number());
            break;
        case deleteObject:
            if (const DWORD number = r.number(); tools_.erase(number)) {
                lowestFree_ = std::min(lowestFree_, number);
            }
            break;

        case offsetClip:
            context_.offsetClip(r.size());
            break;
        case excludeClip:
            context_.excludeClip(r.rectangle());
            break;
        case intersectClip:
            context_.intersectClip(r.rectangle());
            break;

        case moveTo:
            context_.moveTo(r.point());
            break;
        case lineTo:
            context_.lineTo(r.point());
            break;
        case setPixel: {
            const POINT p = r.point();
            context_.fillRect(CommandReader::boxAt(p, {1, 1}), Brush::solid(r.next<DWORD>() & 0xFFFFFF));
            break;
        }
        case ellipse:
            context_.ellipse(r.figure());
            break;
        case rectangle:
            context_.rectangle(r.figure());
            break;
        case roundRect: {
            const RECT box = r.figure();
            context_.roundRect(box, r.size());
            break;
        }
        case arc:
            drawArc(r, &DeviceContext::arc);
            break;
        case chord:
            drawArc(r, &DeviceContext::chord);
            break;
        case pie:
            drawArc(r, &DeviceContext::pie);
            break;
        default:
            break;  // commands that matter only to palettes, printers and other programs
    }
}

void MetafilePlayer::drawArc(CommandReader& r, void (DeviceContext::*draw)(const RECT&, POINT, POINT)) {
    const RECT box = r.figure();
    const POINT start = r.point();
    (context_.*draw)(box, start, r.point());
}

// Saves the state and counts it, so that a picture can't restore states that were saved before it.
void MetafilePlayer::save() {
    if (depth_ == deepest) return;
    context_.save();
    ++depth_;
}

void MetafilePlayer::restore(LONG state) {
    // A negative number counts back from the newest state, a positive one forward from the first.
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

void MetafilePlayer::select(DWORD number) {
    if (const auto tool = tools_.find(number); tool != tools_.end()) select(tool->second);
}

CString MetafilePlayer::widen(std::span<const BYTE> characters) const {
    const DeviceFont* const font = context_.font();
    const CodePage own = font ? codePageOfCharSet(font->description().lfCharSet) : CodePage{0};
    return toWideString({reinterpret_cast<const char*>(characters.data()), characters.size()},
                        own ? own : ansiCodePage());
}

void MetafilePlayer::setText(const CString& text, POINT start, DWORD options, const RECT& box,
                             std::span<const LONG> advances) {
    // Ignores text that consists of glyph numbers, because they mean nothing in another font.
    constexpr DWORD glyphNumbers = 0x10;
    if (options & glyphNumbers) return;
    context_.textOut(start, options | textOption::tellsOrder,
                     options & (textOption::opaque | textOption::clipped) ? &box : nullptr, text, advances);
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

// Scales `extent` by the next fields: a numerator and a denominator for each direction.
SIZE MetafilePlayer::readScale(SIZE extent, CommandReader& r) {
    const auto scaled = [&r](LONG value) {
        const POINT scale = r.point();
        const std::int64_t result = scale.y ? std::int64_t{value} * scale.x / scale.y : value;
        return static_cast<LONG>(std::clamp<std::int64_t>(result, -0x7FFFFFFF, 0x7FFFFFFF));
    };
    const LONG width = scaled(extent.cx);
    return {width, scaled(extent.cy)};
}

void MetafilePlayer::keep(Tool tool) {
    while (tools_.contains(lowestFree_)) ++lowestFree_;
    keep(lowestFree_, std::move(tool));
}

Brush MetafilePlayer::readBrush(CommandReader& r) {
    const auto style = static_cast<BrushStyle>(r.number());
    const COLORREF colour = r.next<DWORD>() & 0xFFFFFF;
    const DWORD hatch = r.number();
    if (style == BrushStyle::none) return Brush::none();
    return style == BrushStyle::hatched && hatch <= static_cast<DWORD>(Hatch::diagonalCross)
               ? Brush::hatched(static_cast<Hatch>(hatch), colour)
               : Brush::solid(colour);
}

Pen MetafilePlayer::readPen(CommandReader& r) {
    const DWORD style = r.number();
    const LONG width = r.point().x;
    return makePen(style, width, r.next<DWORD>());
}

LOGFONTW MetafilePlayer::readFont(CommandReader& r) {
    LOGFONTW font;
    for (LONG* value :
         {&font.lfHeight, &font.lfWidth, &font.lfEscapement, &font.lfOrientation, &font.lfWeight}) {
        *value = r.coordinate();
    }
    for (BYTE* value :
         {&font.lfItalic, &font.lfUnderline, &font.lfStrikeOut, &font.lfCharSet, &font.lfOutPrecision,
          &font.lfClipPrecision, &font.lfQuality, &font.lfPitchAndFamily}) {
        *value = r.next<BYTE>();
    }
    return font;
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
