// Plays the commands of enhanced metafiles.
#include <algorithm>

#include "platform/drawing/metafile_player.h"

namespace varnock {

namespace {

class EnhancedPlayer final : public MetafilePlayer {
public:
    EnhancedPlayer(DeviceContext& context, const Transform& toLogical, SIZE dotsPerInch)
        : MetafilePlayer(context, Metafile::Form::enhanced, toLogical, dotsPerInch) {}

private:
    static constexpr DWORD intersectWithClip = 1, replaceClip = 5;

    void run(DWORD number, CommandReader& r) override {
        using enum EnhancedCommand;
        switch (const auto command = static_cast<EnhancedCommand>(number)) {
            case setViewportExtent:
                context_.setViewportExtent(r.size());
                break;
            case setViewportOrigin:
                context_.setViewportOrigin(r.point());
                break;
            case scaleViewportExtent:
                context_.setViewportExtent(readScale(context_.viewportExtent(), r));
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
            case setBrushOrigin:
                context_.setBrushOrigin(context_.toDevice(r.point()));
                break;
            case setStretchMode:
                context_.setStretchMode(r.next<DWORD>() == 4 ? StretchMode::halftone
                                                             : StretchMode::colourOnColour);
                break;
            case setArcDirection:
                context_.setArcsClockwise(r.next<DWORD>() == 2);
                break;
            case setMiterLimit:
                context_.setMiterLimit(r.next<float>());
                break;

            case createPen: {
                const DWORD offset = r.next<DWORD>();
                keep(offset, readPen(r));
                break;
            }
            case createBrush: {
                const DWORD offset = r.next<DWORD>();
                keep(offset, readBrush(r));
                break;
            }
            case createExtendedPen:
                readExtendedPen(r);
                break;
            case createFont:
                createNamedFont(r);
                break;
            case selectObject:
                selectTool(r.next<DWORD>());
                break;

            case selectClipRegion:
                readClipRegion(r);
                break;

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
                runShared(command, r);
        }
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

    void selectTool(DWORD number) {
        constexpr DWORD stock = 0x80000000;
        if (number & stock) {
            select(stockTool(number & ~stock));
        } else {
            select(number);
        }
    }

    static Tool stockTool(DWORD number) {
        static constexpr COLORREF fills[] = {white, 0xC0C0C0, 0x808080, 0x404040, black};
        if (number < std::size(fills)) return Brush::solid(fills[number]);
        switch (number) {
            case 5:
                return Brush::none();
            case 6:
                return makePen(0, 0, white);
            case 7:
                return makePen(0, 0, black);
            case 8:
                return makePen(static_cast<DWORD>(PenStyle::none), 0, black);
            case 14:
                return stockFont(StockFont::deviceDefault);
            case 17:
                return stockFont(StockFont::userInterface);
            default:
                return number >= 10 && number <= 16 ? Tool(stockFont(StockFont::system)) : Tool();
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

    void createNamedFont(CommandReader& r) {
        const DWORD offset = r.next<DWORD>();
        LOGFONTW font = readFont(r);
        for (char16_t& unit : font.lfFaceName) unit = r.next<WORD>();
        font.lfFaceName[LOGFONTW::faceSize - 1] = 0;
        keep(offset, DeviceFont::create(font));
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
        constexpr DWORD most = 4096;  // a region with more rectangles is replaced by its bounding box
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
        drawBitmap(header, bits, CommandReader::boxAt(sourceCorner, sourceSize), false,
                   CommandReader::boxAt(corner, size), operation, transparent);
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
        drawBitmap(header, bits, CommandReader::boxAt(sourceCorner, sourceSize), true,
                   CommandReader::boxAt(corner, size), operation);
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
            text = widen(bytes);
        }
        std::vector<LONG> advances;
        constexpr DWORD pairs = 0x2000;  // option: each advance is followed by a vertical one
        if (advancesOffset && text.length() == static_cast<LONG>(count)) {
            r.moveTo(advancesOffset);
            for (DWORD i = 0; i < count && !r.damaged(); ++i) {
                advances.push_back(std::clamp<LONG>(r.next<LONG>(), -1 << 20, 1 << 20));
                if (options & pairs) r.next<LONG>();
            }
        }
        setText(text, start, options, box, advances);
    }
};

}  // namespace

bool playEnhanced(DeviceContext& context, std::span<const BYTE> bits, const Transform& toLogical,
                  SIZE dotsPerInch) {
    return EnhancedPlayer(context, toLogical, dotsPerInch).play(bits);
}

}  // namespace varnock
