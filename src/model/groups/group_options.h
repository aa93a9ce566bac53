// How records are broken into groups, and in which order the groups come: for the groups of a report as well
// as for the rows and columns of cross-tabs and the groups of charts.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "fields/definitions/field_definition.h"
#include "fields/definitions/group_name_field.h"
#include "fields/manager/field_renaming.h"
#include "model/groups/value_ranges.h"

namespace varnock {

class FieldCollector;
class RDFieldManagerBase;
class RDFormulaFieldDefinition;
class RDGroupAreaPair;
class ReportInterface;

enum class QVSortDirection : LONG { ascending = 0, descending = 1, recordOrder = 2, specifiedOrder = 3 };

class RDGroupOptions : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDGroupOptions)

    RDGroupOptions() : RDGroupOptions(nullptr, 0, QVSortDirection::ascending) {}
    RDGroupOptions(RDFieldDefinition* conditionField, LONG condition, QVSortDirection direction,
                   FieldClaim claim = FieldClaim::use);
    // A copy is not attached. Attached options keep their own fields and owner unless the source has some.
    RDGroupOptions(const RDGroupOptions& other) : RDGroupOptions(other, other.claim_) {}
    RDGroupOptions(const RDGroupOptions& other, FieldClaim claim);
    RDGroupOptions& operator=(const RDGroupOptions& other);
    ~RDGroupOptions() override;

    // --- Attached options keep two fields of their report up to date: the name of the group and the formula
    // that puts groups in the specified order.
    void attach(ReportInterface* report, WORD groupNumber, GroupKind ownerKind, bool attached);
    void setAttached(bool attached);
    bool isAttached() const noexcept { return attached_; }
    // For the groups of a report, whose pair gives report and number.
    void setOwnerGroup(RDGroupAreaPair* group);
    RDGroupAreaPair* ownerGroup() const noexcept { return ownerGroup_; }
    GroupKind ownerKind() const noexcept { return ownerKind_; }
    WORD groupNumber() const noexcept { return groupNumber_; }
    RDFieldDefinition* groupNameField() const noexcept { return groupNameField_.get(); }
    RDFormulaFieldDefinition* orderFormula() const noexcept;

    // --- The groups.
    RDFieldDefinition* conditionField() const noexcept { return conditionField_.get(); }
    void setConditionField(RDFieldDefinition* field);
    LONG condition() const noexcept { return condition_; }
    void setCondition(LONG condition);
    QVSortDirection sortDirection() const noexcept { return sortDirection_; }
    // Any direction but the specified order removes the specified groups.
    void setSortDirection(QVSortDirection direction);
    const RDValueRangeList* specifiedGroups() const noexcept { return specifiedGroups_.get(); }
    void setSpecifiedGroups(const RDValueRangeList* groups);
    // Names of the group of all other records; empty ones give "Others".
    const CString& specifiedOthersName() const noexcept { return specifiedOthersName_; }
    void setSpecifiedOthersName(const CString& name);
    const CString& topNOthersName() const noexcept { return topNOthersName_; }
    void setTopNOthersName(const CString& name);
    // 0 for no limit.
    WORD topN() const noexcept { return topN_; }
    bool discardOtherGroups() const noexcept { return discardOtherGroups_; }
    // Not 0: groups whose totals equal those of the last one that stays, stay too.
    WORD topNExtra() const noexcept { return topNExtra_; }
    bool includesTies() const noexcept { return topNExtra_ != 0; }
    // Without a number of groups: so many stay that they make up this percentage of the total.
    double topNValue() const noexcept { return topNValue_; }
    void setTopNValue(double percentage) noexcept { topNValue_ = percentage; }
    void setTopOrBottomN(WORD topN, bool discardOtherGroups, WORD topNExtra);
    bool hasLimit() const noexcept { return topN_ != 0 || topNValue_ != 0; }

    // --- In cross-tabs.
    bool suppressSubtotal = false;
    bool suppressLabel = false;

    // A formula that names the groups.
    RDFormulaFieldDefinition* groupNameFormula() const noexcept;
    void setGroupNameFormula(RDFormulaFieldDefinition* formula);
    bool useGroupNameFormula() const noexcept { return useGroupNameFormula_; }
    // Only with a formula that has text.
    void setUseGroupNameFormula(bool use);

    // --- Groups within groups: each record names its parent record.
    bool enableHierarchicalGroupSorting = false;
    RDFieldDefinition* parentIdField() const noexcept { return parentIdField_.get(); }
    void setParentIdField(RDFieldDefinition* field) { replaceFieldReference(parentIdField_, field); }
    RDFieldDefinition* instanceIdField() const noexcept { return instanceIdField_.get(); }
    void setInstanceIdField(RDFieldDefinition* field) { replaceFieldReference(instanceIdField_, field); }

    // --- Questions.
    bool isSpecifiedOrderDiscardingOthers() const noexcept;
    bool isSpecifiedOrderKeepingOwnGroups() const noexcept;
    OthersMode othersMode() const noexcept;
    // How the groups are ordered when records are processed, 0 to 5.
    LONG getGroupOrderKind() const;
    bool hasSpecialGroupOrder() const;
    // A specified order without specified groups is an error.
    ErrorNumber checkSpecifiedOrder() const;
    void collectFields(FieldCollector& collector, bool withNameFormula) const;
    // In cross-tabs: direction and index of the summaries that order the groups.
    using SortPairs = std::vector<std::pair<LONG, LONG>>;
    const SortPairs& sortPairs() const noexcept { return sortPairs_; }
    void setSortPairs(SortPairs pairs) { sortPairs_ = std::move(pairs); }
    // That summary has left the cross-tab.
    void summaryRemoved(LONG index);
    bool isSortPairListEqual(const SortPairs& other) const { return sortPairs_ == other; }

    // --- Names in the formulas of the specified groups.
    void rewriteSpecifiedGroupFormulas(const ReferenceRewrite& rewrite);
    // Formulas made for another field get the condition field's name.
    void renameConditionFieldInSpecifiedGroups();
    // True for the records that are in one of the specified groups. The caller owns it; none after an error,
    // which the report's document has then.
    std::unique_ptr<RDFormulaFieldDefinition> makeSpecifiedGroupsFilter() const;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber saveRecord(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream, ReportInterface& report, RDGroupAreaPair* owner = nullptr);
    ErrorNumber loadArchive(CArchive& archive) override;
    // In the saved data of the oldest files, both ways. The options must know their report.
    ErrorNumber serializeArchive(CArchive& archive);

