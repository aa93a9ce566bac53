#include "database/tables/table_aliases.h"

#include "database/engine/engine_properties.h"
#include "fields/report/field_database.h"
#include "foundation/settings/app_settings.h"

namespace varnock {

namespace {

constexpr TextView endsOfNames = u".}\n\r";

bool beginsLikeOtherField(TextView alias) {
    return !alias.empty() && otherFieldPrefixes.find(alias[0]) != TextView::npos;
}

}  // namespace

CString makeValidAlias(TextView alias) {
    CString invalid = readAppRegistryValue(u"Database", u"InvalidAliasCharList", {});
    if (invalid.empty()) invalid = u" !\"#$%&()*+,-./:<>@\\^`{|}~";
    invalid += u'\t';
    invalid += endsOfNames;
    CString valid;
    for (const char16_t c : alias) valid += invalid.find(c) >= 0 ? u'_' : c;
    return beginsLikeOtherField(valid) ? u"_" + valid.mid(1) : valid;
}

bool canFormulasName(TextView alias) {
    return alias.find_first_of(endsOfNames) == TextView::npos && !beginsLikeOtherField(alias);
}

bool isValidAlias(TextView alias) {
    return !alias.empty() && makeValidAlias(alias) == alias;
}

bool isSameAlias(TextView a, TextView b) noexcept {
    return isSameEngineName(trimmed(a), trimmed(b));
}

}  // namespace varnock
