#include "foundation/drawing/logical_font.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/drawing/font_description.h"
#include "foundation/drawing/type_face.h"
#include "foundation/errors/error_chain.h"
#include "platform/fonts/font_catalogue.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(LogicalFont, CZObject)

LogicalFont::LogicalFont(const TypeFace& face, const FontStyle& style)
    : faceName_(face.getName()), family_(face.family()), pitch_(face.pitch()), style_(style) {}

bool LogicalFont::realize(CZDrawContext& context) {
    deviceFont_.reset();
    deviceFaceName_.clear();
    DeviceContext* device = context.device();
    if (!device) return false;

    LOGFONTW wanted;
    toLogFont(wanted, false);
    wanted.lfHeight = -context.scaleToDevice({0, style_.size}).cy;
    DeviceFontPtr made = DeviceFont::create(wanted);
    const DeviceFontPtr former = device->select(made);
    if (!former) return false;
    const TextMetrics metrics = device->textMetrics();
    const CString realName = device->textFace();
    device->select(former);

    const auto down = [&](LONG length) { return context.toLogicalSize({0, length}).cy; };
    const auto across = [&](LONG length) { return context.toLogicalSize({length, 0}).cx; };
    ascent_ = down(metrics.ascent);
    descent_ = down(metrics.descent);
    height_ = down(metrics.height);
    externalLeading_ = down(metrics.externalLeading);
    maximumWidth_ = across(metrics.maximumWidth);
    averageWidth_ = across(metrics.averageWidth);
    if (averageWidth_ <= 0) averageWidth_ = maximumWidth_;
    charSet_ = metrics.charSet;
    if (realName != faceName_) deviceFaceName_ = realName;

    // If the requested font isn't installed, `made` is the font `realName` with digits as narrow as the
    // requested ones. Keeps it, because a font created as `realName` would have wider digits.
    deviceFont_ = std::move(made);
    return true;
}

void LogicalFont::toLogFont(LOGFONTW& out, bool deviceName) const {
    out = {};
    out.lfHeight = height_;
    out.lfWeight = style_.weight;
    out.lfItalic = static_cast<BYTE>(style_.italic);
    out.lfUnderline = static_cast<BYTE>(style_.underline);
    out.lfStrikeOut = static_cast<BYTE>(style_.strikeout);
    constexpr BYTE proofQuality = 2;
    out.lfQuality = proofQuality;
    out.lfPitchAndFamily = static_cast<BYTE>(family_ | pitch_);
    out.setFaceName(deviceName ? getDeviceFaceName() : faceName_);
}

bool LogicalFont::toFontDescription(FontDescription& out) const {
    out.mask = fontGroup::all;
    out.faceName = faceName_;
    out.pitchAndFamily = static_cast<BYTE>(family_ | pitch_);
    out.size = static_cast<DWORD>(style_.size);
    out.effects = (italic() ? fontGroup::italic : 0) | (underline() ? fontGroup::underline : 0) |
                  (strikeout() ? fontGroup::strikeout : 0);
    out.weight = style_.weight;
    return true;
}

ErrorNumber LogicalFont::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    TypeFace* face = nullptr;
    fields.reference(face);
    for (WORD* value : {&style_.italic, &style_.underline, &style_.strikeout, &style_.weight})
        fields.int16(*value);
    std::int16_t points = 0;
    fields.int16(points);
    style_.size = points * FontStyle::twipsPerPoint;
    if (face) {
        faceName_ = face->getName();
        family_ = face->family();
        pitch_ = face->pitch();
    }
    return fields.error();
}

ErrorNumber failWithoutFont() {
    return setError(errors::notSupported, errors::none, CString(noFontAdvice));
}

}  // namespace varnock
