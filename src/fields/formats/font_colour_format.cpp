#include "fields/formats/font_colour_format.h"

#include <algorithm>

#include "fields/definitions/formula_field.h"
#include "fields/highlighting/highlighting_formulas.h"
#include "foundation/drawing/font_description.h"
#include "foundation/errors/error_chain.h"
#include "platform/fonts/font_catalogue.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDFontColourInstance, RDFormatOptionsBase)
VARNOCK_STORED_CLASS_RECORD(RDFontColour, RDFontColourInstance)

namespace {

constexpr WORD fontColourEndTag = 258;
constexpr double twipsPerPoint = 20;
constexpr double minFontSize = 20;
constexpr double maxFontSize = 32760;
// If a formula returns this name, the face doesn't change.
constexpr TextView defaultFontName = u"DefaultFont";

// The numbers of the four styles for formulas and hosts.
enum FontStyleNumber : COLORREF { regular, bold, italic, boldItalic };

COLORREF styleNumber(const LogicalFont& font) {
    return (font.weight() > normalWeight ? bold : regular) + (font.italic() ? italic : regular);
}

// Sets the face if the font, or one that may replace it, is installed.
void setFace(FontDescription& description, const CString& name) {
    if (!FontCatalogue::has(name)) return;
    LOGFONTW wanted;
    wanted.setFaceName(name);
    description.mask |= fontGroup::face;
    description.faceName = name;
    description.pitchAndFamily = FontCatalogue::match(wanted).pitchAndFamily;
}

void setEffect(FontDescription& description, DWORD effect, bool on) {
    description.mask |= effect;
    if (on) description.effects |= effect;
}

void setStyle(FontDescription& description, COLORREF style) {
    description.mask |= fontGroup::weight;
    description.weight = style == bold || style == boldItalic ? boldWeight : normalWeight;
    setEffect(description, fontGroup::italic, style == italic || style == boldItalic);
}

constexpr FormatOption decidedByFormula(ConditionId id, DWORD bit) {
    FormatOption option;
    option.condition = id;
    option.conditionBit = bit;
    return option;
}

}  // namespace

// Describes only the formulas. Each computes one part of the font; `evaluate` combines the parts.
const FormatDescription& RDFontColourInstance::description() {
    using Id = ConditionId;
    static constexpr FormatOption options[] = {
        decidedByFormula(Id::fontSize, 0x10000),      decidedByFormula(Id::fontStrikeOut, 0x20000),
        decidedByFormula(Id::fontUnderline, 0x40000), decidedByFormula(Id::fontStyle, 0x80000),
        decidedByFormula(Id::fontName, 0x100000),     decidedByFormula(Id::fontColour, 0x200000)};
    static constexpr ConditionId stored[] = {Id::fontColour,    Id::fontSize,  Id::fontStrikeOut,
                                             Id::fontUnderline, Id::fontStyle, Id::fontName};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 256, .width = LengthWidth::one},
                                                   .record = {.tag = 257, .width = LengthWidth::one},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 1,
                                                   .pageRecord = {.tag = 13, .version = formatPageVersion}};
    return description;
}

bool RDFontColourInstance::isSame(const RDFontColourInstance& other) const {
    return colour == other.colour && changes == other.changes && font == other.font;
}

void RDFontColourInstance::fields(RecordFields& record) {
    record.int32(colour);
}

void RDFontColourInstance::pageFields(RecordFields& record) {
    constexpr DWORD inPage = 0x08000000;
    FontDescription description;
    if (font) font->toFontDescription(description);
    description.mask |= inPage;
    record.int32(description.mask);
    record.string(description.faceName);
    record.spareString();
    BYTE one = 1;
    record.int8(one);
    record.int8(description.pitchAndFamily);
    record.int32(description.faceValue);
    record.packed31(description.size);
    LONG height = font ? font->height() : 0;
    record.packed31(height);
    record.int32(description.effects);
    record.int32(description.weight);
    record.int32(colour);
    bool isVertical = description.faceName.view().starts_with(u'@');
    record.int8(isVertical);
    record.int32(changes);
}

// Fails, because the font comes from the report's fonts. RDFontColour::loadArchive reads these options
// instead.
void RDFontColourInstance::archiveFields(ArchiveFields& archive) {
    archive.fail(errors::notSupported);
}

RDFontColour::RDFontColour(LogicalFont* font, COLORREF colour) {
    this->font = font;
    this->colour = colour;
}

