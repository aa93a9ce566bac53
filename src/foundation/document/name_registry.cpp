/*
 * Keeps the names of a document's objects under upper-case keys, so that names differing just in
 * case collide. The registry doesn't own the objects, but tells them to forget it when it is
 * cleared. `firstFreeNumber` remembers where its search ended for each prefix, and `remove` moves
 * that place back when a lower number becomes free.
 */
#include "foundation/document/name_registry.h"

#include <algorithm>

#include "foundation/automation/named_object.h"
#include "platform/text/characters.h"
#include "platform/text/numbered_name.h"

namespace varnock {

namespace {

CString keyOf(TextView name) {
    CString key;
    std::ranges::transform(name, key.writable(static_cast<LONG>(name.size())), toUpperChar);
    return key;
}

}  // namespace

void NameRegistry::clear() {
    for (const auto& [name, object] : objects_) object->forgetOwner();
    objects_.clear();
    lastIndexes_.clear();
    freeNumbers_.clear();
}

bool NameRegistry::enter(TextView name, CZNamedObjectWithProxy& object) {
    // `try_emplace` leaves an existing entry alone, so entering the same object again also
    // succeeds.
    return objects_.try_emplace(keyOf(name), &object).first->second == &object;
}

void NameRegistry::remove(TextView name, const CZNamedObjectWithProxy& object) {
    const auto found = objects_.find(keyOf(name));
    if (found == objects_.end() || found->second != &object) return;
    // Copies the key, because erasing the entry destroys it.
    const CString key = found->first;
    objects_.erase(found);
    constexpr LONG maxDigits = 9;
    DWORD number = 0;
    DWORD index = 1;
    // Marks the name's number as free for every prefix that the name may have, because prefixes may end in
    // digits: "Text12" is the 12th "Text" and the 2nd "Text1".
    for (LONG start = key.length() - 1; start >= 0 && isAsciiDigit(key[start]); --start, index *= 10) {
        // Nine digits give at most 999999999, which fits into a DWORD.
        if (key.length() - start > maxDigits) break;
        // Builds the number from its last digit: "TEXT12" gives 2 for "TEXT1", then 2 + 10 * 1 =
        // 12 for "TEXT".
        number += index * static_cast<DWORD>(key[start] - u'0');
        const auto prefix = freeNumbers_.find(key.left(start));
        if (prefix != freeNumbers_.end() && number > 0) prefix->second = std::min(prefix->second, number);
    }
}

DWORD NameRegistry::firstFreeNumber(TextView prefix) {
    const CString key = keyOf(prefix);
    // A reference, so the next search resumes here. The number isn't reserved until a name is
    // entered.
    DWORD& number = freeNumbers_.try_emplace(key, 1).first->second;
    while (objects_.contains(numberedName(key, number))) ++number;
    return number;
}

CZNamedObjectWithProxy* NameRegistry::find(TextView name) const {
    const auto found = objects_.find(keyOf(name));
    return found == objects_.end() ? nullptr : found->second;
}

}  // namespace varnock
