// Plays the commands of enhanced metafiles.
#include "platform/drawing/metafile_player.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

class EnhancedPlayer : MetafilePlayer {
public:
    EnhancedPlayer(DeviceContext& context, const Transform& toLogical, SIZE dotsPerInch)
        : MetafilePlayer(context, toLogical, dotsPerInch) {}

    bool play(std::span<const BYTE> bits) {
        constexpr std::size_t head = 8;  // number and length
        for (std::size_t at = 0; bits.size() - at >= head;) {
            const auto command = static_cast<EnhancedCommand>(loadLittle<DWORD>(bits.data() + at));
            const DWORD size = loadLittle<DWORD>(bits.data() + at + 4);
            if (command == EnhancedCommand::endOfFile) return sound_;
            if (size < head || size > bits.size() - at) return false;
            CommandReader reader(bits.subspan(at, size), head);
            run(command, reader);
            sound_ &= !reader.damaged();
            at += size;
        }
        return false;
    }

private:
    static constexpr DWORD intersectWithClip = 1, replaceClip = 5;

    void run(EnhancedCommand command, CommandReader& r) {
        using enum EnhancedCommand;
        switch (command) {
            case setWindowExtent:
                context_.setWindowExtent(r.size());
                break;
            case setWindowOrigin:
                context_.setWindowOrigin(r.point());
                break;
            case setViewportExtent:
                context_.setViewportExtent(r.size());
                break;
            case setViewportOrigin:
                context_.setViewportOrigin(r.point());
                break;
            case scaleViewportExtent:
                context_.setViewportExtent(readScale(context_.viewportExtent(), r));
                break;
            case scaleWindowExtent:
                context_.setWindowExtent(readScale(context_.windowExtent(), r));
                break;
            case setMapping:
                if (const DWORD mode = r.next<DWORD>(); mode >= 1 && mode <= 8) {
                    context_.setMapping(static_cast<MappingMode>(mode));
                }
                break;
            case setWorld:
                context_.setWorldTransform(readTransform(r));
                break;
            case modifyWorld:
                changeWorld(r);
                break;
            case EnhancedCommand::save:
                MetafilePlayer::save();
                break;
            case EnhancedCommand::restore:
                MetafilePlayer::restore(r.next<LONG>());
                break;

            case setBrushOrigin:
                context_.setBrushOrigin(context_.toDevice(r.point()));
                break;
            case setBackgroundMode:
                context_.setBackgroundMode(r.next<DWORD>() == 1 ? BackgroundMode::transparent
                                                                : BackgroundMode::opaque);
                break;
            case setFillMode:
                context_.setFillMode(r.next<DWORD>() == 2 ? FillMode::winding : FillMode::alternate);
                break;
            case setStretchMode:
                context_.setStretchMode(r.next<DWORD>() == 4 ? StretchMode::halftone
                                                             : StretchMode::colourOnColour);
                break;
            case setTextAlignment:
                context_.setTextAlignment(r.next<DWORD>());
                break;
            case setTextColour:
                context_.setTextColour(r.next<DWORD>() & 0xFFFFFF);
                break;
            case setBackgroundColour:
                context_.setBackgroundColour(r.next<DWORD>() & 0xFFFFFF);
                break;
            case setArcDirection:
                context_.setArcsClockwise(r.next<DWORD>() == 2);
                break;
            case setMiterLimit:
                context_.setMiterLimit(r.next<float>());
                break;

            case createPen: {
                const DWORD number = r.next<DWORD>();
                const DWORD style = r.next<DWORD>();
                const LONG width = r.point().x;
                keep(number, makePen(style, width, r.next<DWORD>()));
                break;
            }
            case createExtendedPen:
                readExtendedPen(r);
                break;
            case createBrush: {
                const DWORD number = r.next<DWORD>();
                const DWORD style = r.next<DWORD>();
                const COLORREF colour = r.next<DWORD>();
                keep(number, makeBrush(style, colour, r.next<DWORD>()));
                break;
            }
            case createFont:
                readFont(r);
                break;
            case selectObject:
                selectNumber(r.next<DWORD>());
                break;
            case deleteObject:
                tools_.erase(r.next<DWORD>());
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
            case selectClipRegion:
                readClipRegion(r);
                break;

            case moveTo:
                context_.moveTo(r.point());
                break;
            case lineTo:
                context_.lineTo(r.point());
                break;
            case setPixel: {
                const POINT p = r.point();
                context_.fillRect({p.x, p.y, p.x + (p.x < 0x7FFFFFFF), p.y + (p.y < 0x7FFFFFFF)},
                                  Brush::solid(r.next<DWORD>() & 0xFFFFFF));
                break;
            }
            case polyBezier:
                context_.polyBezier(readPoints<LONG>(r));
                break;
            case polygon:
                context_.polygon(readPoints<LONG>(r));
                break;
            case polyline:
                context_.polyline(readPoints<LONG>(r));
                break;
            case polyBezierTo:
                context_.polyBezierTo(readPoints<LONG>(r));
                break;
            case polylineTo:
                context_.polylineTo(readPoints<LONG>(r));
                break;
            case polyPolyline:
                readParts<LONG>(r, false);
                break;
            case polyPolygon:
                readParts<LONG>(r, true);
                break;
            case polyBezier16:
                context_.polyBezier(readPoints<std::int16_t>(r));
                break;
            case polygon16:
                context_.polygon(readPoints<std::int16_t>(r));
                break;
            case polyline16:
                context_.polyline(readPoints<std::int16_t>(r));
                break;
            case polyBezierTo16:
                context_.polyBezierTo(readPoints<std::int16_t>(r));
                break;
            case polylineTo16:
                context_.polylineTo(readPoints<std::int16_t>(r));
                break;
            case polyPolyline16:
                readParts<std::int16_t>(r, false);
                break;
            case polyPolygon16:
                readParts<std::int16_t>(r, true);
                break;
            case ellipse:
                context_.ellipse(readBox(r));
                break;
            case rectangle:
                context_.rectangle(readBox(r));
                break;
            case roundRect: {
                const RECT box = readBox(r);
                context_.roundRect(box, r.size());
                break;
            }
            case arc:
                readArc(r, &DeviceContext::arc);
                break;
            case chord:
                readArc(r, &DeviceContext::chord);
                break;
            case pie:
                readArc(r, &DeviceContext::pie);
                break;

            case beginPath:
                context_.beginPath();
                break;
            case endPath:
                context_.endPath();
                break;
            case abortPath:
                context_.abortPath();
                break;
            case closeFigure:
                context_.closeFigure();
                break;
            case fillPath:
                context_.drawPath(true, false);
                break;
            case strokePath:
                context_.drawPath(false, true);
                break;
            case strokeAndFillPath:
                context_.drawPath(true, true);
                break;
            case clipToPath:
                if (r.next<DWORD>() == replaceClip) context_.selectClip(std::nullopt);
                context_.clipToPath();
                break;

            case bitBlt:
            case stretchBlt:
            case alphaBlend:
                readBlt(command, r);
                break;
            case setDibToDevice:
            case stretchDib:
                readDib(command, r);
                break;
            case EnhancedCommand::text:
                readText(r, true);
                break;
            case narrowText:
                readText(r, false);
                break;
            default:
                break;  // what only matters to palettes, printers and other programs
        }
    }

