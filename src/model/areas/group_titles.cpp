// Titles of groups for users, such as "Group #1: Orders.Date (monthly) - A".
#include "formula/environment/condition_names.h"
#include "foundation/text/message_texts.h"
#include "model/areas/area_pair.h"

namespace varnock {

namespace {

constexpr LONG firstDirectionLetter = 20959;

}  // namespace

void RDGroupAreaPair::describeGroup(CString& text, GroupDescription form) const {
    const RDFieldDefinition* field = groupOptions_.conditionField();
    const QVSortDirection direction = groupOptions_.sortDirection();
    const CString letter = messageText(firstDirectionLetter + static_cast<LONG>(direction));
    const CString name = !field                                       ? messageText(17028)
                         : form == GroupDescription::byQualifiedField ? field->getQualifiedName()
                                                                      : field->getName();
    const CString before = std::exchange(text, CString());
    if (letter.empty() || name.empty()) return;

    // For dates and truth values, adds how they are grouped, such as "monthly".
    CString condition;
    if (field && form != GroupDescription::plain) {
        const ValueType type = field->valueType();
        const bool tellsCondition =
            (type == ValueType::boolean && direction == QVSortDirection::recordOrder) ||
            (type == ValueType::date && direction != QVSortDirection::specifiedOrder);
        if (tellsCondition) condition = getGroupConditionWord(type, groupOptions_.condition());
    }
    if (condition.empty()) {
        loadFormattedMessage(text, 17031, before, name, letter);
    } else {
        loadFormattedMessage(text, 17030, before, name, condition, letter);
    }
}

CString RDGroupAreaPair::getGroupTitle(GroupDescription form) const {
    CString description;
    describeGroup(description, form);
    return getShortName() + description;
}

CString RDGroupAreaPair::getDisplayName() const {
    return getGroupTitle(GroupDescription::byField);
}

CString RDGroupAreaPair::getLongName() const {
    return getGroupTitle(GroupDescription::byQualifiedField);
}

CString RDGroupAreaPair::getShortName() const {
    CString name;
    loadFormattedMessage(name, 17064, code_.groupNumber + 1);
    return name;
}

}  // namespace varnock
