/*
 * Implements storages as views on a tree of elements in memory. Methods that open or alter
 * elements run through `open` or `change`, which refuse to work once the storage's bond has ended.
 * An opened element keeps the bond of its object, so that a second attempt to open it is refused
 * while the first object lives. A transacted storage below the root works on a copy of its element
 * and puts the result back on commit, while the others work directly on the tree they were given.
 * The root hands its tree to the `RootFile`, which writes it.
 */
#include "platform/base/file_time.h"
#include "platform/storage/open_elements.h"

namespace varnock {

void OpenElement::describe(ElementInfo& info) const {
    // Storages have no content, so their size is reported as 0.
    info = {
        .name = name,
        .kind = element->kind,
        .size = element->content ? element->content->size() : 0,
        .created = element->created,
        .modified = element->modified,
        .classId = element->classId,
        .mode = mode,
    };
}

HRESULT OpenElement::stat(ElementInfo* info) const noexcept {
    if (!info) return STG_E_INVALIDPOINTER;
    if (!bond->holds()) return STG_E_REVERTED;
    return guardedStorage([&] {
        describe(*info);
        return S_OK;
    });
}

namespace {

// Copies in parts of at most 262,144 bytes (1 << 18). The position advances by what was read and
// not by what was asked for, since the last part can be shorter: 600,000 bytes go as two full
// parts and one of 75,712. For an empty stream the loop doesn't run, and the new stream in the
// target stays empty.
HRESULT copyContent(StreamContent& content, IStream& target) {
    std::vector<BYTE> buffer(std::min<std::uint64_t>(content.size(), 1 << 18));
    for (std::uint64_t position = 0; position < content.size();) {
        ULONG got = 0;
        const auto part = static_cast<ULONG>(buffer.size());
        if (const HRESULT result = content.read(position, buffer.data(), part, &got); failed(result))
            return result;
        if (const HRESULT result = target.Write(buffer.data(), got, nullptr); failed(result)) return result;
        position += got;
    }
    return S_OK;
}

// Copies all elements to `target`. Replaces streams of the same name, and merges storages of the same name.
HRESULT copyElements(const Element& source, IStorage& target) {
    constexpr DWORD mode = stgm::readWrite | stgm::shareExclusive;
    for (const auto& [name, child] : source.children) {
        HRESULT result = S_OK;
        if (child->isStorage()) {
            CountedPtr<IStorage> storage;
            result = target.OpenStorage(name, mode, storage.out());
            // Creates the storage only if it is missing. Any other failure, for instance because
            // the storage is already open, ends the copy.
            if (result == STG_E_FILENOTFOUND) result = target.CreateStorage(name, mode, storage.out());
            if (succeeded(result)) result = copyElements(*child, *storage);
        } else {
            CountedPtr<IStream> stream;
            result = target.CreateStream(name, mode | stgm::create, stream.out());
            if (succeeded(result)) result = copyContent(*child->content, *stream);
        }
        // Stops at the first failure. What was copied before stays in the target, whose class is
        // then not set.
        if (failed(result)) return result;
    }
    return target.SetClass(source.classId);
}

class Storage final : public InterfaceObject<IStorage> {
public:
    explicit Storage(OpenElement root) : at_(std::move(root)), isRoot_(true) { makeRoomForChildren(); }

    // Opens a storage below the root. A direct one shares the element and the transaction of the
    // storage above, so its changes appear there at once. A transacted one gets a copy of the
    // element and a transaction of its own, and keeps the original in `published_` for its commit.
    Storage(OpenElement opened, CountedPtr<Transaction> above) : at_(std::move(opened)), isRoot_(false) {
        if (at_.isTransacted()) {
            published_ = at_.element;
            above_ = std::move(above);
            at_.element = published_->copy();
            at_.transaction = new Transaction(above_->file);
        }
        makeRoomForChildren();
    }

