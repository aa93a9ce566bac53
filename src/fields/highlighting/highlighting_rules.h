// Rules that draw a value in another way when it, or another value, stands in a relation to given ones.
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

// Bits that stand in place of a colour.
inline constexpr COLORREF defaultColourFlag = 0x02000000;  // nothing changes
inline constexpr COLORREF noColourFlag = 0x04000000;

enum class HighlightingFontStyle : DWORD { unchanged, regular, italic, bold, boldItalic };

// What the owner of a rule has to do when the tested field changed.
enum class HighlightingReaction : LONG { none = 0, dropRule = 1, rebuild = 2 };

// The entry for a rule's tested value in a list box: its field, or the data that the box's owner keeps with
// the entry.
struct HighlightingChoice {
    RDFieldDefinition* field = nullptr;
    WordParam itemData = 0;
};

class HighlightingItem : public CZObject {
    VARNOCK_RUNTIME_CLASS(HighlightingItem)

    HighlightingOperator comparison = HighlightingOperator::equal;
    DWORD borderStyle = 0;  // 0 leaves the border alone
    COLORREF fontColour = defaultColourFlag;
    COLORREF backgroundColour = defaultColourFlag;
    HighlightingFontStyle fontStyle = HighlightingFontStyle::unchanged;

    const HighlightingValue* firstValue() const noexcept { return firstValue_.get(); }
    const HighlightingValue* secondValue() const noexcept { return secondValue_.get(); }
    void setFirstValue(std::unique_ptr<HighlightingValue> value) { firstValue_ = std::move(value); }
    void setSecondValue(std::unique_ptr<HighlightingValue> value) { secondValue_ = std::move(value); }
    bool canConvertValuesTo(ValueType type) const noexcept;
    // Values that can't be converted are replaced by the defaults of the type.
    void adaptValuesToType(ValueType type);

    virtual std::unique_ptr<HighlightingItem> clone() const = 0;
    // What the rule looks at, in formula text.
    virtual CString getTestedText() const = 0;
    // Stands before every comparison, even a negated one: "not isNull(…) and " where there may be no value.
    virtual CString getGuardText() const { return {}; }
    virtual CString getDisplayName() const = 0;
    virtual HighlightingChoice findInComboBox(const ItemBox&) const { return {}; }
    virtual RDFieldDefinition* getTestedField() const { return nullptr; }
    virtual bool hasNumericValues() const { return false; }
    virtual bool isFieldValueRule() const { return false; }
    virtual bool isGridCellRule() const { return false; }
    virtual bool isOtherFieldRule() const { return false; }
    virtual bool isChartRule() const { return false; }

    // `ownField` is that of the object whose rule this is.
    virtual HighlightingReaction onFieldChange(const CZObject* sender, DWORD hint,
                                               const RDFieldDefinition* ownField);

    ErrorNumber save(TslvStream& stream) const override { return saveRule(stream); }
    virtual ErrorNumber saveRule(TslvStream& stream) const = 0;
    virtual ErrorNumber loadRule(TslvStream& stream, const RDFieldManagerBase& manager) = 0;
    // The next record that holds a rule, for an object with values of the type.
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

// Looks at the value that is drawn.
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
    // Rules that compare with numbers are stored with these as text.
    ErrorNumber loadTextForm(TslvStream& stream, ValueType ownType);
};

// Looks at a row or column of the cross-tab that the value stands in.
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

// Colours the data points of a chart.
class ChartHighlightingItem : public HighlightingItem {
    VARNOCK_RUNTIME_CLASS(ChartHighlightingItem)

    static constexpr COLORREF noMatch = 0xFF000000;

    ChartHighlightingItem();

    COLORREF colour = 0;

    void setField(RDFieldDefinition* field) { field_.set(field); }
    RDFieldDefinition* getTestedField() const override { return field_.get(); }
    // The rule's colour, or noMatch. `value` has the type's stored layout.
    COLORREF evaluate(const RDFieldDefinition* field, const void* value, ValueType type) const;
    bool isFreeOfPrintTimeFields() const;

    std::unique_ptr<HighlightingItem> clone() const override;
    CString getTestedText() const override;
    CString getDisplayName() const override;
    HighlightingChoice findInComboBox(const ItemBox&) const override { return {.field = field_.get()}; }
    bool isChartRule() const override { return true; }
    bool isEqual(const CZObject& other) const override;
    ErrorNumber saveRule(TslvStream& stream) const override;
    // A rule about a value of the chart's own grid has no field until its owner sets one.
    ErrorNumber loadRule(TslvStream& stream, const RDFieldManagerBase& manager) override;

private:
    void chartFields(RecordFields& record, const RDFieldManagerBase* manager);

    FieldReference field_;
};

}  // namespace varnock
