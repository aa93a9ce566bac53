// The part of a report's fields that reading, selecting, grouping and totalling its records needs.
#pragma once

#include <unordered_set>

#include "fields/manager/field_manager_interface.h"
#include "fields/manager/field_use_list.h"

namespace varnock {

// Lists fields of the report's manager without owning them; a deleted field leaves the lists.
class DSFieldManagerInterface : public RDFieldManagerInterface {
    VARNOCK_RUNTIME_CLASS(DSFieldManagerInterface)

    explicit DSFieldManagerInterface(ReportInterface* report = nullptr) : RDFieldManagerInterface(report) {}

    // Only fields in use come in, each once. With `withUsedFields`, those that it uses come too.
    void addField(RDFieldDefinition* field, bool withUsedFields, bool includeOperands = true);
    void removeField(RDFieldDefinition* field, bool withUsedFields, bool includeOperands = true);
    void copySpecialVarsAndParameters();
    // What the report's objects show is computed while printing. False when a cross-tab demands an order of
    // its own; then everything stays.
    bool removeFieldsOfReportObjects(const std::vector<RDFieldDefinition*>& shownFields);
    // Into the order that the report's manager has.
    void resortLikeReport();
    void clear();

    // Fields that `getSummaryOrExtra` counts behind the summaries; each is in use until it is released.
    void addExtraField(RDFieldDefinition& field) { extraFields_.add(field); }
    void releaseExtraFields() { extraFields_.clear(); }
    LONG getSummaryCountWithExtras(bool ownOnly) const;
    RDFieldDefinition* getSummaryOrExtra(LONG index, bool ownOnly) const;

    // By their places in the report's manager.
    LONG getDatabaseFieldPosition(const RDFieldDefinition& field) const override;
    RDFieldDefinition* getDatabaseFieldByIndex(LONG index) const;
    // The n-th column, from 0, that holds memos or blobs and is needed by anybody.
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
