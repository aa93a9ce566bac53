#include "automation/frame/parents.h"

namespace varnock {

RDReportDefinition& reportOf(const CZObjectWithProxy& model) {
    return existing(static_cast<RDReportDocument&>(existing(model.getDocument())).reportDefinition());
}

RDReportDefinition& changeable(RDReportDefinition& report) {
    requireNoJob(*report.document());
    return report;
}

RDReportDefinition& changeableReportOf(const CZObjectWithProxy& model) {
    return changeable(reportOf(model));
}

CountedPtr<CZProxy> heldProxyOf(CZObjectWithProxy& model) {
    return &existing(model.getProxy(), E_OUTOFMEMORY);
}

}  // namespace varnock
