// Plays the commands of Windows metafiles, which are older and know no device of their own.
#include "platform/drawing/metafile_player.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// Published numbers; the high byte tells how many words a command has at least.
enum class WindowsCommand : WORD {
    endOfFile = 0x0000,
    save = 0x001E,
    setBackgroundMode = 0x0102,
    setFillMode = 0x0106,
    restore = 0x0127,
    selectObject = 0x012D,
    setTextAlignment = 0x012E,
    createPatternBrush = 0x01F9,
    deleteObject = 0x01F0,
    createPalette = 0x00F7,
    createDibBrush = 0x0142,
    setBackgroundColour = 0x0201,
    setTextColour = 0x0209,
    setWindowOrigin = 0x020B,
    setWindowExtent = 0x020C,
    offsetWindowOrigin = 0x020F,
    lineTo = 0x0213,
    moveTo = 0x0214,
    offsetClip = 0x0220,
    createPen = 0x02FA,
    createFont = 0x02FB,
    createBrush = 0x02FC,
    polygon = 0x0324,
    polyline = 0x0325,
    scaleWindowExtent = 0x0410,
    excludeClip = 0x0415,
    intersectClip = 0x0416,
    ellipse = 0x0418,
    rectangle = 0x041B,
    setPixel = 0x041F,
    text = 0x0521,
    polyPolygon = 0x0538,
    roundRect = 0x061C,
    patBlt = 0x061D,
    createRegion = 0x06FF,
    arc = 0x0817,
    pie = 0x081A,
    chord = 0x0830,
    dibBitBlt = 0x0940,
    extendedText = 0x0A32,
    dibStretchBlt = 0x0B41,
    setDibToDevice = 0x0D33,
    stretchDib = 0x0F43,
};

constexpr std::size_t fileHead = 18;
constexpr std::size_t commandHead = 6;  // length in words and number

// The picture's window is stretched over this square, and the square over the target.
constexpr LONG square = 1 << 16;

class WindowsPlayer : MetafilePlayer {
public:
    WindowsPlayer(DeviceContext& context, const RECT& target)
        : MetafilePlayer(context, overSquare(target), {96, 96}) {
        context_.setMapping(MappingMode::anisotropic);
        context_.setViewportExtent({square, square});
        // Until the picture tells its window, a unit is as large as in the target.
        context_.setWindowExtent({std::max<LONG>(std::abs(target.right / 2 - target.left / 2), 1) * 2,
                                  std::max<LONG>(std::abs(target.bottom / 2 - target.top / 2), 1) * 2});
    }

    bool play(std::span<const BYTE> bits) {
        for (std::size_t at = fileHead; at <= bits.size() && bits.size() - at >= commandHead;) {
            const std::size_t size = std::size_t{loadLittle<DWORD>(bits.data() + at)} * 2;
            const auto command = static_cast<WindowsCommand>(loadLittle<WORD>(bits.data() + at + 4));
            if (command == WindowsCommand::endOfFile) return sound_;
            if (size < commandHead || size > bits.size() - at) return false;
            CommandReader reader(bits.subspan(at + commandHead, size - commandHead));
            run(command, reader);
            sound_ &= !reader.damaged();
            at += size;
        }
        return false;
    }

private:
    static Transform overSquare(const RECT& target) {
        return {(static_cast<double>(target.right) - target.left) / square,
                0,
                0,
                (static_cast<double>(target.bottom) - target.top) / square,
                static_cast<double>(target.left),
                static_cast<double>(target.top)};
    }

