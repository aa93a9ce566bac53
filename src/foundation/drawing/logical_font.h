// A font of a report: measured on the report's printer, whatever device it is later drawn on.
#pragma once

#include "foundation/objects/object_root.h"
#include "platform/fonts/device_font.h"

namespace varnock {

struct FontDescription;
class CZDrawContext;
class TypeFace;

// The stored values in which the fonts of one face differ.
struct FontStyle {
    // For files that store sizes in whole points.
    static constexpr LONG twipsPerPoint = 20;

    LONG size = 0;  // em size in twips
    WORD italic = 0;
    WORD underline = 0;
    WORD strikeout = 0;
    WORD weight = normalWeight;

    friend bool operator==(const FontStyle&, const FontStyle&) = default;
};

// Only the font manager and readers of the oldest report files create fonts, so equal fonts are the same
// object. To keep a pointer for longer than a call, use CountedPtr<LogicalFont>.
class LogicalFont : public CZObject {
    VARNOCK_RUNTIME_CLASS(LogicalFont)

    LogicalFont() = default;
    LogicalFont(const TypeFace& face, const FontStyle& style);

    void addRef() noexcept { ++useCount_; }
    void release() noexcept {
        if (--useCount_ == 0) delete this;
    }

    const FontStyle& style() const noexcept { return style_; }
    LONG size() const noexcept { return style_.size; }
    WORD weight() const noexcept { return style_.weight; }
    bool italic() const noexcept { return style_.italic != 0; }
    bool underline() const noexcept { return style_.underline != 0; }
    bool strikeout() const noexcept { return style_.strikeout != 0; }

    // Twips on the printer; 0 until the font was realised.
    LONG ascent() const noexcept { return ascent_; }
    LONG descent() const noexcept { return descent_; }
    LONG height() const noexcept { return height_; }
    LONG externalLeading() const noexcept { return externalLeading_; }
    LONG averageWidth() const noexcept { return averageWidth_; }
    LONG maximumWidth() const noexcept { return maximumWidth_; }

    // The requested name, and the name of the font that the printer really uses.
    const CString& getFaceName() const noexcept { return faceName_; }
    const CString& getDeviceFaceName() const noexcept {
        return deviceFaceName_.empty() ? faceName_ : deviceFaceName_;
    }
    LONG getFamily() const noexcept { return family_; }
    LONG getPitch() const noexcept { return pitch_; }
    BYTE charSet() const noexcept { return charSet_; }
    // Returns the font that contexts of the same printer select. None until the font was realised.
    const DeviceFontPtr& getDeviceFont() const noexcept { return deviceFont_; }

    // Measures the font on the context. False when the device has no such font.
    bool realize(CZDrawContext& context);

    // Describes the font for the system. The height is that of a cell in twips, which the drawing context
    // scales.
    void toLogFont(LOGFONTW& out, bool deviceName) const;
    bool toFontDescription(FontDescription& out) const;

    ErrorNumber loadArchive(CArchive& archive) override;

private:
    LONG useCount_ = 0;
    CString faceName_;
    LONG family_ = 0;
    LONG pitch_ = 0;
    FontStyle style_;
    LONG ascent_ = 0;
    LONG descent_ = 0;
    LONG height_ = 0;
    LONG externalLeading_ = 0;
    LONG averageWidth_ = 0;
    LONG maximumWidth_ = 0;
    BYTE charSet_ = fontCharSet::standard;
    DeviceFontPtr deviceFont_;
    CString deviceFaceName_;
};

using LogicalFontPtr = CountedPtr<LogicalFont>;

// Sets and returns the error for texts that no font can measure or draw.
ErrorNumber failWithoutFont();

}  // namespace varnock
