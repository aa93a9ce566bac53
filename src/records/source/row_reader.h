// The readers from which the first pass gets its records.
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
    // Returns the number of records to read, or 0 if it isn't known.
    virtual DWORD expectedCount() const noexcept { return 0; }
    // Whether all records are known to meet the record selection, which then isn't evaluated.
    virtual bool isSelectionDone() const noexcept { return false; }
    // Stores the database values that are the same for all records. `stored` is false if there were none.
    virtual ErrorNumber readConstants(DSConstantRecordBuffer&, bool& stored) {
        stored = false;
        return errors::none;
    }
    // Reads the next record's database values into the empty `record`. `got` is false after the last record.
    virtual ErrorNumber readNext(DSRecordValueBuffer& record, bool& got) = 0;
    // Reads the memos and blobs of the record that `readNext` read last.
    virtual ErrorNumber readMemos(DSRecordValueBuffer& record) = 0;
};

ErrorNumber openDatabaseReader(DBDatabaseDefinition& database, const FirstPassAnalysisObject& analysis,
                               SelectionSource& source, std::unique_ptr<RowReader>& reader);

// Makes a reader for an earlier run's saved records, sorted by `keys` and then by arrival, without formula
// values. With `widening`, which must outlive the reader, texts with one byte per character are converted to
// UTF-16.
std::unique_ptr<RowReader> makeSavedRecordsReader(SRSavedRecords& records, const DSKeyList& keys,
                                                  const ReportRecordLayout* widening = nullptr);

// Makes a reader for records in a file of the oldest format. Both arguments must outlive the reader.
std::unique_ptr<RowReader> makeOlderFileReader(SavedRecordFile& records, const ReportRecordLayout& widening);

}  // namespace varnock
