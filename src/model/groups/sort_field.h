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
    // Sets a field whose values aren't needed: the reference only prevents the field's deletion.
    void setHeldField(RDFieldDefinition* field);
    // Returns the field whose values sort the records. For a memo, which is stored outside the records, this
    // is a formula for its beginning.
    RDFieldDefinition* keyField() const noexcept { return beginning_ ? beginning_.get() : getField(); }
    QVSortDirection getSortDirection() const noexcept { return sortDirection_; }
    void setSortDirection(QVSortDirection direction) noexcept { sortDirection_ = direction; }

    // Whether field and direction are the same.
    bool isEqual(const CZObject& other) const override;
    // Returns the document of the field; none without a field.
    OwnerDocument* getDocument() const override;
    // Notifies the dependants when the field is deleted. One of them is the list that owns this object and
    // then deletes it.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    // Reads a sort field, whose field is looked up in `manager`.
    static ErrorNumber create(TslvStream& stream, const RDFieldManagerBase& manager,
                              std::unique_ptr<RDSortField>& sortField);
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& manager);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    void fields(RecordFields& record, const RDFieldManagerBase* manager);

    FieldReference used_{FieldClaim::use, this};
    FieldReference held_{FieldClaim::hold, this};
    FieldReference beginning_;  // the formula for the beginning of a memo
    QVSortDirection sortDirection_;
};

}  // namespace varnock
