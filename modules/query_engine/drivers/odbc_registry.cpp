#include "query_engine/drivers/odbc_registry.h"

#include <odbcinst.h>
#include <pwd.h>
#include <unistd.h>
#undef BOOL

#include <filesystem>

#include "platform/text/code_page.h"

namespace varnock::engine {

namespace {

CString odbcProfileText(TextView section, TextView entry, const char* file) {
    char text[1024] = {};
    if (!section.empty())
        SQLGetPrivateProfileString(toUtf8(section).c_str(), toUtf8(entry).c_str(), "", text, sizeof text - 1,
                                   file);
    return fromUtf8(text);
}

// Returns the user's own file of data sources if it has this one, and the process can read the file, but not
// write to it. Otherwise returns an empty text.
std::string readOnlyFileWith(TextView source) {
    const char* named = std::getenv("ODBCINI");
    std::string file = named ? named : "";
    if (file.empty()) {
        // Ignores the variable HOME, like the driver manager.
        passwd entry;
        passwd* user = nullptr;
        char text[4096];
        getpwuid_r(getuid(), &entry, text, sizeof text, &user);
        file = std::string(user ? user->pw_dir : "/home") + "/.odbc.ini";
    }
    if (eaccess(file.c_str(), R_OK) != 0 || eaccess(file.c_str(), W_OK) == 0) return {};
    file = std::filesystem::absolute(file);
    return odbcProfileText(source, u"Driver", file.c_str()).empty() ? std::string() : file;
}

}  // namespace

CString odbcSourceEntry(TextView source, TextView entry) {
    const std::string file = readOnlyFileWith(source);
    return odbcProfileText(source, entry, file.empty() ? "odbc.ini" : file.c_str());
}

std::vector<Setting> entriesHiddenFromDriver(TextView source) {
    std::vector<Setting> entries;
    const std::string file = readOnlyFileWith(source);
    if (file.empty()) return entries;
    char names[16384] = {};
    SQLGetPrivateProfileString(toUtf8(source).c_str(), nullptr, "", names, sizeof names - 1, file.c_str());
    for (const char* name = names; *name; name += std::strlen(name) + 1) {
        const CString entry = fromUtf8(name);
        entries.push_back({entry, odbcProfileText(source, entry, file.c_str())});
    }
    return entries;
}

OdbcDriverEntry findOdbcDriver(const Settings& settings) {
    const Setting* driver = settings.driver();
    const CString name = driver ? driver->value : odbcSourceEntry(settings.source, u"Driver");
    // Tries "Driver64" first, like the driver manager.
    for (const TextView entry : {u"Driver64", u"Driver"}) {
        if (const CString file = odbcProfileText(name, entry, "odbcinst.ini"); !file.empty())
            return {name, file, true};
    }
    return {name, name};
}

}  // namespace varnock::engine
