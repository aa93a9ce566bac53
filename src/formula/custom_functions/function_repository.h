// Custom functions that reports share through a repository, which is a service of the host program. Without a
// repository, every request fails with error 14593 and a refresh changes nothing.
#pragma once

#include <memory>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDFieldManagerInterface;

// An open session with a repository, implemented by the host program.
class RepositorySession {
public:
    virtual ~RepositorySession() = default;
    virtual ErrorNumber getProperty(TextView name, CString& value) = 0;
    // Returns the items of a folder whose `property` has the given value, as XML with an element "item" for
    // each.
    virtual ErrorNumber queryFolder(const CString& folder, TextView property, TextView value,
                                    CString& items) = 0;
    virtual ErrorNumber readItem(const CString& itemUri, TextView property, CString& value) = 0;
};

// Sets the session for the repository at `uri`. A null `session` removes the current one.
void supplyRepositorySession(const CString& uri, std::shared_ptr<RepositorySession> session);

// Fetches the XML document of the function with this name, in any letter case.
ErrorNumber fetchCustomFunctionText(const CString& uri, const CString& function, CString& document);

// Updates the texts of all functions that were taken from a repository. Leaves a function unchanged if it
// can't be fetched.
ErrorNumber refreshFromRepository(RDFieldManagerInterface& fields, bool& changed);

}  // namespace varnock
