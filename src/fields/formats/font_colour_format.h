// The font and the colour of a report object's text.
#pragma once

#include <memory>

#include "fields/formats/conditioned_format.h"
#include "foundation/drawing/font_manager.h"
#include "platform/base/results.h"

namespace varnock {

class HighlightingItem;
class IOutsideFontColour;
class RDFieldManager;
struct FontDescription;

class RDFontColourInstance : public FormatRecord<RDFontColourInstance> {
    VARNOCK_RUNTIME_CLASS(RDFontColourInstance)

    // Bits of `changes`.
    static constexpr DWORD colourChanged = 0x1;
    static constexpr DWORD fontChanged = 0x2;

    RDFontColourInstance() = default;
    RDFontColourInstance(LogicalFont* font, COLORREF colour) : font(font), colour(colour) {}
    static const FormatDescription& description();

    LogicalFontPtr font;
    COLORREF colour = 0;
    // Whether formulas have changed the object's own font or colour.
    DWORD changes = 0;

    bool isSame(const RDFontColourInstance& other) const;

    // Exchange the font and colour with an outside component. Import keeps the properties of the current font
    // that `keptGroups` selects (foundation/drawing/font_description.h). Returns E_FAIL if the component has
    // no font.
    HRESULT exportToObject(IOutsideFontColour* target) const;
    HRESULT importFromObject(IOutsideFontColour* source, FontManager& fonts, DWORD keptGroups,
                             bool keepsColour);

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
    void pageFields(RecordFields& record);
};

class RDFontColour : public ConditionedFormat<RDFontColourInstance> {
    VARNOCK_RUNTIME_CLASS(RDFontColour)

    RDFontColour() = default;
    RDFontColour(LogicalFont* font, COLORREF colour);

    // Gets the font and colour for the cursor's current record. New fonts come from `fonts`; if that is null,
    // the font doesn't change.
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, FontManager* fonts,
                         CountedPtr<const RDFontColourInstance>& out) const;

    // Converts the object's highlighting rules to formulas, which replace those of earlier rules.
    ErrorNumber buildHighlightingFormulas(RDFieldManager& manager,
                                          const std::vector<std::unique_ptr<HighlightingItem>>& rules,
                                          RDFieldDefinition* formattedField);
    void discardHighlightingCode();
    void collectFields(FieldCollector& collector) const;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& manager, FontManager& fonts);
    // Reads only a description of the font. `takeArchivedFont` then gets the font from the report's fonts.
    ErrorNumber loadArchive(CArchive& archive) override;
    void takeArchivedFont(FontManager& fonts);
    ErrorNumber loadArchive(CArchive& archive, FontManager& fonts) {
        const ErrorNumber error = loadArchive(archive);
        if (!error) takeArchivedFont(fonts);
        return error;
    }

private:
    std::shared_ptr<const FontDescription> archivedFont_;
    // The formulas of the highlighting rules, which aren't stored.
    ConditionSlot highlightingColour_;
    ConditionSlot highlightingStyle_;
};

}  // namespace varnock