    static SIZE readScale(SIZE extent, CommandReader& r) {
        const POINT x = r.point();
        const POINT y = r.point();
        return scaled(extent, x.x, x.y, y.x, y.y);
    }

    static Transform readTransform(CommandReader& r) {
        Transform t;
        for (double* part : {&t.xx, &t.yx, &t.xy, &t.yy, &t.dx, &t.dy}) *part = r.next<float>();
        return t;
    }

    void changeWorld(CommandReader& r) {
        const Transform change = readTransform(r);
        switch (r.next<DWORD>()) {
            case 1:
                context_.setWorldTransform({});
                break;
            case 2:
                context_.setWorldTransform(change.then(context_.worldTransform()));
                break;
            case 3:
                context_.setWorldTransform(context_.worldTransform().then(change));
                break;
            case 4:
                context_.setWorldTransform(change);
                break;
            default:
                break;
        }
    }

    void keep(DWORD number, Tool tool) { tools_.insert_or_assign(number, std::move(tool)); }

    void selectNumber(DWORD number) {
        constexpr DWORD stock = 0x80000000;
        if (!(number & stock)) {
            const auto found = tools_.find(number);
            if (found != tools_.end()) select(found->second);
            return;
        }
        static constexpr COLORREF fills[] = {white, 0xC0C0C0, 0x808080, 0x404040, black};
        switch (const DWORD which = number & ~stock; which) {
            case 0:
            case 1:
            case 2:
            case 3:
            case 4:
                context_.select(Brush::solid(fills[which]));
                break;
            case 5:
                context_.select(Brush::none());
                break;
            case 6:
                context_.select(makePen(0, 0, white));
                break;
            case 7:
                context_.select(makePen(0, 0, black));
                break;
            case 8:
                context_.select(makePen(static_cast<DWORD>(PenStyle::none), 0, black));
                break;
            case 14:
                context_.select(stockFont(StockFont::deviceDefault));
                break;
            case 17:
                context_.select(stockFont(StockFont::userInterface));
                break;
            default:
                if (which >= 10 && which <= 16) context_.select(stockFont(StockFont::system));
        }
    }

