// Drawing and measuring on a device: the screen, a bitmap, a printer's page or a metafile.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "platform/drawing/bitmap.h"
#include "platform/drawing/clip.h"
#include "platform/drawing/pens.h"
#include "platform/fonts/text_shaping.h"

namespace varnock {

class DrawTarget;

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
enum class BackgroundMode : int { transparent = 1, opaque = 2 };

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
// Without `rightToLeft` the line is read from the left. Otherwise its first letter decides.
inline constexpr DWORD tellsOrder = 0x80000000;
}  // namespace textOption

namespace rasterOperation {
inline constexpr DWORD copy = 0xCC0020;
inline constexpr DWORD sourceAnd = 0x8800C6;
inline constexpr DWORD sourceOr = 0xEE0086;
inline constexpr DWORD sourceInvert = 0x660046;
inline constexpr DWORD patternCopy = 0xF00021;
inline constexpr DWORD blackness = 0x000042;
inline constexpr DWORD whiteness = 0xFF0062;
}  // namespace rasterOperation

// What a device is; lengths in its own units.
struct DeviceInfo {
    SIZE dotsPerInch{96, 96};
    SIZE physicalSize;  // the paper
    SIZE printableSize;
    POINT printableOffset;
    int bitsPerPixel = 32;
    int planes = 1;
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
    // Each answers the former value. Extents change only in the modes `isotropic` and `anisotropic`.
    SIZE setWindowExtent(SIZE extent);
    SIZE setViewportExtent(SIZE extent);
    POINT setWindowOrigin(POINT origin);
    POINT setViewportOrigin(POINT origin);
    SIZE windowExtent() const noexcept { return state_.windowExtent; }
    SIZE viewportExtent() const noexcept { return state_.viewportExtent; }
    // Turns, shears and scales what is drawn, before the mapping.
    void setWorldTransform(const Transform& world);
    const Transform& worldTransform() const noexcept { return state_.world; }
    POINT toDevice(POINT logical) const;
    POINT toLogical(POINT device) const;
    RECT toDevice(const RECT& logical) const;
    RECT toLogical(const RECT& device) const;

    // --- Pictures made of drawing commands, which were written for a device of their own. Saves the state
    // and answers its number; until it is restored everything is as on a fresh device whose units `toDevice`
    // leads to those of this one, and nothing is drawn outside the present clip.
    int enterPicture(const Transform& toDevice, SIZE dotsPerInch);
    // From logical to device units, all in one.
    const Transform& deviceTransform() const noexcept { return toDevice_; }

    // --- Tools. Each setter answers the former value.
    Pen select(const Pen& pen) { return std::exchange(state_.pen, pen); }
    Brush select(const Brush& brush) { return std::exchange(state_.brush, brush); }
    const Pen& pen() const noexcept { return state_.pen; }
    const Brush& brush() const noexcept { return state_.brush; }
    // None, with the old font still selected, when the device can't realise the font.
    DeviceFontPtr select(DeviceFontPtr font);
    // None until one is selected.
    const DeviceFont* font() const noexcept { return state_.font.get(); }
    COLORREF setTextColour(COLORREF colour) { return std::exchange(state_.textColour, colour); }
    COLORREF setBackgroundColour(COLORREF colour) { return std::exchange(state_.backgroundColour, colour); }
    COLORREF textColour() const noexcept { return state_.textColour; }
    COLORREF backgroundColour() const noexcept { return state_.backgroundColour; }
    BackgroundMode setBackgroundMode(BackgroundMode mode) {
        return std::exchange(state_.backgroundMode, mode);
    }
    StretchMode setStretchMode(StretchMode mode) { return std::exchange(state_.stretchMode, mode); }
    FillMode setFillMode(FillMode mode) { return std::exchange(state_.fillMode, mode); }
    double setMiterLimit(double limit) { return std::exchange(state_.miterLimit, limit); }
    bool setArcsClockwise(bool clockwise) { return std::exchange(state_.arcsClockwise, clockwise); }
    POINT setBrushOrigin(POINT device) { return std::exchange(state_.brushOrigin, device); }
    DWORD setTextAlignment(DWORD alignment) { return std::exchange(state_.textAlignment, alignment); }

    // --- Clipping. Regions are in device units, rectangles are logical.
    void selectClip(std::optional<Region> region);
    void intersectClip(const Region& region);
    void intersectClip(const RECT& rectangle);
    void excludeClip(const RECT& rectangle);
    void offsetClip(SIZE distance);
    // Logical; the whole device when nothing is clipped.
    RECT clipBox() const;

    // What shows in the area leads to the address, where the device has links.
    void addLink(const RECT& area, TextView address);

    // --- Lines and areas. Right and bottom edges of filled rectangles are not drawn.
    POINT position() const noexcept { return state_.position; }
    POINT moveTo(POINT point);
    void lineTo(POINT point);
    void polyline(std::span<const POINT> points);
    void polygon(std::span<const POINT> points);
    // `counts` says how many points each polygon has.
    void polyPolygon(std::span<const POINT> points, std::span<const DWORD> counts);
    void polyBezier(std::span<const POINT> points);
    // These begin at the current position and move it.
    void polylineTo(std::span<const POINT> points);
    void polyBezierTo(std::span<const POINT> points);
    void rectangle(const RECT& box);
    void roundRect(const RECT& box, SIZE corner);
    void ellipse(const RECT& box);
    // From the line between the box's centre and `start` to the one through `end`.
    void arc(const RECT& box, POINT start, POINT end);
    void chord(const RECT& box, POINT start, POINT end);
    void pie(const RECT& box, POINT start, POINT end);
    void fillRect(const RECT& box, const Brush& brush);
    // With the selected brush, or plain black or white. False for other operations.
    bool patBlt(const RECT& box, DWORD operation);

