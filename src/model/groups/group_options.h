// How records are divided into groups, and how the groups are sorted. Used for the groups of a report, the
// rows and columns of cross-tabs, and the groups of charts.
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
    // A copy isn't attached to the report (see `attach`). An assignment to attached options doesn't replace
    // their name field, order formula or owner group by null.
    RDGroupOptions(const RDGroupOptions& other) : RDGroupOptions(other, other.claim_) {}
    RDGroupOptions(const RDGroupOptions& other, FieldClaim claim);
    RDGroupOptions& operator=(const RDGroupOptions& other);
    ~RDGroupOptions() override;

    // --- The report, and the fields that the options maintain in it.
    // Sets the report and the number of the group. If `attached`, the options keep two fields of the report
    // up to date: the group's name, and the formula that sorts specified groups.
    void attach(ReportInterface* report, WORD groupNumber, GroupKind ownerKind, bool attached);
    void setAttached(bool attached);
    bool isAttached() const noexcept { return attached_; }
    // Sets the report's group to which the options belong, and takes the report and the group's number from
    // it.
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
    // Sets the direction. Unless it is `specifiedOrder`, deletes the groups that the report's author has
    // defined (`specifiedGroups`).
    void setSortDirection(QVSortDirection direction);
    const RDValueRangeList* specifiedGroups() const noexcept { return specifiedGroups_.get(); }
    void setSpecifiedGroups(const RDValueRangeList* groups);
    // The names of two groups: for records that are in none of `specifiedGroups`, and for groups beyond the
    // limit `topN`. The setters replace an empty name by "Others".
    const CString& specifiedOthersName() const noexcept { return specifiedOthersName_; }
    void setSpecifiedOthersName(const CString& name);
    const CString& topNOthersName() const noexcept { return topNOthersName_; }
    void setTopNOthersName(const CString& name);
    // The number of groups to keep, in the order of their totals; 0 if their number isn't limited.
    WORD topN() const noexcept { return topN_; }
    bool discardOtherGroups() const noexcept { return discardOtherGroups_; }
    // If not 0, groups with the same total as the last one kept are kept too.
    WORD topNExtra() const noexcept { return topNExtra_; }
    bool includesTies() const noexcept { return topNExtra_ != 0; }
    // Used if `topN` is 0: keeps as many groups as make up this percentage of the total.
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
    // Has no effect unless there is a formula with text.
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
    // Returns a code for the order and the names of the groups:
    // 0: by text values; 2: by other values; 1: by values, but named by a formula
    // 3: in a specified order, with all other records discarded or in one group
    // 4: in a specified order with further groups, or with a group for those beyond the limit
    // 5: like 4, but named by a formula
    LONG getGroupOrderKind() const;
    bool hasSpecialGroupOrder() const;
    // Fails if a specified order has no specified groups.
    ErrorNumber checkSpecifiedOrder() const;
    void collectFields(FieldCollector& collector, bool withNameFormula) const;
    // The direction and the index of each summary that sorts the groups of a cross-tab.
    using SortPairs = std::vector<std::pair<LONG, LONG>>;
    const SortPairs& sortPairs() const noexcept { return sortPairs_; }
    void setSortPairs(SortPairs pairs) { sortPairs_ = std::move(pairs); }
    // Adapts the sort pairs after a summary has been removed from the cross-tab.
    void summaryRemoved(LONG index);
    bool isSortPairListEqual(const SortPairs& other) const { return sortPairs_ == other; }

    // --- Names in the formulas of the specified groups.
    void rewriteSpecifiedGroupFormulas(const ReferenceRewrite& rewrite);
    // Makes the formulas test the current condition field if they were written for an earlier one.
    void renameConditionFieldInSpecifiedGroups();
    // Returns a new formula that is true for the records in one of the specified groups. On an error, returns
    // null and sets the error of the report's document.
    std::unique_ptr<RDFormulaFieldDefinition> makeSpecifiedGroupsFilter() const;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber saveRecord(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream, ReportInterface& report, RDGroupAreaPair* owner = nullptr);
    ErrorNumber loadArchive(CArchive& archive) override;
    // Reads or writes the options in the saved data of the oldest files. The options must know their report.
    ErrorNumber serializeArchive(CArchive& archive);

private:
    void copySettings(const RDGroupOptions& other);
    // Replaces the field in `slot`. The options register with each field only once, however many slots refer
    // to it.
    void replaceFieldReference(FieldReference& slot, RDFieldDefinition* field);
    // Sets the field that a file names, or none if a damaged file names another kind of field than the slot
    // needs.
    void setStoredField(FieldReference& slot, RDFieldDefinition* field);
    // Resets an unknown direction to ascending, and a condition that doesn't fit the field and the direction
    // to 0.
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

    // How the references below refer to their fields (see `FieldClaim`).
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