private:
    void copySettings(const RDGroupOptions& other);
    // The options depend on each field once, however many references they have to it.
    void replaceFieldReference(FieldReference& slot, RDFieldDefinition* field);
    // What a damaged file names in place of a formula or a group's name is left out.
    void takeStoredField(FieldReference& slot, RDFieldDefinition* field);
    // An unknown direction becomes ascending, a condition that doesn't fit the field and the direction 0.
    void dropUnsoundOrder();
    bool needsRecordOrder() const;
    int countSlots(const RDFieldDefinition& field) const;
    void clearDerivedFields();
    void depend(RDGroupAreaPair* group);

    bool derivesFields() const noexcept {
        return attached_ && report_ && (ownerKind_ != GroupKind::report || ownerGroup_);
    }
    void deriveGroupNameField();
    void updateOrderFormula();
    RDFormulaFieldDefinition* findOrMakeOrderFormula(const CString& name);
    CString orderFormulaText() const;

    void fields(RecordFields& record, const RDFieldManagerBase* manager, RDGroupAreaPair* owner,
                bool& hasGroups);

    // On all fields.
    const FieldClaim claim_ = FieldClaim::use;
    bool attached_ = false;
    GroupKind ownerKind_ = GroupKind::report;
    WORD groupNumber_ = 0xFFFF;
    FieldReference conditionField_{claim_};
    LONG condition_;
    QVSortDirection sortDirection_;
    std::unique_ptr<RDValueRangeList> specifiedGroups_;
    CString specifiedOthersName_;
    WORD topN_ = 0;
    bool discardOtherGroups_ = false;
    CString topNOthersName_;
    WORD topNExtra_ = 0;
    double topNValue_ = 0;
    FieldReference groupNameField_{claim_};
    FieldReference orderFormula_{claim_};
    FieldReference groupNameFormula_{claim_};
    bool useGroupNameFormula_ = false;
    WORD extraSettings_[2] = {};  // saved, but not used
    ReportInterface* report_ = nullptr;
    RDGroupAreaPair* ownerGroup_ = nullptr;
    FieldReference parentIdField_{claim_};
    FieldReference instanceIdField_{claim_};
    SortPairs sortPairs_;
};

}  // namespace varnock
