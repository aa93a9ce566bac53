// Records that describe a change. Receivers in the library read their members, hosts use their interface.
#pragma once

#include "foundation/automation/dual_object.h"

namespace varnock {

// A local variable of the operation that announces the change: valid only during the notification.
class CZChangeData : public CZDualObject {
    VARNOCK_RUNTIME_CLASS(CZChangeData)

    explicit CZChangeData(WORD flag = 1) noexcept : flag(flag) {}

    // The meaning depends on the kind of change. 0 in records that the document itself creates.
    WORD flag;
};

// Forwards a change in a subdocument to the views of the parent document.
class CZSubdocumentChangeData : public CZChangeData {
public:
    CZSubdocumentChangeData(DWORD hint, CZChangeData& record)
        : CZChangeData(0), hint(hint), record(record), recordFlag(record.flag) {}

    DWORD hint;
    CZChangeData& record;
    WORD recordFlag;
};

}  // namespace varnock
