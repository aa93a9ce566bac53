// The fonts of one face name. Part of the font manager.
#pragma once

#include <vector>

#include "foundation/drawing/font_cache.h"

namespace varnock {

class TypeFace : public CZObject {
    VARNOCK_RUNTIME_CLASS(TypeFace)

    TypeFace() = default;
    TypeFace(CString name, LONG family, LONG pitch)
        : name_(std::move(name)), family_(family), pitch_(pitch) {}

    const CString& getName() const noexcept { return name_; }
    // Case counts.
    bool hasName(TextView name) const noexcept { return name_.view() == name; }
    // Those of the first request for the name.
    LONG family() const noexcept { return family_; }
    LONG pitch() const noexcept { return pitch_; }

    // A new font is measured on the context; without one, or without a device, it has no metrics yet. None
    // when the device can't realise it.
    LogicalFont* findOrCreateFont(const FontStyle& style, CZDrawContext* context);
    // Stops at the first font that fails.
    bool realizeFonts(CZDrawContext& context);

    ErrorNumber loadArchive(CArchive& archive) override;

private:
    CString name_;
    LONG family_ = 0;
    LONG pitch_ = 0;
    std::vector<LogicalFontPtr> fonts_;
};

}  // namespace varnock
