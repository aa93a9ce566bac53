// Drawing and measuring on a device: the screen, a bitmap, a printer's page or a metafile.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "platform/drawing/bitmap.h"
#include "platform/drawing/device_font.h"
#include "platform/drawing/pens.h"
#include "platform/drawing/region.h"

namespace varnock {

class DrawTarget;
class Metafile;
class Path;

enum class MappingMode : int {
    text = 1,
    lowMetric = 2,
    highMetric = 3,
    lowEnglish = 4,
    highEnglish = 5,
    twips = 6,
    isotropic = 7,
    anisotropic = 8,
};
enum class StretchMode : int { blackOnWhite = 1, whiteOnBlack = 2, colourOnColour = 3, halftone = 4 };
enum class BackgroundMode : int { transparent = 1, opaque = 2 };
enum class FillMode : int { alternate = 1, winding = 2 };

namespace textAlign {
inline constexpr DWORD updatePosition = 0x1;  // start at the current position and move it
inline constexpr DWORD left = 0x0;
inline constexpr DWORD right = 0x2;
inline constexpr DWORD centre = 0x6;
inline constexpr DWORD top = 0x0;
inline constexpr DWORD bottom = 0x8;
inline constexpr DWORD baseline = 0x18;
inline constexpr DWORD rightToLeft = 0x100;
}  // namespace textAlign

namespace textOption {
inline constexpr DWORD opaque = 0x2;   // fill the rectangle with the background colour first
inline constexpr DWORD clipped = 0x4;  // draw only inside the rectangle
inline constexpr DWORD rightToLeft = 0x80;
}  // namespace textOption

namespace rasterOperation {
inline constexpr DWORD copy = 0xCC0020;
inline constexpr DWORD patternCopy = 0xF00021;
inline constexpr DWORD blackness = 0x000042;
inline constexpr DWORD whiteness = 0xFF0062;
}  // namespace rasterOperation

// What a device is; lengths in its own units.
struct DeviceInfo {
    SIZE dotsPerInch{96, 96};
    SIZE physicalSize;  // the paper
    SIZE printableSize;
    SIZE printableOffset;
    int bitsPerPixel = 32;
    int planes = 1;

    // In millimetres.
    SIZE printableMillimetres() const;
};

// A context belongs to the thread that draws with it.
class DeviceContext final : public HandleObject {
public:
    static constexpr HandleKind kind = HandleKind::deviceContext;

    // Without a target it answers questions and swallows drawing.
    DeviceContext(const DeviceInfo& device, std::unique_ptr<DrawTarget> target);

    const DeviceInfo& device() const noexcept { return device_; }
    bool isInformationOnly() const noexcept { return !target_; }

    // Saved states stack; restoring one drops those saved after it. `save` answers the state's number from 1;
    // a negative number counts back from the newest.
    int save();
    bool restore(int state = -1);

    // --- From logical to device units.
    void setMapping(MappingMode mode);
    MappingMode mapping() const noexcept { return state_.mapping; }
    // Extents and origins; the former value is answered. Extents count only in the modes 7 and 8.
    SIZE setWindowExtent(SIZE extent);
    SIZE setViewportExtent(SIZE extent);
    POINT setWindowOrigin(POINT origin);
    POINT setViewportOrigin(POINT origin);
    POINT toDevice(POINT logical) const;
    POINT toLogical(POINT device) const;
    RECT toDevice(const RECT& logical) const;
    RECT toLogical(const RECT& device) const;

    // --- Tools. Each setter answers the former value.
    Pen select(const Pen& pen) { return std::exchange(state_.pen, pen); }
    Brush select(const Brush& brush) { return std::exchange(state_.brush, brush); }
    // None, with the old font still selected, when the device can't realise the font.
    DeviceFontPtr select(DeviceFontPtr font);
    const DeviceFontPtr& font() const noexcept { return state_.font; }
    COLORREF setTextColour(COLORREF colour) { return std::exchange(state_.textColour, colour); }
    COLORREF setBackgroundColour(COLORREF colour) { return std::exchange(state_.backgroundColour, colour); }
    COLORREF textColour() const noexcept { return state_.textColour; }
    COLORREF backgroundColour() const noexcept { return state_.backgroundColour; }
    BackgroundMode setBackgroundMode(BackgroundMode mode) {
        return std::exchange(state_.backgroundMode, mode);
    }
    StretchMode setStretchMode(StretchMode mode) { return std::exchange(state_.stretchMode, mode); }
    FillMode setFillMode(FillMode mode) { return std::exchange(state_.fillMode, mode); }
    POINT setBrushOrigin(POINT device) { return std::exchange(state_.brushOrigin, device); }
    DWORD setTextAlignment(DWORD alignment) { return std::exchange(state_.textAlignment, alignment); }

