// The names of a report's objects, which no two objects of one document share.
#pragma once

#include <unordered_map>

#include "platform/text/string.h"

namespace varnock {

class CZNamedObjectWithProxy;

// Compares names without regard to case.
class NameRegistry {
public:
    NameRegistry() = default;
    ~NameRegistry() { clear(); }
    NameRegistry(const NameRegistry&) = delete;
    NameRegistry& operator=(const NameRegistry&) = delete;

    // Forgets all names. The objects keep theirs, but no longer unregister them here when they are deleted.
    void clear();
    // Registers the name. Returns false if it belongs to another object.
    bool enter(TextView name, CZNamedObjectWithProxy& object);
    // Does nothing if the name belongs to another object.
    void remove(TextView name, const CZNamedObjectWithProxy& object);
    CZNamedObjectWithProxy* find(TextView name) const;
    // Returns the next number for names of this kind, beginning with 1.
    DWORD nextIndex(WORD kind) { return ++lastIndexes_[kind]; }
    // Returns the first number that gives a free name with this prefix.
    DWORD firstFreeNumber(TextView prefix);

private:
    std::unordered_map<CString, CZNamedObjectWithProxy*> objects_;
    std::unordered_map<WORD, DWORD> lastIndexes_;
    // For each prefix, a number below which all names are taken.
    std::unordered_map<CString, DWORD> freeNumbers_;
};

}  // namespace varnock
