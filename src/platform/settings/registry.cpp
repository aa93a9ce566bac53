#include "platform/settings/registry.h"

#include "platform/files/native_path.h"

namespace varnock::registry {

namespace {

SettingsFile& settings() {
    static auto* file = new SettingsFile("/etc/varnock/registry.ini");
    return *file;
}

template <class T>
std::optional<T> valueOfType(TextView key, TextView name) {
    const std::optional<Value> found = value(key, name);
    const T* wanted = found ? std::get_if<T>(&*found) : nullptr;
    return wanted ? std::optional<T>(*wanted) : std::nullopt;
}

}  // namespace

std::optional<Value> value(TextView key, TextView name) {
    return settings().value(key, name);
}

std::optional<CString> text(TextView key, TextView name) {
    return valueOfType<CString>(key, name);
}

std::optional<DWORD> number(TextView key, TextView name) {
    return valueOfType<DWORD>(key, name);
}

bool isReadable() {
    return settings().isReadable();
}

bool setValue(TextView key, TextView name, const Value& value) {
    return settings().write(key, name, value);
}

bool removeKey(TextView key) {
    return settings().write(key, {}, {});
}

std::string commonFilesFolder() {
    return settings().narrowText(productKey, u"CommonFiles").value_or(std::string());
}

void setFile(TextView path) {
    settings().setPath(nativePath(path));
}

}  // namespace varnock::registry
