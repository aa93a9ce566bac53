// The records that say what changed: receivers inside read them directly, hosts through their interface.
#pragma once

#include "foundation/automation/dual_object.h"

namespace varnock {

// Stands on the stack of the operation that announces the change; receivers use it during the notification.
class CZChangeData : public CZDualObject {
    VARNOCK_RUNTIME_CLASS(CZChangeData)

    explicit CZChangeData(WORD flag = 1) noexcept : flag(flag) {}

    // For the receivers to use; the document's own records carry 0.
    WORD flag;
};

// What the views of a parent document hear of a change in a subdocument.
class CZSubdocumentChangeData : public CZChangeData {
public:
    CZSubdocumentChangeData(DWORD hint, CZChangeData& record)
        : CZChangeData(0), hint(hint), record(record), recordFlag(record.flag) {}

    DWORD hint;
    CZChangeData& record;
    WORD recordFlag;
};

}  // namespace varnock
