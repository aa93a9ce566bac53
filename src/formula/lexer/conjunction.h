// The conditions that "and" joins at the top level of a formula's text.
#pragma once

#include <optional>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

class FLFormulaInterface;
class RDFieldDefinition;

struct Conjunct {
    // The text of the condition.
    CString text;
    // The text without the parentheses around it.
    CString bare;
    // If the condition ends with "= {field}" or "in {field}", `compared` is the text before the operator, and
    // `comparedWith` is the field.
    CString compared;
    const RDFieldDefinition* comparedWith = nullptr;
};

// Splits a text in the Varnock syntax. None if an operator at the top level binds more weakly than "and", or
// if the text has an error.
std::optional<std::vector<Conjunct>> splitConjunction(FLFormulaInterface& environment, const CString& text);

}  // namespace varnock
