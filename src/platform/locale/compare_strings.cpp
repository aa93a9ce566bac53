#include "platform/locale/compare_strings.h"

#include "platform/locale/collation.h"
#include "platform/locale/locale_record.h"
#include "platform/text/characters.h"

namespace varnock {

int compareStringLocale(DWORD flags, TextView a, TextView b) {
    const int order = userLocaleRecord().collation().compare(a, b, flags);
    return order < 0 ? stringIsLess : order > 0 ? stringIsGreater : stringsAreEqual;
}

void appendSortKeyLocale(DWORD flags, TextView text, std::vector<BYTE>& key) {
    userLocaleRecord().collation().appendSortKey(text, flags, key);
}

char16_t toSmallLetterLocale(char16_t character) {
    return character == u'I' && userLocaleRecord().collation().hasDotlessI() ? u'\u0131'
                                                                             : toLowerChar(character);
}

char16_t toCapitalLetterLocale(char16_t character) {
    return character == u'i' && userLocaleRecord().collation().hasDotlessI() ? u'\u0130'
                                                                             : toUpperChar(character);
}

}  // namespace varnock
