#include "platform/drawing/metafile.h"

#include <algorithm>

#include "platform/drawing/draw_target.h"
#include "platform/drawing/metafile_player.h"

namespace varnock {

namespace {

constexpr std::size_t enhancedHeader = 88;
constexpr std::size_t windowsHeader = 18;
constexpr DWORD enhancedSignature = 0x464D4520;
constexpr LONG perInch = 2540;  // hundredths of a millimetre

LONG whole(double value) {
    return static_cast<LONG>(std::clamp(value, -1e9, 1e9));
}

SIZE sizeAt(std::span<const BYTE> bits, std::size_t offset) {
    return CommandReader(bits, offset).size();
}

// Returns the pixels per 0.01 mm on the device for which the picture was made, or 0 by 0 if the header
// doesn't describe the device.
PathPoint pixelsPerUnit(std::span<const BYTE> bits) {
    const SIZE pixels = sizeAt(bits, 72);
    const SIZE millimetres = sizeAt(bits, 80);
    if (pixels.cx <= 0 || pixels.cy <= 0 || millimetres.cx <= 0 || millimetres.cy <= 0) return {};
    PathPoint size{millimetres.cx * 100.0, millimetres.cy * 100.0};
    // Newer headers contain the device's size in micrometres, which is more exact.
    constexpr std::size_t newerHeader = 108;
    if (loadLittle<DWORD>(bits.data() + 4) >= newerHeader && bits.size() >= newerHeader) {
        const SIZE micrometres = sizeAt(bits, 100);
        if (micrometres.cx > 0 && micrometres.cy > 0) size = {micrometres.cx / 10.0, micrometres.cy / 10.0};
    }
    return {pixels.cx / size.x, pixels.cy / size.y};
}

}  // namespace

MetafilePtr Metafile::fromBits(std::span<const BYTE> bits) {
    if (bits.size() >= enhancedHeader && loadLittle<DWORD>(bits.data()) == 1 &&
        loadLittle<DWORD>(bits.data() + 40) == enhancedSignature) {
        const PathPoint scale = pixelsPerUnit(bits);
        if (scale.x <= 0) return {};
        MetafilePtr result(new Metafile(Form::enhanced, {bits.begin(), bits.end()}));
        result->bounds_ = CommandReader(bits, 8).rectangle();
        result->frame_ = CommandReader(bits, 24).rectangle();
        if (isEmpty(result->frame_)) {
            const RECT& b = result->bounds_;
            result->frame_ = {whole(b.left / scale.x), whole(b.top / scale.y),
                              whole((b.right + 1.0) / scale.x), whole((b.bottom + 1.0) / scale.y)};
        }
        const RECT& frame = result->frame_;
        const bool isMeasurable = static_cast<double>(frame.right) - frame.left <= INT32_MAX &&
                                  static_cast<double>(frame.bottom) - frame.top <= INT32_MAX;
        return isMeasurable && !isEmpty(frame) ? result : nullptr;
    }
    if (bits.size() >= windowsHeader) {
        const WORD kind = loadLittle<WORD>(bits.data());
        const WORD headerWords = loadLittle<WORD>(bits.data() + 2);
        const WORD version = loadLittle<WORD>(bits.data() + 4);
        if ((kind == 1 || kind == 2) && headerWords * 2u == windowsHeader &&
            (version == 0x100 || version == 0x300)) {
            return MetafilePtr(new Metafile(Form::windows, {bits.begin(), bits.end()}));
        }
    }
    return {};
}

bool Metafile::play(DeviceContext& context, const RECT& target) const {
    if (target.left == target.right || target.top == target.bottom) return true;
    if (form_ == Form::windows) return playWindows(context, bits_, target);
    const PathPoint scale = pixelsPerUnit(bits_);
    const double width = (static_cast<double>(frame_.right) - frame_.left) * scale.x;
    const double height = (static_cast<double>(frame_.bottom) - frame_.top) * scale.y;
    const double x = (static_cast<double>(target.right) - target.left) / width;
    const double y = (static_cast<double>(target.bottom) - target.top) / height;
    const SIZE dots{std::clamp(whole(scale.x * perInch + 0.5), 1, 1 << 20),
                    std::clamp(whole(scale.y * perInch + 0.5), 1, 1 << 20)};
    return playEnhanced(
        context, bits_,
        {x, 0, 0, y, target.left - x * frame_.left * scale.x, target.top - y * frame_.top * scale.y}, dots);
}

MetafilePtr convertToEnhancedMetafile(std::span<const BYTE> bits, SIZE extent) {
    const MetafilePtr original = Metafile::fromBits(bits);
    if (!original || original->form() != Metafile::Form::windows) return {};
    if (extent.cx <= 0 || extent.cy <= 0) {
        const SIZE pixels = windowsExtent(bits);
        constexpr LONG screen = 96;
        extent = {pixels.cx * perInch / screen, pixels.cy * perInch / screen};
        if (extent.cx <= 0 || extent.cy <= 0) return {};
    }
    // Draws at 1440 dots per inch: positions are recorded in whole units, and at this resolution rounding
    // doesn't show.
    constexpr LONG dots = 1440;
    constexpr SIZE paper{20 * dots, 15 * dots};
    const DeviceContextPtr fine(new DeviceContext({{dots, dots}, paper, paper, {}, 32, 1}, nullptr));
    MetafileRecorder recorder({0, 0, extent.cx, extent.cy}, fine.get());
    constexpr std::int64_t most = 1 << 24;
    const RECT target{
        0, 0, static_cast<LONG>(std::clamp<std::int64_t>(std::int64_t{extent.cx} * dots / perInch, 1, most)),
        static_cast<LONG>(std::clamp<std::int64_t>(std::int64_t{extent.cy} * dots / perInch, 1, most))};
    // Ignores errors: if the picture breaks off, everything before is kept.
    original->play(recorder.context(), target);
    return recorder.close();
}

}  // namespace varnock
