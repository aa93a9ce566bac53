// The file behind a root storage: its committed state, and the workspace for the next one.
#pragma once

#include <atomic>

#include "platform/storage/commit_target.h"
#include "platform/storage/element_tree.h"
#include "platform/storage/read_failures.h"

namespace varnock {

class RootFile final : public Counted<RootFile>, public WorkspaceSource {
public:
    // The format of the committed bytes.
    enum class Form { none, compound, plain };

    RootFile(std::unique_ptr<CommitTarget> target, CountedPtr<ILockBytes> committed, Form form)
        : target_(std::move(target)), committed_(std::move(committed)), form_(form) {}

    HRESULT workspace(Workspace** out) override;
    // Reads the tree of the committed state.
    HRESULT readTree(CountedPtr<Element>* root);
    HRESULT commit(const Element& root, DWORD flags);
    void close() noexcept;
    CountedPtr<HeldFile> heldForWriting() const { return target_->heldForWriting(); }
    void noteRead(HRESULT result) noexcept {
        if (isFailureOfMachine(result)) readFailure_ = result;
    }
    HRESULT takeReadFailure() noexcept { return readFailure_.exchange(S_OK); }

private:
    HRESULT makeWorkspace(DWORD sectorSize);

    std::unique_ptr<CommitTarget> target_;
    CountedPtr<ILockBytes> committed_;
    Form form_;
    CountedPtr<Workspace> workspace_;
    std::atomic<HRESULT> readFailure_{S_OK};
};

}  // namespace varnock
