// The machine-wide settings: typed values under keys, maintained by the administrator. Only the registration
// of classes writes them.
#pragma once

#include <optional>

#include "platform/settings/settings_file.h"

namespace varnock::registry {

using Value = SettingsFile::Value;

// The key of the product's own values.
inline constexpr TextView productKey = u"SOFTWARE\\Quillmark\\9.0\\Varnock Reports";

// The prefix of the keys of registered classes. Each class has a key with its name, and one with its id below
// "CLSID".
inline constexpr TextView classesKey = u"SOFTWARE\\Classes\\";

// Returns a value, or none. Keys are separated by backslashes; keys and names ignore case. A key's default
// value has an empty name.
std::optional<Value> value(TextView key, TextView name);
// Returns none if the value has another type.
std::optional<CString> text(TextView key, TextView name);
std::optional<DWORD> number(TextView key, TextView name);

// Returns false if the registry's file exists but this user can't read it.
bool isReadable();
// Returns false if the registry's file can't be written.
bool setValue(TextView key, TextView name, const Value& value);
// Removes a key and all keys below it.
bool removeKey(TextView key);

// The product's "CommonFiles" folder as a native path, or empty.
std::string commonFilesFolder();

// Sets the file that stores the values. An empty path restores the machine's own file.
void setFile(TextView path);

}  // namespace varnock::registry