    void readExtendedPen(CommandReader& r) {
        const DWORD number = r.next<DWORD>();
        r.moveTo(28);
        const DWORD style = r.next<DWORD>();
        const LONG width = r.next<LONG>();
        const DWORD brushStyle = r.next<DWORD>();
        const COLORREF colour = r.next<DWORD>();
        constexpr DWORD geometric = 0x10000;
        Pen pen = makePen(style, style & geometric ? width : 0, colour);
        if (brushStyle == static_cast<DWORD>(BrushStyle::none)) pen.style = PenStyle::none;
        keep(number, pen);
    }

    void readFont(CommandReader& r) {
        const DWORD number = r.next<DWORD>();
        LOGFONTW font;
        for (LONG* value :
             {&font.lfHeight, &font.lfWidth, &font.lfEscapement, &font.lfOrientation, &font.lfWeight}) {
            *value = r.next<LONG>();
        }
        for (BYTE* value :
             {&font.lfItalic, &font.lfUnderline, &font.lfStrikeOut, &font.lfCharSet, &font.lfOutPrecision,
              &font.lfClipPrecision, &font.lfQuality, &font.lfPitchAndFamily}) {
            *value = r.next<BYTE>();
        }
        for (char16_t& unit : font.lfFaceName) unit = r.next<WORD>();
        font.lfFaceName[LOGFONTW::faceSize - 1] = 0;
        keep(number, DeviceFont::create(font));
    }

    void readClipRegion(CommandReader& r) {
        const DWORD size = r.next<DWORD>();
        const DWORD mode = r.next<DWORD>();
        if (mode != intersectWithClip && mode != replaceClip) return;
        if (mode == replaceClip) context_.selectClip(std::nullopt);
        if (size == 0) return;
        const DWORD headSize = r.next<DWORD>();
        r.next<DWORD>();
        const DWORD count = r.next<DWORD>();
        r.next<DWORD>();
        const RECT bounds = r.rectangle();
        constexpr DWORD most = 4096;  // beyond that their box must do
        std::vector<RECT> parts;
        r.moveTo(16 + std::size_t{headSize});
        if (count <= most) {
            for (DWORD i = 0; i < count && !r.damaged(); ++i) parts.push_back(r.rectangle());
        } else {
            parts.push_back(bounds);
        }
        if (!r.damaged()) context_.intersectClip(Region(parts));
    }

    template <class T>
    static std::vector<POINT> readPoints(CommandReader& r) {
        r.moveTo(24);
        const DWORD count = r.next<DWORD>();
        return r.points<T>(count);
    }

    template <class T>
    void readParts(CommandReader& r, bool closed) {
        r.moveTo(24);
        const DWORD parts = r.next<DWORD>();
        const DWORD total = r.next<DWORD>();
        const std::vector<DWORD> counts = r.numbers(parts);
        const std::vector<POINT> points = r.points<T>(total);
        if (closed) {
            context_.polyPolygon(points, counts);
            return;
        }
        std::span<const POINT> rest(points);
        for (const DWORD count : counts) {
            if (count > rest.size()) break;
            context_.polyline(rest.first(count));
            rest = rest.subspan(count);
        }
    }

    // Stored with the last row and column that belong to the figure.
    static RECT readBox(CommandReader& r) {
        RECT box = r.rectangle();
        box.right += box.right < 0x7FFFFFFF;
        box.bottom += box.bottom < 0x7FFFFFFF;
        return box;
    }

    void readArc(CommandReader& r, void (DeviceContext::*draw)(const RECT&, POINT, POINT)) {
        const RECT box = readBox(r);
        const POINT start = r.point();
        (context_.*draw)(box, start, r.point());
    }