    // --- Clipping. The region is in device units, rectangles are logical.
    void selectClip(const Region& region);
    void selectNoClip();
    void intersectClip(const RECT& rectangle);
    void excludeClip(const RECT& rectangle);
    RECT clipBox() const;

    // --- Lines and areas. Right and bottom edges of filled rectangles are not drawn.
    POINT position() const noexcept { return state_.position; }
    POINT moveTo(POINT point) { return std::exchange(state_.position, point); }
    void lineTo(POINT point);
    void polyline(std::span<const POINT> points);
    void polygon(std::span<const POINT> points);
    void polyBezier(std::span<const POINT> points);
    void rectangle(const RECT& box);
    void roundRect(const RECT& box, SIZE corner);
    void ellipse(const RECT& box);
    void arc(const RECT& box, POINT start, POINT end);
    void chord(const RECT& box, POINT start, POINT end);
    void pie(const RECT& box, POINT start, POINT end);
    void fillRect(const RECT& box, const Brush& brush);
    // With the selected brush, or one of the plain operations.
    void patBlt(const RECT& box, DWORD operation);

    // --- Pictures. False when the picture is unusable.
    bool stretchPacked(const RECT& target, std::span<const BYTE> packed,
                       DWORD operation = rasterOperation::copy);
    void stretchBitmap(const RECT& target, const Bitmap& bitmap, const RECT& source,
                       DWORD operation = rasterOperation::copy);

    // --- Text. Advances and positions are logical and count from the text's start; there is one for each
    // UTF-16 unit, and what is drawn as one piece has its whole width at its first unit.
    bool textOut(POINT start, DWORD options, const RECT* clip, TextView text,
                 std::span<const LONG> advances = {});
    SIZE textExtent(TextView text) const;
    // The distance from the start to the end of each unit.
    SIZE characterPositions(TextView text, std::span<LONG> positions) const;
    TextMetrics textMetrics() const;
    // The family that is really used.
    CString textFace() const;

    // --- Print jobs; false when the device prints nothing or the job failed.
    bool startJob(TextView title, TextView outputFile);
    bool startPage();
    bool endPage();
    bool endJob();
    bool abortJob();

private:
    struct State {
        MappingMode mapping = MappingMode::text;
        SIZE windowExtent{1, 1};
        SIZE viewportExtent{1, 1};
        POINT windowOrigin;
        POINT viewportOrigin;
        Pen pen;
        Brush brush;
        DeviceFontPtr font;
        COLORREF textColour = black;
        COLORREF backgroundColour = white;
        BackgroundMode backgroundMode = BackgroundMode::opaque;
        StretchMode stretchMode = StretchMode::blackOnWhite;
        FillMode fillMode = FillMode::alternate;
        POINT brushOrigin;
        DWORD textAlignment = 0;
        POINT position;
        bool clipped = false;
        Region clip;
    };

    ~DeviceContext() override;

    DeviceInfo device_;
    std::unique_ptr<DrawTarget> target_;
    State state_;
    std::vector<State> saved_;
};

using DeviceContextPtr = CountedPtr<DeviceContext>;

// The screen is always the same virtual one of 96 dots an inch, so layout is equal on every machine. Its
// context measures and swallows drawing.
DeviceContextPtr createScreenContext();
// Draws into the bitmap as if it were part of the device that `like` draws on, or of the screen.
DeviceContextPtr createBitmapContext(BitmapPtr bitmap, const DeviceContext* like = nullptr);

}  // namespace varnock
