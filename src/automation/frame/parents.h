// What wrappers and collections stand for. None of them points at a model object, so all may outlive it.
#pragma once

#include "automation/frame/outcome.h"
#include "model/report/report_definition.h"

namespace varnock {

// E_POINTER for an object that belongs to no report.
RDReportDefinition& reportOf(const CZObjectWithProxy& model);
// The same report; E_ACCESSDENIED while a job runs it or an operation goes on.
RDReportDefinition& changeable(RDReportDefinition& report);
RDReportDefinition& changeableReportOf(const CZObjectWithProxy& model);
// Taken before an announcement, it is there afterwards, whatever has become of its object.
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

// A model object, by way of its proxy.
template <class Model>
class OfModel {
public:
    OfModel(Model& model) : proxy_(heldProxyOf(model)) {}

    OwnerDocument* document() const noexcept { return proxy_->getOwnerDocument(); }
    Model* subject() const noexcept { return static_cast<Model*>(proxy_->getModelObject()); }

private:
    CountedPtr<CZProxy> proxy_;
};

// For objects that hosts make themselves, and which hold what they stand for.
struct OfNoReport {
    OwnerDocument* document() const noexcept { return nullptr; }
};

}  // namespace varnock
