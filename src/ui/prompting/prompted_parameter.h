// One entry in the list of the prompting dialog, with the dialog's own copy of its answer.
#pragma once

#include <span>

#include "fields/definitions/parameter_field.h"
#include "rows/parameters/prompting_value.h"
#include "ui/prompting/prompt_slot.h"

namespace varnock {

class RDReportDocument;

// A parameter, or the boolean parameters of one report that form a group.
class PromptedParameter {
public:
    // In the order of their first members. The answers outlive them.
    static std::vector<PromptedParameter> gather(
        std::span<const std::unique_ptr<DSPromptingVarValue>> answers);

    // That of the first member.
    DSPromptingVarValue& answer() const { return *members_.front(); }
    const RDPromptingVarFieldDefinition& field() const { return *answer().getParameterField(); }
    const ParameterOptions& options() const { return field().options(); }
    RDReportDocument& document() const;

    CString listText() const;
    bool isGroup() const { return field().valueType() == ValueType::boolean && options().placeInGroup; }
    bool takesDiscreteValues() const {
        return isGroup() || !options().rangeValues || options().discreteAndRangeValues;
    }
    bool takesRanges() const { return !isGroup() && answer().holdsRanges(); }
    bool hasValueList() const;
    bool allowsNull() const;
    bool isNull() const { return allowsNull() && answer().isEmptyButSet(); }

    // Its default values; of a group the members.
    PromptSlot::Setup slotSetup(const PromptValueRules& rules) const;

    // --- Of a group: the members that are true, by their places.
    std::vector<LONG> trueMembers() const;
    void setTrueMembers(std::vector<LONG> chosen) const;

    void setNull() const;
    bool isAnswered() const;
    bool hasDefault() const { return !isGroup() && !field().defaultValues().empty(); }
    // What OK takes where the user has left the parameter without an answer: the first default value, or what
    // its slot suggests. None when there is no such value, or when `refusal` says why it won't do.
    ValueCopy usualValue(bool hasPickers, std::optional<PromptValueRules::Refusal>& refusal) const;

private:
    explicit PromptedParameter(DSPromptingVarValue& first) : members_{&first} {}

    std::vector<DSPromptingVarValue*> members_;
};

}  // namespace varnock
