// Areas, sections and report objects: hosts call them by their names, as members of the report.
#pragma once

#include "foundation/automation/named_object.h"

namespace varnock {

class RDNamedObjectWithProxy : public CZNamedObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDNamedObjectWithProxy)

    // A name that the report has a member for belongs to the object that the member stands for.
    bool setName(TextView name) override;
};

}  // namespace varnock