    void run(WindowsCommand command, CommandReader& r) {
        using enum WindowsCommand;
        switch (command) {
            case WindowsCommand::save:
                MetafilePlayer::save();
                break;
            case WindowsCommand::restore:
                MetafilePlayer::restore(r.next<std::int16_t>());
                break;
            case setWindowOrigin:
                context_.setWindowOrigin(reversedPoint(r));
                break;
            case setWindowExtent: {
                const POINT extent = reversedPoint(r);
                context_.setWindowExtent({extent.x, extent.y});
                break;
            }
            case offsetWindowOrigin: {
                const POINT distance = reversedPoint(r);
                const POINT origin = context_.setWindowOrigin({});
                context_.setWindowOrigin({static_cast<std::int16_t>(origin.x + distance.x),
                                          static_cast<std::int16_t>(origin.y + distance.y)});
                break;
            }
            case scaleWindowExtent: {
                const POINT y = reversedPoint(r);  // numerator, then denominator
                const POINT x = reversedPoint(r);
                context_.setWindowExtent(scaled(context_.windowExtent(), x.x, x.y, y.x, y.y));
                break;
            }
            case setBackgroundMode:
                context_.setBackgroundMode(r.next<WORD>() == 1 ? BackgroundMode::transparent
                                                               : BackgroundMode::opaque);
                break;
            case setFillMode:
                context_.setFillMode(r.next<WORD>() == 2 ? FillMode::winding : FillMode::alternate);
                break;
            case setTextAlignment:
                context_.setTextAlignment(r.next<WORD>());
                break;
            case setTextColour:
                context_.setTextColour(r.next<DWORD>() & 0xFFFFFF);
                break;
            case setBackgroundColour:
                context_.setBackgroundColour(r.next<DWORD>() & 0xFFFFFF);
                break;

            case createPen: {
                const DWORD style = r.next<WORD>();
                const LONG width = r.point<std::int16_t>().x;
                keep(makePen(style, width, r.next<DWORD>()));
                break;
            }
            case createBrush: {
                const DWORD style = r.next<WORD>();
                const COLORREF colour = r.next<DWORD>();
                keep(makeBrush(style, colour, r.next<WORD>()));
                break;
            }
            case createFont:
                readFont(r);
                break;
            // They are not drawn with, but they take a number.
            case createPatternBrush:
            case createDibBrush:
                keep(Brush::solid(0x808080));
                break;
            case createPalette:
            case createRegion:
                keep(UnusedTool());
                break;
            case selectObject:
                if (const std::size_t number = r.next<WORD>(); number < tools_.size() && tools_[number]) {
                    select(*tools_[number]);
                }
                break;
            case deleteObject:
                if (const std::size_t number = r.next<WORD>(); number < tools_.size() && tools_[number]) {
                    tools_[number].reset();
                    firstFree_ = std::min(firstFree_, number);
                }
                break;

            case offsetClip: {
                const POINT distance = reversedPoint(r);
                context_.offsetClip({distance.x, distance.y});
                break;
            }
            case excludeClip:
                context_.excludeClip(reversedBox(r));
                break;
            case intersectClip:
                context_.intersectClip(reversedBox(r));
                break;

            case moveTo:
                context_.moveTo(reversedPoint(r));
                break;
            case lineTo:
                context_.lineTo(reversedPoint(r));
                break;
            case setPixel: {
                const COLORREF colour = r.next<DWORD>() & 0xFFFFFF;
                const POINT p = reversedPoint(r);
                context_.fillRect({p.x, p.y, p.x + 1, p.y + 1}, Brush::solid(colour));
                break;
            }
            case polygon:
                context_.polygon(readPoints(r));
                break;
            case polyline:
                context_.polyline(readPoints(r));
                break;
            case polyPolygon: {
                std::vector<DWORD> counts(std::min<std::size_t>(r.next<WORD>(), r.left() / 2));
                std::size_t total = 0;
                for (DWORD& count : counts) total += count = r.next<WORD>();
                context_.polyPolygon(r.points<std::int16_t>(total), counts);
                break;
            }
            case ellipse:
                context_.ellipse(reversedBox(r));
                break;
            case rectangle:
                context_.rectangle(reversedBox(r));
                break;
            case roundRect: {
                const POINT corner = reversedPoint(r);
                context_.roundRect(reversedBox(r), {corner.x, corner.y});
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

            case patBlt: {
                const DWORD operation = r.next<DWORD>();
                const SIZE size = reversedSize(r);
                context_.patBlt(boxAt(reversedPoint(r), size), operation);
                break;
            }
            case dibBitBlt:
            case dibStretchBlt:
                readBlt(command, r);
                break;
            case stretchDib: {
                const DWORD operation = r.next<DWORD>();
                r.next<WORD>();
                const SIZE sourceSize = reversedSize(r);
                const RECT source = boxAt(reversedPoint(r), sourceSize);
                const SIZE size = reversedSize(r);
                const RECT target = boxAt(reversedPoint(r), size);
                drawRest(r, source, true, target, operation);
                break;
            }
            case setDibToDevice: {
                r.moveTo(6);  // colour use, first line and number of lines
                const RECT source = boxAt(reversedPoint(r), {});
                const SIZE size = reversedSize(r);
                const RECT target = boxAt(reversedPoint(r), size);
                drawRest(r, {source.left, source.top, source.left + size.cx, source.top + size.cy}, true,
                         target, rasterOperation::copy);
                break;
            }

            case WindowsCommand::text: {
                const WORD count = r.next<WORD>();
                const CString shown = readCharacters(r, count);
                setText(shown, reversedPoint(r), 0, {}, {});
                break;
            }
            case extendedText: {
                const POINT start = reversedPoint(r);
                const WORD count = r.next<WORD>();
                const DWORD options = r.next<WORD>();
                RECT box;
                if (options & (textOption::opaque | textOption::clipped)) {
                    const POINT corner = r.point<std::int16_t>();
                    const POINT end = r.point<std::int16_t>();
                    box = {corner.x, corner.y, end.x, end.y};
                }
                const CString shown = readCharacters(r, count);
                std::vector<LONG> advances;
                if (shown.length() == count && r.left() >= count * 2u) {
                    while (advances.size() < count) advances.push_back(r.next<std::int16_t>());
                }
                setText(shown, start, options, box, advances);
                break;
            }
            default:
                break;  // what only matters to palettes, printers and other programs
        }
    }

    struct UnusedTool {};

    void keep(Tool tool) {
        while (firstFree_ < tools_.size() && tools_[firstFree_]) ++firstFree_;
        if (firstFree_ == tools_.size()) tools_.emplace_back();
        tools_[firstFree_] = std::move(tool);
    }
    void keep(UnusedTool) { keep(Tool()); }

    // Arguments stand in the file from the last to the first.
    static POINT reversedPoint(CommandReader& r) {
        const LONG y = r.next<std::int16_t>();
        return {r.next<std::int16_t>(), y};
    }
    static SIZE reversedSize(CommandReader& r) {
        const POINT p = reversedPoint(r);
        return {p.x, p.y};
    }
    static RECT reversedBox(CommandReader& r) {
        const POINT end = reversedPoint(r);
        const POINT corner = reversedPoint(r);
        return {corner.x, corner.y, end.x, end.y};
    }
    static RECT boxAt(POINT corner, SIZE size) {
        return {corner.x, corner.y, corner.x + size.cx, corner.y + size.cy};
    }

    static std::vector<POINT> readPoints(CommandReader& r) {
        const WORD count = r.next<WORD>();
        return r.points<std::int16_t>(count);
    }

    void readArc(CommandReader& r, void (DeviceContext::*draw)(const RECT&, POINT, POINT)) {
        const POINT end = reversedPoint(r);
        const POINT start = reversedPoint(r);
        (context_.*draw)(reversedBox(r), start, end);
    }

    void readFont(CommandReader& r) {
        LOGFONTW font;
        for (LONG* value :
             {&font.lfHeight, &font.lfWidth, &font.lfEscapement, &font.lfOrientation, &font.lfWeight}) {
            *value = r.next<std::int16_t>();
        }
        for (BYTE* value :
             {&font.lfItalic, &font.lfUnderline, &font.lfStrikeOut, &font.lfCharSet, &font.lfOutPrecision,
              &font.lfClipPrecision, &font.lfQuality, &font.lfPitchAndFamily}) {
            *value = r.next<BYTE>();
        }
        std::string name;
        while (r.left() && name.size() < LOGFONTW::faceSize) {
            const char letter = static_cast<char>(r.next<BYTE>());
            if (!letter) break;
            name += letter;
        }
        font.setFaceName(toWideString(name));
        keep(DeviceFont::create(font));
    }

    void readBlt(WindowsCommand command, CommandReader& r) {
        const DWORD operation = r.next<DWORD>();
        const bool stretched = command == WindowsCommand::dibStretchBlt;
        SIZE sourceSize;
        if (stretched) sourceSize = reversedSize(r);
        const POINT sourceCorner = reversedPoint(r);
        // A command without a bitmap has a spare word here.
        constexpr std::size_t withoutBitmap = 10;
        if (r.left() <= withoutBitmap) r.next<WORD>();
        const SIZE size = reversedSize(r);
        const RECT target = boxAt(reversedPoint(r), size);
        drawRest(r, boxAt(sourceCorner, stretched ? sourceSize : size), false, target, operation);
    }

    // The rest of the command is a packed bitmap.
    void drawRest(CommandReader& r, const RECT& source, bool fromBottom, const RECT& target,
                  DWORD operation) {
        if (!r.damaged())
            drawBitmap(r.part(r.position(), r.left()), {}, source, fromBottom, target, operation);
    }

    static CString readCharacters(CommandReader& r, WORD count) {
        const std::span<const BYTE> bytes = r.part(r.position(), count);
        r.moveTo(r.position() + count + count % 2);
        return toWideString({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    }

    std::vector<std::optional<Tool>> tools_;
    std::size_t firstFree_ = 0;
    bool sound_ = true;
};

}  // namespace

SIZE windowsExtent(std::span<const BYTE> bits) {
    for (std::size_t at = fileHead; at <= bits.size() && bits.size() - at >= commandHead;) {
        const std::size_t size = std::size_t{loadLittle<DWORD>(bits.data() + at)} * 2;
        const auto command = static_cast<WindowsCommand>(loadLittle<WORD>(bits.data() + at + 4));
        if (size < commandHead || size > bits.size() - at) break;
        if (command == WindowsCommand::setWindowExtent && size >= commandHead + 4) {
            CommandReader reader(bits.subspan(at, size), commandHead);
            const LONG height = reader.next<std::int16_t>();
            return {std::abs(static_cast<LONG>(reader.next<std::int16_t>())), std::abs(height)};
        }
        at += size;
    }
    return {};
}

bool playWindows(DeviceContext& context, std::span<const BYTE> bits, const RECT& target) {
    return WindowsPlayer(context, target).play(bits);
}

}  // namespace varnock
