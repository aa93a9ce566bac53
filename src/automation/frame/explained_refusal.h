// Refusals of the mistakes that hosts often make. The code stays as it is; the text tells what to do.
#pragma once

#include "automation/frame/outcome.h"
#include "platform/text/string.h"

namespace varnock {

struct ExplainedRefusal {
    // As Outcome::report; the advice follows the outcome's own text, where it has one.
    HRESULT report(const IID& calledInterface) const noexcept;

    Outcome outcome;
    CString advice;
};

[[noreturn]] void refuse(Outcome failure, TextView advice);

inline void require(bool condition, Outcome failure, TextView advice) {
    if (!condition) refuse(failure, advice);
}

// For areas, sections and objects.
inline constexpr TextView rulesForNames =
    u"Such a name has only letters, digits and \"_\", begins with a letter, and is that of no other part and "
    u"no member of the report.";

// For groups and cross-tabs.
inline constexpr TextView rulesForKeys =
    u"This needs a field that is known while records are read, and no memo or picture. A formula that gives "
    u"the beginning of a memo will do.";

// For collections whose items are found by name.
[[noreturn]] void refuseUnknownName(TextView name, bool caseCounts = false);
void requireNewName(TextView name, bool isTaken);

}  // namespace varnock
