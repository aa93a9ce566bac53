// The numbered classes and objects that an archive has read so far. Files refer to earlier objects by number,
// so deleted objects must be removed from the table.
#pragma once

#include <atomic>
#include <memory>
#include <unordered_map>
#include <vector>

#include "platform/objects/object.h"

namespace varnock {

enum class ObjectOwner : BYTE {
    archive,
    one,      // owned by one object or variable, which deletes it
    counted,  // reference-counted: deleted with its last use
};

class LoadedObjects {
public:
    LoadedObjects() = default;
    // Deletes the objects that still belong to the archive.
    ~LoadedObjects();
    LoadedObjects(const LoadedObjects&) = delete;
    LoadedObjects& operator=(const LoadedObjects&) = delete;

    void addClass(const CRuntimeClass& record);
    // Adds an object before its contents are read. Until `finish` is called, it can't get a single owner, so
    // that no object inside it can become its owner.
    DWORD addObject(std::unique_ptr<CObject> object);
    void finish(DWORD number) noexcept { entries_[number - 1].finished = true; }

    // Returns the class or object with this number. None if the number means something else or the object was
    // deleted.
    const CRuntimeClass* classAt(DWORD number) const noexcept;
    CObject* objectAt(DWORD number) const noexcept;
    // Returns 0 if the object isn't in this table.
    DWORD numberOf(const CObject* object);

    bool give(const CObject* object, ObjectOwner owner);
    std::vector<std::unique_ptr<CObject>> takeOrphans();

    // Called when the memory of any CObject is freed. Costs one comparison while no archive is being read.
    static void noteFreed(void* block) noexcept {
        if (tables.load(std::memory_order_relaxed) != 0) forget(block);
    }

private:
    struct Entry {
        const CRuntimeClass* record = nullptr;
        CObject* object = nullptr;
        ObjectOwner owner = ObjectOwner::archive;
        bool finished = false;
    };

    static void forget(void* block) noexcept;
    Entry* find(const CObject* object);
    void join();
    void leave() noexcept;

    static std::atomic<int> tables;

    std::vector<Entry> entries_;
    // The index of each object's entry, by the start of its memory block, which is not always the address of
    // its CObject part.
    std::unordered_map<const void*, std::size_t> byBlock_;
    // The next older table of this thread.
    LoadedObjects* older_ = nullptr;
    bool joined_ = false;
};

}  // namespace varnock