ErrorNumber RDFontColour::evaluate(DSRecordCursor* records, const EvaluationContext& context,
                                   FontManager* fonts, CountedPtr<const RDFontColourInstance>& out) const {
    out.reset();
    if (!records ||
        (conditions_.empty() && !highlightingColour_.isActive() && !highlightingStyle_.isActive())) {
        out = this;
        return errors::none;
    }
    const CountedPtr<RDFontColourInstance> result = newResult();
    double points = font ? font->size() / twipsPerPoint : 0;
    bool strikeOut = font && font->strikeout();
    bool underline = font && font->underline();
    const COLORREF oldStyle = font ? styleNumber(*font) : regular;
    COLORREF style = oldStyle;
    CString name = defaultFontName;

    const auto run = [&](ConditionId id, auto& value) {
        return conditions_.evaluateOne(id, records, context, value);
    };
    if (ErrorNumber error = run(ConditionId::fontColour, result->colour)) return error;
    if (ErrorNumber error = run(ConditionId::fontSize, points)) return error;
    if (ErrorNumber error = run(ConditionId::fontStrikeOut, strikeOut)) return error;
    if (ErrorNumber error = run(ConditionId::fontUnderline, underline)) return error;
    if (ErrorNumber error = run(ConditionId::fontStyle, style)) return error;
    if (ErrorNumber error = run(ConditionId::fontName, name)) return error;
    // Runs highlighting last, so that it overrides the other formulas. If no rule applies, the values don't
    // change.
    if (highlightingColour_.isActive()) {
        if (ErrorNumber error = highlightingColour_.evaluate(records, context, result->colour)) return error;
    }
    if (highlightingStyle_.isActive()) {
        if (ErrorNumber error = highlightingStyle_.evaluate(records, context, style)) return error;
    }

    if (font && fonts) {
        FontDescription wanted;
        if (name != defaultFontName) setFace(wanted, name);
        // Ignores 0, which a formula without "else" returns if its condition is false.
        if (conditions_.isActive(ConditionId::fontSize) && points != 0) {
            wanted.mask |= fontGroup::size;
            wanted.size = static_cast<DWORD>(std::clamp(points * twipsPerPoint, minFontSize, maxFontSize));
        }
        setEffect(wanted, fontGroup::strikeout, strikeOut);
        setEffect(wanted, fontGroup::underline, underline);
        if (style != oldStyle && style <= boldItalic) setStyle(wanted, style);
        if (LogicalFont* found = fonts->getFontForFontRecord(wanted, *font)) result->font = found;
    }
    result->changes =
        (result->colour != colour ? colourChanged : 0) | (result->font != font ? fontChanged : 0);
    out = result;
    return errors::none;
}

void RDFontColour::collectFields(FieldCollector& collector) const {
    collectConditionFields(collector);
    for (const ConditionSlot* slot : {&highlightingColour_, &highlightingStyle_}) {
        if (slot->formula()) slot->formula()->collectFields(collector);
    }
}

void RDFontColour::discardHighlightingCode() {
    for (const ConditionSlot* slot : {&highlightingColour_, &highlightingStyle_}) {
        if (slot->isActive()) slot->formula()->discardCompiledCode();
    }
}

ErrorNumber RDFontColour::save(TslvStream& stream) const {
    if (!font) return setError(errors::notSupported);
    if (ErrorNumber error = ConditionedFormat::save(stream)) return error;
    if (ErrorNumber error = FontManager::writeFontRecord(stream, *font)) return error;
    return saveMark(stream, fontColourEndTag);
}

ErrorNumber RDFontColour::load(TslvStream& stream, const RDFieldManagerBase& manager, FontManager& fonts) {
    if (ErrorNumber error = ConditionedFormat::load(stream, manager)) return error;
    if (ErrorNumber error = fonts.readFontRecord(stream, font)) return error;
    return loadMark(stream, fontColourEndTag);
}

ErrorNumber RDFontColour::loadArchive(CArchive& archive) {
    constexpr WORD withWeight = 0x0501;
    ArchiveFields fields(archive, RDFormatOptionsBase::loadArchive(archive));
    const WORD version = fields.version(withWeight);
    FontDescription stored;
    CString unusedText;
    BYTE unused = 0;
    fields.string(stored.faceName);
    fields.string(unusedText);
    fields.int8(unused);
    fields.int8(stored.pitchAndFamily);
    fields.int32(stored.faceValue);
    fields.int32(stored.size);
    fields.int32(stored.mask);
    fields.int32(stored.effects);
    if (version >= withWeight) {
        fields.int32(stored.weight);
    } else if (stored.mask & fontGroup::weight) {
        stored.weight = stored.effects & fontGroup::weight ? boldWeight : normalWeight;
    }
    fields.int32(colour);
    fields.version();
    conditions_.archiveFields(fields);
    if (fields.error()) return fields.error();
    // Marks all properties of the font as set, because those missing from the file's mask are off, not
    // undefined.
    stored.mask |= fontGroup::all;
    archivedFont_ = std::make_shared<const FontDescription>(std::move(stored));
    return errors::none;
}

void RDFontColour::takeArchivedFont(FontManager& fonts) {
    if (archivedFont_) font = fonts.getFontForDescription(*archivedFont_);
    archivedFont_.reset();
}

}  // namespace varnock
