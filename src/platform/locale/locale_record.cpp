/*
 * Keeps the locale records of the process and answers questions about the user's locale from them.
 * The user and system locales are atomic pointers to immutable records; a change builds a new
 * record and swaps the pointer, so readers need no lock. Locales asked for by id go into a linked
 * list, which is also read without a lock. Writers take the mutex `changing`, and a record builds
 * its tables when they are first asked for.
 */
#include "platform/locale/locale_record.h"

#include <unicode/ucol.h>
#include <unicode/uloc.h>

#include <atomic>

#include "platform/locale/collation.h"
#include "platform/locale/date_texts.h"
#include "platform/locale/item_table.h"
#include "platform/locale/locale_items.h"
#include "platform/locale/number_texts.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

struct NamedLocale {
    LCID id;
    LocaleRecord record;
    const NamedLocale* next;
};

// The records of all locales in use. Threads read the list `named` without a lock, so new records are only
// added at its front.
struct Records {
    std::mutex changing;
    std::atomic<const NamedLocale*> named{nullptr};
    // Owns the records that `user` and `system` point to, including replaced ones, to which
    // callers may still hold references. Growth of the vector moves the pointers, not the records.
    std::vector<std::unique_ptr<const LocaleRecord>> chosen;
    std::atomic<const LocaleRecord*> user;
    std::atomic<const LocaleRecord*> system;

    Records() {
        user = choose(LocaleParts::ofProcess());
        system = user.load();
    }

    // Except in the constructor, call this with `changing` held, because it appends to `chosen`.
    const LocaleRecord* choose(LocaleParts parts, ItemChanges changes = {}) {
        auto record = std::make_unique<const LocaleRecord>(std::move(parts), std::move(changes));
        return chosen.emplace_back(std::move(record)).get();
    }
};

Records& records() {
    // Never destroyed: threads of a host may still format texts while the process ends.
    static Records* all = new Records;
    return *all;
}

// An empty tag reads the process's locale and environment afresh. The new record has no item
// changes, so those made by `setUserLocaleItem` end here.
bool choose(std::atomic<const LocaleRecord*>& target, std::string_view tag) {
    std::optional<LocaleParts> parts;
    if (tag.empty()) {
        parts = LocaleParts::ofProcess();
    } else {
        UErrorCode status = U_ZERO_ERROR;
        const icu::Locale locale =
            icu::Locale::forLanguageTag({tag.data(), static_cast<int32_t>(tag.size())}, status);
        if (U_FAILURE(status) || locale.isBogus() || !*locale.getISO3Language()) return false;
        parts.emplace(locale);
    }
    const std::lock_guard lock(records().changing);
    target = records().choose(std::move(*parts));
    return true;
}

const LocaleRecord* find(const NamedLocale* named, LCID id) {
    while (named && named->id != id) named = named->next;
    return named ? &named->record : nullptr;
}

}  // namespace

LocaleRecord::LocaleRecord(LocaleParts parts, ItemChanges changes)
    : parts_(std::move(parts)), changes_(std::move(changes)) {}
// Defined here because destroying the `BuiltOnce` members needs the complete types, which the
// header only declares.
LocaleRecord::~LocaleRecord() = default;

const Collation& LocaleRecord::collation() const {
    return collation_.get(parts_.order);
}
const NumberTexts& LocaleRecord::numberTexts() const {
    return numberTexts_.get(parts_.numbers);
}
const ItemTable& LocaleRecord::items() const {
    return items_.get(parts_);
}
// Built from the plain items, so the user's item changes don't reach these texts.
const DateTexts& LocaleRecord::dateTexts() const {
    return dateTexts_.get(items());
}
const ItemTable& LocaleRecord::changedItems() const {
    return changes_.empty() ? items() : changedItems_.get(items(), changes_);
}

bool setUserLocale(std::string_view tag) {
    return choose(records().user, tag);
}
bool setSystemLocale(std::string_view tag) {
    return choose(records().system, tag);
}

void setUserLocaleItem(DWORD item, TextView text) {
    // Held from reading the current record to replacing it, so that two simultaneous changes are
    // both kept. The mutex isn't recursive, so this uses the method `choose`, not the function,
    // which would lock again.
    const std::lock_guard lock(records().changing);
    const LocaleRecord& now = userLocaleRecord();
    ItemChanges changes = now.changes();
    changes.emplace_back(item, text);
    records().user = records().choose(now.parts(), std::move(changes));
}

LCID userLocaleId() noexcept {
    return uloc_getLCID(userLocaleRecord().parts().language.getName());
}

CString userTextOrderTag() {
    UErrorCode status = U_ZERO_ERROR;
    return fromUtf8(userLocaleRecord().parts().order.toLanguageTag<std::string>(status));
}

CString userCollationTag() {
    char name[ULOC_FULLNAME_CAPACITY] = "";
    UErrorCode status = U_ZERO_ERROR;
    ucol_getFunctionalEquivalent(name, sizeof name, "collation", userLocaleRecord().parts().order.getName(),
                                 nullptr, &status);
    return U_SUCCESS(status) ? fromUtf8(name) : userTextOrderTag();
}

// Also adds a missing region: "ja" becomes "ja-Jpan-JP". ICU calls do nothing once `status` holds
// an error, so a malformed tag gives an empty text.
CString tagWithScript(const CString& tag) {
    UErrorCode status = U_ZERO_ERROR;
    icu::Locale locale = icu::Locale::forLanguageTag(toUtf8(tag), status);
    locale.addLikelySubtags(status);
    return fromUtf8(locale.toLanguageTag<std::string>(status));
}

std::string eastAsianLanguage() {
    icu::Locale user = userLocaleRecord().parts().language;
    const std::string language = user.getLanguage();
    if (language != "zh" && language != "ja" && language != "ko") return {};
    UErrorCode status = U_ZERO_ERROR;
    user.addLikelySubtags(status);
    // Leaves out the script: "zh_Hant_TW" gives "zh-TW".
    return language + "-" + user.getCountry();
}

const LocaleRecord& userLocaleRecord() noexcept {
    // Pairs with the store that published the pointer, so the caller sees a completely built
    // record.
    return *records().user.load(std::memory_order_acquire);
}
const LocaleRecord& systemLocaleRecord() noexcept {
    return *records().system.load(std::memory_order_acquire);
}

const LocaleRecord* findLocaleRecord(LCID id) {
    if (id == userDefaultLocale) return &userLocaleRecord();
    if (id == systemDefaultLocale) return &systemLocaleRecord();
    Records& all = records();
    if (const LocaleRecord* known = find(all.named.load(std::memory_order_acquire), id)) return known;

    char name[ULOC_FULLNAME_CAPACITY] = {};
    UErrorCode status = U_ZERO_ERROR;
    uloc_getLocaleForLCID(id, name, sizeof name, &status);
    const icu::Locale locale(name);
    // Unknown ids aren't remembered; each call for one repeats the conversion.
    if (U_FAILURE(status) || !*locale.getLanguage()) return nullptr;

    const std::lock_guard lock(all.changing);
    const NamedLocale* first = all.named.load(std::memory_order_acquire);
    // Another thread may have added the same id since the search without the lock. Searching again
    // keeps one record for each id.
    if (const LocaleRecord* known = find(first, id)) return known;
    // A record can't be copied or moved, because it holds once flags and atomics, so it is
    // constructed in place inside the node. The node must be complete before the release store
    // below makes it visible.
    const auto* added = new NamedLocale{id, LocaleRecord(LocaleParts(locale)), first};
    all.named.store(added, std::memory_order_release);
    return &added->record;
}

}  // namespace varnock
