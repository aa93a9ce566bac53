// A formula's text as the conditions that "and" joins at its top.
#pragma once

#include <optional>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

class FLFormulaInterface;
class RDFieldDefinition;

struct Conjunct {
    // From its first token to its last one.
    CString text;
    // The same without the brackets around it.
    CString bare;
    // For a condition that ends with "= field" or "in field", in brackets or not: the text before that, and
    // the field.
    CString compared;
    const RDFieldDefinition* comparedWith = nullptr;
};

// None when something at the top binds weaker than "and", or the text can't be read. For the first syntax.
std::optional<std::vector<Conjunct>> splitConjunction(FLFormulaInterface& environment, const CString& text);

}  // namespace varnock