    static RECT boxAt(POINT corner, SIZE size) {
        const auto end = [](LONG from, LONG length) {
            return static_cast<LONG>(
                std::clamp<std::int64_t>(std::int64_t{from} + length, -0x7FFFFFFF, 0x7FFFFFFF));
        };
        return {corner.x, corner.y, end(corner.x, size.cx), end(corner.y, size.cy)};
    }

    void readBlt(EnhancedCommand command, CommandReader& r) {
        r.moveTo(24);
        const POINT corner = r.point();
        const SIZE size = r.size();
        DWORD operation = r.next<DWORD>();
        const POINT sourceCorner = r.point();
        r.moveTo(84);
        const DWORD headerOffset = r.next<DWORD>();
        const DWORD headerSize = r.next<DWORD>();
        const DWORD bitsOffset = r.next<DWORD>();
        const DWORD bitsSize = r.next<DWORD>();
        const SIZE sourceSize = command == EnhancedCommand::bitBlt ? size : r.size();
        bool transparent = false;
        if (command == EnhancedCommand::alphaBlend) {
            transparent = operation >> 24 == 1;
            operation = rasterOperation::copy;
        }
        const std::span<const BYTE> header =
            headerSize ? r.part(headerOffset, headerSize) : std::span<const BYTE>();
        const std::span<const BYTE> bits = bitsSize ? r.part(bitsOffset, bitsSize) : std::span<const BYTE>();
        if (r.damaged()) return;
        drawBitmap(header, bits, boxAt(sourceCorner, sourceSize), false, boxAt(corner, size), operation,
                   transparent);
    }

    void readDib(EnhancedCommand command, CommandReader& r) {
        r.moveTo(24);
        const POINT corner = r.point();
        const POINT sourceCorner = r.point();
        const SIZE sourceSize = r.size();
        const DWORD headerOffset = r.next<DWORD>();
        const DWORD headerSize = r.next<DWORD>();
        const DWORD bitsOffset = r.next<DWORD>();
        const DWORD bitsSize = r.next<DWORD>();
        r.next<DWORD>();
        DWORD operation = rasterOperation::copy;
        SIZE size = sourceSize;
        if (command == EnhancedCommand::stretchDib) {
            operation = r.next<DWORD>();
            size = r.size();
        }
        const std::span<const BYTE> header = r.part(headerOffset, headerSize);
        const std::span<const BYTE> bits = r.part(bitsOffset, bitsSize);
        if (r.damaged() || header.empty()) return;
        drawBitmap(header, bits, boxAt(sourceCorner, sourceSize), true, boxAt(corner, size), operation);
    }

    void readText(CommandReader& r, bool wide) {
        r.moveTo(36);
        const POINT start = r.point();
        const DWORD count = r.next<DWORD>();
        const DWORD textOffset = r.next<DWORD>();
        const DWORD options = r.next<DWORD>();
        const RECT box = r.rectangle();
        const DWORD advancesOffset = r.next<DWORD>();
        const std::span<const BYTE> bytes = r.part(textOffset, std::size_t{count} * (wide ? 2 : 1));
        if (r.damaged()) return;
        CString text;
        if (wide) {
            char16_t* units = text.writable(static_cast<LONG>(count));
            for (std::size_t i = 0; i < count; ++i) units[i] = loadLittle<WORD>(bytes.data() + i * 2);
        } else {
            text = toWideString({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
        }
        std::vector<LONG> advances;
        constexpr DWORD pairs = 0x2000;  // each advance has a vertical one behind it
        if (advancesOffset && text.length() == static_cast<LONG>(count)) {
            r.moveTo(advancesOffset);
            for (DWORD i = 0; i < count && !r.damaged(); ++i) {
                advances.push_back(std::clamp<LONG>(r.next<LONG>(), -1 << 20, 1 << 20));
                if (options & pairs) r.next<LONG>();
            }
        }
        setText(text, start, options, box, advances);
    }

    std::unordered_map<DWORD, Tool> tools_;
    bool sound_ = true;
};

}  // namespace

bool playEnhanced(DeviceContext& context, std::span<const BYTE> bits, const Transform& toLogical,
                  SIZE dotsPerInch) {
    return EnhancedPlayer(context, toLogical, dotsPerInch).play(bits);
}

}  // namespace varnock
