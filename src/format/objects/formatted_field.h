// The value of a field on a page.
#pragma once

#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "fields/report/report_object.h"
#include "format/objects/flowing_text.h"
#include "format/objects/grid_cell_place.h"
#include "format/objects/short_text.h"
#include "platform/memory/reused_memory.h"

namespace varnock {

class RDFieldObject;
struct FormattedParts;
struct PlannedTexts;
struct ShownParts;
struct TextPlace;

class PFFormattedFieldObject : public PFFormattedReportObject {
public:
    // For a value as records have it, or none; it is copied. Grids name the cell that formulas
    // are evaluated for, which must last until the object is formatted.
    static ErrorNumber create(RDFieldObject& object, RecordCursor& cursor, const void* value,
                              ReportObject* gridCell, std::unique_ptr<PFFormattedFieldObject>& formatted,
                              const FieldPlan* plan = nullptr);

    ErrorNumber format(const FormatArguments& arguments) final;
    void keepFormats(FieldPlan& kept) const final;
    void takeFormats(const FieldPlan& kept) final;
    bool isVisible() const final;
    bool isBlank() const final;
    bool canDrillDown() const final;
    // The group of its section.
    ErrorNumber getDrillDownTarget(POINT point, PageRequestContext& target) const final;

    // For the label of a grid: the type of the values that it shows as texts.
    void setNamedType(ValueType type) noexcept { namedType_ = type; }

    ValueType valueType() const noexcept { return type_; }
    // None when the field shows no value.
    const void* value() const noexcept { return hasValue_ ? storedValue() : nullptr; }
    const RDFieldFormatInstance& fieldFormat() const noexcept { return *fieldFormat_; }
    const RDFontColourInstance& fontColour() const noexcept { return *fontColour_; }
    // As it is shown, with blanks for hard blanks. A single line belongs to the page on which it begins.
    virtual CString getText() const = 0;
    // None for values that are drawn as one line.
    virtual const FlowingText* flowingText() const noexcept { return nullptr; }

    // --- field_records.cpp
    void recordFormatUse(FormatRegistry& registry) const final;
    ErrorNumber writePageRecord(FormatRegistry& registry) const final;
    ErrorNumber writeGridCellRecord(FormatRegistry& registry, const GridCellPlace& place) const {
        return writeRecords(registry, &place);
    }

protected:
    using PFFormattedReportObject::PFFormattedReportObject;

    // Called first, and only with a value.
    virtual void keepValue(const void* value) = 0;
    virtual const void* storedValue() const noexcept = 0;
    // For an object that is visible and has a value.
    virtual ErrorNumber layoutText(const FormatArguments& arguments) = 0;
    // Whether it shows a number or a date that may not be cut, which may also be the name of a group.
    bool mustStayWhole() const;
    // The type of the numbers or dates that are the names of groups; `string` for other labels of a grid, and
    // none for all other values.
    ValueType namedType() const noexcept { return namedType_; }
    // Everybody will see that a date is cut, or it was fitted to its room, which a browser may find a hair
    // too narrow.
    void allowCut() noexcept { mayBeCut_ = true; }
    bool mayBeCut() const noexcept { return mayBeCut_; }
    // For this value alone.
    void setFont(LogicalFont& font, const FormatArguments& arguments);
    void setFont(CountedPtr<const RDFontColourInstance> font, const FormatArguments& arguments);
    const CountedPtr<const RDFontColourInstance>& sharedFont() const noexcept { return fontColour_; }
    // What a formula puts in the value's place, if one does.
    const CString* displayString() const noexcept;
    // Finds the parts of a value that isn't a text.
    virtual void findParts(ShownParts& /*parts*/) const {}
    // What it shows, when the page records of all such values with the same look differ in nothing else.
    virtual std::optional<TextView> onlyText() const { return {}; }
    // All of a text of which it may show only the first line.
    virtual std::optional<TextView> cutText() const { return {}; }

private:
    ErrorNumber evaluateAllFormats(const FormatArguments& arguments);
    bool hasRichText(const FormatRegistry& registry) const;
    // Also tells where the value's text stands.
    ErrorNumber writeRecords(FormatRegistry& registry, const GridCellPlace* cell,
                             TextPlace* text = nullptr) const;
    // Answers where its text begins, with which it ends.
    DWORD writeFieldPart(PageRecord& record, const FormatRegistry& registry, bool withRawValue) const;
    void writeRawValue(PageRecord& record) const;
    // For readers of cells.
    std::optional<TextView> wholeText(const FormatRegistry& registry) const;

