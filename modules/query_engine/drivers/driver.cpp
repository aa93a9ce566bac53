#include "query_engine/drivers/driver.h"

#include <chrono>
#include <unordered_set>

#include "query_engine/failure.h"
#include "query_engine/values.h"

namespace varnock::engine {

QEField fieldOfType(ValueType type) {
    QEField field;
    field.type = type;
    field.length = plainType(type) == ValueType::string ? maxStringLength : storedLength(type);
    return field;
}

QEField stringField(std::uint64_t characters) {
    QEField field = fieldOfType(ValueType::string);
    if (characters > 0 && characters < maxStringLength / 2)
        field.length = static_cast<DWORD>(2 * (characters + 1));
    return field;
}

void nameApart(std::span<CString* const> names, LetterCase letterCase) {
    const auto keyOf = [&](CString name) {
        if (letterCase == LetterCase::ignored) name.makeLower();
        return name;
    };
    std::unordered_set<CString> taken, seen;
    for (const CString* name : names) taken.insert(keyOf(*name));
    if (taken.size() == names.size()) return;
    for (CString* name : names) {
        if (seen.insert(keyOf(*name)).second) continue;
        const CString base = *name + u"_";
        for (std::int64_t number = 1; !taken.insert(keyOf(*name)).second; ++number)
            *name = base + integerText(number);
    }
}

std::vector<CString> namesGivenApart(const std::vector<QEField>& fields) {
    std::vector<CString> names, found;
    std::vector<CString*> places;
    for (const QEField& field : fields) names.push_back(field.name);
    for (CString& name : names) places.push_back(&name);
    nameApart(places);
    const std::unordered_set<CString> all(names.begin(), names.end());
    std::ranges::copy_if(names, std::back_inserter(found), [&](const CString& name) {
        const std::size_t mark = name.view().find_last_not_of(u"0123456789");
        return mark != TextView::npos && mark + 1 < name.view().size() && name.view()[mark] == u'_' &&
               all.contains(CString(name.view().substr(0, mark)));
    });
    return found;
}

void failAsCancelled() {
    fail(u"The query was cancelled.", E_ABORT);
}

bool lockWithin(std::timed_mutex& mutex, std::chrono::milliseconds wait) {
#ifdef __SANITIZE_THREAD__
    // Waits by the system clock, because the thread sanitizer doesn't see locks that were waited for by the
    // steady clock.
    return mutex.try_lock_until(std::chrono::system_clock::now() + wait);
#else
    return mutex.try_lock_for(wait);
#endif
}

std::unique_lock<std::timed_mutex> lockForJob(std::timed_mutex& mutex) {
    for (std::chrono::milliseconds wait{0}; !lockWithin(mutex, wait); wait = std::chrono::milliseconds(50))
        if (isJobCancelled()) failAsCancelled();
    return {mutex, std::adopt_lock};
}

void failForColumn(const CString& reason) {
    fail(reason +
             u". Check the column's name; if the database has changed, use Verify Database to update the "
             u"report.",
         engine_result::columnGone);
}

}  // namespace varnock::engine
