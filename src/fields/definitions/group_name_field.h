// The name of a group: the current value of its field, or what a formula makes of it.
#pragma once

#include <optional>

#include "fields/definitions/field_definition.h"

namespace varnock {

class RDFormulaFieldDefinition;
class ReportAreaPair;
class ReportGrid;

enum class GroupKind : LONG { none = -1, report = 0, gridColumn = 1, gridRow = 2, unnamed = 3 };

// How formulas name a group: its field, and the condition where it has one. Empty without a field.
CString groupReferenceText(const ReportAreaPair& group, bool withBraces = true);

class RDGroupNameFieldDefinition : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDGroupNameFieldDefinition)

    explicit RDGroupNameFieldDefinition(RDFieldManagerBase* owner = nullptr) : RDFieldDefinition(owner) {}
    // The number of a report's group, from 0; in a cross-tab the low byte, with the cross-tab's number above.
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
    // The group's field; none when the group is gone.
    RDFieldDefinition* getGroupField() const override;
    // Names are values of the group's field.
    ValueType valueType() const override;
    // Records have the names of the report's groups as texts.
    ValueType recordValueType() const override { return isReportGroup() ? ValueType::string : valueType(); }
    // The value that a cross-tab shows at the moment; none outside cross-tabs.
    const void* getCurrentCrossTabGroupValue() const;

    // Gives the name instead of the group's value.
    RDFormulaFieldDefinition* getConditionFormula() const noexcept;
    void setConditionFormula(RDFormulaFieldDefinition* formula);

    bool endsWithLastClaim() const override { return true; }

    CString computeName() const override;
    CString getBraceName() const override { return getName(); }
    // GroupName ({Orders.Date}, "monthly"); without braces in the plain form.
    CString getFormulaForm() const override;
    CString getPlainFormulaForm() const;
    CString getGroupDisplayText() const;
    CString getQualifiedName() const override { return getGroupDisplayText(); }
    // "Group #1 Name: Orders.Region", and the type of the group's field; none without such a field.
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
    // None when the report or the cross-tab has no such group any more.
    ReportAreaPair* areaPair() const;
    ReportGrid* grid() const;
    CString groupNameCall(bool withBraces) const;

    GroupKind kind_ = GroupKind::none;
    WORD groupNumber_ = 0;
    FieldReference conditionFormula_{FieldClaim::observe, this};
    CString reservedText_;
};

}  // namespace varnock
