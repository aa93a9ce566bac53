/*
 * Binds the parameters of a run to the data source that supplies its records, and binds another
 * source when the two no longer match. To prepare a run, the handle completes the parameters, lets
 * `begin` accept them, finds a source and has the manager check it for report changes. The binding
 * is changed through `setDataSource`, which drops the pages made from a source that loses its last
 * user. `searching_` keeps a search from starting a second one inside itself.
 */
#include "records/parameters/parameter_handle.h"

#include "foundation/errors/error_chain.h"
#include "model/settings/saved_data_settings.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/shared_object_pool.h"
#include "records/source/data_source_base.h"
#include "rows/parameters/drill_down_parameters.h"

namespace varnock {

DSReportParametersRef::DSReportParametersRef(std::unique_ptr<DSReportParameters> parameters)
    : parameters_(std::move(parameters)) {
    // The callback captures `this`, so the handle must stay at its address while the source is
    // observed. The handles made here live behind a `unique_ptr`.
    source_.whenEnded([this](DSDataSourceBase& source) { forgetPages(source); });
}

DSReportParametersRef::~DSReportParametersRef() {
    // Dependants are told first, while the parameters and the binding still exist. Unbinding needs
    // `parameters_` too, to find the pages to drop.
    notifyDependants(hint::deleted);
    unbind();
}

ErrorNumber DSReportParametersRef::create(DataDocument& owner, ParameterDemands demands,
                                          std::unique_ptr<DSReportParametersRef>& handle) {
    handle.reset();
    std::unique_ptr<DSReportParameters> parameters;
    if (ErrorNumber error = DSReportParameters::create(owner, demands, parameters)) return error;
    handle = std::make_unique<DSReportParametersRef>(std::move(parameters));
    return errors::none;
}

std::unique_ptr<DSReportParametersRef> DSReportParametersRef::createCopy(
    const DSReportParameters& parameters) {
    return std::make_unique<DSReportParametersRef>(std::make_unique<DSReportParameters>(parameters));
}

ErrorNumber DSReportParametersRef::createDrillDown(const GroupPath& path,
                                                   std::unique_ptr<DSReportParametersRef>& handle) {
    handle.reset();
    auto made = createCopy(*parameters_);
    DSDataSourceParameters* set = made->parameters_->ownSet();
    // The own set is missing if the document is gone or has no set. Past this check `getOwner`
    // can't be null, since copy and original refer to the same document.
    if (!set) return setError(errors::notSupported);
    // Drops this handle's own group, because `path` alone decides which records are shown.
    set->setDrillDown(nullptr);
    set->setGroupPath(path);
    DataSourceManager& manager = getOwner()->dataSourceManager();
    if (ErrorNumber error = manager.checkGroups(*set)) return error;
    DSDataSourceBase* source = nullptr;
    if (ErrorNumber error = manager.findDataSourceForParameters(*set, source)) return error;
    if (const DSDrillDownParameters* group = source->parameters().drillDown())
        set->setDrillDown(std::make_unique<DSDrillDownParameters>(*group));
    made->setDataSource(source);
    // Handed over last, so that the failures above leave `handle` null.
    handle = std::move(made);
    return errors::none;
}

void DSReportParametersRef::refresh(const DSDataSourceParameters& set) {
    parameters_->replaceParameterSet(set);
    // A set of a subreport leaves the binding alone, because the source is matched against the
    // run's own set.
    if (source_ && set.document() == getOwner() && !source_->serves(set)) unbind();
    getDataSource();
}

// --- The data source

void DSReportParametersRef::forgetPages(const DSDataSourceBase& source) const {
    if (DataDocument* owner = getOwner()) owner->removeViewFormatInfo(source, *parameters_);
}

void DSReportParametersRef::setDataSource(DSDataSourceBase* source) {
    // Without this return, setting the same source again at a use count of 1 would drop the pages
    // of a source that stays bound.
    if (source == source_.get()) return;
    // Checked before `set` gives up this handle's use: a count of 1 means that nobody else uses
    // the source, while at 2 the pages stay.
    if (source_ && source_->useCount() == 1) forgetPages(*source_);
    source_.set(source);
}

ErrorNumber DSReportParametersRef::bind() {
    const DSDataSourceParameters* set = parameters_->ownSet();
    if (!set) return setError(errors::notSupported);
    DSDataSourceBase* source = nullptr;
    searching_ = true;
    const ErrorNumber error =
        guarded([&] { return getOwner()->dataSourceManager().findDataSourceForParameters(*set, source); });
    // Reset before the error is returned, so that a failed search doesn't block the next one.
    searching_ = false;
    if (error) return error;
    setDataSource(source);
    return errors::none;
}

DSDataSourceBase* DSReportParametersRef::getDataSource() {
    if (!source_ && !searching_) bind().ignore();
    return source_.get();
}

void DSReportParametersRef::bindExistingDataSource() {
    const DSDataSourceParameters* set = parameters_->ownSet();
    if (!source_ && set) setDataSource(getOwner()->dataSourceManager().findDataSource(*set));
}

ErrorNumber DSReportParametersRef::findDataSource(DSDataSourceBase*& source) {
    source = source_.get();
    // During a search this succeeds with whatever is bound, possibly null, so callers must check
    // `source` as well as the error.
    if (searching_) return errors::none;
    const DSDataSourceParameters* set = parameters_->ownSet();
    if (source_ && set && !source_->serves(*set)) {
        if (getSavedDataSettings().useSavedDataForParameterChanges) {
            source_->setParameters(*set);
        } else {
            unbind();
            // Groups that a viewer has opened hold the records of the former values, which would otherwise
            // return, outdated, together with these values.
            if (!isDrillDown()) getOwner()->getSharedObjectPool().removeUnusedGroups(*getOwner());
        }
    }
    const ErrorNumber error = source_ ? errors::none : bind();
    source = source_.get();
    return error;
}

ErrorNumber DSReportParametersRef::prepareDataSource(DSDataSourceBase*& source, bool requireValues,
                                                     DSStatusSink* sink) {
    if (ErrorNumber error = prepareOnce(source, requireValues, sink)) return error;
    // Prepares again if the first attempt has compiled a formula that needs another parameter.
    const DSDataSourceParameters* set = parameters_->ownSet();
    // Complete parameters aren't enough: if their values changed during the first attempt, the
    // source no longer serves them. The second attempt is the last, and its result is returned as
    // it is.
    const bool isFound = parameters_->isComplete(requireValues) && (!source || !set || source->serves(*set));
    return isFound ? errors::none : prepareOnce(source, requireValues, sink);
}

ErrorNumber DSReportParametersRef::prepareOnce(DSDataSourceBase*& source, bool requireValues,
                                               DSStatusSink* sink) {
    source = nullptr;
    if (!parameters_->isComplete(requireValues)) {
        if (ErrorNumber error = updateParameters({.requireValues = requireValues})) return error;
    }
    if (ErrorNumber error = parameters_->begin()) return error;
    if (ErrorNumber error = findDataSource(source)) return error;
    if (!source) return setError(errors::notSupported);
    if (sink) source->setStatusSink(sink);
    const ErrorNumber error = getOwner()->dataSourceManager().checkForDataSourceChanges(
        source, {.parameters = parameters_.get(), .requireValues = requireValues});
    // Sets the sink again, because the check may have replaced the source.
    if (sink && source) source->setStatusSink(sink);
    // Binds what the check left in `source` even if it returned an error, so that the handle
    // doesn't hold on to a source that was replaced.
    setDataSource(source);
    return error;
}

// --- What the handle shows

bool DSReportParametersRef::isDrillDown() const {
    const DSDataSourceParameters* set = parameters_->ownSet();
    return set && set->drillDown();
}

bool DSReportParametersRef::isBoundToDrillDownRoot() {
    const DSDataSourceBase* source = getDataSource();
    return source && source->isDrillDownRoot();
}

bool DSReportParametersRef::isSameRun(DSReportParametersRef& other) {
    if (this == &other) return true;
    // Compares the parameters first, so that unequal ones don't cause a search for a source.
    return parameters_->isEqual(*other.parameters_) && getDataSource() == other.getDataSource();
}

}  // namespace varnock
