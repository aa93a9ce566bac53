// Metafiles: pictures that are stored as drawing commands, in the Windows form or the newer enhanced form.
// Both forms are published.
#pragma once

#include <span>
#include <vector>

#include "platform/drawing/device_context.h"

namespace varnock {

// A metafile with its original bytes and the values of its header. Its commands are interpreted when it is
// played.
class Metafile final : public HandleObject {
public:
    static constexpr HandleKind kind = HandleKind::metafile;
    enum class Form { windows, enhanced };

    // Reads a metafile of either form. Returns null if the header isn't valid.
    static CountedPtr<Metafile> fromBits(std::span<const BYTE> bits);

    Form form() const noexcept { return form_; }
    std::span<const BYTE> bits() const noexcept { return bits_; }
    // Return the area that the drawing covers, in pixels of the device it was made for, and the picture's
    // frame in hundredths of a millimetre. Both are empty for the Windows form.
    const RECT& bounds() const noexcept { return bounds_; }
    const RECT& frame() const noexcept { return frame_; }

    // Draws the picture with its frame stretched over `target`, which is in logical units, and restores the
    // context's state. Returns false if commands are damaged or missing; at least those before are drawn.
    bool play(DeviceContext& context, const RECT& target) const;

private:
    Metafile(Form form, std::vector<BYTE> bits) : HandleObject(kind), form_(form), bits_(std::move(bits)) {}

    Form form_;
    std::vector<BYTE> bits_;
    RECT bounds_;
    RECT frame_;
};

using MetafilePtr = CountedPtr<Metafile>;

// A recorder that makes an enhanced metafile of everything drawn on its context. `frame` is in hundredths of
// a millimetre; if it is empty, the frame is the area that the drawing covers.
class MetafileRecorder {
public:
    explicit MetafileRecorder(const RECT& frame = {}, const DeviceContext* like = nullptr);

    DeviceContext& context() const noexcept { return *context_; }
    // Ends the recording and returns the metafile, or null if it became too large or has neither a frame nor
    // a drawing.
    MetafilePtr close();

private:
    DeviceContextPtr context_;
    std::shared_ptr<struct MetafileRecording> recording_;
};

// Converts a metafile from the Windows form to the enhanced one. `extent` is its size in hundredths of a
// millimetre; if it is empty, the size that the metafile sets itself is used.
MetafilePtr convertToEnhancedMetafile(std::span<const BYTE> bits, SIZE extent);

}  // namespace varnock
