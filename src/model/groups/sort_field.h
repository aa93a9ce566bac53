// A field that a report's records or groups are sorted by.
#pragma once

#include "fields/definitions/field_definition.h"
#include "model/groups/group_options.h"

namespace varnock {

class RDSortField : public CZObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDSortField)

    explicit RDSortField(RDFieldDefinition* field = nullptr,
                         QVSortDirection direction = QVSortDirection::ascending)
        : sortDirection_(direction) {
        setField(field);
    }
    RDSortField(const RDSortField& other) : RDSortField(other.getField(), other.sortDirection_) {}
    RDSortField& operator=(const RDSortField&) = delete;

    RDFieldDefinition* getField() const noexcept { return used_ ? used_.get() : held_.get(); }
    void setField(RDFieldDefinition* field);
    // The field is kept, but its values aren't needed.
    void setHeldField(RDFieldDefinition* field);
    // What puts records in order. Memos stand beside these, so a formula gives their beginnings.
    RDFieldDefinition* keyField() const noexcept { return beginning_ ? beginning_.get() : getField(); }
    QVSortDirection getSortDirection() const noexcept { return sortDirection_; }
    void setSortDirection(QVSortDirection direction) noexcept { sortDirection_ = direction; }

    // Same field and direction.
    bool isEqual(const CZObject& other) const override;
    // That of the field; none without one.
    OwnerDocument* getDocument() const override;
    // Goes with its field: the dependants hear of its end, and one of them deletes it.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    // Fields are looked up in the manager.
    static ErrorNumber create(TslvStream& stream, const RDFieldManagerBase& manager,
                              std::unique_ptr<RDSortField>& sortField);
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& manager);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    void fields(RecordFields& record, const RDFieldManagerBase* manager);

    FieldReference used_{FieldClaim::use, this};
    FieldReference held_{FieldClaim::hold, this};
    FieldReference beginning_;  // of a memo
    QVSortDirection sortDirection_;
};

}  // namespace varnock
