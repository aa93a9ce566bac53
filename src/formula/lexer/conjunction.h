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
    // Both are there for "field = field" and "field in field", in brackets or not. The left one is as
    // written.
    CString compared;
    const RDFieldDefinition* comparedWith = nullptr;
};

// None when something at the top binds weaker than "and", or the text can't be read. For the first syntax.
std::optional<std::vector<Conjunct>> splitConjunction(FLFormulaInterface& environment, const CString& text);

}  // namespace varnock
