// The parameter handles of a report and its subreports. The main document keeps the one pool.
#pragma once

#include "records/parameters/parameter_handle.h"

namespace varnock {

class SharedObjectPool {
public:
    using Handles = std::vector<std::unique_ptr<DSReportParametersRef>>;

    SharedObjectPool() = default;
    ~SharedObjectPool() { clear(); }

    // In the order in which they came.
    const Handles& handles() const noexcept { return handles_; }
    bool empty() const noexcept { return handles_.empty(); }

    // The pooled handle of the same run; the given one ends if there was such a one already.
    DSReportParametersRef& intern(std::unique_ptr<DSReportParametersRef> handle);
    // The pooled handle with equal parameters, or a new one for these.
    DSReportParametersRef& importParameters(std::unique_ptr<DSReportParameters> parameters);
    DSReportParametersRef* findEqual(DSReportParametersRef& handle) const;
    DSReportParametersRef* findHandleForParameters(const DSReportParameters& parameters) const;
    DSReportParametersRef* findParametersRef(const DataDocument& owner, bool skipDrillDowns,
                                             bool skipSelections) const;

    // Ends the handle unless it is in use.
    void remove(const DSReportParametersRef* handle);
    // Ends all that aren't in use.
    void purge();
    // Hands out those of the report and its subreports that aren't in use, and takes them back behind the
    // others.
    Handles takeUnused(const DataDocument& report);
    void putBack(Handles handles);
    // These two end handles in use too, whose users then forget them: those whose document has left the
    // report, and all.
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
