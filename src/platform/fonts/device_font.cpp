#include "platform/fonts/device_font.h"

#include <algorithm>

#include "platform/fonts/font_catalogue.h"

namespace varnock {

TextView LOGFONTW::faceName() const noexcept {
    const char16_t* end = std::find(lfFaceName, lfFaceName + faceSize, u'\0');
    return {lfFaceName, static_cast<std::size_t>(end - lfFaceName)};
}

void LOGFONTW::setFaceName(TextView name) noexcept {
    name = name.substr(0, faceSize - 1);
    std::fill(std::copy(name.begin(), name.end(), lfFaceName), lfFaceName + faceSize, u'\0');
}

bool operator==(const LOGFONTW& a, const LOGFONTW& b) noexcept {
    const auto values = [](const LOGFONTW& f) {
        return std::tuple(f.lfHeight, f.lfWidth, f.lfEscapement, f.lfOrientation, f.lfWeight, f.lfItalic,
                          f.lfUnderline, f.lfStrikeOut, f.lfCharSet, f.lfOutPrecision, f.lfClipPrecision,
                          f.lfQuality, f.lfPitchAndFamily, f.faceName());
    };
    return values(a) == values(b);
}

DeviceFont::DeviceFont(const LOGFONTW& description)
    : HandleObject(kind), description_(description), match_(FontCatalogue::match(description)) {}

DeviceFontPtr DeviceFont::create(const LOGFONTW& description) {
    return DeviceFontPtr(new DeviceFont(description));
}

DeviceFontPtr stockFont(StockFont which) {
    const auto make = [](LONG height, LONG weight) {
        LOGFONTW font;
        font.lfHeight = height;
        font.lfWeight = weight;
        font.lfPitchAndFamily = fontFamily::swiss | fontPitch::variable;
        font.setFaceName(u"Arial");
        return DeviceFont::create(font);
    };
    struct Fonts {
        DeviceFontPtr system, deviceDefault, userInterface;
    };
    // Never destroyed: contexts of a host's static objects still ask for them while the process ends.
    static const Fonts& fonts =
        *new Fonts{make(16, boldWeight), make(16, normalWeight), make(-11, normalWeight)};
    switch (which) {
        case StockFont::deviceDefault:
            return fonts.deviceDefault;
        case StockFont::userInterface:
            return fonts.userInterface;
        default:
            return fonts.system;
    }
}

}  // namespace varnock
