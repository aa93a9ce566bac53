// A device context, which draws and measures on a device: the screen, a bitmap, a printer's page or a
// metafile.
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
// By default, text that begins with a letter of a right-to-left script is drawn from right to left even
// without `rightToLeft`. This option prevents that.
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

// The properties of a device, with lengths in its own units.
struct DeviceInfo {
    SIZE dotsPerInch{96, 96};
    SIZE physicalSize;  // the size of the paper
    SIZE printableSize;
    POINT printableOffset;
    int bitsPerPixel = 32;
    int planes = 1;
};

// A device context. It belongs to the thread that draws with it.
class DeviceContext final : public HandleObject {
public:
    static constexpr HandleKind kind = HandleKind::deviceContext;

    // Without a target, the context can only measure, and ignores drawing.
    DeviceContext(const DeviceInfo& device, std::unique_ptr<DrawTarget> target);

    const DeviceInfo& device() const noexcept { return device_; }
    bool isInformationOnly() const noexcept { return !target_; }

    // `save` stores the current state and returns its number, starting at 1. `restore` returns to a saved
    // state and drops those saved after it; a negative number counts back from the newest.
    int save();
    bool restore(int state = -1);

    // --- From logical to device units.
    void setMapping(MappingMode mode);
    MappingMode mapping() const noexcept { return state_.mapping; }
    // Each function returns the previous value. Extents change only in the modes `isotropic` and
    // `anisotropic`.
    SIZE setWindowExtent(SIZE extent);
    SIZE setViewportExtent(SIZE extent);
    POINT setWindowOrigin(POINT origin);
    POINT setViewportOrigin(POINT origin);
    SIZE windowExtent() const noexcept { return state_.windowExtent; }
    SIZE viewportExtent() const noexcept { return state_.viewportExtent; }
    // Sets a transform that rotates, shears and scales drawings before the mapping is applied.
    void setWorldTransform(const Transform& world);
    const Transform& worldTransform() const noexcept { return state_.world; }
    POINT toDevice(POINT logical) const;
    POINT toLogical(POINT device) const;
    RECT toDevice(const RECT& logical) const;
    RECT toLogical(const RECT& device) const;

    // --- Metafiles, whose commands were written for another device.
    // Saves the state and returns its number. Until that state is restored, the context behaves like a new
    // context of the device for which the metafile was written: `dotsPerInch` is its resolution, and
    // `toDevice` converts its units to those of the real device. Drawing stays inside the current clip.
    int enterPicture(const Transform& toDevice, SIZE dotsPerInch);
    // Returns the whole transform from logical to device units.
    const Transform& deviceTransform() const noexcept { return toDevice_; }

    // --- Tools. Each setter returns the previous value.
    Pen select(const Pen& pen) { return std::exchange(state_.pen, pen); }
    Brush select(const Brush& brush) { return std::exchange(state_.brush, brush); }
    const Pen& pen() const noexcept { return state_.pen; }
    const Brush& brush() const noexcept { return state_.brush; }
    // Returns the previous font. Returns null, and doesn't change the selection, if no font is installed.
    DeviceFontPtr select(DeviceFontPtr font);
    // Returns null until a font is selected.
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
    // Returns the box around the clip in logical units, or the whole device if nothing is clipped.
    RECT clipBox() const;

    // Makes the area a link to the address, if the device supports links.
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
    // The next two functions begin at the current position and move it.
    void polylineTo(std::span<const POINT> points);
    void polyBezierTo(std::span<const POINT> points);
    void rectangle(const RECT& box);
    void roundRect(const RECT& box, SIZE corner);
    void ellipse(const RECT& box);
    // Draws the part of the ellipse between the directions of `start` and `end`, as seen from the centre of
    // the box.
    void arc(const RECT& box, POINT start, POINT end);
    void chord(const RECT& box, POINT start, POINT end);
    void pie(const RECT& box, POINT start, POINT end);
    void fillRect(const RECT& box, const Brush& brush);
    // Fills the box with the selected brush, with black or with white. Returns false for other operations.
    bool patBlt(const RECT& box, DWORD operation);

    // The next two functions invert pixels, so a second call with the same box restores them. They work only
    // on bitmaps.
    void invertRect(const RECT& box);
    void drawFocusRect(const RECT& box);

    // --- Paths: between `beginPath` and `endPath`, outlines are collected instead of drawn.
    void beginPath();
    void endPath();
    void abortPath();
    void closeFigure();
    // `drawPath` and `clipToPath` also end the path, and clear it.
    void drawPath(bool fill, bool stroke);
    void clipToPath();

    // --- Pictures. Functions return false if the picture is damaged or the operation isn't supported.
    bool stretchPacked(const RECT& target, std::span<const BYTE> packed,
                       DWORD operation = rasterOperation::copy);
    // Draws a packed bitmap that never changes. Caches it unpacked, because it may be on every page, such as
    // a logo.
    bool stretchPicture(const RECT& target, const GlobalBlockPtr& packed, JpegSourcePtr jpeg = {});
    bool stretchBitmap(const RECT& target, const Bitmap& bitmap, const RECT& source,
                       DWORD operation = rasterOperation::copy);

    // --- Text. Functions return false if no font is installed.
    // `advances` contains the width of each UTF-16 unit of the text, in logical units. Without `advances`,
    // the font decides.
    bool textOut(POINT start, DWORD options, const RECT* box, TextView text,
                 std::span<const LONG> advances = {});
    // Draws text that was already shaped with `scaledFont`. The runs are in their order from left to right.
    bool glyphsOut(POINT start, DWORD options, const RECT* box, std::span<const GlyphRun> runs);
    // Returns the selected font in device units. Its `face` is null if no font is installed.
    const ScaledFont& scaledFont() const;
    SIZE textExtent(TextView text) const;
    // Stores the distance from the start of the text to the end of each UTF-16 unit, in logical units. If
    // several units are drawn together, such as a letter with its accent, the first one has the whole width.
    // Returns the size of the whole text.
    SIZE characterPositions(TextView text, std::span<LONG> positions) const;
    TextMetrics textMetrics() const;
    // Returns the family that is really used, which may be a substitute.
    CString textFace() const;

    // --- Print jobs. Functions return false if the device can't print or the job has failed.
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
        // Set by `enterPicture` while a metafile is played.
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
    double baselineAngle_ = 0;  // by how much transforms rotate text, in tenths of a degree
    bool clipChanged_ = true;
    bool collecting_ = false;
    Path path_;
    // The selected font at the current scale. Created when first needed.
    mutable std::optional<ScaledFont> scaled_;
    mutable TextMetrics scaledMetrics_;  // in device units; set with `scaled_`
    // Reused for each text, to avoid allocations.
    GlyphRun plainRun_;
    Clip textClip_;
    // The pictures that `stretchPicture` has drawn last, unpacked, with the latest first.
    std::vector<std::pair<GlobalBlockPtr, BitmapPtr>> unpacked_;
};

using DeviceContextPtr = CountedPtr<DeviceContext>;

// Returns a context that only measures, and ignores drawing. Its virtual screen always has 96 dots per inch,
// so that layout is equal on every machine.
DeviceContextPtr createScreenContext();
// Returns a context that draws into the bitmap, with the resolution of the device of `like`, or else of the
// screen.
DeviceContextPtr createBitmapContext(BitmapPtr bitmap, const DeviceContext* like = nullptr);

}  // namespace varnock
