/*
 * Keeps the fonts of one face name and hands out the same object for equal styles. The list holds
 * a counted reference to each font, and callers get plain pointers into it.
 */
#include "foundation/drawing/type_face.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/drawing/draw_context.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(TypeFace, CZObject)

LogicalFont* TypeFace::findOrCreateFont(const FontStyle& style, CZDrawContext* context) {
    for (const LogicalFontPtr& font : fonts_) {
        if (font->style() == style) return font.get();
    }
    const LogicalFontPtr font(new LogicalFont(*this, style));
    // A font that can't be realised is dropped before it enters the list, so the next request
    // tries again.
    if (context && context->device() && !font->realize(*context)) return nullptr;
    return fonts_.emplace_back(font).get();
}

bool TypeFace::realizeFonts(CZDrawContext& context) {
    return std::all_of(fonts_.begin(), fonts_.end(),
                       [&](const LogicalFontPtr& font) { return font->realize(context); });
}

ErrorNumber TypeFace::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    fields.string(name_);
    WORD one = 0;
    WORD other = 0;
    fields.int16(one);
    fields.int16(other);
    // Both stored words may contribute bits: a combined 0x22 gives family 0x20 and pitch 2.
    family_ = familyOf(one | other);
    pitch_ = pitchOf(one | other);
    fields.skip16();
    fields.skip16();
    fields.objects(fonts_);
    // Removes null pointers, which a damaged file may list as fonts.
    std::erase(fonts_, LogicalFontPtr());
    return fields.error();
}

}  // namespace varnock
