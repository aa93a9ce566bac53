// Plays the commands of Windows metafiles, which are older and don't describe the device they were made for.
#include <algorithm>

#include "platform/drawing/metafile_player.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// Published numbers of the commands that only this form has, or stores in its own way.
enum class WindowsCommand : WORD {
    createPalette = 0x00F7,
    createDibBrush = 0x0142,
    createPatternBrush = 0x01F9,
    offsetWindowOrigin = 0x020F,
    createPen = 0x02FA,
    createFont = 0x02FB,
    createBrush = 0x02FC,
    polygon = 0x0324,
    polyline = 0x0325,
    text = 0x0521,
    polyPolygon = 0x0538,
    patBlt = 0x061D,
    createRegion = 0x06FF,
    dibBitBlt = 0x0940,
    extendedText = 0x0A32,
    dibStretchBlt = 0x0B41,
    setDibToDevice = 0x0D33,
    stretchDib = 0x0F43,
};

constexpr WORD setWindowExtent = 0x020C;
// The number of a Windows command, and the equivalent enhanced command, which `MetafilePlayer::runShared`
// runs. The high byte of the number is the size of the Windows command's fields in words. These fields are
// stored from the last to the first.
struct SharedCommand {
    WORD number;
    EnhancedCommand command;
};
constexpr SharedCommand sharedCommands[] = {
    {0x001E, EnhancedCommand::save},
    {0x0102, EnhancedCommand::setBackgroundMode},
    {0x0106, EnhancedCommand::setFillMode},
    {0x0127, EnhancedCommand::restore},
    {0x012D, EnhancedCommand::selectObject},
    {0x012E, EnhancedCommand::setTextAlignment},
    {0x01F0, EnhancedCommand::deleteObject},
    {0x0201, EnhancedCommand::setBackgroundColour},
    {0x0209, EnhancedCommand::setTextColour},
    {0x020B, EnhancedCommand::setWindowOrigin},
    {setWindowExtent, EnhancedCommand::setWindowExtent},
    {0x0213, EnhancedCommand::lineTo},
    {0x0214, EnhancedCommand::moveTo},
    {0x0220, EnhancedCommand::offsetClip},
    {0x0410, EnhancedCommand::scaleWindowExtent},
    {0x0415, EnhancedCommand::excludeClip},
    {0x0416, EnhancedCommand::intersectClip},
    {0x0418, EnhancedCommand::ellipse},
    {0x041B, EnhancedCommand::rectangle},
    {0x041F, EnhancedCommand::setPixel},
    {0x061C, EnhancedCommand::roundRect},
    {0x0817, EnhancedCommand::arc},
    {0x081A, EnhancedCommand::pie},
    {0x0830, EnhancedCommand::chord},
};

constexpr std::size_t fileHead = 18;

// The width and height of the viewport. The picture's window is mapped to it, and the viewport is stretched
// over the target.
constexpr LONG square = 1 << 16;

