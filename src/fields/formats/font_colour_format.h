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
    // Which of the object's own font and colour the formulas have changed.
    DWORD changes = 0;

    bool isSame(const RDFontColourInstance& other) const;

    // Exchange with an outside component. Import keeps the groups of the own font that the mask names
    // (foundation/drawing/font_description.h); E_FAIL when the component has no font.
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

    // The font and colour for the cursor's current record. New fonts come from the report's fonts; without
    // them the font stays.
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, FontManager* fonts,
                         CountedPtr<const RDFontColourInstance>& out) const;

    // Turns the object's highlighting rules into formulas, in place of the ones from earlier rules.
    ErrorNumber buildHighlightingFormulas(RDFieldManager& manager,
                                          const std::vector<std::unique_ptr<HighlightingItem>>& rules,
                                          RDFieldDefinition* formattedField);
    void discardHighlightingCode();
    void collectFields(FieldCollector& collector) const;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& manager, FontManager& fonts);
    // An archive only describes the font, which `takeArchivedFont` then gets from the report's fonts.
    ErrorNumber loadArchive(CArchive& archive) override;
    void takeArchivedFont(FontManager& fonts);
    ErrorNumber loadArchive(CArchive& archive, FontManager& fonts) {
        const ErrorNumber error = loadArchive(archive);
        if (!error) takeArchivedFont(fonts);
        return error;
    }

private:
    std::shared_ptr<const FontDescription> archivedFont_;
    // Of the highlighting rules; they are not stored.
    ConditionSlot highlightingColour_;
    ConditionSlot highlightingStyle_;
};

}  // namespace varnock
