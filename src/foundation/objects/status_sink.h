// The receiver of progress reports from long operations.
#pragma once

#include "foundation/objects/object_root.h"

namespace varnock {

// Reference-counted: keep it in a CountedPtr.
class CZStatusSink : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZStatusSink)

    void addRef() noexcept { ++count_; }
    void release() noexcept {
        if (--count_ == 0) delete this;
    }

    // Receives the progress, `done` of `expected`. If `scale` isn't 0, the user sees the same share of
    // `scale`. `message` is the number of a text, or 0.
    virtual void reportScaledProgress(DWORD /*done*/, DWORD /*expected*/, DWORD /*scale*/, WORD /*message*/) {
    }

private:
    std::atomic<LONG> count_{0};
};

}  // namespace varnock
