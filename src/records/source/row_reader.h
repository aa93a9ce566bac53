// Where the first pass gets its records from.
#pragma once

#include <memory>

#include "rows/buffers/record_value_buffer.h"

namespace varnock {

class DBDatabaseDefinition;
class DSConstantRecordBuffer;
class DSKeyList;
class FirstPassAnalysisObject;
class ReportRecordLayout;
class SRSavedRecords;
class SavedRecordFile;
class SelectionSource;

class RowReader {
public:
    enum class Origin { database, savedRecords };

    virtual ~RowReader() = default;

    virtual Origin origin() const noexcept = 0;
    // 0 where that isn't known.
    virtual DWORD expectedCount() const noexcept { return 0; }
    // All its records pass the selection formulas.
    virtual bool isSelectionDone() const noexcept { return false; }
    // Stores the database's values that all records share. False when there are none to store.
    virtual ErrorNumber readConstants(DSConstantRecordBuffer&, bool& stored) {
        stored = false;
        return errors::none;
    }
    // Fills the database image of a record that has just begun. `got` is false after the last one.
    virtual ErrorNumber readNext(DSRecordValueBuffer& record, bool& got) = 0;
    // The memos and blobs of the record that was read last.
    virtual ErrorNumber readMemos(DSRecordValueBuffer& record) = 0;
};

// Opens the query that the analysis has for the source.
ErrorNumber openDatabaseReader(DBDatabaseDefinition& database, const FirstPassAnalysisObject& analysis,
                               SelectionSource& source, std::unique_ptr<RowReader>& reader);

// The finished records of an earlier run, by `keys` and then in the order in which they came from the
// database. Their formula images are left behind. With a widening, which outlives the reader, their texts
// have a byte for each character.
std::unique_ptr<RowReader> makeSavedRecordsReader(SRSavedRecords& records, const DSKeyList& keys,
                                                  const ReportRecordLayout* widening = nullptr);

// The records that the oldest reports keep in files of their own. Both arguments outlive the reader.
std::unique_ptr<RowReader> makeOlderFileReader(SavedRecordFile& records, const ReportRecordLayout& widening);

}  // namespace varnock
