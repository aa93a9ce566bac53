#include "foundation/drawing/font_description.h"

namespace varnock {

void mergeFontDescription(FontDescription& target, const FontDescription& source) {
    if (source.mask & fontGroup::face) {
        target.faceName = source.faceName;
        target.pitchAndFamily = source.pitchAndFamily;
        target.faceValue = source.faceValue;
    }
    if (source.mask & fontGroup::size) target.size = source.size;
    if (source.mask & fontGroup::weight) target.weight = source.weight;
    const DWORD effects = source.mask & (fontGroup::italic | fontGroup::underline | fontGroup::strikeout);
    target.effects = (target.effects & ~effects) | (source.effects & effects);
    target.mask |= source.mask & fontGroup::all;
}

}  // namespace varnock
