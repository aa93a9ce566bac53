// The fields that are needed to read, select, group and total a report's records.
#pragma once

#include <unordered_set>

#include "fields/manager/field_manager_interface.h"
#include "fields/manager/field_use_list.h"

namespace varnock {

// Lists fields of the report's manager without owning them; a deleted field leaves the lists.
class DSFieldManagerInterface : public RDFieldManagerInterface {
    VARNOCK_RUNTIME_CLASS(DSFieldManagerInterface)

    explicit DSFieldManagerInterface(ReportInterface* report = nullptr) : RDFieldManagerInterface(report) {}

    // Adds a field if it is in use and wasn't added before. With `withUsedFields`, also adds the fields that
    // it uses.
    void addField(RDFieldDefinition* field, bool withUsedFields, bool includeOperands = true);
    void removeField(RDFieldDefinition* field, bool withUsedFields, bool includeOperands = true);
    void copySpecialVarsAndParameters();
    // Removes fields that needn't be evaluated for each record. Returns false and removes nothing if a
    // cross-tab has groups in specified order.
    bool removeFieldsOfReportObjects(const std::vector<RDFieldDefinition*>& shownFields);
    // Sorts the fields in the order of the report's manager.
    void resortLikeReport();
    void clear();

    // Adds a field that `getSummaryOrExtra` returns after the summaries. It is in use until
    // `releaseExtraFields`.
    void addExtraField(RDFieldDefinition& field) { extraFields_.add(field); }
    void releaseExtraFields() { extraFields_.clear(); }
    LONG getSummaryCountWithExtras(bool ownOnly) const;
    RDFieldDefinition* getSummaryOrExtra(LONG index, bool ownOnly) const;

    // Convert a column to its index in the report's manager, and back.
    LONG getDatabaseFieldPosition(const RDFieldDefinition& field) const override;
    RDFieldDefinition* getDatabaseFieldByIndex(LONG index) const;
    // Returns the n-th column, from 0, that contains memos or blobs. Ignores columns for which `isClaimed` is
    // false.
    RDFieldDefinition* getUsedMemoOrBlobField(LONG n) const;

    bool containsDatabaseField(const RDFieldDefinition& field) const {
        return contains(FieldKind::database, field);
    }
    bool containsSQLExpressionField(const RDFieldDefinition& field) const {
        return contains(FieldKind::sqlExpression, field);
    }

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

private:
    const RDFieldManagerInterface* reportFields() const;
    bool contains(FieldKind kind, const RDFieldDefinition& field) const;
    void enter(RDFieldDefinition& field, bool isListed);
    void leave(RDFieldDefinition& field);

    std::unordered_set<RDFieldDefinition*> known_;
    RDFieldUseList extraFields_;
};

}  // namespace varnock