class WindowsPlayer final : public MetafilePlayer {
public:
    WindowsPlayer(DeviceContext& context, const RECT& target)
        : MetafilePlayer(context, Metafile::Form::windows, overSquare(target), {96, 96}) {
        context_.setMapping(MappingMode::anisotropic);
        context_.setViewportExtent({square, square});
        // Begins with a window as large as the target, for pictures that don't set their own.
        context_.setWindowExtent({std::max<LONG>(std::abs(target.right / 2 - target.left / 2), 1) * 2,
                                  std::max<LONG>(std::abs(target.bottom / 2 - target.top / 2), 1) * 2});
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

    void run(DWORD number, CommandReader& r) override {
        using enum WindowsCommand;
        switch (const auto command = static_cast<WindowsCommand>(number)) {
            case offsetWindowOrigin: {
                const POINT distance = r.reversed(2).point();
                const POINT origin = context_.setWindowOrigin({});
                context_.setWindowOrigin({static_cast<std::int16_t>(origin.x + distance.x),
                                          static_cast<std::int16_t>(origin.y + distance.y)});
                break;
            }

            case createPen:
                keep(readPen(r));
                break;
            case createBrush:
                keep(readBrush(r));
                break;
            case createFont:
                createNamedFont(r);
                break;
            // Draws patterns in grey. Palettes and regions aren't used, but get a number, because later
            // commands select tools by number.
            case createPatternBrush:
            case createDibBrush:
                keep(Brush::solid(0x808080));
                break;
            case createPalette:
            case createRegion:
                keep(Tool());
                break;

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

            case patBlt: {
                CommandReader fields = r.reversed(6);
                const RECT target = fields.box();
                context_.patBlt(target, fields.next<DWORD>());
                break;
            }
            case dibBitBlt:
            case dibStretchBlt:
                readBlt(command == dibStretchBlt, r);
                break;
            case stretchDib: {
                CommandReader fields = r.reversed(11);
                const RECT target = fields.box();
                const RECT source = fields.box();
                fields.next<WORD>();  // skips the kind of colour table
                drawRest(r, source, true, target, fields.next<DWORD>());
                break;
            }
            case setDibToDevice: {
                CommandReader fields = r.reversed(9);
                const RECT target = fields.box();
                const SIZE size{target.right - target.left, target.bottom - target.top};
                drawRest(r, CommandReader::boxAt(fields.point(), size), true, target, rasterOperation::copy);
                break;
            }

            case WindowsCommand::text: {
                const CString shown = readCharacters(r, r.next<WORD>());
                setText(shown, r.reversed(2).point(), 0, {}, {});
                break;
            }
            case extendedText: {
                const POINT start = r.reversed(2).point();
                const WORD count = r.next<WORD>();
                const DWORD options = r.next<WORD>();
                const bool hasBox = options & (textOption::opaque | textOption::clipped);
                const RECT box = hasBox ? r.rectangle() : RECT{};
                const CString shown = readCharacters(r, count);
                std::vector<LONG> advances;
                if (shown.length() == count && r.left() >= count * 2u) {
                    while (advances.size() < count) advances.push_back(r.next<std::int16_t>());
                }
                setText(shown, start, options, box, advances);
                break;
            }
            default:
                if (const auto shared = std::ranges::find(sharedCommands, number, &SharedCommand::number);
                    shared != std::end(sharedCommands)) {
                    CommandReader fields = r.reversed(number >> 8);
                    runShared(shared->command, fields);
                }
        }
    }

    static std::vector<POINT> readPoints(CommandReader& r) {
        const WORD count = r.next<WORD>();
        return r.points<std::int16_t>(count);
    }

    void createNamedFont(CommandReader& r) {
        LOGFONTW font = readFont(r);
        std::string name;
        while (r.left() && name.size() < LOGFONTW::faceSize) {
            const char letter = static_cast<char>(r.next<BYTE>());
            if (!letter) break;
            name += letter;
        }
        font.setFaceName(toWideString(name));
        keep(DeviceFont::create(font));
    }

    void readBlt(bool stretched, CommandReader& r) {
        // Without a bitmap, there is an unused word between the target and the source.
        const std::size_t words = stretched ? 10 : 8;
        const bool hasBitmap = r.left() > (words + 1) * 2;
        CommandReader fields = r.reversed(hasBitmap ? words : words + 1);
        const RECT target = fields.box();
        if (!hasBitmap) fields.next<WORD>();
        const POINT corner = fields.point();
        const SIZE size =
            stretched ? fields.size() : SIZE{target.right - target.left, target.bottom - target.top};
        drawRest(r, CommandReader::boxAt(corner, size), false, target, fields.next<DWORD>());
    }

    // Draws the packed bitmap in the rest of the command.
    void drawRest(CommandReader& r, const RECT& source, bool fromBottom, const RECT& target,
                  DWORD operation) {
        if (!r.damaged())
            drawBitmap(r.part(r.position(), r.left()), {}, source, fromBottom, target, operation);
    }

    CString readCharacters(CommandReader& r, WORD count) const {
        const std::span<const BYTE> bytes = r.part(r.position(), count);
        r.moveTo(r.position() + count + count % 2);
        return widen(bytes);
    }
};

}  // namespace

SIZE windowsExtent(std::span<const BYTE> bits) {
    if (bits.size() < fileHead) return {};
    std::span<const BYTE> rest = bits.subspan(fileHead);
    while (auto command = takeCommand(rest, Metafile::Form::windows)) {
        if (!command->fields) break;
        if (command->number != setWindowExtent) continue;
        const SIZE extent = command->fields->reversed(2).size();
        return {std::abs(extent.cx), std::abs(extent.cy)};
    }
    return {};
}

bool playWindows(DeviceContext& context, std::span<const BYTE> bits, const RECT& target) {
    return WindowsPlayer(context, target).play(bits.subspan(std::min(bits.size(), fileHead)));
}

}  // namespace varnock
