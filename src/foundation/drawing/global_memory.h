// Packed bitmaps in a memory block: the form in which pictures travel through the system.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/drawing/bitmap.h"
#include "platform/drawing/device_context.h"
#include "platform/objects/object.h"

namespace varnock {

inline constexpr ErrorNumber unrecognizedBitmap{14849};

// True for a whole bitmap of a depth and compression that the system draws.
bool isValidDib(const GlobalBlock* block);

class CZGlobalMemory : public CObject {
    VARNOCK_RUNTIME_CLASS(CZGlobalMemory)

    CZGlobalMemory() = default;
    explicit CZGlobalMemory(GlobalBlockPtr block) { attach(std::move(block)); }

    // Takes the block in place of the held one. A bitmap that declares no believable resolution gets the
    // screen's.
    bool attach(GlobalBlockPtr block);
    GlobalBlockPtr detach() { return std::move(block_); }
    const GlobalBlockPtr& block() const noexcept { return block_; }

    // 0 by 0 when the block holds no bitmap.
    SIZE getSizeInTwips() const;
    int getBitCount() const;
    GlobalBlockPtr duplicate() const;
    // Stretched over a rectangle in the context's logical units. False when there is no bitmap to draw; true
    // when the rectangle is empty.
    bool draw(DeviceContext& context, const RECT& target) const;

    // Leaves the bits plain when the encoding would not be shorter.
    ErrorNumber compressRle8();
    ErrorNumber loadPictureFile(TextView path, JpegSourcePtr* jpeg = nullptr);

private:
    GlobalBlockPtr block_;
};

// Smooth stretching for as long as it lives.
class StretchModeGuard {
public:
    StretchModeGuard(DeviceContext& context, POINT origin)
        : context_(context),
          mode_(context.setStretchMode(StretchMode::halftone)),
          origin_(context.setBrushOrigin(origin)) {}
    ~StretchModeGuard() {
        context_.setStretchMode(mode_);
        context_.setBrushOrigin(origin_);
    }
    StretchModeGuard(const StretchModeGuard&) = delete;
    StretchModeGuard& operator=(const StretchModeGuard&) = delete;

private:
    DeviceContext& context_;
    StretchMode mode_;
    POINT origin_;
};

}  // namespace varnock
