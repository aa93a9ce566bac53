// An object that shows the value of a field for each record.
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

// The formats from which a new field object copies its own; defaults are used where they are null.
struct FieldObjectFormats {
    const RDReportObjectFormat* object = nullptr;
    const RDAdornmentType* border = nullptr;
    const RDFieldFormat* field = nullptr;
};

class RDFieldObject : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDFieldObject)

    using HighlightingRules = std::vector<std::unique_ptr<HighlightingItem>>;

    // Creates an empty object for loading.
    RDFieldObject() = default;
    RDFieldObject(RDSection* section, RDFieldDefinition* field, LogicalFont* font, COLORREF colour,
                  const FieldObjectFormats& formats = {});
    ~RDFieldObject() override;

    const ReportObjectKind& kind() const override;
    RDFieldDefinition* getFieldDefinition() const override { return field_.get(); }
    // Deletes highlighting rules that don't fit the new field. Returns the last error in compiling the
    // formulas of all formats.
    ErrorNumber setField(RDFieldDefinition* field);
    void setContainerOwner(RDSection* section) override;

    // --- The formats in effect: those that a host has set for the current record, or else the stored ones.
    RDFontColour* getFontColour() const override { return &fontColour_.inEffect(); }
    RDFieldFormat* getFieldFormat() const override { return &fieldFormat_.inEffect(); }
    ErrorNumber setFieldFormat(const RDFieldFormat& source);
    ErrorNumber setFontColour(const RDFontColour& source);
    RDFontColour& fontColourToChange() { return fontColour_.toChange(isInFormatEvent()); }
    RDFieldFormat& fieldFormatToChange() { return fieldFormat_.toChange(isInFormatEvent()); }
    void setColour(COLORREF colour) { fontColourToChange().colour = colour; }

    // Rules that change the look of the value, depending on it or on other fields. The first rule that
    // applies decides.
    const HighlightingRules& getHighlightingItems() const noexcept { return highlighting_; }
    void setHighlightingItems(const HighlightingRules& rules);
    // Adds the rule after all others.
    void addHighlightingItem(std::unique_ptr<HighlightingItem> rule);

    // --- Size and place
    // Returns the size of a value of the usual length.
    bool getNaturalSize(SIZE& size) const override;
    bool getBaseline(LONG& offset) const override;
    // Makes the object wide enough for the indents of its text.
    void applyMinimumSize(LONG& width, LONG& height) const override;
    // Returns the object's height after its font has changed. A line of the old font was `lineBefore` high,
    // one of the new font is `line` high. If the object had room for a line, it gets room for a line of the
    // new font, but doesn't become lower than it was at first. Changes nothing after `keepHeight`.
    LONG heightForLine(LONG height, LONG lineBefore, LONG line);
    void keepHeight() noexcept { followsFont_ = false; }

    // --- Questions
    bool isFieldObject() const override { return true; }
    bool hasInterpretedText() const override;
    bool mayGrowWithContent() const override;
    // Whether the object shows a total in a header before all records are read, so that the total isn't known
    // yet. False for totals that are texts.
    bool isSummaryInHeader(bool isDataComplete) const;
    void collectFields(FieldCollector& collector) const override;
    CString getNamePrefix() const override;
    CString getFormattedKindName() const override;
    CString getToolTipText() const override;

    // --- Called when the report is loaded, changed, printed or deleted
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

    // Returns the number of characters for which a new object has room.
    virtual DWORD maxSampleLength() const { return 40; }
    // Called when the field is deleted: deletes the object and its heading from the report.
    virtual void deleteWithField();
    void fields(RecordFields& record, WORD& ruleCount, const RDReportDefinition* report = nullptr);
    ErrorNumber saveAllFormats(TslvStream& stream) const;
    ErrorNumber loadAllFormats(TslvStream& stream, RDSection& section, WORD ruleCount);
    void rebuildHighlighting();

private:
    ValueType valueType() const { return field_ ? field_->valueType() : ValueType::none; }
    bool showsGroupName() const { return field_ && field_->getKind() == FieldKind::groupName; }
    bool showsPercentage() const;
    // Compiles all formulas for this object and its field. Returns the last error.
    ErrorNumber compileFormats();
    SymbolPlace symbolPlace() const;
    // Applies the user's settings if the format follows them.
    void applySystemDefaults();
    void applyGroupNameDefaults();
    void changed(ReportChange change);
    // Deletes rules that a change has made meaningless. Returns true if the others must be compiled again.
    bool adaptHighlighting(CZObject* sender, DWORD hint);
    void attachToRules();
    void detachFromRules();
    template <class Visit>
    void forEachTestedField(Visit&& visit);

    FieldReference field_{FieldClaim::use, this};
    ShadowedFormat<RDFontColour> fontColour_;
    ShadowedFormat<RDFieldFormat> fieldFormat_;
    HighlightingRules highlighting_;
    // Whether the object's height follows its font. This member and the next aren't saved.
    bool followsFont_ = true;
    std::optional<LONG> ownHeight_;  // the height before it grew for a larger font
};

}  // namespace varnock
