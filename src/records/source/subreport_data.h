// Functions that find and prepare a subreport's data source for one record of its main report.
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

// Collects the subreport's parameter values: those given for the run, and those that links take from the
// cursor's current record. On-demand subreports also get the current shared variables.
ErrorNumber buildForSubreport(const DSReportParameters& run, RecordCursor& cursor,
                              const RDSubreportObject& subreport, DSDataSourceParameters& parameters);

// Finds or makes the subreport's source for the cursor's current record, unless `source` is already set, and
// prepares it for reading. The cursor's source keeps it alive.
ErrorNumber openSubreportSource(const RDSubreportObject& subreport, const DSReportParameters& run,
                                RecordCursor& cursor, DSDataSourceBase*& source);

// A scope in which a subreport uses the containing report's shared variables instead of its own.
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

// Reads all records of the subreport. Without `continueAll`, only clears `done` if records are missing.
ErrorNumber prepareSubreportData(const RDSubreportObject& subreport, const DSReportParameters& run,
                                 RecordCursor& cursor, bool& done, bool continueAll);

}  // namespace varnock
