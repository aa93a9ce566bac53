/*
 * Fills the report's database settings from the user's options and moves them to and from a
 * stream. One list of fields serves both directions, so its order and widths are the stored format
 * and must not change for existing reports.
 */
#include "model/report/database_settings.h"

#include "foundation/records/record_fields.h"
#include "model/settings/database_options.h"

namespace varnock {

namespace {

constexpr RecordKind settingsRecord{.tag = 352};

}  // namespace

void ReportDatabaseSettings::loadDefaults() {
    // Settings without an assignment here keep their current values, among them
    // `enableSelectDistinctRecords`, `converted` and the reserved words.
    const DatabaseOptionSettings& options = getDatabaseOptions();
    useIndexForSpeed = options.indexSpeed;
    convertDateTimeType = 2;
    convertNullFieldToDefault = options.convertDatabaseNullToDefault;
    caseSensitiveSQLData = options.caseSensitiveSQLData;
    enableAsyncQuery = options.doAsyncQuery;
    browseDistinctValues = options.browseDistinct;
    verifyOnEveryPrint = options.verifyOnFirstRefresh;
    convertOtherNullsToDefault = options.convertOtherNullsToDefault;
    verifyStoredProceduresOnFirstRefresh = options.verifyStoredProceduresOnFirstRefresh;
}

void ReportDatabaseSettings::fields(RecordFields& record) {
    record.int16(useIndexForSpeed);
    record.int32(convertDateTimeType);
    record.int16(convertNullFieldToDefault);
    record.int16(morePrintEngineErrorMessages);
    // On loading, the second value replaces the first.
    record.int16(morePrintEngineErrorMessages);  // stored twice
    record.int16(reserved[0]);
    record.int16(caseSensitiveSQLData);
    record.int16(reserved[1]);
    record.int16(reserved[2]);
    record.int16(reserved[3]);
    record.int16(enableAsyncQuery);
    record.int16(enableSelectDistinctRecords);
    record.int16(browseDistinctValues);
    record.int16(verifyOnEveryPrint);
    // Gives values to the fields at the end, which a shorter record may lack. If such a record
    // stops after a true `verifyOnEveryPrint`, stored procedures are verified on first refresh
    // too, while the other two settings are false.
    if (record.loading()) {
        convertOtherNullsToDefault = converted = false;
        verifyStoredProceduresOnFirstRefresh = verifyOnEveryPrint;
    }
    record.whileBytesRemain();
    record.int16(convertOtherNullsToDefault);
    record.int16(verifyStoredProceduresOnFirstRefresh);
    record.int16(converted);
}

ErrorNumber ReportDatabaseSettings::save(TslvStream& stream) const {
    return saveRecord(stream, settingsRecord, *this);
}

ErrorNumber ReportDatabaseSettings::load(TslvStream& stream) {
    const ErrorNumber error = loadRecord(stream, settingsRecord, *this);
    // A missing record counts as success, but other errors reach the caller.
    return error == errors::recordNotFound ? errors::none : error;
}

}  // namespace varnock
