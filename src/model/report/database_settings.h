// The report's settings for its database, which record processing uses.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/base/types.h"

namespace varnock {

class RecordFields;
class TslvStream;

struct ReportDatabaseSettings {
    bool useIndexForSpeed = true;
    LONG convertDateTimeType = 2;  // 0 converts to text, 1 to a date, 2 not at all
    bool convertNullFieldToDefault = false;
    bool morePrintEngineErrorMessages = true;
    bool caseSensitiveSQLData = false;
    bool enableAsyncQuery = false;
    bool enableSelectDistinctRecords = false;
    bool browseDistinctValues = true;
    bool verifyOnEveryPrint = true;
    bool convertOtherNullsToDefault = false;
    bool verifyStoredProceduresOnFirstRefresh = false;
    // Whether the settings were converted from the database description of an older report.
    bool converted = false;
    // Saved, but not used.
    WORD reserved[4] = {0, 0, 1, 0};

    // Takes the values from the user's database options.
    void loadDefaults();
    void fields(RecordFields& record);
    ErrorNumber save(TslvStream& stream) const;
    // Keeps the current settings if an older report has none.
    ErrorNumber load(TslvStream& stream);
};

}  // namespace varnock
