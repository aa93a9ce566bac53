// The interface through which formulas use report alerts. `RDReportAlert` implements it.
#pragma once

#include "foundation/automation/object_proxy.h"

namespace varnock {

class RDFormulaFieldDefinitionBase;

namespace hint {
inline constexpr DWORD alertNameChanged = 1079;
}

class ReportAlert : public CZObjectWithProxy {
public:
    virtual CString alertName() const = 0;
    virtual bool isEnabled() const = 0;
    // Return null if the alert has no such formula.
    virtual RDFormulaFieldDefinitionBase* conditionFormula() const = 0;
    virtual RDFormulaFieldDefinitionBase* messageFormula() const = 0;
    virtual CString defaultMessage() const = 0;

    // Parse nodes and compiled code keep an alert alive.
    virtual void addRef() = 0;
    virtual void release() = 0;
};

}  // namespace varnock
