#include "fields/report/olap_driver_names.h"

#include "foundation/text/text_compare.h"

namespace varnock {

bool mapLegacyOlapDriverName(const CString& driverFileName, CString& newName) {
    static constexpr struct {
        const char16_t* retired;
        const char16_t* successor;
    } drivers[] = {{u"PQMTARVS.DLL", u"PQMOLAP.DLL"}, {u"PQSTARVS.DLL", u"PQSOLAP.DLL"}};

    if (driverFileName.length() < 2) return false;
    // Replaces the second letter of the name, in which some releases of the driver differ.
    CString name = driverFileName;
    name.setAt(1, u'Q');
    for (const auto& driver : drivers) {
        if (compareStringsNoCase(name, driver.retired) != 0) continue;
        newName = driver.successor;
        return true;
    }
    return false;
}

}  // namespace varnock
