// The tree of a compound file's storages and streams in memory. Every open transaction has its own tree; the
// trees share a stream's content until one of them changes it.
#pragma once

#include <map>

#include "platform/storage/stream_content.h"

namespace varnock {

// A link from an open storage or stream to the storage that contains it. After `end`, the element and
// everything opened from it return STG_E_REVERTED.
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

// The order of elements in a file: shorter names first, names of the same length by letters without regard to
// case.
struct ElementOrder {
    using is_transparent = void;
    bool operator()(TextView left, TextView right) const noexcept;
};

struct Element final : Counted<Element> {
    using Children = std::map<CString, CountedPtr<Element>, ElementOrder>;

    explicit Element(ElementKind elementKind) : kind(elementKind) {}

    bool isStorage() const noexcept { return kind == ElementKind::storage; }
    bool isOpen() const noexcept { return opened && opened->holds(); }
    // Copies the tree. The copy shares the contents of streams.
    CountedPtr<Element> copy() const;

    ElementKind kind;
    CLSID classId;
    DWORD stateBits = 0;
    std::uint64_t created = 0;
    std::uint64_t modified = 0;
    CountedPtr<StreamContent> content;  // null for a storage
    Children children;                  // empty for a stream
    CountedPtr<Bond> opened;            // the link from the latest opening, which may have ended since
};

// The maximum depth of a tree. A file with a deeper tree counts as damaged, and `CreateStorage` fails at this
// depth.
inline constexpr int deepestElement = 200;

bool isElementName(TextView name) noexcept;

// Reads the tree of an existing file. The streams' contents are read only when needed.
HRESULT readElements(const CountedPtr<CompoundImage>& image, CountedPtr<Element>* root);

}  // namespace varnock
