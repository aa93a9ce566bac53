// The notifications that the document gets when the first use of a field begins and when the last one ends.
#pragma once

#include "foundation/automation/change_data.h"

namespace varnock {

class RDFieldDefinition;

class FieldUseStartedChange : public CZChangeData {
public:
    explicit FieldUseStartedChange(RDFieldDefinition& field) noexcept : field(field) {}
    RDFieldDefinition& field;
};

class FieldUseEndedChange : public CZChangeData {
public:
    explicit FieldUseEndedChange(RDFieldDefinition& field) noexcept : field(field) {}
    RDFieldDefinition& field;
};

}  // namespace varnock
