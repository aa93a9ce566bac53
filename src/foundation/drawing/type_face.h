// The fonts that share a face name, as the font manager stores them.
#pragma once

#include <vector>

#include "foundation/drawing/logical_font.h"

namespace varnock {

// Font descriptions store family and pitch in one byte.
constexpr LONG familyOf(DWORD pitchAndFamily) {
    return static_cast<LONG>(pitchAndFamily & 0xF0);
}
constexpr LONG pitchOf(DWORD pitchAndFamily) {
    return static_cast<LONG>(pitchAndFamily & 0x0F);
}

class TypeFace : public CZObject {
    VARNOCK_RUNTIME_CLASS(TypeFace)

    TypeFace() = default;
    TypeFace(CString name, LONG family, LONG pitch)
        : name_(std::move(name)), family_(family), pitch_(pitch) {}

    const CString& getName() const noexcept { return name_; }
    // Matches case.
    bool hasName(TextView name) const noexcept { return name_.view() == name; }
    // The font family that the first request for this name gave.
    LONG family() const noexcept { return family_; }
    LONG pitch() const noexcept { return pitch_; }

    // Returns the font with this style, and creates it if necessary. A new font is measured on the context;
    // without a context or device, it has no metrics yet. None if the device can't realise it.
    LogicalFont* findOrCreateFont(const FontStyle& style, CZDrawContext* context);
    // Measures the fonts again. Stops at the first one that fails.
    bool realizeFonts(CZDrawContext& context);

    ErrorNumber loadArchive(CArchive& archive) override;

private:
    CString name_;
    LONG family_ = 0;
    LONG pitch_ = 0;
    std::vector<LogicalFontPtr> fonts_;
};

}  // namespace varnock
