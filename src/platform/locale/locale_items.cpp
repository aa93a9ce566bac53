/*
 * Finds a locale's record, then reads the item from its plain table or from the one with the
 * user's changes.
 */
#include "platform/locale/locale_items.h"

#include "platform/locale/item_table.h"
#include "platform/locale/locale_record.h"

namespace varnock {

const CString& localeItem(LCID locale, DWORD item) {
    static const CString none;
    const LocaleRecord* record = findLocaleRecord(locale);
    if (!record) return none;
    // For example, 0x8000000E reads item 0x0E from the plain table.
    if (item & locale_item::withoutUserChanges) {
        return record->items().text(item & ~locale_item::withoutUserChanges);
    }
    return record->changedItems().text(item);
}

}  // namespace varnock
