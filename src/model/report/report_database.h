// The database of a report, as the report needs it; the database definition implements it.
#pragma once

#include <memory>
#include <vector>

#include "fields/report/field_database.h"
#include "platform/memory/global_blocks.h"

namespace varnock {

class CZChunkFile;
class ReportParameterValues;
class TslvStream;
struct ReportDatabaseSettings;

// The module that reads a table.
class TableDriver {
public:
    virtual ~TableDriver() = default;

    virtual CString moduleName() const = 0;
    // Whether properties such as "Data File" say where the data is.
    virtual bool takesConnectionProperties() const = 0;
    virtual ErrorNumber getProperty(TextView name, CString& value) = 0;
    // Without the password.
    virtual ErrorNumber getConnectText(CString& text) = 0;
    // Of this table alone. An empty text leaves the rest of the connection as it is.
    virtual ErrorNumber setDataFile(const CString& path, const CString& connectText) = 0;
    virtual ErrorNumber getDriverText(CString& text) = 0;
};

class ReportTable {
public:
    virtual CString location() const = 0;
    virtual CString subLocation() const = 0;
    virtual ErrorNumber getDriver(std::unique_ptr<TableDriver>& driver) = 0;
    virtual CString dataFile() const = 0;
    virtual ErrorNumber setDataFile(const CString& path) = 0;

protected:
    ~ReportTable() = default;
};

// Reads a field's large values, row after row.
class BlobReader {
public:
    virtual ~BlobReader() = default;
    // None at the end.
    virtual ErrorNumber readNext(GlobalBlockPtr& part) = 0;
};

// Why a report is compared with its database.
enum class VerifyReason {
    request,       // columns that have gone from the database go from the report
    run,           // only tables that the settings want verified; nothing goes that the run relies on
    mainReportRun  // all tables; nothing goes that the run relies on
};

class ReportDatabase : public FieldDatabase {
public:
    virtual ~ReportDatabase() = default;

    virtual ErrorNumber save(TslvStream& stream) const = 0;
    virtual ErrorNumber load(TslvStream& stream) = 0;
    // The description that the oldest reports have, with their settings for the database.
    virtual ErrorNumber loadFromChunkFile(CZChunkFile&, ReportDatabaseSettings&) {
        return errors::notSupported;
    }
    // When the whole report is there.
    virtual ErrorNumber finishLoading() { return errors::none; }

    virtual WORD getTableCount() const { return 0; }
    // None past the end.
    virtual ReportTable* getTable(WORD) const { return nullptr; }
    // `dataFile` is a property of the connection, never a part of its text; empty for none.
    virtual ErrorNumber setTableLocation(ReportTable&, const CString& /*location*/,
                                         const CString& /*connectText*/, const CString& /*dataFile*/) {
        return errors::notSupported;
    }
    // The field's values, row after row; none when they can't be read.
    virtual std::unique_ptr<BlobReader> openBlob(RDFieldDefinition&) { return nullptr; }
    // Forgets the values with which stored procedures were added.
    virtual void removeAllParameterSets() {}
    // Brings the tables in line with the data source; userCancelled when the user doesn't want that. No
    // values for a report that isn't run.
    virtual ErrorNumber verify(bool /*silent*/, const ReportParameterValues*, VerifyReason, bool& changed) {
        changed = false;
        return errors::none;
    }
};

}  // namespace varnock
