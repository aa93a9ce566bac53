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

// Finds the modules for `values`, converts their options, and stores the modules' names in `values`. Returns
// false if a module is missing. The options have their own copies of texts.
bool buildModuleChoice(ExportOptionValues& values, ExportModuleChoice& choice);

// Values that `choice` doesn't contain have their defaults.
ExportOptionValues optionValuesOf(const ExportModuleChoice& choice);

}  // namespace varnock
