#include "platform/settings/profile.h"

#include <cstdlib>

#include "platform/files/native_path.h"
#include "platform/settings/settings_file.h"
#include "platform/text/code_page.h"

namespace varnock::profile {

namespace {

std::string ownPath() {
    const char* folder = std::getenv("XDG_CONFIG_HOME");
    if (folder && *folder == '/') return std::string(folder) + "/varnock/profile.ini";
    const char* home = std::getenv("HOME");
    return home && *home == '/' ? std::string(home) + "/.config/varnock/profile.ini" : std::string();
}

SettingsFile& settings() {
    static auto* file = new SettingsFile(ownPath());
    return *file;
}

}  // namespace

std::optional<CString> text(TextView section, TextView entry) {
    const std::optional<SettingsFile::Value> found = settings().value(section, entry);
    if (!found) return {};
    if (const auto* number = std::get_if<DWORD>(&*found)) return fromUtf8(std::to_string(*number));
    return std::get<CString>(*found);
}

std::vector<CString> entries(TextView section) {
    return settings().names(section);
}

bool write(TextView section, std::optional<TextView> entry, std::optional<TextView> text) {
    std::optional<SettingsFile::Value> value;
    if (text) value = CString(*text);
    return settings().write(section, entry, value);
}

void setFile(TextView path) {
    settings().setPath(nativePath(path));
}

}  // namespace varnock::profile
