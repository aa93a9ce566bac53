#include "database/tables/table_aliases.h"

#include "database/engine/engine_properties.h"
#include "foundation/settings/app_settings.h"

namespace varnock {

CString makeValidAlias(TextView alias) {
    CString invalid = readAppRegistryValue(u"Database", u"InvalidAliasCharList", {});
    if (invalid.empty()) invalid = u" !\"#$%&()*+,-./:<>@\\^`{|}~";
    invalid += u"\t\n\r";
    CString valid;
    for (const char16_t c : alias) valid += invalid.find(c) >= 0 ? u'_' : c;
    return valid;
}

bool isValidAlias(TextView alias) {
    return !alias.empty() && makeValidAlias(alias) == alias;
}

bool isSameAlias(TextView a, TextView b) noexcept {
    return isSameEngineName(trimmed(a), trimmed(b));
}

}  // namespace varnock
