// One data source in the stream of its manager. Its records, totals and constants lie in streams beside that.
#pragma once

#include "records/source/data_source_base.h"

namespace varnock {

// What a source is loaded with. Its analysis has been loaded before.
struct SourceSurroundings {
    DataDocument& document;
    DSReportContext& context;
    FirstPassAnalysisObject& analysis;
    WORD format;
};

ErrorNumber saveDataSource(TslvStream& stream, DSDataSourceBase& source);
// None, and no error, for a source of an unknown kind and for one whose parent isn't there.
ErrorNumber loadDataSource(TslvStream& stream, const SourceSurroundings& surroundings,
                           std::unique_ptr<DSDataSourceBase>& source);
// The oldest files (archived_source.cpp). Here the analysis is loaded along with the source.
ErrorNumber loadArchivedDataSource(CArchive& archive, const SourceSurroundings& surroundings,
                                   std::unique_ptr<DSDataSourceBase>& source);

}  // namespace varnock
