// Names that the system itself knows: of formulas that belong to the report or to a format, and of the ways
// in which groups take their records together.
#pragma once

#include "fields/definitions/formula_facts.h"
#include "platform/text/string.h"

namespace varnock {

// Selection and search formulas and running-total conditions; empty for all others.
TextView getFormulaKindName(FormulaKind kind) noexcept;
// The formula that computes an option of a format, by the option's number from 1 on; empty for an unknown
// one.
TextView getConditionFormulaName(LONG id) noexcept;

// "monthly", "by hour", "change to Yes"; empty where a group begins with every other value.
TextView getGroupConditionWord(ValueType groupFieldType, LONG condition) noexcept;

// The condition's number for a word such as "monthly"; an empty text is condition 0.
bool parseDateGroupCondition(const CString& text, LONG& condition);
bool parseTimeGroupCondition(const CString& text, LONG& condition);
// Numbers the conditions of dates first, then those of times.
bool parseDateTimeGroupCondition(const CString& text, LONG& condition);
bool parseBooleanGroupCondition(const CString& text, LONG& condition);

}  // namespace varnock
