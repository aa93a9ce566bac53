// Reads any text as settings, and changes one of them.
#include "platform/settings/settings_file.h"
#include "support/temp_folder.h"

using namespace varnock;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const TempFolder folder;
    folder.write("settings.ini", {reinterpret_cast<const char*>(data), size});
    SettingsFile settings(folder.path("settings.ini"));
    const SettingsFile::Value value = CString(u"a \"b\" \\n");
    // A value must be found again after it was written, whatever else the file contains.
    if (!settings.write(u"Section\\Inner", u"Name", value) ||
        settings.value(u"section\\inner", u"name") != value)
        std::abort();
    settings.write(u"Section", {}, {});
    if (settings.value(u"Section\\Inner", u"Name")) std::abort();
    return 0;
}
