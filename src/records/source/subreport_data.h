// The data source of a subreport for one record of its main report.
#pragma once

#include "foundation/errors/error_number.h"
#include "foundation/objects/observed_ptr.h"

namespace varnock {

class DSDataSource;
class DSDataSourceBase;
class DSDataSourceParameters;
class DSReportParameters;
class RDSubreportObject;
class RecordCursor;

// The run's values for the subreport, those that its links take from the cursor's current record, and the
// shared variables as they stand.
ErrorNumber buildForSubreport(const DSReportParameters& run, RecordCursor& cursor,
                              const RDSubreportObject& subreport, DSDataSourceParameters& parameters);

// The source is linked to the cursor's, which keeps it. Without `create` there may be none. A source that is
// to be read must go through its manager's `checkForDataSourceChanges` first.
ErrorNumber findSubreportDataSource(const RDSubreportObject& subreport, const DSReportParameters& run,
                                    RecordCursor& cursor, bool create, DSDataSourceBase*& source);

// While it lives, the subreport's source has the shared variables of the report around it. Alone, a subreport
// has its own.
class SharedVariablesScope {
public:
    SharedVariablesScope(DSDataSourceBase& subreport, const RecordCursor& around);
    ~SharedVariablesScope();
    SharedVariablesScope(const SharedVariablesScope&) = delete;
    SharedVariablesScope& operator=(const SharedVariablesScope&) = delete;

private:
    ObservedPtr<DSDataSource> subreport_;
    ObservedPtr<DSDataSource> former_;
};

// Reads the subreport's records to their end; without `continueAll` it only clears `done` if that is needed.
ErrorNumber prepareSubreportData(const RDSubreportObject& subreport, const DSReportParameters& run,
                                 RecordCursor& cursor, bool& done, bool continueAll);

}  // namespace varnock