    // Marks that are taken away by drawing them again. They show on bitmaps only.
    void invertRect(const RECT& box);
    void drawFocusRect(const RECT& box);

    // --- Paths: between begin and end the outlines are collected instead of drawn.
    void beginPath();
    void endPath();
    void abortPath();
    void closeFigure();
    // `drawPath` and `clipToPath` use up the path.
    void drawPath(bool fill, bool stroke);
    void clipToPath();

    // --- Pictures. False when the picture is unusable or the operation unknown.
    bool stretchPacked(const RECT& target, std::span<const BYTE> packed,
                       DWORD operation = rasterOperation::copy);
    // As `stretchPacked`, for a block that nobody changes: a logo on every page is unpacked once.
    bool stretchPicture(const RECT& target, const GlobalBlockPtr& packed, JpegSourcePtr jpeg = {});
    bool stretchBitmap(const RECT& target, const Bitmap& bitmap, const RECT& source,
                       DWORD operation = rasterOperation::copy);

    // --- Text. Advances and positions are logical; there is one for each UTF-16 unit, and what is drawn as
    // one piece has its whole width at its first unit. False when the device has no font. Plain text without
    // advances is neither shaped nor copied.
    bool textOut(POINT start, DWORD options, const RECT* box, TextView text,
                 std::span<const LONG> advances = {});
    // As `textOut`, for runs that were shaped with `scaledFont`; they stand side by side from the left.
    bool glyphsOut(POINT start, DWORD options, const RECT* box, std::span<const GlyphRun> runs);
    // The selected font in device units; it has no face when no font is installed.
    const ScaledFont& scaledFont() const;
    SIZE textExtent(TextView text) const;
    // How far each unit's end is from the start; answers the whole text's size.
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
        Transform world;
        Pen pen;
        Brush brush;
        DeviceFontPtr font;
        COLORREF textColour = black;
        COLORREF backgroundColour = white;
        BackgroundMode backgroundMode = BackgroundMode::opaque;
        StretchMode stretchMode = StretchMode::blackOnWhite;
        FillMode fillMode = FillMode::alternate;
        double miterLimit = 10;
        bool arcsClockwise = false;
        POINT brushOrigin;
        DWORD textAlignment = 0;
        POINT position;
        Clip clip;
        // Of the picture that is being played, if any.
        Transform picture;
        double pictureAngle = 0;
        SIZE dotsPerInch;
        Clip clipAround;
    };

    ~DeviceContext() override;

    void mappingChanged();
    void intersectDeviceClip(const Region& region);
    Region fromPicture(const Region& region) const;
    void drawJoined(Path path, POINT end);
    PathPoint exact(POINT logical) const {
        return toDevice_.apply({static_cast<double>(logical.x), static_cast<double>(logical.y)});
    }
    PathPoint whole(POINT logical) const;
    LONG toLogicalWidth(LONG device) const;
    LONG toLogicalHeight(LONG device) const;

    void draw(const Path& path, bool fill, bool stroke);
    void fillDevice(const Path& path, FillMode mode, const Brush& brush);
    Path boxOutline(const RECT& box) const;
    void drawArc(const RECT& box, POINT start, POINT end, int closing);
    DrawTarget* clippedTarget();
    DrawTarget* targetWithin(const RECT& box);
    bool drawPlainText(const ScaledFont& font, POINT start, TextView text);
    void drawRuns(DrawTarget& target, PathPoint start, std::span<const GlyphRun> runs, LONG width);

    DeviceInfo device_;
    std::unique_ptr<DrawTarget> target_;
    State state_;
    std::vector<State> saved_;
    Transform toDevice_;
    double baselineAngle_ = 0;  // the slope of text whose font isn't turned, in tenths of a degree
    bool clipChanged_ = true;
    bool collecting_ = false;
    Path path_;
    // The selected font at the present scale; made when it is first needed.
    mutable std::optional<ScaledFont> scaled_;
    mutable TextMetrics scaledMetrics_;  // in device units; made with it
    // Kept from one text to the next for their memory.
    GlyphRun plainRun_;
    Clip textClip_;
    // The last few pictures that `stretchPicture` has unpacked, the newest first.
    std::vector<std::pair<GlobalBlockPtr, BitmapPtr>> unpacked_;
};

using DeviceContextPtr = CountedPtr<DeviceContext>;

// The screen is always the same virtual one of 96 dots an inch, so layout is equal on every machine. Its
// context measures and swallows drawing.
DeviceContextPtr createScreenContext();
// Draws into the bitmap as if it were part of the device that `like` draws on, or of the screen.
DeviceContextPtr createBitmapContext(BitmapPtr bitmap, const DeviceContext* like = nullptr);

}  // namespace varnock
