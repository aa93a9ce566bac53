#include "model/settings/new_object_defaults.h"

#include <algorithm>
#include <span>

#include "model/settings/setting_readers.h"
#include "model/settings/settings_holder.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

namespace {

constexpr SettingReader newObject(u"NewObject");

constexpr const char16_t* valueKindNames[] = {u"Numeric", u"Currency", u"Boolean", u"Date",
                                              u"Time",    u"DateTime", u"Text"};
constexpr const char16_t* objectKindNames[] = {u"Field",        u"Text",           u"SummaryField",
                                               u"FieldHeading", u"GroupNameField", u"Chart"};

constexpr TextView alignments[] = {u"Default", u"Left", u"Centre",  u"Right", u"Justified",
                                   u"Decimal", u"Top",  u"VCentre", u"Bottom"};
constexpr TextView lineStyles[] = {u"None", u"Single", u"Double", u"Dashed", u"Dotted"};

// Returns the index of the setting's word in the list: 0 if the setting is missing, -1 for an unknown word.
template <class Option>
Option readWord(const CString& name, std::span<const TextView> words) {
    const CString word = newObject.text(name, CString(words.front()));
    const auto found = std::ranges::find(words, word.view());
    return static_cast<Option>(found == words.end() ? -1 : found - words.begin());
}

void readObjectFormat(const CString& kind, RDReportObjectFormat& format) {
    format.visible = newObject.yesNo(kind + u"Visible", true);
    format.horAlignment = readWord<QVAlignment>(kind + u"HorizontalAlignment", alignments);
    format.keepTogether = newObject.yesNo(kind + u"KeepObjectTogether", true);
    format.openAtPageBreak = newObject.yesNo(kind + u"SplitAdornment", false);
    format.canGrow = newObject.yesNo(kind + u"Expand", false);
    format.rotation = static_cast<WORD>(newObject.number(kind + u"Rotation", 0));
}

void readBorderFormat(const CString& kind, RDAdornmentType& border) {
    border.leftLineStyle = readWord<QVLineStyle>(kind + u"LeftLineStyle", lineStyles);
    border.rightLineStyle = readWord<QVLineStyle>(kind + u"RightLineStyle", lineStyles);
    border.topLineStyle = readWord<QVLineStyle>(kind + u"TopLineStyle", lineStyles);
    border.bottomLineStyle = readWord<QVLineStyle>(kind + u"BottomLineStyle", lineStyles);
    border.tightHorizontal = newObject.yesNo(kind + u"TightHorizontal", false);
    border.dropShadow = newObject.yesNo(kind + u"DropShadow", false);
    border.borderColor = newObject.numberText(kind + u"ForegroundColour", 0);
    border.backColor = newObject.numberText(kind + u"BackgroundColour", RDAdornmentOptions::noBackColor);
}

constexpr BYTE pitchAndFamily(LONG pitch, LONG family) {
    return static_cast<BYTE>((pitch & 0x0F) | (family & 0x0F) << 4);
}

// Sets a font face that has the characters of the user's language, and a suitable height.
void chooseDefaultFace(LOGFONTW& font) {
    struct LanguageFace {
        LANGID language;
        const char16_t* name;
        LONG size;
    };
    static constexpr LanguageFace faces[] = {{1028, u"新細明體", 210},
                                             {1041, u"ＭＳ Ｐゴシック", 210},
                                             {1042, u"바탕", 200},
                                             {2052, u"宋体", 210}};
    const auto language = static_cast<LANGID>(userLocaleId());
    const auto found = std::ranges::find(faces, language, &LanguageFace::language);
    font.setFaceName(found != std::end(faces) ? found->name : u"Arial");
    font.lfHeight = found != std::end(faces) ? found->size : 200;
}

void initDefaultFontRecord(LOGFONTW& font, LONG objectKind) {
    const bool isBold = objectKind == object_font::summaryField || objectKind == object_font::groupNameField;
    font.lfWeight = isBold ? boldWeight : normalWeight;
    font.lfUnderline = objectKind == object_font::fieldHeading;
    font.lfCharSet = fontCharSet::standard;
    font.lfPitchAndFamily = pitchAndFamily(0, 1);
    chooseDefaultFace(font);
}

// Reads the settings of a font. Ignores all of them if no face is set.
void readFont(const CString& font, LOGFONTW& record, COLORREF& colour) {
    const CString face = newObject.text(font + u"Face");
    if (face.empty()) return;
    record.setFaceName(face);
    constexpr LONG twipsPerPoint = 20;
    constexpr LONG maxFontSize = 0x7FFF;
    const LONG points = newObject.number(font + u"PointSize", 0);
    if (points > 0) record.lfHeight = std::min(points, maxFontSize / twipsPerPoint) * twipsPerPoint;
    const LONG twips = newObject.number(font + u"TwipSize", record.lfHeight);
    if (twips > 0) record.lfHeight = std::min(twips, maxFontSize);
    record.lfWeight = newObject.number(font + u"Weight", record.lfWeight);
    record.lfItalic = newObject.yesNo(font + u"Italic", false);
    record.lfUnderline = newObject.yesNo(font + u"Underline", record.lfUnderline != 0);
    record.lfStrikeOut = newObject.yesNo(font + u"StrikeOut", false);
    const LONG pitch = newObject.shortNumber(font + u"Pitch", 0);
    record.lfPitchAndFamily = pitchAndFamily(pitch, newObject.shortNumber(font + u"Family", 1));
    record.lfCharSet = static_cast<BYTE>(newObject.shortNumber(font + u"CharSet", fontCharSet::standard));
    colour = static_cast<COLORREF>(newObject.number(font + u"Color", 0));
}

}  // namespace

