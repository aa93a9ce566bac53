// Settings of the application: the machine's values give defaults that the user's profile may override.
#pragma once

#include <optional>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

// "SOFTWARE\registry key\profile name\sub-key"; false without an application object that names both.
bool buildAppRegistryKeyPath(TextView subKey, CString& path);
CString readAppRegistryValue(TextView subKey, TextView name, const CString& defaultText);
DWORD readAppRegistryDword(TextView subKey, TextView name, DWORD defaultValue);

CString getAppProfileString(TextView section, TextView entry, const CString& defaultText);
LONG getAppProfileInt(TextView section, TextView entry, LONG defaultValue);
// Without an entry the section is removed, without a text the entry.
bool writeAppProfileString(TextView section, std::optional<TextView> entry, std::optional<TextView> text);
// Settings that belong to no application, such as the printers ("devices").
CString getProfileStringLocked(TextView section, TextView key, TextView defaultText = {});

// What the installation keeps for all its programs. notSupported where there is no such value; one that isn't
// a text leaves the text as it is.
ErrorNumber readProductRegistryString(TextView name, CString& text);
// The folder of the modules that the programs share.
ErrorNumber readCommonFilesPath(CString& path);

// The language number that a host announces for its user interface; 0 for none.
LANGID getDesignerLanguageAtom();

}  // namespace varnock
