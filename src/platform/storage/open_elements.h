// The storages and streams that callers hold.
#pragma once

#include "platform/com/interface_object.h"
#include "platform/storage/root_file.h"

namespace varnock {

// One tree of elements that is published as a whole: to the file for the root, else to the tree above.
struct Transaction final : Counted<Transaction> {
    explicit Transaction(CountedPtr<RootFile> rootFile) : file(std::move(rootFile)) {}

    CountedPtr<RootFile> file;
    bool changed = false;
};

// What an open element needs to know.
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
// The file that a root storage keeps other writers from; none for any other storage.
CountedPtr<HeldFile> heldForWriting(IStorage* storage);

// No exception leaves an interface.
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
