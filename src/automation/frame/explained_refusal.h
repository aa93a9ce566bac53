// Refusals with advice, for mistakes that hosts often make. The result code is the usual one, and the text
// says what to do.
#pragma once

#include "automation/frame/outcome.h"
#include "platform/text/string.h"

namespace varnock {

struct ExplainedRefusal {
    // Returns the outcome's result code for the host, and sets error information that ends with the advice.
    HRESULT report(const IID& calledInterface) const noexcept;

    Outcome outcome;
    CString advice;
};

[[noreturn]] void refuse(Outcome failure, TextView advice);

inline void require(bool condition, Outcome failure, TextView advice) {
    if (!condition) refuse(failure, advice);
}

// The advice for names of areas, sections and objects.
inline constexpr TextView rulesForNames =
    u"Such a name can have only letters, digits and \"_\", must begin with a letter, and must differ from "
    u"the names of all other parts and members of the report.";

// The advice for fields of groups and cross-tabs.
inline constexpr TextView rulesForKeys =
    u"This needs a field whose values are known while records are read, and which is not a memo or picture. "
    u"A formula that returns the beginning of a memo is possible.";

// These two refuse names in collections that find items by name: unknown names, and new names that are empty
// or taken.
[[noreturn]] void refuseUnknownName(TextView name, bool caseCounts = false);
void requireNewName(TextView name, bool isTaken);

}  // namespace varnock
