#include "platform/fonts/device_font.h"

#include <algorithm>
#include <map>
#include <mutex>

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
    struct Kept {
        std::mutex lock;
        std::map<StockFont, DeviceFontPtr> fonts;
    };
    // Never destroyed: contexts of a host's static objects still ask for stock fonts while the process ends.
    static Kept& kept = *new Kept;
    const std::lock_guard hold(kept.lock);
    DeviceFontPtr& known = kept.fonts[which];
    if (!known || !known->match().face) {
        LOGFONTW font;
        font.lfHeight = which == StockFont::userInterface ? -11 : 16;
        font.lfWeight = which == StockFont::system ? boldWeight : normalWeight;
        font.lfPitchAndFamily = fontFamily::swiss | fontPitch::variable;
        font.setFaceName(u"Arial");
        known = DeviceFont::create(font);
    }
    return known;
}

}  // namespace varnock
