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
    // Creates the object with a copy of `value`, which is null or points to a value as records store it. In
    // grids, `gridCell` is the cell for which formulas run, and must exist until the object is formatted.
    static ErrorNumber create(RDFieldObject& object, RecordCursor& cursor, const void* value,
                              ReportObject* gridCell, std::unique_ptr<PFFormattedFieldObject>& formatted,
                              const FieldPlan* plan = nullptr);

    ErrorNumber format(const FormatArguments& arguments) final;
    void keepFormats(FieldPlan& kept) const final;
    void takeFormats(const FieldPlan& kept) final;
    bool isVisible() const final;
    bool isBlank() const final;
    bool canDrillDown() const final;
    // The target is the group of the object's section.
    ErrorNumber getDrillDownTarget(POINT point, PageRequestContext& target) const final;

    // Sets the type of the values that a grid's label shows as texts.
    void setNamedType(ValueType type) noexcept { namedType_ = type; }

    ValueType valueType() const noexcept { return type_; }
    // Returns null if the field shows no value.
    const void* value() const noexcept { return hasValue_ ? storedValue() : nullptr; }
    const RDFieldFormatInstance& fieldFormat() const noexcept { return *fieldFormat_; }
    const RDFontColourInstance& fontColour() const noexcept { return *fontColour_; }
    // Returns the text as shown, with normal instead of non-breaking spaces. A text that can wrap is returned
    // as a whole on each of its pages, a single line only on the page on which it begins.
    virtual CString getText() const = 0;
    // Returns null for values that are drawn as one line.
    virtual const FlowingText* flowingText() const noexcept { return nullptr; }

    // --- field_records.cpp
    void recordFormatUse(FormatRegistry& registry) const final;
    ErrorNumber writePageRecord(FormatRegistry& registry) const final;
    ErrorNumber writeGridCellRecord(FormatRegistry& registry, const GridCellPlace& place) const {
        return writeRecords(registry, &place);
    }

protected:
    using PFFormattedReportObject::PFFormattedReportObject;

    // Stores a copy of the value. Called before the functions below, and only if there is a value.
    virtual void keepValue(const void* value) = 0;
    virtual const void* storedValue() const noexcept = 0;
    // Lays out the text of an object that is visible and has a value.
    virtual ErrorNumber layoutText(const FormatArguments& arguments) = 0;
    // Whether the object shows a number or date that must not be cut off, possibly as the name of a group.
    bool mustStayWhole() const;
    // If the field shows the name of a group, and the name is a number or a date, returns the type of that
    // value, because the name is fitted into the field like one. Returns `date` or `time` for "Page N of M",
    // whose numbers must not be cut either, `string` for other labels of a grid, and otherwise `none`.
    ValueType namedType() const noexcept { return namedType_; }
    // Allows a number or date to be cut off. Used for dates that are cut between their numbers, and for texts
    // in a smaller font, which may still be slightly too wide on another device, such as a browser.
    void allowCut() noexcept { mayBeCut_ = true; }
    bool mayBeCut() const noexcept { return mayBeCut_; }
    // Set the font for this value only.
    void setFont(LogicalFont& font, const FormatArguments& arguments);
    void setFont(CountedPtr<const RDFontColourInstance> font, const FormatArguments& arguments);
    const CountedPtr<const RDFontColourInstance>& sharedFont() const noexcept { return fontColour_; }
    // Returns the text that a formula shows instead of the value, or null.
    const CString* displayString() const noexcept;
    // Gets the text and the symbols, such as signs and currencies, of a value that isn't a string.
    virtual void findParts(ShownParts& /*parts*/) const {}
    // Returns the shown text if the page record of an earlier value can be reused with only the text
    // replaced; otherwise nothing.
    virtual std::optional<TextView> onlyText() const { return {}; }
    // Returns the whole text if the object may show only a part of it; otherwise nothing.
    virtual std::optional<TextView> cutText() const { return {}; }

private:
    ErrorNumber evaluateAllFormats(const FormatArguments& arguments);
    bool hasRichText(const FormatRegistry& registry) const;
    // Writes the records of the field. Sets `text` to the position of the value's text.
    ErrorNumber writeRecords(FormatRegistry& registry, const GridCellPlace* cell,
                             TextPlace* text = nullptr) const;
    // Writes the formats and then the value's text, and returns where the text begins.
    DWORD writeFieldPart(PageRecord& record, const FormatRegistry& registry, bool withRawValue) const;
    void writeRawValue(PageRecord& record) const;
    // Returns the whole text if the page may show only part of it and an option asks for whole texts;
    // otherwise nothing.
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
    // Whether the text is a number without any symbols.
    bool isDigits() const;
    // Adds the symbols of negative numbers, for which the format reserves room even if a number is positive.
    // Returns false if the text shows any symbols.
    bool addHiddenSymbols(FormattedParts& symbols) const;

    // Writes the value without a formatter. Returns false if it needs one.
    bool writePlainly(PlannedTexts& planned, CZDrawContext& context);
    void planText(PlannedTexts& planned, CZDrawContext& context) const;
    void placeLine(CZDrawContext& context, const FormatArguments& arguments);
    // Selects a smaller font for a value that is slightly too wide, or omits the time of a date-time. Returns
    // false if the value is shown unchanged.
    bool fitToRoom(CZDrawContext& context, const FormatArguments& arguments, TextView text);
    bool showsDateAlone() const noexcept {
        return valueType() == ValueType::dateTime && !wholeString_.empty();
    }
    // Returns the least width in which this date-time is shown with its time.
    LONG findRoomForTime(CZDrawContext& context, FieldPlan* plan) const;
    // Returns the date alone, unless the text of the date-time has none.
    TextView withoutTime(TextView text);
    ErrorNumber formatValue(ValueFormatter& formatter, SIZE& size) const;
    // Fits the text like an earlier value that differs only in its digits. Returns false if there is none.
    bool fitLikeOther(const PlannedTexts& planned, const FormatArguments& arguments, TextView text);
    void keepFitted(PlannedTexts& planned, CZDrawContext& context) const;

    // The text that is shown, unless `formatter_` is set, which draws values that consist of several texts.
    ShortText text_;
    std::unique_ptr<ValueFormatter> formatter_;
    // The whole text, if the line that is shown differs from it.
    CString wholeString_;
    alignas(8) BYTE stored_[8] = {};
    // How far the text is moved down if its font was made smaller, so that it is on the same line as texts
    // beside the field.
    LONG lowered_ = 0;
    // The horizontal position in the content's rectangle at which the text begins or, with `endsAtAnchor_`,
    // ends.
    LONG anchor_ = 0;
    bool endsAtAnchor_ = false;
    bool isClipped_ = false;
    bool showsCurrencySymbol_ = true;
    bool isPlain_ = false;
};

// Strings and memos that are wrapped to several lines.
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
