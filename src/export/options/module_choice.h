// From a host's export options to the modules that serve them, and back.
#pragma once

#include <memory>

#include "export/options/export_option_values.h"

namespace varnock {

struct ExportModuleChoice {
    struct Side {
        CString moduleName;
        DWORD index = 0;
        std::shared_ptr<const void> options;  // a block of protocol/option_blocks.h, or none
    };
    Side format;
    Side destination;
};

// Puts the modules' names into the values, too. False for a type that no module could serve. The blocks have
// texts of their own.
bool buildModuleChoice(ExportOptionValues& values, ExportModuleChoice& choice);

// What the choice doesn't tell has its default.
ExportOptionValues optionValuesOf(const ExportModuleChoice& choice);

}  // namespace varnock
