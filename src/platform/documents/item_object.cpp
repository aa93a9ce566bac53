// The functions of `COleClientItem` that create, run and close embedded and linked objects.
#include <algorithm>

#include "platform/com/class_registry.h"
#include "platform/documents/document.h"
#include "platform/documents/running_object.h"
#include "platform/objects/exceptions.h"

namespace varnock {

namespace {

std::span<const BYTE> bytesOf(const ItemPicture& picture) {
    if (picture.metafile) return picture.metafile->bits();
    if (picture.bitmap) return std::as_const(*picture.bitmap).bytes();
    return {};
}

bool isSamePicture(const ItemPicture& a, const ItemPicture& b) {
    // Compares the kind as well, since a metafile and a bitmap could have equal bytes. Two empty
    // pictures of equal extent count as the same.
    return a.extent == b.extent && !a.metafile == !b.metafile && std::ranges::equal(bytesOf(a), bytesOf(b));
}

}  // namespace

HRESULT COleClientItem::run(bool classMayDiffer) {
    if (running_) return S_OK;
    if (kind_ != ItemKind::embedded && kind_ != ItemKind::link) return OLE_E_STATIC;
    const bool isLink = kind_ == ItemKind::link;
    CLSID classId = classId_;
    SourceFile source;
    if (isLink) {
        if (!findSourceFile(link_.moniker, source)) return MK_E_NOOBJECT;
        classId = link_.classId;
        if (const HRESULT result = classOfFile(source.path, classId); failed(result)) return result;
        // A link that has no class recorded yet accepts whatever class its file has.
        const bool isOther = classId != link_.classId && link_.classId != CLSID();
        if (isOther && !classMayDiffer) return OLE_E_CLASSDIFF;
    } else if (!storage_) {
        return E_UNEXPECTED;
    }

    CountedPtr<IServedObject> object;
    HRESULT result = createInstance(classId, object);
    if (failed(result)) return result;
    result = isLink ? object->LoadFile(source.path, source.part) : object->Load(storage_.get());
    if (failed(result)) {
        // The object isn't in `running_` yet, so resetting that wouldn't reach it.
        object->Close();
        return result;
    }
    // Recorded only after the source was loaded, so a failed start leaves the link as it was.
    if (isLink && classId != link_.classId) {
        link_.classId = classId;
        changed_ = true;
    }
    // `running_` stays null until the constructor is done, so `objectChanged` ignores
    // notifications that arrive during it.
    running_ = std::make_unique<RunningObject>(std::move(object), *this);
    return S_OK;
}

HRESULT COleClientItem::refreshPicture() {
    ItemPicture fresh{.aspect = aspect_};
    if (const HRESULT result = (*running_)->GetPicture(aspect_, &fresh); failed(result)) return result;
    fresh.aspect = aspect_;
    // Callers rely on S_FALSE to tell an unchanged picture from a new one. It still counts as
    // success, and a failure above leaves the old picture in place.
    if (isSamePicture(fresh, picture_)) return S_FALSE;
    picture_ = std::move(fresh);
    return S_OK;
}

bool COleClientItem::create(const ItemCreation& wanted) {
    if (!wanted.linked) {
        try {
            return answer(createEmbedded(wanted));
        } catch (const COleException& exception) {
            return answer(exception.status);
        }
    }
    // If `bindLinkSource` has already started the source, continues with it, even if its class has changed.
    const bool isBound = running_ && kind_ == ItemKind::link && link_.moniker.displayName == wanted.path;
    if (!isBound) {
        // Ends the former object and clears its storage and state before the item becomes a link.
        createStatic({.aspect = aspect_});
        kind_ = ItemKind::link;
        link_ = linkToFile(wanted.path);
        link_.classId = wanted.classId;
    }
    return updateLink();
}

HRESULT COleClientItem::createEmbedded(const ItemCreation& wanted) {
    CLSID classId = wanted.classId;
    if (classId == CLSID()) {
        if (const HRESULT result = classOfFile(wanted.path, classId); failed(result)) return result;
    }
    CountedPtr<IServedObject> object;
    // Precedes `createStatic`, so that the item keeps its former object if the class can't be
    // started.
    if (const HRESULT result = createInstance(classId, object); failed(result)) return result;
    createStatic({.aspect = aspect_});
    const CountedPtr<IStorage> place = createStorage();
    HRESULT result = S_OK;
    if (wanted.path.empty()) {
        result = object->InitNew(place.get());
    } else {
        // The object first reads the file, then saves itself to the item's storage, and finally is
        // told to go on working with that storage.
        result = object->LoadFile(wanted.path, {});
        if (succeeded(result)) result = object->Save(place.get(), false);
        if (succeeded(result)) result = object->SaveCompleted(place.get());
    }
    if (failed(result)) {
        object->Close();
        // Removes the half-made storage. The item remains an empty still picture, as
        // `createStatic` left it.
        destroyStorage();
        return result;
    }
    kind_ = ItemKind::embedded;
    classId_ = classId;
    storage_ = place;
    stored_ = true;
    // The storage exists but has no contents committed by a save yet, so the next save mustn't
    // skip the item.
    changed_ = true;
    running_ = std::make_unique<RunningObject>(std::move(object), *this);
    refreshPicture();
    return S_OK;
}

bool COleClientItem::activate(LONG verb) {
    const bool wasRunning = isRunning();
    if (!answer(run(false))) return false;
    const HRESULT result = (*running_)->DoVerb(verb);
    // The object may have closed itself during the verb, in which case `running_` is null by now.
    // The mark keeps `updateLink` from stopping an object that is in use.
    if (running_ && succeeded(result)) running_->isActive = true;
    // Stops only a program that this call has started. One that ran before goes on despite the
    // failed verb.
    if (failed(result) && !wasRunning) running_.reset();
    return answer(result);
}

bool COleClientItem::close() {
    // Links skip this, because their contents belong to the source file and not to the item's
    // storage.
    if (runsInStorage() && isModified()) {
        if (!storage_) return answer(E_UNEXPECTED);
        try {
            writeObject(storage_, true);
        } catch (const COleException& exception) {
            // Returns before `running_` is reset, so the object and its unsaved changes survive.
            return answer(exception.status);
        }
        commitItem(true);
        changed_ = true;  // the document's file still lacks the changes
    }
    running_.reset();
    return answer(S_OK);
}

bool COleClientItem::isModified() const {
    if (kind_ != ItemKind::embedded && kind_ != ItemKind::link) return false;
    // `changed_` covers what the item itself knows, and the object is asked about edits that it
    // hasn't saved yet.
    return changed_ || (runsInStorage() && (*running_)->IsDirty() == S_OK);
}

HRESULT COleClientItem::isUpToDate() const {
    return running_ ? (*running_)->IsUpToDate() : OLE_E_NOTRUNNING;
}

bool COleClientItem::convertTo(const CLSID& classId) {
    if (kind_ != ItemKind::embedded) return answer(OLE_E_STATIC);
    // Saves the contents under the old class first, because `run` then loads the new class from
    // that same storage.
    if (!close()) return false;
    const CLSID former = std::exchange(classId_, classId);
    if (!answer(run(false))) {
        // The storage wasn't rewritten, so restoring the id is enough to make the item usable with
        // its old class again.
        classId_ = former;
        return false;
    }
    changed_ = true;
    refreshPicture();
    OnChange(ItemChange::changed, 0);
    return true;
}

void COleClientItem::convertToPicture() {
    if (kind_ != ItemKind::embedded && kind_ != ItemKind::link) return;
    // The parameter is passed by value, so the picture is copied before `createStatic` replaces
    // `picture_`.
    createStatic(picture_);
    if (document_) document_->setModifiedFlag(true);
    OnChange(ItemChange::changedState, 0);
}

void COleClientItem::setLinkUpdate(LinkUpdate update) noexcept {
    if (kind_ != ItemKind::link || link_.update == update) return;
    link_.update = update;
    changed_ = true;
}

void COleClientItem::setLinkSource(TextView path) {
    if (kind_ != ItemKind::link) return;
    // A running object would still show the former source.
    running_.reset();
    const LinkUpdate update = link_.update;
    link_ = linkToFile(path);
    // `linkToFile` makes a whole new link, so the chosen update mode has to be carried over.
    link_.update = update;
    changed_ = true;
}

bool COleClientItem::updateLink() {
    if (kind_ != ItemKind::link) return answer(OLE_E_NOTRUNNING);
    if (!answer(run(false))) return false;
    const HRESULT result = refreshPicture();
    // Stops the object unless somebody works with it. The object may also have closed itself meanwhile.
    if (running_ && !running_->isActive) running_.reset();
    // With S_FALSE, the update succeeds but the item isn't marked as changed and nobody is
    // notified.
    if (result == S_OK) {
        changed_ = true;
        OnChange(ItemChange::changed, 0);
    }
    return answer(result);
}

bool COleClientItem::bindLinkSource() {
    // Passing true lets `run` accept a source of another class and record that class in the link,
    // where `updateLink` would fail.
    return answer(kind_ == ItemKind::link ? run(true) : OLE_E_NOTRUNNING);
}

void COleClientItem::objectChanged(ItemChange change, DWORD detail) {
    if (!running_) return;  // the object is still being connected
    if (change == ItemChange::closed) {
        close();
        // `close` leaves the object running if saving fails, but an object that has reported its
        // end is dropped in either case.
        running_.reset();
    } else if (kind_ != ItemKind::link) {
        // Doesn't set `changed_`, because `isModified` asks a running embedded object itself.
        refreshPicture();
    } else if (link_.update == LinkUpdate::always && refreshPicture() == S_OK) {
        changed_ = true;
    }
    // Reached for every kind of change, even if the picture stayed the same.
    OnChange(change, detail);
}

void COleClientItem::OnChange(ItemChange, DWORD) {}

}  // namespace varnock
