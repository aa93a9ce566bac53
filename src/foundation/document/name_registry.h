// The names of a report's objects, which no two objects of one document share.
#pragma once

#include <unordered_map>

#include "platform/text/string.h"

namespace varnock {

class CZNamedObjectWithProxy;

// Names are told apart without regard to case.
class NameRegistry {
public:
    NameRegistry() = default;
    ~NameRegistry() { clear(); }
    NameRegistry(const NameRegistry&) = delete;
    NameRegistry& operator=(const NameRegistry&) = delete;

    // Its objects keep their names, but don't take them back from here when they end.
    void clear();
    // False when the name belongs to another object.
    bool enter(TextView name, CZNamedObjectWithProxy& object);
    // Does nothing when the name is another object's.
    void remove(TextView name, const CZNamedObjectWithProxy& object);
    CZNamedObjectWithProxy* find(TextView name) const;
    // 1 for the first call with a kind, then one more each time.
    DWORD nextIndex(WORD kind) { return ++lastIndexes_[kind]; }
    // The first number that makes a free name of the prefix.
    DWORD firstFreeNumber(TextView prefix);

private:
    std::unordered_map<CString, CZNamedObjectWithProxy*> objects_;
    std::unordered_map<WORD, DWORD> lastIndexes_;
    // By prefix: the names with all numbers below are taken.
    std::unordered_map<CString, DWORD> freeNumbers_;
};

}  // namespace varnock
