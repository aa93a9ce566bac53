#include "foundation/drawing/font_cache.h"

#include "foundation/drawing/draw_context.h"
#include "foundation/drawing/font_description.h"
#include "foundation/drawing/type_face.h"
#include "foundation/objects/archive_fields.h"
#include "foundation/printing/printer.h"
#include "foundation/records/record_fields.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(LogicalFont, CZObject)
VARNOCK_STORED_CLASS_RECORD(TypeFace, CZObject)
VARNOCK_STORED_CLASS_RECORD(FontManager, CZObject)

namespace {

constexpr LONG twipsPerPoint = 20;
constexpr BYTE proofQuality = 2;

constexpr LONG familyOf(DWORD pitchAndFamily) {
    return static_cast<LONG>(pitchAndFamily & 0xF0);
}
constexpr LONG pitchOf(DWORD pitchAndFamily) {
    return static_cast<LONG>(pitchAndFamily & 0x0F);
}

// The stored form of a font.
struct FontRecord {
    static constexpr RecordKind kind{.tag = 8, .version = 0x0700, .width = LengthWidth::one};

    CString faceName;
    LONG family = 0;
    LONG pitch = 0;
    FontStyle style;

    void fields(RecordFields& record) {
        record.string(faceName);
        record.packed15(family);
        record.packed15(pitch);
        WORD reserved = 1;
        record.packed15(reserved);
        std::int16_t points = static_cast<std::int16_t>(style.size / twipsPerPoint);
        record.int16(points);
        for (WORD* value : {&style.italic, &style.underline, &style.strikeout, &style.weight})
            record.int16(*value);
        // Older files know whole points only.
        if (record.loading()) style.size = points * twipsPerPoint;
        record.whileBytesRemain();
        record.int32(style.size);
    }
};

}  // namespace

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
    const DeviceFontPtr former = device->select(DeviceFont::create(wanted));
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

    // The font that is drawn with is made of what the device chose.
    LOGFONTW real = wanted;
    real.setFaceName(realName);
    real.lfHeight = metrics.internalLeading - metrics.height;
    real.lfWeight = metrics.weight;
    real.lfPitchAndFamily = metrics.pitchAndFamily;
    deviceFont_ = DeviceFont::create(real);
    return true;
}

void LogicalFont::toLogFont(LOGFONTW& out, bool deviceName) const {
    out = {};
    out.lfHeight = height_;
    out.lfWeight = style_.weight;
    out.lfItalic = static_cast<BYTE>(style_.italic);
    out.lfUnderline = static_cast<BYTE>(style_.underline);
    out.lfStrikeOut = static_cast<BYTE>(style_.strikeout);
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
    style_.size = points * twipsPerPoint;
    if (face) {
        faceName_ = face->getName();
        family_ = face->family();
        pitch_ = face->pitch();
    }
    return fields.error();
}

LogicalFont* TypeFace::findOrCreateFont(const FontStyle& style, CZDrawContext* context) {
    for (const LogicalFontPtr& font : fonts_) {
        if (font->style() == style) return font.get();
    }
    const LogicalFontPtr& font = fonts_.emplace_back(new LogicalFont(*this, style));
    return !context || !context->device() || font->realize(*context) ? font.get() : nullptr;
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
    family_ = familyOf(one | other);
    pitch_ = pitchOf(one | other);
    fields.skip16();
    fields.skip16();
    fields.objects(fonts_);
    // A damaged file may list nothing in place of a font.
    std::erase(fonts_, LogicalFontPtr());
    return fields.error();
}

FontManager::FontManager(Printer* printer) : printer_(printer) {}

FontManager::~FontManager() {
    if (printer_) printer_->getDrawContext().selectFont(nullptr);
}

LogicalFont* FontManager::getFont(TextView faceName, LONG family, LONG pitch, const FontStyle& style) {
    auto face = std::find_if(faces_.begin(), faces_.end(),
                             [&](const auto& known) { return known->hasName(faceName); });
    if (face == faces_.end()) {
        face = faces_.insert(faces_.end(), std::make_unique<TypeFace>(CString(faceName), family, pitch));
    }
    return (*face)->findOrCreateFont(style, printer_ ? &printer_->getDrawContext() : nullptr);
}

LogicalFont* FontManager::getFontForLogFont(const LOGFONTW& font) {
    return getFont(
        font.faceName(), familyOf(font.lfPitchAndFamily), pitchOf(font.lfPitchAndFamily),
        {font.lfHeight, font.lfItalic, font.lfUnderline, font.lfStrikeOut, static_cast<WORD>(font.lfWeight)});
}

LogicalFont* FontManager::getFontForDescription(const FontDescription& font) {
    if ((font.mask & fontGroup::all) != fontGroup::all) return nullptr;
    const auto has = [&](DWORD effect) { return static_cast<WORD>((font.effects & effect) != 0); };
    return getFont(font.faceName, familyOf(font.pitchAndFamily), pitchOf(font.pitchAndFamily),
                   {static_cast<LONG>(font.size), has(fontGroup::italic), has(fontGroup::underline),
                    has(fontGroup::strikeout), static_cast<WORD>(font.weight)});
}

LogicalFont* FontManager::getFontForFontRecord(const FontDescription& font, const LogicalFont& base) {
    FontStyle style = base.style();
    if (font.mask & fontGroup::size) style.size = static_cast<LONG>(font.size);
    if (font.mask & fontGroup::weight) style.weight = static_cast<WORD>(font.weight);
    const auto take = [&](DWORD effect, WORD& value) {
        if (font.mask & effect) value = (font.effects & effect) != 0;
    };
    take(fontGroup::italic, style.italic);
    take(fontGroup::underline, style.underline);
    take(fontGroup::strikeout, style.strikeout);
    if (!(font.mask & fontGroup::face))
        return getFont(base.getFaceName(), base.getFamily(), base.getPitch(), style);
    return getFont(font.faceName, familyOf(font.pitchAndFamily), pitchOf(font.pitchAndFamily), style);
}

void FontManager::setPrinter(Printer* printer) {
    printer_ = printer;
    realizeAll();
}

bool FontManager::realizeAll() {
    if (!printer_ || !printer_->hasDC()) return false;
    CZDrawContext& context = printer_->getDrawContext();
    return std::all_of(faces_.begin(), faces_.end(),
                       [&](const auto& face) { return face->realizeFonts(context); });
}

ErrorNumber FontManager::readFontRecord(TslvStream& stream, LogicalFontPtr& out) {
    FontRecord record;
    if (ErrorNumber error = loadRecord(stream, FontRecord::kind, record)) return error;
    out = getFont(record.faceName, record.family, record.pitch, record.style);
    return errors::none;
}

ErrorNumber FontManager::writeFontRecord(TslvStream& stream, const LogicalFont& font) {
    return saveRecord(stream, FontRecord::kind,
                      FontRecord{font.getFaceName(), font.getFamily(), font.getPitch(), font.style()});
}

ErrorNumber FontManager::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    // Whoever reads the manager has the printer, and sets it.
    fields.skipObject();
    fields.objects(faces_);
    std::erase(faces_, nullptr);
    return fields.error();
}

}  // namespace varnock
