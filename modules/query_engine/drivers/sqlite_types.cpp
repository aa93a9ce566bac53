#include "query_engine/drivers/sqlite_types.h"

#include <sqlite3.h>

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

std::optional<QEField> fieldDeclaredAs(const CString& declared) {
    // The first of these words that the declaration contains decides.
    constexpr std::pair<TextView, ValueType> types[] = {
        {u"bool", ValueType::boolean},       {u"datetime", ValueType::dateTime},
        {u"timestamp", ValueType::dateTime}, {u"date", ValueType::date},
        {u"time", ValueType::time},          {u"money", ValueType::currency},
        {u"currency", ValueType::currency},  {u"clob", ValueType::persistentMemo},
        {u"char", ValueType::string},        {u"text", ValueType::string},
        {u"blob", ValueType::blob},          {u"int", ValueType::number},
        {u"real", ValueType::number},        {u"floa", ValueType::number},
        {u"doub", ValueType::number},        {u"dec", ValueType::number},
        {u"num", ValueType::number},
    };
    const auto* found =
        std::ranges::find_if(types, [&](const auto& type) { return declared.find(type.first) >= 0; });
    if (found == std::end(types)) return {};
    QEField field = fieldOfType(found->second);
    field.nativeType = declared;
    return field;
}

ValueType typeOfSqliteValue(int storageClass) {
    if (storageClass == SQLITE_TEXT) return ValueType::string;
    return storageClass == SQLITE_BLOB ? ValueType::blob : ValueType::number;
}

std::u16string formOfMoment(TextView text, ValueType type) {
    const TextView moment = type == ValueType::date   ? u"0000-00-00"
                            : type == ValueType::time ? u"00:00:00"
                                                      : u"0000-00-00 00:00:00";
    if (text.size() < moment.size() || text.find_first_of(u"*?[") != TextView::npos) return {};
    std::u16string form;
    for (std::size_t i = 0; i < moment.size(); ++i) {
        const bool isDigit = moment[i] == u'0';
        const bool isAlike =
            isDigit ? isAsciiDigit(text[i]) : text[i] == moment[i] || (text[i] == u'T' && moment[i] == u' ');
        if (!isAlike) return {};
        form += isDigit ? TextView(u"[0-9]") : text.substr(i, 1);
    }
    return form.append(text.substr(moment.size()));
}

}  // namespace varnock::engine
