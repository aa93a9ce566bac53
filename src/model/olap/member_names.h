// The names of a cube's members and levels: paths in stored selections, unique names in the cube, and fields
// of tables that contain one level each.
#pragma once

#include <optional>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDFieldDefinition;
class RDFieldManager;

// Turns "\\2024\\Q1" into "@2024@Q1" or "[2024].[Q1]", without the dimension's name.
CString olapPathToUniqueName(CString path, bool isOleDbForOlap);
// Removes each "$" and the text up to the next "]": "[a$1].[b$22]" becomes "[a].[b]".
CString olapNormalizeMemberName(CString name);
// Whether the path leads to the level. Levels count from 0 in paths and in the names of tables.
bool olapPathHasLevel(TextView path, LONG level);

// Return the keys of members, which don't depend on the locale: "2024", "2024-03-01", "2024-03-01 08:30:00".
CString olapKeyOfNumber(long double value);
CString olapKeyOfDate(int year, int month, int day, int seconds = 0);
CString olapKeyOfTime(int seconds);
// Returns the key for a text such as "2024/03/01 08:30:00.00". Reports that read dates with times as texts
// get them in this form.
CString olapKeyOfDateTimeText(CString text);
// Returns the day in the key of a date with a time; empty for other keys.
CString olapDayOfKey(const CString& key);

// The name of a level's table: "Time, Level 1", or "Time, Level 1 (long)" for the table with the captions.
struct OlapLevelName {
    CString dimension;
    // Negative for the whole dimension.
    LONG level = -1;
    bool isLong = false;
    // Whether the name has underscores, as after verifying the database: "Time__Level_1".
    bool isRepaired = false;
};
CString olapBuildLevelName(const OlapLevelName& name);
// Parses a name, which may be followed by the name of a column. None if the text doesn't name a level.
std::optional<OlapLevelName> olapParseLevelName(const CString& text);

// Returns the level whose table has the field; none for other fields, and for other dimensions.
std::optional<LONG> olapLevelOfField(const RDFieldDefinition* field, const CString& dimension);
// Finds the field with the captions for `field`, which must be a column of a level's table. Captions are in a
// table of their own (see `OlapLevelName`).
ErrorNumber olapFindLongLevelField(RDFieldManager& manager, const RDFieldDefinition& field,
                                   RDFieldDefinition*& twin);

}  // namespace varnock
