// The storages and streams of a compound file in memory. Every open transaction has a tree of its own; the
// trees share the contents of streams until one of them changes a stream.
#pragma once

#include <map>

#include "platform/storage/stream_content.h"

namespace varnock {

// Ties an open storage or stream to the storage above it. Once a bond has ended, all that hangs on it answers
// STG_E_REVERTED.
class Bond final : public Counted<Bond> {
public:
    explicit Bond(CountedPtr<Bond> above) : above_(std::move(above)) {}

    void end() noexcept { ended_ = true; }
    bool holds() const noexcept {
        for (const Bond* bond = this; bond; bond = bond->above_.get()) {
            if (bond->ended_) return false;
        }
        return true;
    }

private:
    CountedPtr<Bond> above_;
    bool ended_ = false;
};

// The order of elements in a file: shorter names first, then without regard to case.
struct ElementOrder {
    using is_transparent = void;
    bool operator()(TextView left, TextView right) const noexcept;
};

struct Element final : Counted<Element> {
    using Children = std::map<CString, CountedPtr<Element>, ElementOrder>;

    explicit Element(ElementKind elementKind) : kind(elementKind) {}

    bool isStorage() const noexcept { return kind == ElementKind::storage; }
    bool isOpen() const noexcept { return opened && opened->holds(); }
    // A tree of its own with the same contents.
    CountedPtr<Element> copy() const;

    ElementKind kind;
    CLSID classId;
    DWORD stateBits = 0;
    std::uint64_t created = 0;
    std::uint64_t modified = 0;
    CountedPtr<StreamContent> content;  // of a stream
    Children children;                  // of a storage
    CountedPtr<Bond> opened;            // each element is open once at a time
};

// Deeper trees are taken for damage, and none are made.
inline constexpr int deepestElement = 200;

bool isElementName(TextView name) noexcept;

// The tree of a file that was found; its contents are read when they are needed.
HRESULT readElements(const CountedPtr<CompoundImage>& image, CountedPtr<Element>* root);

}  // namespace varnock
