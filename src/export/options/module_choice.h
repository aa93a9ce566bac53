// Converts a host's export options to modules with their options, and back.
#pragma once

#include <memory>

#include "export/options/export_option_values.h"

namespace varnock {

struct ExportModuleChoice {
    struct Side {
        CString moduleName;
        DWORD index = 0;
        std::shared_ptr<const void> options;  // a block of protocol/option_blocks.h, or null
    };
    Side format;
    Side destination;
};

// Fills `choice` with the modules' names and options for `values`, and stores the names in `values`. Returns
// false if there is no module for one of the types. The options have their own copies of texts.
bool buildModuleChoice(ExportOptionValues& values, ExportModuleChoice& choice);

// Values that `choice` doesn't contain have their defaults.
ExportOptionValues optionValuesOf(const ExportModuleChoice& choice);

}  // namespace varnock
