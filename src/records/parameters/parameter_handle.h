// Parameters of a run together with the data source that serves them. Jobs and views that run a report alike
// share one handle, out of the pool of the main document.
#pragma once

#include "foundation/objects/observed_use.h"
#include "records/parameters/run_parameters.h"

namespace varnock {

class DSDataSourceBase;
class DSStatusSink;

// The way to a run:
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
    // For one group of what this handle shows.
    ErrorNumber createDrillDown(const GroupPath& path, std::unique_ptr<DSReportParametersRef>& handle);

    DataDocument* getOwner() const noexcept { return parameters_->document(); }
    DSReportParameters& parameters() const noexcept { return *parameters_; }
    ErrorNumber updateParameters(ParameterDemands demands) { return parameters_->update(demands); }
    // The set takes the place of that of its document, and the data source follows.
    void refresh(const DSDataSourceParameters& set);

    // The bound source; one is found or made when none is bound. None when that fails.
    DSDataSourceBase* getDataSource();
    // The same, with failures told. A source that was bound for other values takes those of this handle or is
    // given up, as the setting for parameter changes says.
    ErrorNumber findDataSource(DSDataSourceBase*& source);
    // Finds the source and brings it in line with the report (`checkForDataSourceChanges`), ready for a
    // cursor. The sink becomes the source's own, and hears what that takes.
    ErrorNumber prepareDataSource(DSDataSourceBase*& source, bool requireValues = true,
                                  DSStatusSink* sink = nullptr);
    // Only to a source that is there already.
    void bindExistingDataSource();
    DSDataSourceBase* boundDataSource() const noexcept { return source_.get(); }
    void unbind() { setDataSource(nullptr); }

    bool hasSelection() const { return parameters_->hasAnySelection(); }
    bool isDrillDown() const;
    bool isPlain() const { return getOwner() && !isDrillDown() && !hasSelection(); }
    bool isBoundToDrillDownRoot();
    // The same parameters and the same source; binds both.
    bool isSameRun(DSReportParametersRef& other);

    // Uses keep it in the pool. The last one leaves it there too: saved data is found by it.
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
    // What the search for a source announces must not start another one.
    bool searching_ = false;
};

using ParametersUse = ObservedUse<DSReportParametersRef>;

}  // namespace varnock