    // Only a direct root commits on release. A transacted root loses what was not committed, and
    // one that is deleted on release needs no last write. The file must be closed after the
    // commit, which still writes to it. The bond ends last, because Commit would otherwise return
    // STG_E_REVERTED.
    ~Storage() override {
        if (isRoot_) {
            if (!(at_.mode & (stgm::transacted | stgm::deleteOnRelease))) Commit(commitDefault);
            at_.transaction->file->close();
        }
        at_.bond->end();
    }

    HRESULT CreateStream(TextView name, DWORD mode, IStream** out) override {
        return open(out, [&] { return create(name, mode, ElementKind::stream, out); });
    }

    HRESULT OpenStream(TextView name, DWORD mode, IStream** out) override {
        return open(out, [&] {
            Element* const element = find(name, ElementKind::stream);
            return element ? hand(name, mode, *element, out) : STG_E_FILENOTFOUND;
        });
    }

    HRESULT CreateStorage(TextView name, DWORD mode, IStorage** out) override {
        return open(out, [&] {
            // The new storage would have the depth `at_.depth + 1`, which must stay below
            // `deepestElement`.
            if (at_.depth + 1 >= deepestElement) return STG_E_INVALIDPARAMETER;
            return create(name, mode, ElementKind::storage, out);
        });
    }

    HRESULT OpenStorage(TextView name, DWORD mode, IStorage** out) override {
        return open(out, [&] {
            Element* const element = find(name, ElementKind::storage);
            return element ? hand(name, mode, *element, out) : STG_E_FILENOTFOUND;
        });
    }

    HRESULT CopyTo(IStorage* target) override {
        if (!target) return STG_E_INVALIDPOINTER;
        if (!at_.bond->holds()) return STG_E_REVERTED;
        // Reads from a copy of the tree, because the target may be inside this storage.
        return guardedStorage([&] { return copyElements(*at_.element->copy(), *target); });
    }

    HRESULT DestroyElement(TextView name) override {
        return change([&] {
            const auto found = at_.element->children.find(name);
            if (found == at_.element->children.end()) return STG_E_FILENOTFOUND;
            // Ends the bond of an open element before it leaves the tree, so that objects the
            // caller still holds for it return STG_E_REVERTED.
            if (found->second->opened) found->second->opened->end();
            at_.element->children.erase(found);
            return S_OK;
        });
    }

    HRESULT RenameElement(TextView oldName, TextView newName) override {
        return change([&] {
            Element::Children& children = at_.element->children;
            const auto found = children.find(oldName);
            if (found == children.end()) return STG_E_FILENOTFOUND;
            if (!isElementName(newName)) return STG_E_INVALIDNAME;
            const auto there = children.find(newName);
            // The new name may find the element itself if both names compare as equal. That is no
            // conflict, so only a different element blocks the change.
            if (there != children.end() && there != found) return STG_E_ACCESSDENIED;
            if (found->second->isOpen()) return STG_E_ACCESSDENIED;
            // Makes the new key before the element is taken out. If memory runs out here, the tree
            // is still whole, whereas after `extract` the element would be lost with its node.
            const CString name(newName);
            auto node = children.extract(found);
            node.key() = name;
            children.insert(std::move(node));
            return S_OK;
        });
    }

    // Writes the root's tree to the file, or puts the tree of a transacted storage into the
    // element above. `changed` is reset only after success, so a failed commit can be tried again.
    HRESULT Commit(DWORD flags) override {
        if (!at_.bond->holds()) return STG_E_REVERTED;
        // A direct storage below the root has nothing to publish, because its changes are already
        // in the tree of the storage above.
        if (!isRoot_ && !at_.isTransacted()) return S_OK;
        if (!at_.mayWrite()) return STG_E_ACCESSDENIED;
        if (!at_.transaction->changed) return S_OK;
        return guardedStorage([&] {
            if (isRoot_) {
                const HRESULT result = at_.transaction->file->commit(*at_.element, flags);
                if (failed(result)) return result;
            } else {
                // Copies first and swaps then, so that running out of memory leaves the published
                // element as it was. The working tree itself must stay in place, because open
                // objects below this storage refer to its elements. `published_` also stays the
                // same object, since the tree above points to it.
                const CountedPtr<Element> copy = at_.element->copy();
                published_->classId = copy->classId;
                published_->stateBits = copy->stateBits;
                published_->modified = copy->modified;
                published_->children.swap(copy->children);
                // Without this, the storage above would see no change and skip its own commit. The
                // data reaches the file only when each transacted storage above and the root have
                // committed too.
                above_->changed = true;
            }
            at_.transaction->changed = false;
            return S_OK;
        });
    }

