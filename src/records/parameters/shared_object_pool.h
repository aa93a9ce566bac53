// The pool of parameter handles for a report and its subreports. The main document owns it.
#pragma once

#include "records/parameters/parameter_handle.h"

namespace varnock {

class SharedObjectPool {
public:
    using Handles = std::vector<std::unique_ptr<DSReportParametersRef>>;

    SharedObjectPool() = default;
    ~SharedObjectPool() { clear(); }

    // In the order in which they were added.
    const Handles& handles() const noexcept { return handles_; }
    bool empty() const noexcept { return handles_.empty(); }

    // Adds the handle and returns it. If the pool has a handle for the same run, returns that one and deletes
    // the new one.
    DSReportParametersRef& intern(std::unique_ptr<DSReportParametersRef> handle);
    // Returns the pooled handle with equal parameters, or adds a new one for them.
    DSReportParametersRef& importParameters(std::unique_ptr<DSReportParameters> parameters);
    DSReportParametersRef* findEqual(DSReportParametersRef& handle) const;
    DSReportParametersRef* findHandleForParameters(const DSReportParameters& parameters) const;
    DSReportParametersRef* findParametersRef(const DataDocument& owner, bool skipDrillDowns,
                                             bool skipSelections) const;

    // Deletes the handle, unless it is in use.
    void remove(const DSReportParametersRef* handle);
    // Deletes all handles that aren't in use.
    void purge();
    // Deletes the handles of the document's groups that aren't in use.
    void removeUnusedGroups(const DataDocument& owner);
    // Removes all unused handles of the report and its subreports from the pool, and returns them. `putBack`
    // adds them again after the others.
    Handles takeUnused(const DataDocument& report);
    void putBack(Handles handles);
    // These two delete handles even while they are in use, which empties the references to them.
    // `removeOrphans` deletes only handles whose document no longer belongs to the report.
    void removeOrphans(const DataDocument& root);
    void clear();

private:
    template <class Condition>
    DSReportParametersRef* findHandle(Condition&& condition) const;
    template <class Condition>
    void endHandles(Condition&& condition);

    Handles handles_;
};

}  // namespace varnock
