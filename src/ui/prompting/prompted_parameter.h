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
    // Creates the entries of the list, in the order of their first members. The answers must outlive them.
    static std::vector<PromptedParameter> gather(
        std::span<const std::unique_ptr<DSPromptingVarValue>> answers);

    // Returns the answer of the first member, whose field and options stand for the whole entry.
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

    // Returns the setup for the slots. Its choices are the default values or, for a group, the members.
    PromptSlot::Setup slotSetup(const PromptValueRules& rules) const;

    // --- Only for groups: the indexes of the members that are true.
    std::vector<LONG> trueMembers() const;
    void setTrueMembers(std::vector<LONG> chosen) const;

    void setNull() const;
    bool isAnswered() const;
    bool hasDefault() const { return !isGroup() && !field().defaultValues().empty(); }
    // Returns the value that OK uses if the user hasn't answered: the first default value, or what the slot
    // suggests. None if there isn't one, or if it isn't allowed: then `refusal` says why.
    ValueCopy fallbackValue(bool hasPickers, std::optional<PromptValueRules::Refusal>& refusal) const;

private:
    explicit PromptedParameter(DSPromptingVarValue& first) : members_{&first} {}

    std::vector<DSPromptingVarValue*> members_;
};

}  // namespace varnock