    // Goes back to the last committed state: the root reads it from the file again, and a storage
    // below takes a new copy of `published_`. The tree is complete before anything is replaced, so
    // a failure leaves the storage as it was.
    HRESULT Revert() override {
        if (!at_.bond->holds()) return STG_E_REVERTED;
        if (!at_.isTransacted()) return S_OK;
        return guardedStorage([&] {
            CountedPtr<Element> tree;
            if (!isRoot_) {
                tree = published_->copy();
            } else if (const HRESULT result = at_.transaction->file->readTree(&tree); failed(result)) {
                return result;
            }
            at_.element = tree;
            at_.transaction->changed = false;
            // Objects opened from the old tree must stop working, because their elements no longer
            // belong to this storage. The new bond is for elements opened from now on; under the
            // ended one they would be reverted from the start.
            children_->end();
            makeRoomForChildren();
            return S_OK;
        });
    }

    HRESULT SetClass(const CLSID& classId) override {
        return change([&] {
            at_.element->classId = classId;
            return S_OK;
        });
    }

    HRESULT Stat(ElementInfo* info) override { return at_.stat(info); }

    RootFile& file() const noexcept { return *at_.transaction->file; }
    // Only the root answers with the held file. A storage below it returns null, even though it
    // shares the same `RootFile`.
    CountedPtr<HeldFile> heldForWriting() const {
        return isRoot_ ? at_.transaction->file->heldForWriting() : nullptr;
    }

    HRESULT EnumElements(std::vector<ElementInfo>* elements) override {
        if (!elements) return STG_E_INVALIDPOINTER;
        if (!at_.bond->holds()) return STG_E_REVERTED;
        return guardedStorage([&] {
            elements->clear();
            elements->reserve(at_.element->children.size());
            for (const auto& [name, child] : at_.element->children) {
                OpenElement{.name = name, .element = child}.describe(elements->emplace_back());
            }
            return S_OK;
        });
    }

private:
    // Makes the bond from which the bonds of all opened children derive. Being separate from
    // `at_.bond`, it lets Revert cut off the children while this storage stays usable.
    void makeRoomForChildren() { children_ = new Bond(at_.bond); }

    // Returns null also if the name belongs to the other kind, so OpenStream on the name of a
    // storage gives STG_E_FILENOTFOUND. The pointer is borrowed from the tree and must not be kept
    // across a change.
    Element* find(TextView name, ElementKind kind) const {
        const auto found = at_.element->children.find(name);
        return found != at_.element->children.end() && found->second->kind == kind ? found->second.get()
                                                                                   : nullptr;
    }

    template <class Interface, class Operation>
    HRESULT open(Interface** out, Operation operation) {
        if (!out) return STG_E_INVALIDPOINTER;
        *out = nullptr;
        if (!at_.bond->holds()) return STG_E_REVERTED;
        const HRESULT result = guardedStorage(operation);
        // Keeps failures of the machine for `takeReadFailure`, since opening may have to read the
        // file.
        file().noteRead(result);
        return result;
    }

    // Runs an operation that alters this storage's own element or its list of children. Only a
    // success marks the storage as changed, so an operation must do its checks before it alters
    // the tree.
    template <class Operation>
    HRESULT change(Operation operation) {
        if (!at_.bond->holds()) return STG_E_REVERTED;
        if (!mayChange()) return STG_E_ACCESSDENIED;
        return guardedStorage([&] {
            const HRESULT result = operation();
            if (succeeded(result)) markChanged();
            return result;
        });
    }

