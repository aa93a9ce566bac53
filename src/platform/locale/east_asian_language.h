// Chinese characters have other forms in each East Asian language, and texts don't say in which they are
// written.
#pragma once

#include <string>

namespace varnock {

// The tag of the user's language, such as "zh-CN"; empty for one outside of East Asia.
std::string eastAsianLanguage();

}  // namespace varnock
