// Packed bitmaps in memory blocks, the form in which pictures are passed through the system.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/drawing/bitmap.h"
#include "platform/drawing/device_context.h"
#include "platform/objects/object.h"

namespace varnock {

inline constexpr ErrorNumber unrecognizedBitmap{14849};

// Whether the block contains a complete bitmap with a depth and compression that can be drawn.
bool isValidDib(const GlobalBlock* block);

class CZGlobalMemory : public CObject {
    VARNOCK_RUNTIME_CLASS(CZGlobalMemory)

    CZGlobalMemory() = default;
    explicit CZGlobalMemory(GlobalBlockPtr block) { attach(std::move(block)); }

    // Replaces the block. If its bitmap has no plausible resolution, sets the screen's.
    bool attach(GlobalBlockPtr block);
    GlobalBlockPtr detach() { return std::move(block_); }
    const GlobalBlockPtr& block() const noexcept { return block_; }

    // Returns 0 by 0 if the block contains no bitmap.
    SIZE getSizeInTwips() const;
    int getBitCount() const;
    GlobalBlockPtr duplicate() const;
    // Draws the bitmap stretched to `target`, which is in the context's logical units. False if there is no
    // bitmap; true if `target` is empty.
    bool draw(DeviceContext& context, const RECT& target) const;

    // Compresses a bitmap of 8 bits per pixel, if that makes it shorter.
    ErrorNumber compressRle8();
    ErrorNumber loadPictureFile(TextView path, JpegSourcePtr* jpeg = nullptr);

private:
    GlobalBlockPtr block_;
};

// A scope in which bitmaps are stretched smoothly.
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
