// Settings of the application: the machine's values give defaults that the user's profile may override.
#pragma once

#include <optional>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

// Returns "SOFTWARE\registry key\profile name\sub-key". False without an application object, or if its
// registry key or profile name is empty.
bool buildAppRegistryKeyPath(TextView subKey, CString& path);
CString readAppRegistryValue(TextView subKey, TextView name, const CString& defaultText);
DWORD readAppRegistryDword(TextView subKey, TextView name, DWORD defaultValue);

CString getAppProfileString(TextView section, TextView entry, const CString& defaultText);
LONG getAppProfileInt(TextView section, TextView entry, LONG defaultValue);
// Without an entry, deletes the section; without a text, deletes the entry.
bool writeAppProfileString(TextView section, std::optional<TextView> entry, std::optional<TextView> text);
// Reads a setting that belongs to no application, such as the printers ("devices").
CString getProfileStringLocked(TextView section, TextView key, TextView defaultText = {});

// Reads a setting that all programs of the installation share. Fails with notSupported if there is none; if
// it isn't a text, leaves `text` unchanged.
ErrorNumber readProductRegistryString(TextView name, CString& text);
// Returns the folder of the modules that the programs share.
ErrorNumber readCommonFilesPath(CString& path);

// Returns the number of the language that a host announces for its user interface, or 0.
LANGID getDesignerLanguageAtom();

}  // namespace varnock
