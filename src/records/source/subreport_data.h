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

// The source for the cursor's current record, in line with the report and ready to be read; the cursor's own
// source keeps it. One that an earlier page has begun to show may be handed in.
ErrorNumber openSubreportSource(const RDSubreportObject& subreport, const DSReportParameters& run,
                                RecordCursor& cursor, DSDataSourceBase*& source);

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
