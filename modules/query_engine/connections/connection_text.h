// Texts of the form name=value;name=value. A value may stand in quotes or braces, whose closing mark is then
// written twice inside it.
#pragma once

#include <vector>

#include "platform/text/string.h"

namespace varnock::engine {

struct Setting {
    CString name;
    CString value;
    bool isFromFile = false;

    // Settings are equal wherever they came from.
    friend bool operator==(const Setting& a, const Setting& b) noexcept {
        return a.name == b.name && a.value == b.value;
    }
};

std::vector<Setting> parseConnectionText(TextView text);
// In braces where it would otherwise end early or lose blanks.
CString settingText(TextView name, TextView value);

}  // namespace varnock::engine