    CountedPtr<const RDFieldFormatInstance> fieldFormat_;
    CountedPtr<const RDFontColourInstance> fontColour_;
    ReportObject* gridCell_ = nullptr;
    ValueType type_ = ValueType::none;
    ValueType namedType_ = ValueType::none;
    bool mayBeCut_ = false;
    bool hasValue_ = false;
    bool showsDisplayString_ = false;
};

// Numbers, dates and the like, and strings of one plain line.
class PFFormattedOtherFieldObject final : public PFFormattedFieldObject,
                                          public ReusedMemory<PFFormattedOtherFieldObject, 1000> {
public:
    explicit PFFormattedOtherFieldObject(RDReportObject& object) noexcept;
    ~PFFormattedOtherFieldObject() override;

    bool splitAt(const FormatArguments& arguments) override;
    void updateForPage(FormatEnvironment& environment) override;
    bool findText(const TextSearch& search, LONG& position) const override;
    void drawContent(CZDrawContext& context, POINT origin) const override;
    CString getText() const override;

private:
    void keepValue(const void* value) override;
    const void* storedValue() const noexcept override;
    ErrorNumber layoutText(const FormatArguments& arguments) override;
    void findParts(ShownParts& parts) const override;
    std::optional<TextView> onlyText() const override;
    std::optional<TextView> cutText() const override;
    const RDNumericFieldFormatInstance& numberFormat() const;
    // A number without any symbols.
    bool isDigits() const;
    // Adds the hidden sign for which a plain number keeps room. False when the text shows any symbols.
    bool addHiddenSymbols(FormattedParts& symbols) const;

    // False for a value that needs a formatter.
    bool writePlainly(PlannedTexts& planned, CZDrawContext& context);
    void planText(PlannedTexts& planned, CZDrawContext& context) const;
    void placeLine(CZDrawContext& context, const FormatArguments& arguments);
    // Smaller letters for a value that lacks a little room. False when it keeps its own.
    bool fitFont(CZDrawContext& context, const FormatArguments& arguments, TextView text);
    ErrorNumber formatValue(ValueFormatter& formatter, SIZE& size) const;
    // False unless an earlier value of the field was fitted in the same way.
    bool fitLikeOther(const PlannedTexts& planned, const FormatArguments& arguments, TextView text);
    void keepFitted(PlannedTexts& planned, CZDrawContext& context) const;

    // The text that is shown. A value that is shown as several texts keeps a formatter instead.
    ShortText text_;
    std::unique_ptr<ValueFormatter> formatter_;
    // The whole string, when the line that is shown differs from it.
    CString wholeString_;
    alignas(8) BYTE stored_[8] = {};
    // So that smaller letters stand on the line of those beside the field.
    LONG lowered_ = 0;
    // Where the text begins in the content's rectangle or, with `endsAtAnchor_`, ends.
    LONG anchor_ = 0;
    bool endsAtAnchor_ = false;
    bool isClipped_ = false;
    bool showsCurrencySymbol_ = true;
    bool isPlain_ = false;
};

// Strings and memos that are broken into lines.
class PFFormattedStringFieldObject final : public PFFormattedFieldObject,
                                           public ReusedMemory<PFFormattedStringFieldObject, 1000> {
public:
    explicit PFFormattedStringFieldObject(RDReportObject& object) noexcept : PFFormattedFieldObject(object) {}

    bool splitAt(const FormatArguments& arguments) override { return text_.splitAt(*this, arguments); }
    void updateForPage(FormatEnvironment&) override { text_.fitFrameToText(*this); }
    bool findText(const TextSearch& search, LONG& position) const override {
        return text_.findText(search, position);
    }
    void drawContent(CZDrawContext& context, POINT origin) const override {
        text_.draw(*this, context, origin);
    }
    CString getText() const override { return text_.getText(); }
    const FlowingText* flowingText() const noexcept override { return &text_; }

private:
    void keepValue(const void* value) override { value_.assign(static_cast<const char16_t*>(value)); }
    const void* storedValue() const noexcept override { return value_.c_str(); }
    ErrorNumber layoutText(const FormatArguments& arguments) override;
    std::optional<TextView> onlyText() const override;
    StyledText buildTextParts(RDReportDefinition& report, TextView shown) const;

    ShortText value_;
    FlowingText text_;
};

}  // namespace varnock
