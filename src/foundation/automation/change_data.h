// Records that describe a change of a report to its views and hosts.
#pragma once

#include "foundation/automation/dual_object.h"

namespace varnock {

// A change of a report. The record exists only during the notification, so receivers must not keep pointers
// to it.
class CZChangeData : public CZDualObject {
    VARNOCK_RUNTIME_CLASS(CZChangeData)

    explicit CZChangeData(WORD flag = 1) noexcept : flag(flag) {}

    // The meaning depends on the kind of change. 0 if the sender of the change gave no record.
    WORD flag;
};

// A change of a subdocument, as the views of its parent document receive it: with the subdocument's hint and
// record.
class CZSubdocumentChangeData : public CZChangeData {
public:
    CZSubdocumentChangeData(DWORD hint, CZChangeData& record)
        : CZChangeData(0), hint(hint), record(record), recordFlag(record.flag) {}

    DWORD hint;
    CZChangeData& record;
    WORD recordFlag;
};

}  // namespace varnock
