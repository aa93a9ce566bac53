// The storages and streams that callers have open.
#pragma once

#include "platform/com/interface_object.h"
#include "platform/storage/root_file.h"

namespace varnock {

// A tree of elements that is committed as a whole: to the file for a root storage, else to the tree of the
// storage above.
struct Transaction final : Counted<Transaction> {
    explicit Transaction(CountedPtr<RootFile> rootFile) : file(std::move(rootFile)) {}

    CountedPtr<RootFile> file;
    bool changed = false;
};

// The state of an open storage or stream.
struct OpenElement {
    CString name;
    DWORD mode = 0;
    CountedPtr<Element> element{};
    CountedPtr<Transaction> transaction{};
    CountedPtr<Bond> bond{};
    int depth = 0;

    bool mayRead() const noexcept { return (mode & 3) != stgm::write; }
    bool mayWrite() const noexcept { return (mode & 3) != stgm::read; }
    bool isTransacted() const noexcept { return mode & stgm::transacted; }
    void describe(ElementInfo& info) const;
    HRESULT stat(ElementInfo* info) const noexcept;
};

CountedPtr<IStream> makeStream(OpenElement opened);
CountedPtr<IStorage> makeRootStorage(OpenElement opened);
// Returns the file that a root storage has open for writing, or null. Always null for any other storage.
CountedPtr<HeldFile> heldForWriting(IStorage* storage);

// Runs an operation and converts exceptions to results, because no exception may leave an interface.
template <class Operation>
HRESULT guardedStorage(Operation operation) noexcept {
    try {
        return operation();
    } catch (const std::bad_alloc&) {
        return STG_E_INSUFFICIENTMEMORY;
    } catch (...) {
        return E_UNEXPECTED;
    }
}

}  // namespace varnock