    // Whether elements may be changed. Always true in a transacted storage, whose commit checks the access.
    bool mayChange() const noexcept { return at_.isTransacted() || at_.mayWrite(); }

    // Sets the flag in the transaction that this storage uses. For a direct storage that is the
    // one of the storage above, so the commit there includes the change.
    void markChanged() noexcept {
        at_.element->modified = fileTimeNow();
        at_.transaction->changed = true;
    }

    template <class Interface>
    HRESULT create(TextView name, DWORD mode, ElementKind kind, Interface** out) {
        // `create` runs inside `open` and not inside `change`, so it has to check the access and
        // mark the change itself.
        if (!mayChange()) return STG_E_ACCESSDENIED;
        if (!isElementName(name)) return STG_E_INVALIDNAME;
        const CountedPtr<Element> element(new Element(kind));
        if (kind == ElementKind::stream) {
            element->content = new StreamContent;
        } else {
            element->created = element->modified = fileTimeNow();
        }
        // Looks at the name regardless of the kind. With `stgm::create`, a new stream thus
        // replaces a storage of the same name along with everything in it, unless that storage
        // itself is open.
        const auto [place, isNew] = at_.element->children.try_emplace(name, element);
        if (!isNew) {
            if (!(mode & stgm::create)) return STG_E_FILEALREADYEXISTS;
            if (place->second->isOpen()) return STG_E_ACCESSDENIED;
            place->second = element;
        }
        // From here on the element is part of the tree, and stays there even if making the object
        // for it fails.
        markChanged();
        return hand(name, mode, *element, out);
    }

    template <class Interface>
    HRESULT hand(TextView name, DWORD mode, Element& element, Interface** out) {
        // Allows one object per element. A stream gets more only through Clone, which shares the
        // bond of the first.
        if (element.isOpen()) return STG_E_ACCESSDENIED;
        // The two lowest bits of the mode hold the access. A direct storage without write access
        // hands out its elements for reading only; in a transacted one, the commit decides.
        if (!mayChange() && (mode & 3) != stgm::read) return STG_E_ACCESSDENIED;
        OpenElement opened{name, mode, &element, at_.transaction, new Bond(children_), at_.depth + 1};
        // Keeps the bond, because `opened` is moved from before the element gets it.
        const CountedPtr<Bond> bond = opened.bond;
        CountedPtr<Interface> made;
        if constexpr (std::is_same_v<Interface, IStream>) {
            made = makeStream(std::move(opened));
        } else {
            made = new Storage(std::move(opened), at_.transaction);
        }
        // Marks the element as open only after the object exists. If making it throws, the element
        // can still be opened later.
        element.opened = bond;
        *out = made.detach();
        return S_OK;
    }

    OpenElement at_;
    bool isRoot_;
    CountedPtr<Bond> children_;
    // The element that a commit changes. Null unless this is a transacted storage below the root.
    CountedPtr<Element> published_;
    // The transaction of the storage above, which a commit marks as changed. Set together with
    // `published_`.
    CountedPtr<Transaction> above_;
};

}  // namespace

CountedPtr<IStorage> makeRootStorage(OpenElement opened) {
    return new Storage(std::move(opened));
}

// A null pointer or another implementation of `IStorage` fails the cast and gives S_OK. A storage
// at any depth works, because all of them share the `RootFile` of their root.
HRESULT takeReadFailure(IStorage* storage) noexcept {
    const auto* own = dynamic_cast<Storage*>(storage);
    return own ? own->file().takeReadFailure() : S_OK;
}

CountedPtr<HeldFile> heldForWriting(IStorage* storage) {
    const auto* own = dynamic_cast<Storage*>(storage);
    return own ? own->heldForWriting() : nullptr;
}

}  // namespace varnock
