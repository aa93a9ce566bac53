// The look of new report objects, from the application's settings.
#pragma once

#include <array>

#include "fields/formats/object_format.h"
#include "fields/value_types.h"
#include "foundation/drawing/font_manager.h"
#include "model/borders/border.h"

namespace varnock {

// The kinds of objects that have their own default font.
namespace object_font {
inline constexpr LONG field = 0;
inline constexpr LONG text = 1;
inline constexpr LONG summaryField = 2;
inline constexpr LONG fieldHeading = 3;
inline constexpr LONG groupNameField = 4;
inline constexpr LONG chart = 5;
inline constexpr LONG count = 6;
}  // namespace object_font

class NewObjectDefaults {
public:
    NewObjectDefaults();

    // Return the formats for objects that show a value of the type; none if no object shows this type.
    const RDReportObjectFormat* getObjectFormat(ValueType type) const noexcept;
    const RDAdornmentType* getBorderFormat(ValueType type) const noexcept;
    // Return the default font, with its height in twips, and the font's colour. If `objectKind` isn't in
    // `object_font`, return null and black.
    const LOGFONTW* getFontRecord(LONG objectKind) const noexcept;
    COLORREF getFontColour(LONG objectKind) const noexcept;

    bool insertHeadings;
    bool insertGroupName;
    bool reimportSubreportsOnFileOpen;

private:
    struct ValueFormats {
        RDReportObjectFormat object;
        RDAdornmentType border;
    };
    struct ObjectFont {
        LOGFONTW record;
        COLORREF colour = 0;
    };
    static constexpr std::size_t valueKinds = 7;

    const ValueFormats* formatsFor(ValueType type) const noexcept;

    std::array<ValueFormats, valueKinds> formats_;
    std::array<ObjectFont, object_font::count> fonts_;
};

const NewObjectDefaults& getNewObjectDefaults();
// Returns null if `objectKind` isn't in `object_font`, or if the printer has no such font.
LogicalFont* getDefaultObjectFont(FontManager& fonts, LONG objectKind);

}  // namespace varnock
