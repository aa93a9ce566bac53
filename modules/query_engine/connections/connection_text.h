// Connection strings of the form name=value;name=value. A value may be enclosed in quotes or braces; the
// closing mark is then doubled inside it.
#pragma once

#include <vector>

#include "platform/text/string.h"

namespace varnock::engine {

struct Setting {
    CString name;
    CString value;
    bool isFromFile = false;

    // Compares names and values, but not where they came from.
    friend bool operator==(const Setting& a, const Setting& b) noexcept {
        return a.name == b.name && a.value == b.value;
    }
};

std::vector<Setting> parseConnectionText(TextView text);
// Returns name=value, with braces around a value that would otherwise end early or lose blanks, or that has
// one of the `special` characters.
CString settingText(TextView name, TextView value, TextView special = {});

}  // namespace varnock::engine
