// Engine numbers hold their value times 100, so that amounts of money are whole numbers.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// For a number with "." as its point. Moving the point in the text keeps what a multiplication would round.
double parseEngineNumber(TextView text, bool& valid);

}  // namespace varnock
