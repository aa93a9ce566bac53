// The interface through which a report uses its database. The database definition implements it.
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
    // Returns the connect text without the password.
    virtual ErrorNumber getConnectText(CString& text) = 0;
    // Changes the data file of this table alone. If `connectText` is empty, the rest of the connection stays
    // as it is.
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
    // Sets `part` to null at the end.
    virtual ErrorNumber readNext(GlobalBlockPtr& part) = 0;
};

// Why a report is compared with its database.
enum class VerifyReason {
    request,       // deletes columns from the report that the database no longer has
    run,           // verifies only tables that the settings ask for; fails if a needed column is missing
    mainReportRun  // verifies all tables; fails if a needed column is missing
};

class ReportDatabase : public FieldDatabase {
public:
    virtual ~ReportDatabase() = default;

    virtual ErrorNumber save(TslvStream& stream) const = 0;
    virtual ErrorNumber load(TslvStream& stream) = 0;
    // Loads the database description and the database settings of the oldest reports.
    virtual ErrorNumber loadFromChunkFile(CZChunkFile&, ReportDatabaseSettings&) {
        return errors::notSupported;
    }
    // Called once the whole report is loaded.
    virtual ErrorNumber finishLoading() { return errors::none; }

    virtual WORD getTableCount() const { return 0; }
    // None past the end.
    virtual ReportTable* getTable(WORD) const { return nullptr; }
    // `dataFile` is set as a property of the connection, never as part of its text. It may be empty.
    virtual ErrorNumber setTableLocation(ReportTable&, const CString& /*location*/,
                                         const CString& /*connectText*/, const CString& /*dataFile*/) {
        return errors::notSupported;
    }
    // Returns a reader for the field's values, row after row, or null if they can't be read.
    virtual std::unique_ptr<BlobReader> openBlob(RDFieldDefinition&) { return nullptr; }
    // Drops the parameter values that were given when stored procedures were added.
    virtual void removeAllParameterSets() {}
    // Adapts the tables to the data source. Fails with userCancelled if the user refuses. The parameter
    // values are null if the report isn't run.
    virtual ErrorNumber verify(bool /*silent*/, const ReportParameterValues*, VerifyReason, bool& changed) {
        changed = false;
        return errors::none;
    }
};

}  // namespace varnock
