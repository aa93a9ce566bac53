// The value of a field, as a section shows it for each record.
#pragma once

#include <memory>
#include <vector>

#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "fields/highlighting/highlighting_rules.h"
#include "model/objects/report_object.h"

namespace varnock {

enum class ReportChange : DWORD;
enum class SymbolPlace;

// Where a new field object takes its formats from; the usual ones where there is none.
struct FieldObjectFormats {
    const RDReportObjectFormat* object = nullptr;
    const RDAdornmentType* border = nullptr;
    const RDFieldFormat* field = nullptr;
};

class RDFieldObject : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDFieldObject)

    using HighlightingRules = std::vector<std::unique_ptr<HighlightingItem>>;

    // For reading.
    RDFieldObject() = default;
    RDFieldObject(RDSection* section, RDFieldDefinition* field, LogicalFont* font, COLORREF colour,
                  const FieldObjectFormats& formats = {});
    ~RDFieldObject() override;

    const ReportObjectKind& kind() const override;
    RDFieldDefinition* getFieldDefinition() const override { return field_.get(); }
    // Highlighting rules that don't fit the new field go. Answers how the formulas of all formats compile.
    ErrorNumber setField(RDFieldDefinition* field);
    void setContainerOwner(RDSection* section) override;

    // --- Formats, as in effect: what a host sets while the section is formatted shadows the stored ones.
    RDFontColour* getFontColour() const override { return &fontColour_.inEffect(); }
    RDFieldFormat* getFieldFormat() const override { return &fieldFormat_.inEffect(); }
    ErrorNumber setFieldFormat(const RDFieldFormat& source);
    ErrorNumber setFontColour(const RDFontColour& source);
    RDFontColour& fontColourToChange() { return fontColour_.toChange(isInFormatEvent()); }
    RDFieldFormat& fieldFormatToChange() { return fieldFormat_.toChange(isInFormatEvent()); }
    void setColour(COLORREF colour) { fontColourToChange().colour = colour; }

    // Rules that draw the value in another way, depending on it or on other fields. The first one decides.
    const HighlightingRules& getHighlightingItems() const noexcept { return highlighting_; }
    void setHighlightingItems(const HighlightingRules& rules);
    // Behind the others.
    void addHighlightingItem(std::unique_ptr<HighlightingItem> rule);

    // --- Size and place
    // Of a value of the usual length.
    bool getNaturalSize(SIZE& size) const override;
    bool getBaseline(LONG& offset) const override;
    // The indents of texts must have room.
    void applyMinimumSize(LONG& width, LONG& height) const override;
    // A field that has room for a line goes on having it in another font, until somebody sets its height.
    // Answers the height that takes the place of `height` when a line becomes that high.
    LONG heightForLine(LONG height, LONG lineBefore, LONG line);
    void keepHeight() noexcept { followsFont_ = false; }

    // --- Questions
    bool isFieldObject() const override { return true; }
    bool hasInterpretedText() const override;
    bool mayGrowWithContent() const override;
    // Whether it is a total above the records that it counts, while they aren't all read.
    bool isSummaryInHeader(bool isDataComplete) const;
    void collectFields(FieldCollector& collector) const override;
    CString getNamePrefix() const override;
    CString getFormattedKindName() const override;
    CString getToolTipText() const override;

    // --- Moments of the report's life
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber settle() override;
    ErrorNumber finishReading() override;
    ErrorNumber finishReadingArchive() override;
    void releaseTemporaryState() override;
    bool hasTemporaryState() const noexcept override;

    // --- Records
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeGeometry(TslvStream& stream) const override;

protected:
    static constexpr RecordKind fieldObjectRecord{.tag = 159};

    // The number of characters that a new object has room for.
    virtual DWORD longestSample() const { return 40; }
    // Takes the object out of the report, which deletes it.
    virtual void deleteWithField();
    void fields(RecordFields& record, WORD& ruleCount, const RDReportDefinition* report = nullptr);
    ErrorNumber saveAllFormats(TslvStream& stream) const;
    ErrorNumber loadAllFormats(TslvStream& stream, RDSection& section, WORD ruleCount);
    void rebuildHighlighting();

private:
    ValueType valueType() const { return field_ ? field_->valueType() : ValueType::none; }
    bool showsGroupName() const { return field_ && field_->getKind() == FieldKind::groupName; }
    bool showsPercentage() const;
    // All formulas, for this object and its field; answers the last error.
    ErrorNumber compileFormats();
    SymbolPlace symbolPlace() const;
    // Only if the format follows the user's settings.
    void applySystemDefaults();
    void applyGroupNameDefaults();
    void changed(ReportChange change);
    // Removes rules that have lost their sense by a change; true when the others must be compiled again.
    bool adaptHighlighting(CZObject* sender, DWORD hint);
    void attachToRules();
    void detachFromRules();
    template <class Visit>
    void forEachTestedField(Visit&& visit);

    FieldReference field_{FieldClaim::use, this};
    ShadowedFormat<RDFontColour> fontColour_;
    ShadowedFormat<RDFieldFormat> fieldFormat_;
    HighlightingRules highlighting_;
    // Neither is in files.
    bool followsFont_ = true;
    std::optional<LONG> ownHeight_;  // before a font needed more
};

}  // namespace varnock
