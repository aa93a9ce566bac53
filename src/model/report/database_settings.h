// How a report treats its database: the part of its settings that record processing reads.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/base/types.h"

namespace varnock {

class RecordFields;
class TslvStream;

struct ReportDatabaseSettings {
    bool useIndexForSpeed = true;
    LONG convertDateTimeType = 2;  // 0 to text, 1 to a date, 2 as it is
    bool convertNullFieldToDefault = false;
    bool morePrintEngineErrorMessages = true;
    bool caseSensitiveSQLData = false;
    bool enableAsyncQuery = false;
    bool enableSelectDistinctRecords = false;
    bool browseDistinctValues = true;
    bool verifyOnEveryPrint = true;
    bool convertOtherNullsToDefault = false;
    bool verifyStoredProceduresOnFirstRefresh = false;
    // Whether the settings come from an older description of the database.
    bool converted = false;
    // Saved, but not used.
    WORD reserved[4] = {0, 0, 1, 0};

    // What the user's database options say.
    void loadDefaults();
    void fields(RecordFields& record);
    ErrorNumber save(TslvStream& stream) const;
    // Older reports have none; the settings then stay.
    ErrorNumber load(TslvStream& stream);
};

}  // namespace varnock
