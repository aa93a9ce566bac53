// One data source in the stream of its manager. Its records, totals and constants lie in streams beside that.
#pragma once

#include "records/source/data_source.h"

namespace varnock {

class ArchiveFields;

class StoredDataSource {
public:
    // What a source is loaded with. Its analysis has been loaded before.
    struct Surroundings {
        DataDocument& document;
        DSReportContext& context;
        FirstPassAnalysisObject& analysis;
        WORD format;
    };

    static ErrorNumber save(TslvStream& stream, DSDataSourceBase& source);
    // None, and no error, for a source of an unknown kind and for one whose parent isn't there.
    static ErrorNumber load(TslvStream& stream, const Surroundings& surroundings,
                            std::unique_ptr<DSDataSourceBase>& source);
    // The oldest files (archived_source.cpp). Here the analysis is loaded along with the source.
    static ErrorNumber createFromArchive(CArchive& archive, const Surroundings& surroundings,
                                         std::unique_ptr<DSDataSourceBase>& source);

private:
    // What both kinds of sources have.
    struct Base {
        struct Link {
            DWORD subreport = 0;
            WORD index = 0;
        };
        struct Alert {
            CString name;
            DWORD count = 1;
        };

        static Base of(const DSDataSourceBase& source);
        void fields(RecordFields& record);
        void giveTo(DSDataSourceBase& source) const;

        std::vector<Link> links;
        std::vector<Alert> alerts;
        bool recordsUnicode = false;
        bool totallerUnicode = false;
    };
    // What a source that reads says of itself.
    struct State {
        void fields(RecordFields& record);

        Base base;
        RecordSizes sizes;
        // With the special fields.
        WORD constantDatabaseValues = 0;
        DWORD recordsProcessed = 0;
        LONG dataDate = -1;
        LONG dataTime = -1;
        DSDataSource::Validity valid;
        bool hasFinalVariables = false;
        SideStream::Place constants;
        SideStream::Place totaller;
        WORD totallerType = 0;
        // The oldest files have a stream for each source, and implode its totals.
        bool streamsAreWhole = true;
        DSConstantRecordBuffer::Packed databaseConstants;
        DSConstantRecordBuffer::Packed formulaConstants;
        DWORD formulaConstantsLength = 0;
    };

    static ErrorNumber saveReading(TslvStream& stream, DSDataSource& source);
    static ErrorNumber saveSideStreams(DSDataSource& source, State& state);
    static ErrorNumber loadReading(TslvStream& stream, const Surroundings& surroundings,
                                   std::unique_ptr<DSDataSourceBase>& loaded);
    static ErrorNumber loadDrillDown(TslvStream& stream, const Surroundings& surroundings,
                                     std::unique_ptr<DSDataSourceBase>& loaded);
    static ErrorNumber takeState(DSDataSource& source, State& state, FirstPassAnalysisObject& analysis);
    static ErrorNumber loadConstants(DSDataSource& source, State& state);
    static ErrorNumber readArchivedReading(CArchive& archive, DSDataSource& source,
                                           const Surroundings& surroundings);
};

}  // namespace varnock
