// Highlighting rules: each changes how a value is drawn if a comparison is true for it or for another value.
#pragma once

#include "fields/definitions/field_definition.h"
#include "fields/definitions/field_reference.h"
#include "fields/highlighting/highlighting_values.h"
#include "fields/value_types.h"

namespace varnock {

class ItemBox;
class RDFieldManagerBase;
class RecordFields;

enum class HighlightingOperator : DWORD {
    equal,
    notEqual,
    less,
    lessOrEqual,
    greater,
    greaterOrEqual,
    between,
    notBetween
};

// Flags that are used instead of a colour.
inline constexpr COLORREF defaultColourFlag = 0x02000000;  // leaves the colour unchanged
inline constexpr COLORREF noColourFlag = 0x04000000;

enum class HighlightingFontStyle : DWORD { unchanged, regular, italic, bold, boldItalic };

// What the owner of a rule must do after the tested field has changed.
enum class HighlightingReaction : LONG { none = 0, dropRule = 1, rebuild = 2 };

// Identifies a rule's tested value in a combo box: by its field or, for a row or column of a cross-tab, by
// the item data of the entry.
struct HighlightingChoice {
    RDFieldDefinition* field = nullptr;
    WordParam itemData = 0;
};

class HighlightingItem : public CZObject {
    VARNOCK_RUNTIME_CLASS(HighlightingItem)

    HighlightingOperator comparison = HighlightingOperator::equal;
    DWORD borderStyle = 0;  // 0 leaves the border unchanged
    COLORREF fontColour = defaultColourFlag;
    COLORREF backgroundColour = defaultColourFlag;
    HighlightingFontStyle fontStyle = HighlightingFontStyle::unchanged;

    const HighlightingValue* firstValue() const noexcept { return firstValue_.get(); }
    const HighlightingValue* secondValue() const noexcept { return secondValue_.get(); }
    void setFirstValue(std::unique_ptr<HighlightingValue> value) { firstValue_ = std::move(value); }
    void setSecondValue(std::unique_ptr<HighlightingValue> value) { secondValue_ = std::move(value); }
    bool canConvertValuesTo(ValueType type) const noexcept;
    // Converts `firstValue` and `secondValue` to the type. If that isn't possible, replaces them by the
    // default value of the type.
    void adaptValuesToType(ValueType type);

    virtual std::unique_ptr<HighlightingItem> clone() const = 0;
    // Returns the formula text of the value that the rule tests, such as "CurrentFieldValue".
    virtual CString getTestedText() const = 0;
    // Returns the text to put before the comparison: "not isNull(…) and " if the rule tests another field.
    // Null then matches no comparison, not even a negated one.
    virtual CString getGuardText() const { return {}; }
    virtual CString getDisplayName() const = 0;
    virtual HighlightingChoice findInComboBox(const ItemBox&) const { return {}; }
    virtual RDFieldDefinition* getTestedField() const { return nullptr; }
    virtual bool hasNumericValues() const { return false; }
    virtual bool isFieldValueRule() const { return false; }
    virtual bool isGridCellRule() const { return false; }
    virtual bool isOtherFieldRule() const { return false; }
    virtual bool isChartRule() const { return false; }

    // `ownField` is the field of the object that has this rule.
    virtual HighlightingReaction onFieldChange(const CZObject* sender, DWORD hint,
                                               const RDFieldDefinition* ownField);

    ErrorNumber save(TslvStream& stream) const override { return saveRule(stream); }
    virtual ErrorNumber saveRule(TslvStream& stream) const = 0;
    virtual ErrorNumber loadRule(TslvStream& stream, const RDFieldManagerBase& manager) = 0;
    // Reads the next rule from the stream. `ownType` is the type of the values that the rule's object shows.
    static ErrorNumber create(TslvStream& stream, const RDFieldManagerBase& manager, ValueType ownType,
                              std::unique_ptr<HighlightingItem>& out);

protected:
    HighlightingItem() = default;
    HighlightingItem(const HighlightingItem& other);
    HighlightingItem& operator=(const HighlightingItem&) = delete;

    void fields(RecordFields& record);
    HighlightingReaction followTestedField(DWORD hint, ValueType type);

