// Pictures made of drawing commands, in the published enhanced and Windows forms.
#pragma once

#include <span>
#include <vector>

#include "platform/drawing/device_context.h"

namespace varnock {

// The original bytes and what their header says; they are interpreted when the picture is played.
class Metafile final : public HandleObject {
public:
    static constexpr HandleKind kind = HandleKind::metafile;
    enum class Form { windows, enhanced };

    // None when the bytes have no sound header of either form.
    static CountedPtr<Metafile> fromBits(std::span<const BYTE> bits);

    Form form() const noexcept { return form_; }
    std::span<const BYTE> bits() const noexcept { return bits_; }
    // What the drawing covers, in pixels of the device it was made for, and the picture's frame in hundredths
    // of a millimetre. Empty for the Windows form.
    const RECT& bounds() const noexcept { return bounds_; }
    const RECT& frame() const noexcept { return frame_; }

    // Draws the frame stretched over a rectangle in the context's logical units. The context is as before
    // afterwards. False when the commands end in the middle or are damaged; what came before is drawn.
    bool play(DeviceContext& context, const RECT& target) const;

private:
    Metafile(Form form, std::vector<BYTE> bits) : HandleObject(kind), form_(form), bits_(std::move(bits)) {}

    Form form_;
    std::vector<BYTE> bits_;
    RECT bounds_;
    RECT frame_;
};

using MetafilePtr = CountedPtr<Metafile>;

// Records what is drawn on its context. The frame is in hundredths of a millimetre; an empty one becomes what
// the drawing covers.
class MetafileRecorder {
public:
    explicit MetafileRecorder(const RECT& frame = {}, const DeviceContext* like = nullptr);

    DeviceContext& context() const noexcept { return *context_; }
    // Ends the recording; none when it became too large, or has neither a frame nor a drawing.
    MetafilePtr close();

private:
    DeviceContextPtr context_;
    std::shared_ptr<struct MetafileRecording> recording_;
};

// From the Windows form to the enhanced one. `extent` is in hundredths of a millimetre; when it is empty, the
// picture's own size counts.
MetafilePtr convertToEnhancedMetafile(std::span<const BYTE> bits, SIZE extent);

}  // namespace varnock
