// The name of a group: the current value of the group's field, or the result of a formula.
#pragma once

#include <optional>

#include "fields/definitions/field_definition.h"

namespace varnock {

class RDFormulaFieldDefinition;
class ReportAreaPair;
class ReportGrid;

enum class GroupKind : LONG { none = -1, report = 0, gridColumn = 1, gridRow = 2, unnamed = 3 };

// Returns the text by which formulas refer to a group: its field and, if it has one, its condition. Empty if
// the group has no field.
CString groupReferenceText(const ReportAreaPair& group, bool withBraces = true);

class RDGroupNameFieldDefinition : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDGroupNameFieldDefinition)

    explicit RDGroupNameFieldDefinition(RDFieldManagerBase* owner = nullptr) : RDFieldDefinition(owner) {}
    // `groupNumber` is the index of a report's group. For a cross-tab, its low byte is the group's index and
    // its high byte the number of the cross-tab.
    RDGroupNameFieldDefinition(RDFieldManagerBase* owner, GroupKind kind, WORD groupNumber);

    FieldKind getKind() const override { return FieldKind::groupName; }
    bool isEvaluatedWhilePrinting() const override { return true; }
    bool isEqual(const CZObject& other) const override;

    GroupKind getGroupKind() const noexcept { return kind_; }
    void setGroupKind(GroupKind kind) noexcept { kind_ = kind; }
    WORD getGroupNumber() const noexcept { return groupNumber_; }
    void setGroupNumber(WORD number) noexcept { groupNumber_ = number; }
    bool isReportGroup() const noexcept { return kind_ == GroupKind::report; }
    bool isColumnGroup() const noexcept { return kind_ == GroupKind::gridColumn; }
    bool isRowGroup() const noexcept { return kind_ == GroupKind::gridRow; }
    bool namesGridGroup() const override { return isColumnGroup() || isRowGroup(); }
    // Returns null if the group no longer exists.
    RDFieldDefinition* getGroupField() const override;
    // Returns the type of the group's field, because names are values of that field.
    ValueType valueType() const override;
    // Records store the names of the report's groups as strings.
    ValueType recordValueType() const override { return isReportGroup() ? ValueType::string : valueType(); }
    // Returns the value of the group that the cross-tab currently shows; null outside cross-tabs.
    const void* getCurrentCrossTabGroupValue() const;

    // The formula that computes the name; null if the name is the group's value.
    RDFormulaFieldDefinition* getConditionFormula() const noexcept;
    void setConditionFormula(RDFormulaFieldDefinition* formula);

    bool endsWithLastClaim() const override { return true; }

    CString computeName() const override;
    CString getBraceName() const override { return getName(); }
    // Return, for example, GroupName ({Orders.Date}, "monthly"). The plain form has no braces.
    CString getFormulaForm() const override;
    CString getPlainFormulaForm() const;
    CString getGroupDisplayText() const;
    CString getQualifiedName() const override { return getGroupDisplayText(); }
    // Gets a text such as "Group #1 Name: Orders.Region", and returns the type of the group's field; none if
    // there is no such field.
    std::optional<ValueType> getNameAndValueType(CString& text) const;

    void collectFields(FieldCollector& collector) override;
    std::vector<RDFieldDefinition*> usedFields() const override;
    bool isTemplateField() const override;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeDescription(TslvStream& stream) const override;

private:
    LONG groupIndex() const noexcept { return groupNumber_ & 0xFF; }
    // Return null if the report or the cross-tab no longer has the group.
    ReportAreaPair* areaPair() const;
    ReportGrid* grid() const;
    CString groupNameCall(bool withBraces) const;

    GroupKind kind_ = GroupKind::none;
    WORD groupNumber_ = 0;
    FieldReference conditionFormula_{FieldClaim::observe, this};
    CString reservedText_;
};

}  // namespace varnock
