// Reads and sets the locations of the tables in a report's database.
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// The module of a driver that reads files directly, without a connection.
constexpr TextView fileDriver = u"qvdb_p7bbtrv.dll";
constexpr TextView dataFile = u"Data File";

bool isFileDriver(const TableDriver& driver) {
    return compareStringsNoCase(driver.moduleName(), fileDriver) == 0;
}

}  // namespace

ErrorNumber RDReportDefinition::setTableLocation(WORD index, const CString& location,
                                                 const CString& connectText, const CString& subLocation) {
    ReportTable* table = database_ ? database_->getTable(index) : nullptr;
    if (!table) return setError(errors::notSupported);
    const CString oldLocation = table->location();
    const CString oldSubLocation = table->subLocation();
    const bool isRelocation = !oldLocation.empty() || !oldSubLocation.empty();
    std::unique_ptr<TableDriver> driver;
    if (ErrorNumber error = table->getDriver(driver)) return error;
    if (isFileDriver(*driver)) return table->setDataFile(location);

    const bool keepsSubLocation = subLocation.empty() || subLocation == oldSubLocation;
    if (isRelocation && keepsSubLocation && driver->takesConnectionProperties()) {
        if (ErrorNumber error = driver->setDataFile(location, connectText)) return error;
    } else {
        const CString& present = oldSubLocation.empty() ? oldLocation : oldSubLocation;
        // Whether `location` names the table itself, and not a file that contains the table.
        const bool isNamed = !location.empty() && (subLocation.empty() || oldLocation == oldSubLocation);
        const CString& wanted = !keepsSubLocation ? subLocation : isNamed ? location : present;
        // Passes the path separately from the connect text, because it may contain any character.
        const ErrorNumber error =
            database_->setTableLocation(*table, wanted, connectText, isRelocation ? location : CString());
        if (error) return error;
    }
    setModified();
    return errors::none;
}

bool RDReportDefinition::getTableLocation(WORD index, TableLocation& result) const {
    ReportTable* table = database_ ? database_->getTable(index) : nullptr;
    if (!table) return false;
    result.location = table->location();
    result.subLocation = table->subLocation();
    std::unique_ptr<TableDriver> driver;
    if (table->getDriver(driver)) return false;
    if (endsWith(driver->moduleName(), u"DAO.dll")) {
        const bool found = !driver->getProperty(dataFile, result.location) ||
                           !driver->getProperty(u"Database Name", result.location) ||
                           !driver->getDriverText(result.location);
        if (!found) result.location = table->location();
    } else if (isFileDriver(*driver)) {
        result.location = table->dataFile();
    }
    return !driver->getConnectText(result.connectText);
}

}  // namespace varnock