    std::unique_ptr<HighlightingValue> firstValue_;
    std::unique_ptr<HighlightingValue> secondValue_;
};

// A rule that tests the value that is being drawn.
class FieldValueHighlightingItem : public HighlightingItem {
    VARNOCK_RUNTIME_CLASS(FieldValueHighlightingItem)

    std::unique_ptr<HighlightingItem> clone() const override;
    CString getTestedText() const override { return u"CurrentFieldValue"; }
    CString getDisplayName() const override;
    bool hasNumericValues() const override;
    bool isFieldValueRule() const override { return true; }
    HighlightingReaction onFieldChange(const CZObject* sender, DWORD hint,
                                       const RDFieldDefinition* ownField) override;
    ErrorNumber saveRule(TslvStream& stream) const override;
    ErrorNumber loadRule(TslvStream& stream, const RDFieldManagerBase& manager) override;
    // Reads a rule in the form that stores numbers as text.
    ErrorNumber loadTextForm(TslvStream& stream, ValueType ownType);
};

// A rule that tests the value of a row or column of the cross-tab that contains the drawn value.
class GridCellHighlightingItem : public HighlightingItem {
    VARNOCK_RUNTIME_CLASS(GridCellHighlightingItem)

    CString cellName;

    std::unique_ptr<HighlightingItem> clone() const override;
    CString getTestedText() const override;
    CString getDisplayName() const override { return cellName; }
    HighlightingChoice findInComboBox(const ItemBox& box) const override;
    bool isGridCellRule() const override { return true; }
    ErrorNumber saveRule(TslvStream& stream) const override;
    ErrorNumber loadRule(TslvStream& stream, const RDFieldManagerBase& manager) override;
};

class OtherFieldHighlightingItem : public HighlightingItem {
    VARNOCK_RUNTIME_CLASS(OtherFieldHighlightingItem)

    void setTestedField(RDFieldDefinition* field) { field_.set(field); }

    std::unique_ptr<HighlightingItem> clone() const override;
    CString getTestedText() const override { return field_ ? field_->getFormulaForm() : CString(); }
    CString getGuardText() const override;
    CString getDisplayName() const override;
    HighlightingChoice findInComboBox(const ItemBox&) const override { return {.field = field_.get()}; }
    RDFieldDefinition* getTestedField() const override { return field_.get(); }
    bool isOtherFieldRule() const override { return true; }
    HighlightingReaction onFieldChange(const CZObject* sender, DWORD hint,
                                       const RDFieldDefinition* ownField) override;
    ErrorNumber saveRule(TslvStream& stream) const override;
    ErrorNumber loadRule(TslvStream& stream, const RDFieldManagerBase& manager) override;

private:
    FieldReference field_{FieldClaim::hold};
};

// A rule that colours the data points of a chart.
class ChartHighlightingItem : public HighlightingItem {
    VARNOCK_RUNTIME_CLASS(ChartHighlightingItem)

    static constexpr COLORREF noMatch = 0xFF000000;

    ChartHighlightingItem();

    COLORREF colour = 0;

    void setField(RDFieldDefinition* field) { field_.set(field); }
    RDFieldDefinition* getTestedField() const override { return field_.get(); }
    // Returns the rule's colour if `value` matches, otherwise noMatch. `value` has the type's stored layout.
    COLORREF evaluate(const RDFieldDefinition* field, const void* value, ValueType type) const;
    bool isFreeOfPrintTimeFields() const;

    std::unique_ptr<HighlightingItem> clone() const override;
    CString getTestedText() const override;
    CString getDisplayName() const override;
    HighlightingChoice findInComboBox(const ItemBox&) const override { return {.field = field_.get()}; }
    bool isChartRule() const override { return true; }
    bool isEqual(const CZObject& other) const override;
    ErrorNumber saveRule(TslvStream& stream) const override;
    // Reads the rule. If it tests one of the chart's own summaries, the field stays null until the owner sets
    // it.
    ErrorNumber loadRule(TslvStream& stream, const RDFieldManagerBase& manager) override;

private:
    void chartFields(RecordFields& record, const RDFieldManagerBase* manager);

    FieldReference field_;
};

}  // namespace varnock
