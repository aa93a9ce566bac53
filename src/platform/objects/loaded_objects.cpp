/*
 * Keeps the numbered table of an archive's classes and objects, and clears an object's entry when
 * its memory is freed. Number n is at index n - 1, and entries are never removed, so numbers stay
 * valid after deletions. The tables of a thread form a list, which `forget` searches for the freed
 * block. It sees only the calling thread's tables, so objects must be deleted on the thread that
 * reads them.
 */
#include "platform/objects/loaded_objects.h"

#include <utility>

namespace varnock {

namespace {

thread_local LoadedObjects* newestTable = nullptr;

}  // namespace

std::atomic<int> LoadedObjects::tables{0};

// Adds this table to the thread's list of tables, in which `forget` searches for deleted objects. Called only
// when the first object is read, because most archives contain none.
void LoadedObjects::join() {
    if (joined_) return;
    joined_ = true;
    older_ = std::exchange(newestTable, this);
    ++tables;
}

void LoadedObjects::leave() noexcept {
    if (!joined_) return;
    joined_ = false;
    // Walks along the links instead of the tables, so that the newest table is removed like any
    // other. Tables may therefore leave in any order.
    for (LoadedObjects** table = &newestTable; *table; table = &(*table)->older_) {
        if (*table == this) {
            *table = older_;
            break;
        }
    }
    --tables;
}

LoadedObjects::~LoadedObjects() {
    // The returned vector is destroyed at once, which deletes the objects. The table must still be
    // in the list then, so that `forget` finds their entries.
    takeOrphans();
    leave();
}

void LoadedObjects::addClass(const CRuntimeClass& record) {
    entries_.push_back({.record = &record});
}

DWORD LoadedObjects::addObject(std::unique_ptr<CObject> object) {
    join();
    entries_.emplace_back();
    // The cast to `void*` gives the start of the whole object, which is the address that `operator
    // delete` receives later.
    byBlock_.emplace(dynamic_cast<void*>(object.get()), entries_.size() - 1);
    // Released last, so that the object is still deleted if adding an entry throws.
    entries_.back().object = object.release();
    return static_cast<DWORD>(entries_.size());
}

const CRuntimeClass* LoadedObjects::classAt(DWORD number) const noexcept {
    // An object's entry has no record, so its number gives null here.
    return number > 0 && number <= entries_.size() ? entries_[number - 1].record : nullptr;
}

CObject* LoadedObjects::objectAt(DWORD number) const noexcept {
    return number > 0 && number <= entries_.size() ? entries_[number - 1].object : nullptr;
}

LoadedObjects::Entry* LoadedObjects::find(const CObject* object) {
    // The cast reads the object's run-time type, so the object must still exist.
    const auto found = byBlock_.find(dynamic_cast<const void*>(object));
    return found == byBlock_.end() ? nullptr : &entries_[found->second];
}

DWORD LoadedObjects::numberOf(const CObject* object) {
    const Entry* entry = object ? find(object) : nullptr;
    return entry ? static_cast<DWORD>(entry - entries_.data()) + 1 : 0;
}

bool LoadedObjects::give(const CObject* object, ObjectOwner owner) {
    Entry* entry = object ? find(object) : nullptr;
    if (!entry) return false;
    // A counted owner can join other counted owners, even during reading. A single owner needs a
    // finished object that still belongs to the archive.
    const bool fits = owner == ObjectOwner::counted ? entry->owner != ObjectOwner::one
                                                    : entry->owner == ObjectOwner::archive && entry->finished;
    if (fits) entry->owner = owner;
    return fits;
}

std::vector<std::unique_ptr<CObject>> LoadedObjects::takeOrphans() {
    std::vector<std::unique_ptr<CObject>> orphans;
    for (Entry& entry : entries_) {
        if (!entry.object || entry.owner != ObjectOwner::archive) continue;
        orphans.emplace_back(entry.object);
        // Keeps a second call from returning the object again, and makes `give` refuse it from now
        // on. Its number remains usable.
        entry.owner = ObjectOwner::one;
    }
    return orphans;
}

void LoadedObjects::forget(void* block) noexcept {
    for (LoadedObjects* table = newestTable; table; table = table->older_) {
        const auto found = table->byBlock_.find(block);
        if (found == table->byBlock_.end()) continue;
        table->entries_[found->second].object = nullptr;
        // The address must go, because the heap may use it again for a new object.
        table->byBlock_.erase(found);
        return;
    }
}

}  // namespace varnock
