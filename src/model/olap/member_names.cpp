/*
 * Translates member paths, member names and level names between their spellings, and builds keys
 * for members from numbers, dates and texts. The functions keep no state and change only their own
 * copies of a text. Level names go through olapParseLevelName and olapBuildLevelName, which share
 * one set of words, so olapFindLongLevelField can turn a name into that of the caption table by
 * setting one flag. The key functions have to agree on one form, since a date can arrive as
 * numbers or as text.
 */
#include "model/olap/member_names.h"

#include <charconv>
#include <cmath>
#include <cstdio>
#include <string>

#include "fields/definitions/database_field.h"
#include "fields/manager/field_manager.h"
#include "fields/report/field_database.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/number_text.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr TextView pathSeparator = u"\\\\";

struct LevelWords {
    TextView level;
    TextView ofLongNames;
};
// In the repaired spelling, an underscore replaces the comma, the spaces and the parentheses, so
// ", Level " becomes "__Level_" and " (long)" becomes "__long_".
constexpr LevelWords levelWordsOf(bool isRepaired) {
    return isRepaired ? LevelWords{u"__Level_", u"__long_"} : LevelWords{u", Level ", u" (long)"};
}

// Returns the name as written in column names.
CString olapSanitizeName(CString name) {
    for (const TextView unfit : {u"!", u"(", u")"}) name.replace(unfit, u"_");
    return name;
}

// An empty result means that the field isn't a database field or has no column; olapLevelOfField
// takes it as no match.
CString columnNameOfLevelField(const RDFieldDefinition* field) {
    const auto* ofTable = objectCast<const RDDatabaseFieldDefinition>(field);
    return ofTable && ofTable->getColumn() ? ofTable->getColumn()->columnName() : CString();
}

}  // namespace

CString olapPathToUniqueName(CString path, bool isOleDbForOlap) {
    if (!isOleDbForOlap) {
        path.replace(pathSeparator, u"@");
        return path;
    }
    // If the leading separator stayed, "\\2024\\Q1" would become "[].[2024].[Q1]". A path that now
    // starts with "[" already has the form of a unique name and is returned as it is.
    if (path.view().starts_with(u'\\')) path = path.mid(2);
    if (path.view().starts_with(u'[')) return path;
    path.replace(pathSeparator, u"].[");
    return u"[" + path + u']';
}

CString olapNormalizeMemberName(CString name) {
    // After an erase the "]" stands at `mark`, so the search goes on from there. A "$" with no "]"
    // after it ends the loop and stays.
    for (LONG mark = name.find(u'$'); mark > 0; mark = name.find(u'$', mark)) {
        const LONG end = name.find(u']', mark);
        if (end < 0) break;
        name.erase(mark, end - mark);
    }
    return name;
}

bool olapPathHasLevel(TextView path, LONG level) {
    LONG separators = 0;
    // A separator has two characters, hence the step of 2. "\\2024\\Q1" has two separators and so
    // leads to level 1.
    for (std::size_t at = path.find(u'\\'); at != TextView::npos; at = path.find(u'\\', at + 2)) ++separators;
    return separators - 1 == level;
}

CString olapKeyOfNumber(long double value) {
    // Fifteen digits hide the rounding of a double: 0.1 + 0.2 gives "0.3". From 1e15 on they could
    // cost digits and bring in an exponent, so such values are written as whole numbers, up to the
    // limit of what llround can return.
    constexpr int digits = 15;
    // Writes all digits of large whole numbers, as in keys from a column of integers.
    if (std::abs(value) >= 1e15L && std::abs(value) < 0x1p63L)
        return fromUtf8(std::to_string(std::llround(value)));
    char text[32];
    const auto number = static_cast<double>(value);
    return fromUtf8(
        {text, std::to_chars(text, std::end(text), number, std::chars_format::general, digits).ptr});
}

// Leaves out midnight, because a report may read a column of dates with times as dates.
CString olapKeyOfDate(int year, int month, int day, int seconds) {
    char text[48];
    std::snprintf(text, sizeof text, "%04d-%02d-%02d", year, month, day);
    return seconds > 0 ? fromUtf8(text) + u' ' + olapKeyOfTime(seconds) : fromUtf8(text);
}

CString olapKeyOfTime(int seconds) {
    char text[48];
    std::snprintf(text, sizeof text, "%02d:%02d:%02d", seconds / 3600, seconds / 60 % 60, seconds % 60);
    return fromUtf8(text);
}

constexpr LONG dayLength = 10, momentLength = 19;

// "2024/03/01 00:00:00.00" is cut to 19 characters and then to "2024-03-01", the key that
// olapKeyOfDate builds for midnight.
CString olapKeyOfDateTimeText(CString text) {
    text.replace(u"/", u"-");
    const CString key = text.left(momentLength);
    return key.mid(dayLength) == u" 00:00:00" ? key.left(dayLength) : key;
}

CString olapDayOfKey(const CString& key) {
    return key.length() == momentLength && key.find(u' ') == dayLength ? key.left(dayLength) : CString();
}

CString olapBuildLevelName(const OlapLevelName& name) {
    if (name.level < 0) return name.dimension;
    CString number;
    formatLong(number, name.level);
    const LevelWords words = levelWordsOf(name.isRepaired);
    return name.dimension + words.level + number + (name.isLong ? words.ofLongNames : TextView());
}

std::optional<OlapLevelName> olapParseLevelName(const CString& text) {
    for (const bool isRepaired : {false, true}) {
        const LevelWords words = levelWordsOf(isRepaired);
        // The plain spelling is tried first. "Time__Level_1__long_" matches in the second pass,
        // with "Time" as the dimension and "__long_" found in the rest.
        const LONG at = text.findNoCase(words.level);
        if (at < 0) continue;
        const CString rest = text.mid(at + static_cast<LONG>(words.level.size()));
        return OlapLevelName{text.left(at), parseInteger(rest), rest.find(words.ofLongNames) >= 0,
                             isRepaired};
    }
    return std::nullopt;
}

std::optional<LONG> olapLevelOfField(const RDFieldDefinition* field, const CString& dimension) {
    const CString column = columnNameOfLevelField(field);
    // Without the check for an empty column, an empty dimension name would match fields that have
    // no column. A column may also have the sanitized name: "Sales _net_" for "Sales (net)".
    if (column.empty() || (column != dimension && column != olapSanitizeName(dimension))) return std::nullopt;
    const std::optional<OlapLevelName> name = olapParseLevelName(field->getName());
    return name ? std::optional(name->level) : std::nullopt;
}

ErrorNumber olapFindLongLevelField(RDFieldManager& manager, const RDFieldDefinition& field,
                                   RDFieldDefinition*& twin) {
    std::optional<OlapLevelName> name = olapParseLevelName(field.getName());
    if (!name) return setError(errors::notSupported);
    name->isLong = true;
    // The twin is looked up under the same column name; just the table's name changes, and it
    // keeps its plain or repaired spelling.
    return manager.getDatabaseFieldByName(columnNameOfLevelField(&field), olapBuildLevelName(*name), twin);
}

}  // namespace varnock
