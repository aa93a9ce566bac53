#include "model/settings/setting_readers.h"

#include <cstdlib>

#include "platform/text/code_page.h"

namespace varnock {

CString SettingReader::text(TextView name, const CString& usual) const {
    return getAppProfileString(key_, name, readAppRegistryValue(key_, name, usual));
}

LONG SettingReader::number(TextView name, LONG usual) const {
    const DWORD machine = readAppRegistryDword(key_, name, static_cast<DWORD>(usual));
    return getAppProfileInt(key_, name, static_cast<LONG>(machine));
}

DWORD SettingReader::numberText(TextView name, DWORD usual) const {
    const std::string digits = toUtf8(text(name));
    char* end = nullptr;
    const unsigned long number = std::strtoul(digits.c_str(), &end, 0);
    return end == digits.c_str() ? usual : static_cast<DWORD>(number);
}

bool SettingReader::yesNo(TextView name, bool usual) const {
    const CString answer = text(name, usual ? u"Yes" : u"No");
    return answer == u"Yes" || (answer != u"No" && usual);
}

}  // namespace varnock
