// The machine-wide settings: typed values under keys, kept by the administrator. Only the
// registration of classes writes them.
#pragma once

#include <optional>

#include "platform/settings/settings_file.h"

namespace varnock::registry {

using Value = SettingsFile::Value;

// Where the product's own values stand.
inline constexpr TextView productKey = u"SOFTWARE\\Quillmark\\9.0\\Varnock Reports";

// Where classes are entered, by their names and under "CLSID" by their ids.
inline constexpr TextView classesKey = u"SOFTWARE\\Classes\\";

// Keys are separated by backslashes; keys and names ignore case. A key's default value has the empty name.
std::optional<Value> value(TextView key, TextView name);
// Only a value of the asked type.
std::optional<CString> text(TextView key, TextView name);
std::optional<DWORD> number(TextView key, TextView name);

// False when values may stand in the file that this user can't read.
bool isReadable();
// False when the file can't be written.
bool setValue(TextView key, TextView name, const Value& value);
// With all keys below it.
bool removeKey(TextView key);

// The product's "CommonFiles" folder as a native path, or empty.
std::string commonFilesFolder();

// The file that holds the values; empty brings the machine's own back.
void setFile(TextView path);

}  // namespace varnock::registry
