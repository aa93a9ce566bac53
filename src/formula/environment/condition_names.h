// Built-in names of selection formulas and formatting formulas, such as "Record_Selection", and words for
// group conditions, such as "monthly".
#pragma once

#include "fields/definitions/formula_facts.h"
#include "platform/text/string.h"

namespace varnock {

// Returns the name of a selection or search formula or a running-total condition. Empty for all other kinds.
TextView getFormulaKindName(FormulaKind kind) noexcept;
// Returns the name of the formula that computes a format option. Options are numbered from 1; the name is
// empty for an unknown number.
TextView getConditionFormulaName(LONG id) noexcept;

// Returns the word for a group condition, such as "monthly", "by hour" or "change to Yes". Empty if a group
// begins whenever the value changes.
TextView getGroupConditionWord(ValueType groupFieldType, LONG condition) noexcept;

// Sets `condition` to the number of a word such as "monthly", or to 0 for an empty text. False for an unknown
// word.
bool parseDateGroupCondition(const CString& text, LONG& condition);
bool parseTimeGroupCondition(const CString& text, LONG& condition);
// Parses the condition of a group on a date-time field, such as "monthly" or "by hour". The conditions for
// dates have the first numbers, and those for times follow.
bool parseDateTimeGroupCondition(const CString& text, LONG& condition);
bool parseBooleanGroupCondition(const CString& text, LONG& condition);

}  // namespace varnock
