/*
 * Finds texts and dialog templates by number in a module's tables, and keeps one pointer to the
 * current table for all threads.
 */
#include "platform/modules/resources.h"

#include <algorithm>
#include <atomic>

namespace varnock {

namespace {

std::atomic<const ResourceTable*> current{nullptr};

template <class Entry>
const Entry* findById(const Entry* entries, DWORD count, DWORD id) noexcept {
    // Finds the first entry whose id isn't below the wanted one. With ids 10, 20 and 30, a search
    // for 25 stops at 30, so the result is null.
    const Entry* found = std::lower_bound(entries, entries + count, id,
                                          [](const Entry& entry, DWORD wanted) { return entry.id < wanted; });
    return found != entries + count && found->id == id ? found : nullptr;
}

}  // namespace

const char16_t* ResourceTable::findText(DWORD id) const noexcept {
    const ResourceText* found = findById(texts, textCount, id);
    return found ? found->text : nullptr;
}

const DialogTemplate* ResourceTable::findDialog(DWORD id) const noexcept {
    return findById(dialogs, dialogCount, id);
}

const ResourceTable* currentResources() noexcept {
    return current;
}

void setCurrentResources(const ResourceTable* table) noexcept {
    current = table;
}

}  // namespace varnock
