// Reads engine numbers, which are values times 100, so that amounts of money are whole numbers.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Converts a text whose decimal symbol is ".". Moves the symbol instead of multiplying by 100, which could
// round.
double parseEngineNumber(TextView text, bool& valid);

}  // namespace varnock
