#include "ui/prompting/prompted_parameter.h"

#include "fields/values/stored_parts.h"
#include "fields/values/value_reader.h"
#include "foundation/text/message_texts.h"
#include "model/document/report_document.h"

namespace varnock {

namespace {

constexpr LONG groupOfSubreportText = 18068;
constexpr LONG groupText = 18069;
constexpr LONG parameterOfSubreportText = 18070;

CString nameForUsers(const RDPromptingVarFieldDefinition& field) {
    return field.getName().mid(1);
}

bool hasAnswer(const DSPromptingVarValue& answer) {
    return answer.getValueCount() > 0 || answer.isEmptyButSet();
}

bool mayBeNull(const ParameterOptions& options) {
    return options.allowNull && options.parameterType == QVParameterFieldType::storedProcedure;
}

}  // namespace

std::vector<PromptedParameter> PromptedParameter::gather(
    std::span<const std::unique_ptr<DSPromptingVarValue>> answers) {
    std::vector<PromptedParameter> entries;
    for (const auto& answer : answers) {
        const PromptedParameter own(*answer);
        const auto group = std::ranges::find_if(entries, [&](const PromptedParameter& other) {
            return own.isGroup() && other.isGroup() && &other.document() == &own.document() &&
                   other.options().groupNumber == own.options().groupNumber;
        });
        group == entries.end() ? entries.push_back(own) : group->members_.push_back(answer.get());
    }
    return entries;
}

RDReportDocument& PromptedParameter::document() const {
    return dynamic_cast<RDReportDocument&>(*field().getDocument());
}

CString PromptedParameter::listText() const {
    const RDReportDocument& owner = document();
    CString text = nameForUsers(field());
    if (isGroup()) {
        loadFormattedMessage(text, owner.isSubreport() ? groupOfSubreportText : groupText,
                             options().groupNumber, owner.reportName);
    } else if (owner.isSubreport()) {
        loadFormattedMessage(text, parameterOfSubreportText, CString(text), owner.reportName);
    }
    return text;
}

bool PromptedParameter::hasValueList() const {
    return isGroup() ? !options().exclusiveGroup
                     : options().allowMultipleValues || options().discreteAndRangeValues;
}

bool PromptedParameter::allowsNull() const {
    return mayBeNull(options());
}

PromptSlot::Setup PromptedParameter::slotSetup(const PromptValueRules& rules) const {
    const bool isBoolean = field().valueType() == ValueType::boolean;
    PromptSlot::Setup setup{.isReadOnly = isBoolean || options().disallowEditing};
    if (isGroup()) {
        const auto promptOf = [](const DSPromptingVarValue* member) {
            return member->getParameterField()->options().promptText;
        };
        for (const DSPromptingVarValue* member : members_) {
            const CString prompt = promptOf(member);
            const CString name = u"(" + nameForUsers(*member->getParameterField()) + u")";
            const bool isShared = std::ranges::count(members_, prompt, promptOf) > 1;
            setup.choices.push_back({prompt.empty() ? name : isShared ? prompt + u" " + name : prompt});
        }
        return setup;
    }
    setup.showsDescriptionOnly = options().showDescriptionOnly;
    for (const ParameterValue& one : field().picklist())
        setup.choices.push_back({rules.textOf(one.value.get()), one.description, one.value});
    if (!setup.choices.empty()) {
        const auto suggested =
            std::ranges::find(setup.choices, field().defaultValues().front().value, &CPromptValueData::value);
        if (suggested != setup.choices.end())
            setup.suggestedChoice = static_cast<LONG>(suggested - setup.choices.begin());
    }
    if (!isBoolean) return setup;
    CString words[2];
    getBooleanWords(words[0], words[1]);
    for (const CString& word : words) {
        if (std::ranges::count(setup.choices, word, &CPromptValueData::valueText) == 0)
            setup.choices.push_back({word});
    }
    return setup;
}

std::vector<LONG> PromptedParameter::trueMembers() const {
    std::vector<LONG> chosen;
    for (std::size_t index = 0; index < members_.size(); ++index) {
        const auto& defaults = members_[index]->getParameterField()->defaultValues();
        const void* value = hasAnswer(*members_[index]) || defaults.empty()
                                ? members_[index]->getValueDataAt(0)
                                : defaults.front().value.get();
        if (value && readStored<WORD>(value) != 0) chosen.push_back(static_cast<LONG>(index));
    }
    return chosen;
}

void PromptedParameter::setTrueMembers(std::vector<LONG> chosen) const {
    std::erase(chosen, ItemBox::none);
    if (options().exclusiveGroup && chosen.empty()) chosen.push_back(0);
    for (std::size_t index = 0; index < members_.size(); ++index) {
        const WORD value = std::ranges::count(chosen, static_cast<LONG>(index)) > 0;
        members_[index]->setSingleValue(&value);
    }
}

void PromptedParameter::setNull() const {
    constexpr WORD no = 0;
    for (DSPromptingVarValue* member : members_)
        member->setSingleValue(mayBeNull(member->getParameterField()->options()) ? nullptr : &no);
}

bool PromptedParameter::isAnswered() const {
    return std::ranges::all_of(members_,
                               [](const DSPromptingVarValue* member) { return hasAnswer(*member); });
}

ValueCopy PromptedParameter::fallbackValue(bool hasPickers,
                                           std::optional<PromptValueRules::Refusal>& refusal) const {
    const ValueType type = field().valueType();
    const PromptValueRules rules(type, options());
    constexpr WORD yes = 1;
    ValueCopy value;
    if (hasDefault()) {
        value = field().defaultValues().front().value;
        // Checks the default value, because the limits may be newer.
        refusal = rules.validate(rules.textOf(value.get()), value);
    } else if (type == ValueType::string) {
        value = {type, u""};
        refusal = rules.validate({}, value);
    } else if (type == ValueType::boolean) {
        value = {type, &yes};
    } else if (isMomentType(type) && hasPickers) {
        value = rules.presentMoment();
    }
    return refusal ? ValueCopy() : value;
}

}  // namespace varnock
