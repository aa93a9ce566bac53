#include "query_engine/drivers/odbc_registry.h"

#include <odbcinst.h>
#include <pwd.h>
#include <unistd.h>
#undef BOOL

#include "platform/text/code_page.h"

namespace varnock::engine {

namespace {

// Returns the user's own file of data sources if the process can read it, but not write to it. The driver
// manager finds data sources there, but drivers don't find their settings.
std::string readOnlyUserFile() {
    const char* named = std::getenv("ODBCINI");
    std::string file = named ? named : "";
    if (file.empty()) {
        passwd entry;
        passwd* user = nullptr;
        char text[4096];
        getpwuid_r(getuid(), &entry, text, sizeof text, &user);
        file = std::string(user ? user->pw_dir : "/home") + "/.odbc.ini";
    }
    return eaccess(file.c_str(), R_OK) == 0 && eaccess(file.c_str(), W_OK) != 0 ? file : "";
}

CString odbcProfileText(TextView section, TextView entry, const char* file) {
    char text[1024] = {};
    if (!section.empty())
        SQLGetPrivateProfileString(toUtf8(section).c_str(), toUtf8(entry).c_str(), "", text, sizeof text - 1,
                                   file);
    return fromUtf8(text);
}

}  // namespace

CString odbcSourceEntry(TextView source, TextView entry) {
    const std::string file = readOnlyUserFile();
    const CString text = file.empty() ? CString() : odbcProfileText(source, entry, file.c_str());
    return text.empty() ? odbcProfileText(source, entry, "odbc.ini") : text;
}

std::vector<Setting> entriesUnknownToDriver(TextView source) {
    std::vector<Setting> entries;
    const std::string file = readOnlyUserFile();
    char names[4096] = {};
    if (file.empty() || source.empty()) return entries;
    SQLGetPrivateProfileString(toUtf8(source).c_str(), nullptr, "", names, sizeof names - 2, file.c_str());
    for (const char* name = names; *name; name += std::strlen(name) + 1) {
        const CString entry = fromUtf8(name);
        if (!isSameEngineName(entry, u"Driver"))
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
