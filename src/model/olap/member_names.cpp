#include "model/olap/member_names.h"

#include <charconv>
#include <cstdio>

#include "fields/definitions/database_field.h"
#include "fields/manager/field_manager.h"
#include "fields/report/field_database.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/number_text.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr TextView pathSeparator = u"\\\\";
constexpr TextView levelWord = u", Level ";
constexpr TextView longWord = u" (long)";

// As it stands in the name of a column.
CString olapSanitizeName(CString name) {
    for (const TextView unfit : {u"!", u"(", u")"}) name.replace(unfit, u"_");
    return name;
}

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
    if (path.view().starts_with(u'\\')) path = path.mid(2);
    if (path.view().starts_with(u'[')) return path;
    path.replace(pathSeparator, u"].[");
    return u"[" + path + u']';
}

CString olapNormalizeMemberName(CString name) {
    for (LONG mark = name.find(u'$'); mark > 0; mark = name.find(u'$', mark)) {
        const LONG end = name.find(u']', mark);
        if (end < 0) break;
        name.erase(mark, end - mark);
    }
    return name;
}

bool olapPathHasLevel(TextView path, LONG level) {
    LONG separators = 0;
    for (std::size_t at = path.find(u'\\'); at != TextView::npos; at = path.find(u'\\', at + 2)) ++separators;
    return separators - 1 == level;
}

CString olapKeyOfNumber(double value) {
    constexpr int digits = 15;
    char text[32];
    return fromUtf8(
        {text, std::to_chars(text, std::end(text), value, std::chars_format::general, digits).ptr});
}

CString olapKeyOfDate(int year, int month, int day) {
    char text[48];
    std::snprintf(text, sizeof text, "%04d-%02d-%02d", year, month, day);
    return fromUtf8(text);
}

CString olapBuildLevelName(const OlapLevelName& name) {
    if (name.level < 0) return name.dimension;
    CString number;
    formatLong(number, name.level);
    return name.dimension + levelWord + number + (name.isLong ? longWord : TextView());
}

std::optional<OlapLevelName> olapParseLevelName(const CString& text) {
    const LONG word = text.findNoCase(levelWord);
    if (word < 0) return std::nullopt;
    const CString rest = text.mid(word + static_cast<LONG>(levelWord.size()));
    return OlapLevelName{text.left(word), parseInteger(rest), rest.find(longWord) >= 0};
}

std::optional<LONG> olapLevelOfField(const RDFieldDefinition* field, const CString& dimension) {
    const CString column = columnNameOfLevelField(field);
    if (column.empty() || (column != dimension && column != olapSanitizeName(dimension))) return std::nullopt;
    const std::optional<OlapLevelName> name = olapParseLevelName(field->getName());
    return name ? std::optional(name->level) : std::nullopt;
}

ErrorNumber olapFindLongLevelField(RDFieldManager& manager, const RDFieldDefinition& field,
                                   RDFieldDefinition*& twin) {
    std::optional<OlapLevelName> name = olapParseLevelName(field.getName());
    if (!name) return setError(errors::notSupported);
    name->isLong = true;
    return manager.getDatabaseFieldByName(columnNameOfLevelField(&field), olapBuildLevelName(*name), twin);
}

}  // namespace varnock
