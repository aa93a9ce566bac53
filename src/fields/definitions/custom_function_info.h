// Descriptions of custom functions and of their arguments.
#pragma once

#include <vector>

#include "formula/types.h"
#include "platform/text/string.h"

namespace varnock {

struct RDArgumentDescription {
    CString description;
    std::vector<CString> defaultValues;  // formula texts

    friend bool operator==(const RDArgumentDescription&, const RDArgumentDescription&) = default;
};

struct RDCustomFunctionInfo {
    // The repository item that the function came from; empty if it was made in the report.
    CString repositoryReference;
    DWORD repositoryItemNumber = 0;
    bool exposedInExperts = true;
    bool takenFromRepository = false;
    CString category;
    CString author;
    CString synopsis;
    CString helpText;
    std::vector<RDArgumentDescription> argumentDescriptions;  // in the order of the arguments
    bool madeInReport = true;

    friend bool operator==(const RDCustomFunctionInfo&, const RDCustomFunctionInfo&) = default;

    // Returns the repository's address from `repositoryReference`; empty if there is none.
    CString getRepositoryUri() const;
};

// An argument that a function has or had. If a removed argument comes back, it gets its description back.
struct FLFunctionArgumentInfo {
    static constexpr WORD notInSignature = 0xFFFF;

    WORD position = notInSignature;
    CString name;
    FLType::Code type = FLType::none;
    CString description;
    std::vector<CString> defaultValues;
};

}  // namespace varnock
