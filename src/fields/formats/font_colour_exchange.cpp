// Exchanges the font and colour of an object with an outside component.
#include <cmath>

#include "fields/formats/component_properties.h"
#include "fields/formats/font_colour_format.h"
#include "fields/formats/format_component_interfaces.h"
#include "foundation/drawing/font_description.h"
#include "platform/com/class_registry.h"

namespace varnock {

namespace {

constexpr double twipsInAPoint = 20;
constexpr double currencyUnits = 10000;
constexpr double maxImportedSize = 32760;

CY pointsFromTwips(LONG twips) {
    return {static_cast<std::int64_t>(twips * (currencyUnits / twipsInAPoint))};
}

DWORD twipsFromPoints(CY points) {
    const double twips = static_cast<double>(points.int64) * (twipsInAPoint / currencyUnits);
    return static_cast<DWORD>(std::fmax(0, std::fmin(twips, maxImportedSize)));
}

}  // namespace

HRESULT RDFontColourInstance::exportToObject(IOutsideFontColour* target) const {
    if (!target || !font) return E_INVALIDARG;
    CountedPtr<IOutsideFont> object;
    HRESULT result = createInstance(describeOutsideFont.id, object);
    const auto then = [&](auto&& call) {
        if (succeeded(result)) result = call();
    };
    then([&] { return target->put_Font(object.get()); });
    then([&] { return target->put_Colour(colour); });
    then([&] { return object->put_Name(Bstr(font->getFaceName()).get()); });
    then([&] { return object->put_Size(pointsFromTwips(font->size())); });
    then([&] { return object->put_Italic(variantBool(font->italic())); });
    then([&] { return object->put_Underline(variantBool(font->underline())); });
    then([&] { return object->put_StrikeOut(variantBool(font->strikeout())); });
    then([&] { return object->put_Weight(font->weight()); });
    then([&] { return object->put_CharacterSet(fontCharSet::standard); });
    return result;
}

HRESULT RDFontColourInstance::importFromObject(IOutsideFontColour* source, FontManager& fonts,
                                               DWORD keptGroups, bool keepsColour) {
    if (!source) return E_INVALIDARG;
    CountedPtr<IOutsideFont> object;
    if (failed(source->get_Font(object.out())) || !object) return E_FAIL;
    Bstr name;
    CY size{};
    VARIANT_BOOL italic = VARIANT_FALSE;
    VARIANT_BOOL underline = VARIANT_FALSE;
    VARIANT_BOOL strikeOut = VARIANT_FALSE;
    LONG weight = normalWeight;
    HRESULT result = object->get_Name(name.out());
    if (failed(result)) return result;
    object->get_Size(&size);
    object->get_Italic(&italic);
    object->get_Underline(&underline);
    object->get_StrikeOut(&strikeOut);
    object->get_Weight(&weight);

    FontDescription wanted;
    wanted.mask = fontGroup::all;
    wanted.faceName = name.string();
    wanted.size = twipsFromPoints(size);
    if (italic == VARIANT_TRUE) wanted.effects |= fontGroup::italic;
    if (underline == VARIANT_TRUE) wanted.effects |= fontGroup::underline;
    if (strikeOut == VARIANT_TRUE) wanted.effects |= fontGroup::strikeout;
    wanted.weight = static_cast<WORD>(weight);
    if (font) {
        FontDescription kept;
        font->toFontDescription(kept);
        kept.mask &= keptGroups;
        mergeFontDescription(wanted, kept);
    }
    if (LogicalFont* found = fonts.getFontForDescription(wanted)) font = found;
    if (!keepsColour) result = source->get_Colour(&colour);
    return result;
}

}  // namespace varnock
