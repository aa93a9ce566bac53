// The stored commands of metafiles: their numbers and their fields.
// Specified in [MS-EMF] (enhanced metafiles) and [MS-WMF] (Windows metafiles).
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "platform/base/byte_order.h"
#include "platform/drawing/metafile.h"

namespace varnock {

// Published numbers of the enhanced form's commands, for playing and recording.
enum class EnhancedCommand : DWORD {
    header = 1,
    polyBezier = 2,
    polygon = 3,
    polyline = 4,
    polyBezierTo = 5,
    polylineTo = 6,
    polyPolyline = 7,
    polyPolygon = 8,
    setWindowExtent = 9,
    setWindowOrigin = 10,
    setViewportExtent = 11,
    setViewportOrigin = 12,
    setBrushOrigin = 13,
    endOfFile = 14,
    setPixel = 15,
    setMapping = 17,
    setBackgroundMode = 18,
    setFillMode = 19,
    setStretchMode = 21,
    setTextAlignment = 22,
    setTextColour = 24,
    setBackgroundColour = 25,
    offsetClip = 26,
    moveTo = 27,
    excludeClip = 29,
    intersectClip = 30,
    scaleViewportExtent = 31,
    scaleWindowExtent = 32,
    save = 33,
    restore = 34,
    setWorld = 35,
    modifyWorld = 36,
    selectObject = 37,
    createPen = 38,
    createBrush = 39,
    deleteObject = 40,
    ellipse = 42,
    rectangle = 43,
    roundRect = 44,
    arc = 45,
    chord = 46,
    pie = 47,
    lineTo = 54,
    setArcDirection = 57,
    setMiterLimit = 58,
    beginPath = 59,
    endPath = 60,
    closeFigure = 61,
    fillPath = 62,
    strokeAndFillPath = 63,
    strokePath = 64,
    clipToPath = 67,
    abortPath = 68,
    selectClipRegion = 75,
    bitBlt = 76,
    stretchBlt = 77,
    setDibToDevice = 80,
    stretchDib = 81,
    createFont = 82,
    narrowText = 83,
    text = 84,
    polyBezier16 = 85,
    polygon16 = 86,
    polyline16 = 87,
    polyBezierTo16 = 88,
    polylineTo16 = 89,
    polyPolyline16 = 90,
    polyPolygon16 = 91,
    createExtendedPen = 95,
    alphaBlend = 114,
};

// Reads the fields of one command. Fields past its end read as 0 and mark the command as damaged.
class CommandReader {
public:
    explicit CommandReader(std::span<const BYTE> bytes, std::size_t position = 0,
                           Metafile::Form form = Metafile::Form::enhanced)
        : bytes_(bytes), position_(position), form_(form) {}

    template <class T>
    T next() {
        if constexpr (std::is_same_v<T, float>) {
            return std::bit_cast<float>(next<DWORD>());
        } else {
            if (backwards_) position_ -= sizeof(T);
            if (!holds(position_, sizeof(T))) return 0;
            const std::size_t at = position_;
            if (!backwards_) position_ += sizeof(T);
            return static_cast<T>(loadLittle<std::make_unsigned_t<T>>(bytes_.data() + at));
        }
    }
    // The Windows form has 16 bits where the enhanced one has 32.
    DWORD number() { return isWindows() ? next<WORD>() : next<DWORD>(); }
    LONG coordinate() { return isWindows() ? next<std::int16_t>() : next<LONG>(); }
    POINT point() {
        const LONG x = coordinate();
        return {x, coordinate()};
    }
    SIZE size() {
        const POINT p = point();
        return {p.x, p.y};
    }
    RECT rectangle() {
        const POINT a = point();
        const POINT b = point();
        return {a.x, a.y, b.x, b.y};
    }
    // Reads a corner and a size.
    RECT box() {
        const POINT corner = point();
        return boxAt(corner, size());
    }
    // Reads the box of a figure. The enhanced form stores the last row and column of the figure, the Windows
    // form the row and column after them.
    RECT figure() {
        RECT result = rectangle();
        if (!isWindows()) {
            result.right += result.right < 0x7FFFFFFF;
            result.bottom += result.bottom < 0x7FFFFFFF;
        }
        return result;
    }
    template <class T>
    std::vector<POINT> points(std::size_t count) {
        std::vector<POINT> result;
        if (count > left() / (2 * sizeof(T))) {
            damaged_ = true;
            return result;
        }
        result.reserve(count);
        while (result.size() < count) {
            const LONG x = next<T>();
            result.push_back({x, next<T>()});
        }
        return result;
    }
    std::vector<DWORD> numbers(std::size_t count) {
        std::vector<DWORD> result;
        if (count > left() / sizeof(DWORD)) {
            damaged_ = true;
            return result;
        }
        while (result.size() < count) result.push_back(next<DWORD>());
        return result;
    }
    // Returns some bytes of the command, or nothing if they aren't all inside it.
    std::span<const BYTE> part(std::size_t offset, std::size_t size) {
        return holds(offset, size) ? bytes_.subspan(offset, size) : std::span<const BYTE>();
    }
    // Returns a reader for the next 16-bit words, which reads them from the last to the first.
    CommandReader reversed(std::size_t words) {
        const std::span<const BYTE> bytes = part(position_, words * 2);
        position_ += bytes.size();
        CommandReader result(bytes, bytes.size(), form_);
        result.backwards_ = true;
        return result;
    }
    CommandReader& moveTo(std::size_t position) {
        position_ = position;
        return *this;
    }
    std::size_t position() const noexcept { return position_; }
    std::size_t left() const noexcept { return position_ < bytes_.size() ? bytes_.size() - position_ : 0; }
    bool damaged() const noexcept { return damaged_; }

    static RECT boxAt(POINT corner, SIZE size);

private:
    bool isWindows() const noexcept { return form_ == Metafile::Form::windows; }
    bool holds(std::size_t offset, std::size_t size) {
        const bool inside = offset <= bytes_.size() && size <= bytes_.size() - offset;
        damaged_ |= !inside;
        return inside;
    }

    std::span<const BYTE> bytes_;
    std::size_t position_;
    Metafile::Form form_;
    bool backwards_ = false;
    bool damaged_ = false;
};

struct StoredCommand {
    DWORD number;
    // Missing if the command's length is invalid: the commands after it can't be found then.
    std::optional<CommandReader> fields;
};
// Returns the next command and removes it from `rest`. Returns nothing if `rest` is too short for a command.
std::optional<StoredCommand> takeCommand(std::span<const BYTE>& rest, Metafile::Form form);

}  // namespace varnock
