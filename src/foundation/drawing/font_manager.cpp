#include "foundation/drawing/font_manager.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/drawing/font_description.h"
#include "foundation/drawing/type_face.h"
#include "foundation/printing/printer.h"
#include "foundation/records/record_fields.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(FontManager, CZObject)

namespace {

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
        std::int16_t points = static_cast<std::int16_t>(style.size / FontStyle::twipsPerPoint);
        record.int16(points);
        for (WORD* value : {&style.italic, &style.underline, &style.strikeout, &style.weight})
            record.int16(*value);
        // Older files store only whole points.
        if (record.loading()) style.size = points * FontStyle::twipsPerPoint;
        record.whileBytesRemain();
        record.int32(style.size);
    }
};

}  // namespace

FontManager::FontManager(Printer* printer) : printer_(printer) {}

FontManager::~FontManager() {
    // Deselects the report's font in the printer's context. Ignores failures, because `getDrawContext` may
    // have to create the context, for which memory may be too short.
    if (printer_) guarded([this] { printer_->getDrawContext().selectFont(nullptr); }).ignore();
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
    // Keeps a font that can't be measured here, because saves and data exports need only its description.
    if (!out) out = FontManager().getFont(record.faceName, record.family, record.pitch, record.style);
    return errors::none;
}

ErrorNumber FontManager::writeFontRecord(TslvStream& stream, const LogicalFont& font) {
    return saveRecord(stream, FontRecord::kind,
                      FontRecord{font.getFaceName(), font.getFamily(), font.getPitch(), font.style()});
}

ErrorNumber FontManager::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    // Skips the printer of the computer that saved the report: `setPrinter` will set the current one.
    fields.skipObject();
    fields.objects(faces_);
    std::erase(faces_, nullptr);
    return fields.error();
}

}  // namespace varnock
