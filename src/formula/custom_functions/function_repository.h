// Custom functions that reports share through a repository. The repository is a service of the host; without
// one, every request ends with error 14593 and a refresh changes nothing.
#pragma once

#include <memory>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDFieldManagerInterface;

// An open session, as the host supplies it.
class RepositorySession {
public:
    virtual ~RepositorySession() = default;
    virtual ErrorNumber getProperty(TextView name, CString& value) = 0;
    // The items of a folder whose property has the value, one element "item" each.
    virtual ErrorNumber queryFolder(const CString& folder, TextView property, TextView value,
                                    CString& items) = 0;
    virtual ErrorNumber readItem(const CString& itemUri, TextView property, CString& value) = 0;
};

// A null `session` ends the one that is there.
void supplyRepositorySession(const CString& uri, std::shared_ptr<RepositorySession> session);

// The document of the function of that name, in any letter case.
ErrorNumber fetchCustomFunctionText(const CString& uri, const CString& function, CString& document);

// Brings the texts of all functions that were taken from a repository up to date. A function that can't be
// fetched stays as it is.
ErrorNumber refreshFromRepository(RDFieldManagerInterface& fields, bool& changed);

}  // namespace varnock
