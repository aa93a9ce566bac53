#include "query_engine/drivers/odbc_registry.h"

#include <odbcinst.h>
#undef BOOL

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

}  // namespace

CString odbcSourceEntry(TextView source, TextView entry) {
    return odbcProfileText(source, entry, "odbc.ini");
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
