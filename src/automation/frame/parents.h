// Base classes that say what a wrapper or collection represents. They don't point to the model object, which
// may be deleted before the wrapper.
#pragma once

#include "automation/frame/outcome.h"
#include "model/report/report_definition.h"

namespace varnock {

// Refuses with E_POINTER if the object belongs to no report.
RDReportDefinition& reportOf(const CZObjectWithProxy& model);
// Returns `report`. Refuses with E_ACCESSDENIED while a job runs it or an operation is in progress.
RDReportDefinition& changeable(RDReportDefinition& report);
RDReportDefinition& changeableReportOf(const CZObjectWithProxy& model);
// Returns the object's proxy. If taken before an announcement, it still exists afterwards, even if the object
// is deleted.
CountedPtr<CZProxy> heldProxyOf(CZObjectWithProxy& model);

// A report as a whole.
class OfReport {
public:
    OfReport(RDReportDocument& document) noexcept : document_(&document) {}

    RDReportDocument* document() const noexcept { return document_; }
    RDReportDefinition* subject() const noexcept { return document_->reportDefinition(); }

private:
    RDReportDocument* document_;
};

// A model object, found through its proxy.
template <class Model>
class OfModel {
public:
    OfModel(Model& model) : proxy_(heldProxyOf(model)) {}

    OwnerDocument* document() const noexcept { return proxy_->getOwnerDocument(); }
    Model* subject() const noexcept { return static_cast<Model*>(proxy_->getModelObject()); }

private:
    CountedPtr<CZProxy> proxy_;
};

// A base for objects that hosts create themselves. They belong to no report and store their own data.
struct OfNoReport {
    OwnerDocument* document() const noexcept { return nullptr; }
};

}  // namespace varnock
