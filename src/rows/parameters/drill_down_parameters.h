// Which part of a report's records a drill-down shows.
#pragma once

#include <memory>

#include "fields/definitions/field_reference.h"
#include "fields/values/value_copy.h"
#include "foundation/containers/association_item.h"
#include "model/groups/group_path.h"

namespace varnock {

class RDFieldManagerBase;

class DSDrillDownParameters : public CZAssociationItem {
    VARNOCK_RUNTIME_CLASS(DSDrillDownParameters)

    static constexpr WORD noLevel = 0xFFFF;

    // A field, and its value in the group.
    class Condition {
    public:
        RDFieldDefinition* field() const noexcept { return field_.get(); }
        const void* value() const noexcept { return value_.get(); }
        void set(RDFieldDefinition* field, const void* value);

    private:
        friend class DSDrillDownParameters;
        explicit Condition(CZObject* owner) : field_(FieldClaim::hold, owner) {}

        FieldReference field_;
        ValueCopy value_;
    };

    DSDrillDownParameters() = default;
    DSDrillDownParameters(const DSDrillDownParameters& other);
    DSDrillDownParameters& operator=(const DSDrillDownParameters& other);

    WORD level = noLevel;  // of the group
    // The number of records in the group; 0 once a condition's field is deleted or changes its type.
    LONG firstNumber = -1;
    // The index of the group's first record; -1 once a condition's field is deleted or changes its type.
    LONG secondNumber = -1;
    WORD option = 0;
    Condition firstCondition{this};
    Condition secondCondition{this};
    GroupPath groupPath;

    // Whether both have the same `groupPath`.
    bool isEqual(const CZObject& other) const override;
    // Whether all members but the conditions are equal. `key` is the address of the other parameters.
    bool matchesKey(WordParam key) const override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& fields);
    ErrorNumber loadArchive(CArchive& archive) override;
    // `parameters` becomes null if the archive has none.
    static ErrorNumber readFromArchive(CArchive& archive, std::unique_ptr<DSDrillDownParameters>& parameters);

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

private:
    void fields(RecordFields& record, const RDFieldManagerBase* manager);
};

}  // namespace varnock
