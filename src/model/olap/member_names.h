// The ways in which members and levels of a cube are named: as paths in stored selections, by the unique
// names of the cube, and by the fields of tables that hold one level each.
#pragma once

#include <optional>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDFieldDefinition;
class RDFieldManager;

// From "\\2024\\Q1" to "@2024@Q1" or "[2024].[Q1]", without the dimension's name.
CString olapPathToUniqueName(CString path, bool isOleDbForOlap);
// Without what stands between each "$" and the next "]".
CString olapNormalizeMemberName(CString name);
// Levels count from 0 in paths and in the names of tables.
bool olapPathHasLevel(TextView path, LONG level);

// The keys of members, the same in every locale: "2024", "2024-03-01", "2024-03-01 08:30:00".
CString olapKeyOfNumber(long double value);
CString olapKeyOfDate(int year, int month, int day, int seconds = 0);
CString olapKeyOfTime(int seconds);
// Of "2024/03/01 08:30:00.00", as reports read moments that they take for texts.
CString olapKeyOfDateTimeText(CString text);
// Of a date with its time; empty for other keys.
CString olapDayOfKey(const CString& key);

// "Time, Level 1", and "Time, Level 1 (long)" for the table with the captions.
struct OlapLevelName {
    CString dimension;
    // Negative for the dimension as a whole.
    LONG level = -1;
    bool isLong = false;
    // Verifying the database puts underscores into such an alias: "Time__Level_1".
    bool isRepaired = false;
};
CString olapBuildLevelName(const OlapLevelName& name);
// The text may go on with the name of a column. None when it names no level.
std::optional<OlapLevelName> olapParseLevelName(const CString& text);

// The level whose table the field is of; none for other fields and for those of other dimensions.
std::optional<LONG> olapLevelOfField(const RDFieldDefinition* field, const CString& dimension);
// Of a field that has a level: the same column of the table with the captions.
ErrorNumber olapFindLongLevelField(RDFieldManager& manager, const RDFieldDefinition& field,
                                   RDFieldDefinition*& twin);

}  // namespace varnock
