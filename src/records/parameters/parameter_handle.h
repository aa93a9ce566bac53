// The parameters of a run together with the data source that supplies its records. Jobs and views with equal
// runs share one handle, which the main document's pool owns.
#pragma once

#include "foundation/objects/observed_use.h"
#include "records/parameters/run_parameters.h"

namespace varnock {

class DSDataSourceBase;
class DSStatusSink;

// How to run a report:
//
//     std::unique_ptr<DSReportParametersRef> made;
//     DSReportParametersRef::create(document, {.requireValues = true}, made);
//     ParametersUse run(&document.internSharedObject(std::move(made)));
//     DSDataSourceBase* source = nullptr;
//     run->prepareDataSource(source);  // before each job: a cursor on `source` then gives the records
class DSReportParametersRef final : public CZObjectWithDependencies {
public:
    explicit DSReportParametersRef(std::unique_ptr<DSReportParameters> parameters);
    ~DSReportParametersRef() override;

    static ErrorNumber create(DataDocument& owner, ParameterDemands demands,
                              std::unique_ptr<DSReportParametersRef>& handle);
    static std::unique_ptr<DSReportParametersRef> createCopy(const DSReportParameters& parameters);
    // Creates a handle that shows only the group at `path`.
    ErrorNumber createDrillDown(const GroupPath& path, std::unique_ptr<DSReportParametersRef>& handle);

    DataDocument* getOwner() const noexcept { return parameters_->document(); }
    DSReportParameters& parameters() const noexcept { return *parameters_; }
    ErrorNumber updateParameters(ParameterDemands demands) { return parameters_->update(demands); }
    // Replaces the parameters of the document to which `set` belongs. If the bound data source doesn't match
    // them, binds another one.
    void refresh(const DSDataSourceParameters& set);

    // Returns the bound source. If none is bound, finds or creates one first; returns null if that fails or
    // is already in progress.
    DSDataSourceBase* getDataSource();
    // Like `getDataSource`, but returns the error. If the bound source has other parameter values, the
    // setting `useSavedDataForParameterChanges` decides whether it gets the new values or is replaced.
    ErrorNumber findDataSource(DSDataSourceBase*& source);
    // Finds the source and updates it after changes of the report (`checkForDataSourceChanges`), so that a
    // cursor can read it. `sink` becomes the source's status sink, and reports the progress of these steps
    // too.
    ErrorNumber prepareDataSource(DSDataSourceBase*& source, bool requireValues = true,
                                  DSStatusSink* sink = nullptr);
    // Binds the source for these parameters if it exists, but never creates one.
    void bindExistingDataSource();
    DSDataSourceBase* boundDataSource() const noexcept { return source_.get(); }
    void unbind() { setDataSource(nullptr); }

    bool hasSelection() const { return parameters_->hasAnySelection(); }
    bool isDrillDown() const;
    bool isPlain() const { return getOwner() && !isDrillDown() && !hasSelection(); }
    bool isBoundToDrillDownRoot();
    // Whether both handles have the same parameters and the same source. Binds their sources if necessary.
    bool isSameRun(DSReportParametersRef& other);

    // Counts the uses of the handle. After the last one, the handle stays in the pool until `purge`, because
    // saved data is found through it.
    void addUse() noexcept { ++uses_; }
    void releaseUse() noexcept { --uses_; }
    bool isUnused() const noexcept { return uses_ == 0; }

private:
    ErrorNumber bind();
    ErrorNumber prepareOnce(DSDataSourceBase*& source, bool requireValues, DSStatusSink* sink);
    void setDataSource(DSDataSourceBase* source);
    void forgetPages(const DSDataSourceBase& source) const;

    std::unique_ptr<DSReportParameters> parameters_;
    ObservedUse<DSDataSourceBase> source_;
    DWORD uses_ = 0;
    // Set while a source is searched for, because notifications from the search must not start another one.
    bool searching_ = false;
};

using ParametersUse = ObservedUse<DSReportParametersRef>;

}  // namespace varnock
