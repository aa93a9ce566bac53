// Saving and loading of one data source in the manager's stream. Its records, totals and constants are in
// other streams.
#pragma once

#include "records/source/data_source_base.h"

namespace varnock {

// The objects that a data source needs for loading. The analysis must have been loaded before.
struct SourceSurroundings {
    DataDocument& document;
    DSReportContext& context;
    FirstPassAnalysisObject& analysis;
    WORD format;
};

ErrorNumber saveDataSource(TslvStream& stream, DSDataSourceBase& source);
// `source` becomes null, without an error, if the file's source is of an unknown kind or its parent doesn't
// exist.
ErrorNumber loadDataSource(TslvStream& stream, const SourceSurroundings& surroundings,
                           std::unique_ptr<DSDataSourceBase>& source);
// Loads a data source from the oldest files, together with the analysis (archived_source.cpp).
ErrorNumber loadArchivedDataSource(CArchive& archive, const SourceSurroundings& surroundings,
                                   std::unique_ptr<DSDataSourceBase>& source);

}  // namespace varnock
