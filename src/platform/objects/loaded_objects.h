// What an archive has read so far, by number. Files refer to earlier objects by these numbers, so an object
// that was deleted in the meantime must be forgotten.
#pragma once

#include <atomic>
#include <memory>
#include <unordered_map>
#include <vector>

#include "platform/objects/object.h"

namespace varnock {

enum class ObjectOwner : BYTE {
    archive,
    one,      // one object or variable deletes it
    counted,  // it counts its uses and goes with the last one
};

class LoadedObjects {
public:
    LoadedObjects() = default;
    // Deletes the objects that still belong to the archive.
    ~LoadedObjects();
    LoadedObjects(const LoadedObjects&) = delete;
    LoadedObjects& operator=(const LoadedObjects&) = delete;

    void addClass(const CRuntimeClass& record);
    // Before `finish` nobody can become the object's only owner, so that nothing it contains takes it.
    DWORD addObject(std::unique_ptr<CObject> object);
    void finish(DWORD number) noexcept { entries_[number - 1].finished = true; }

    // None when the number stands for something else or for an object that is gone.
    const CRuntimeClass* classAt(DWORD number) const noexcept;
    CObject* objectAt(DWORD number) const noexcept;
    // 0 for an object that isn't here.
    DWORD numberOf(const CObject* object);

    bool give(const CObject* object, ObjectOwner owner);
    std::vector<std::unique_ptr<CObject>> takeOrphans();

    // Every object of the class library's tells when its memory is freed; it costs one comparison while no
    // archive is being read.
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
    // By the start of its memory block, which is not always the address of its CObject part.
    std::unordered_map<const void*, std::size_t> byBlock_;
    // The tables of this thread, the newest first.
    LoadedObjects* older_ = nullptr;
    bool joined_ = false;
};

}  // namespace varnock
