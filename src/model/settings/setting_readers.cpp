#include "model/settings/setting_readers.h"

#include <cstdlib>

#include "platform/text/code_page.h"

namespace varnock {

CString SettingReader::text(TextView name, const CString& defaultValue) const {
    return getAppProfileString(key_, name, readAppRegistryValue(key_, name, defaultValue));
}

LONG SettingReader::number(TextView name, LONG defaultValue) const {
    const DWORD machine = readAppRegistryDword(key_, name, static_cast<DWORD>(defaultValue));
    return getAppProfileInt(key_, name, static_cast<LONG>(machine));
}

DWORD SettingReader::numberText(TextView name, DWORD defaultValue) const {
    const std::string digits = toUtf8(text(name));
    char* end = nullptr;
    const unsigned long number = std::strtoul(digits.c_str(), &end, 0);
    return end == digits.c_str() ? defaultValue : static_cast<DWORD>(number);
}

bool SettingReader::yesNo(TextView name, bool defaultValue) const {
    const CString answer = text(name, defaultValue ? u"Yes" : u"No");
    return answer == u"Yes" || (answer != u"No" && defaultValue);
}

}  // namespace varnock
