// The conditions that decide when a running total adds a record and when it starts again.
#pragma once

#include "fields/definitions/field_reference.h"
#include "foundation/objects/dependants.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class RDFormulaFieldDefinition;
class PendingFieldReferences;
class RecordFields;
class ReportAreaPair;
class ReportInterface;

enum class QVRunningTotalCondition : DWORD { none = 0, changeOfField, changeOfGroup, formula };

// A condition of one or several running totals. Its kind becomes `none` when its group or formula is deleted.
// When its field is deleted, the kind stays, and runs fail until another field is chosen.
class RDRunningTotalCondition : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(RDRunningTotalCondition)

    RDRunningTotalCondition() = default;

    QVRunningTotalCondition kind() const noexcept { return kind_; }
    // Sets the kind and clears the members that it doesn't need. Returns false if nothing changes.
    bool setKind(QVRunningTotalCondition kind);
    RDFieldDefinition* field() const noexcept { return field_.get(); }
    bool setField(RDFieldDefinition* field);
    RDFormulaFieldDefinition* formula() const noexcept;
    void setFormula(RDFormulaFieldDefinition* formula);
    ReportAreaPair* group() const noexcept { return group_; }
    void setGroup(ReportAreaPair* group);
    // The level of `group()`, from 1; 0 for none.
    WORD groupLevel() const noexcept { return groupLevel_; }

    bool isSameCondition(const RDRunningTotalCondition& other) const;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    // Reads or writes the condition inside the running total's record. Adds loaded references to
    // `references`, to be resolved when all fields are loaded.
    void fields(RecordFields& record, PendingFieldReferences& references);
    bool hasStoredReference() const noexcept;
    ErrorNumber takeReference(RDFieldDefinition* field);
    void bindGroup(const ReportInterface& report);

    void addRef() noexcept { ++uses_; }
    void release() {
        if (--uses_ == 0) delete this;
    }

private:
    ~RDRunningTotalCondition() override = default;

    QVRunningTotalCondition kind_ = QVRunningTotalCondition::none;
    FieldReference field_{FieldClaim::use, this};
    WORD groupLevel_ = 0;
    ReportAreaPair* group_ = nullptr;
    FieldReference formula_{FieldClaim::use, this};
    DWORD uses_ = 0;
};

}  // namespace varnock