NewObjectDefaults::NewObjectDefaults()
    : insertHeadings(newObject.yesNo(u"InsertHeadings", true)),
      insertGroupName(newObject.yesNo(u"InsertGroupName", true)),
      reimportSubreportsOnFileOpen(newObject.yesNo(u"ReimportSubrptsOnFileOpen", false)) {
    for (std::size_t kind = 0; kind < valueKinds; ++kind) {
        readObjectFormat(valueKindNames[kind], formats_[kind].object);
        readBorderFormat(valueKindNames[kind], formats_[kind].border);
    }
    for (LONG kind = 0; kind < object_font::count; ++kind) {
        ObjectFont& font = fonts_[static_cast<std::size_t>(kind)];
        initDefaultFontRecord(font.record, kind);
        readFont(CString(objectKindNames[kind]) + u"Font", font.record, font.colour);
    }
}

const NewObjectDefaults::ValueFormats* NewObjectDefaults::formatsFor(ValueType type) const noexcept {
    switch (type) {
        case ValueType::currency:
            return &formats_[1];
        case ValueType::boolean:
            return &formats_[2];
        case ValueType::date:
            return &formats_[3];
        case ValueType::time:
            return &formats_[4];
        case ValueType::dateTime:
            return &formats_[5];
        case ValueType::string:
        case ValueType::transientMemo:
        case ValueType::persistentMemo:
            return &formats_[6];
        default:
            return type >= ValueType::int8s && type <= ValueType::number ? &formats_[0] : nullptr;
    }
}

const RDReportObjectFormat* NewObjectDefaults::getObjectFormat(ValueType type) const noexcept {
    const ValueFormats* formats = formatsFor(type);
    return formats ? &formats->object : nullptr;
}

const RDAdornmentType* NewObjectDefaults::getBorderFormat(ValueType type) const noexcept {
    const ValueFormats* formats = formatsFor(type);
    return formats ? &formats->border : nullptr;
}

const LOGFONTW* NewObjectDefaults::getFontRecord(LONG objectKind) const noexcept {
    return objectKind >= 0 && objectKind < object_font::count
               ? &fonts_[static_cast<std::size_t>(objectKind)].record
               : nullptr;
}

COLORREF NewObjectDefaults::getFontColour(LONG objectKind) const noexcept {
    return getFontRecord(objectKind) ? fonts_[static_cast<std::size_t>(objectKind)].colour : 0;
}

const NewObjectDefaults& getNewObjectDefaults() {
    return getSettingsHolder().newObjects;
}

LogicalFont* getDefaultObjectFont(FontManager& fonts, LONG objectKind) {
    const LOGFONTW* record = getNewObjectDefaults().getFontRecord(objectKind);
    return record ? fonts.getFontForLogFont(*record) : nullptr;
}

}  // namespace varnock
