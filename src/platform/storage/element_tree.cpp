/*
 * Builds the element tree from a compound file's directory, copies such trees, and defines how
 * element names are ordered and which are allowed. readElements runs a DirectoryReader, which
 * loads the flat directory entries and walks them from entry 0, hanging each element under its
 * parent. Damage found on the way ends the walk, and the caller's pointer is set only after the
 * whole tree is read.
 */
#include "platform/storage/element_tree.h"

#include "platform/text/characters.h"

namespace varnock {

using namespace compound;

namespace {

// The name ends at the first null, at `nameBytes` or at maxNameLength, whichever comes first. For
// "AB" with a `nameBytes` of 6, the null at index 2 wins over 6 / 2 = 3.
CString nameOf(const DirectoryEntry& entry) {
    const TextView all(entry.name, maxNameLength);
    return all.substr(0, std::min<std::size_t>(all.find(u'\0'), entry.nameBytes / sizeof(char16_t)));
}

// Reads all elements of a compound file. The elements of one storage form a binary tree, whose order and
// balance don't matter here.
class DirectoryReader {
public:
    explicit DirectoryReader(const CountedPtr<CompoundImage>& image) : image_(image) {}

    HRESULT read(CountedPtr<Element>* out) {
        if (const HRESULT result = image_->readDirectory(entries_); failed(result)) return result;
        seen_.resize(entries_.size());
        seen_[0] = true;
        const CountedPtr<Element> root = makeElement(entries_[0], ElementKind::storage);
        waiting_.push_back({entries_[0].child, root.get(), 1});
        // Uses its own stack instead of recursion, because a badly balanced sibling tree can be as
        // deep as it has entries.
        while (!waiting_.empty()) {
            const Step step = waiting_.back();
            waiting_.pop_back();
            if (step.entry != noEntry && !visit(step)) return STG_E_INVALIDHEADER;
        }
        *out = root;
        return S_OK;
    }

private:
    struct Step {
        DWORD entry;
        // Not counted: `read` holds the root, and `visit` puts each element into its parent before
        // the next step is taken.
        Element* parent;
        int depth;
    };

    bool visit(const Step& step) {
        // Rejects links outside the directory and entries reached twice; without the second check,
        // a cycle of links would never end.
        if (step.entry >= entries_.size() || seen_[step.entry] || step.depth > deepestElement) return false;
        seen_[step.entry] = true;
        const DirectoryEntry& entry = entries_[step.entry];
        waiting_.push_back({entry.left, step.parent, step.depth});
        waiting_.push_back({entry.right, step.parent, step.depth});
        if (entry.kind != EntryKind::storage && entry.kind != EntryKind::stream) return false;

        const bool isStorage = entry.kind == EntryKind::storage;
        const CountedPtr<Element> element =
            makeElement(entry, isStorage ? ElementKind::storage : ElementKind::stream);
        if (isStorage) {
            waiting_.push_back({entry.child, element.get(), step.depth + 1});
        } else {
            element->content = new StreamContent(image_, entry.firstSector, image_->sizeOf(entry));
        }
        // Fails if two names in one storage differ only in case, since ElementOrder treats them as
        // equal.
        return step.parent->children.emplace(nameOf(entry), element).second;
    }

    static CountedPtr<Element> makeElement(const DirectoryEntry& entry, ElementKind kind) {
        const CountedPtr<Element> element(new Element(kind));
        element->classId = entry.classId;
        element->stateBits = entry.stateBits;
        element->created = joined(entry.created);
        element->modified = joined(entry.modified);
        return element;
    }

    CountedPtr<CompoundImage> image_;
    std::vector<DirectoryEntry> entries_;
    std::vector<bool> seen_;
    std::vector<Step> waiting_;
};

}  // namespace

bool ElementOrder::operator()(TextView left, TextView right) const noexcept {
    if (left.size() != right.size()) return left.size() < right.size();
    for (std::size_t index = 0; index < left.size(); ++index) {
        if (left[index] == right[index]) continue;
        // "abc" comes before "ABD", while neither of "abc" and "ABC" comes before the other, which
        // makes them the same key.
        const char16_t a = toUpperChar(left[index]);
        const char16_t b = toUpperChar(right[index]);
        if (a != b) return a < b;
    }
    return false;
}

// The copy's `opened` stays null, so its elements count as not open.
CountedPtr<Element> Element::copy() const {
    const CountedPtr<Element> result(new Element(kind));
    result->classId = classId;
    result->stateBits = stateBits;
    result->created = created;
    result->modified = modified;
    result->content = content;
    for (const auto& [name, child] : children) {
        result->children.emplace_hint(result->children.end(), name, child->copy());
    }
    return result;
}

bool isElementName(TextView name) noexcept {
    // The explicit length of 5 makes the null character part of the forbidden set; otherwise the
    // set would end before it.
    return !name.empty() && name.size() <= maxNameLength &&
           name.find_first_of(TextView(u"/\\:!\0", 5)) == TextView::npos;
}

HRESULT readElements(const CountedPtr<CompoundImage>& image, CountedPtr<Element>* root) {
    return DirectoryReader(image).read(root);
}

}  // namespace varnock
