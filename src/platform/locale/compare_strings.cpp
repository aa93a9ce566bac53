#include "platform/locale/compare_strings.h"

#include "platform/locale/collation.h"
#include "platform/locale/locale_record.h"

namespace varnock {

int compareStringLocale(DWORD flags, TextView a, TextView b) {
    const int order = userLocaleRecord().collation().compare(a, b, (flags & ignoreCase) != 0);
    return order < 0 ? stringIsLess : order > 0 ? stringIsGreater : stringsAreEqual;
}

void appendSortKeyLocale(DWORD flags, TextView text, std::vector<BYTE>& key) {
    userLocaleRecord().collation().appendSortKey(text, (flags & ignoreCase) != 0, key);
}

}  // namespace varnock
