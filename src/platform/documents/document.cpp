/*
 * Keeps a document, its views and its items linked to one another, and releases them in an order
 * that leaves no pointer to a dead object. Views enter themselves in the document's list and point
 * back to it, and whichever side ends first clears the other's link. Changes go out to the views
 * through copies of that list. Serializing goes through the items, while closing ends the views
 * first, then the contents, and last the storage that the items depend on.
 */
#include "platform/documents/document.h"

#include <algorithm>

#include "platform/documents/document_item.h"

namespace varnock {

VARNOCK_CLASS_RECORD(COleDocument, CCmdTarget)

DocumentView::DocumentView(COleDocument& document) : document_(&document) {
    document.views_.push_back(this);
}

DocumentView::~DocumentView() {
    if (document_) std::erase(document_->views_, this);
}

void DocumentView::onUpdate(CObject*, DWORD, CObject*) {}

void DocumentView::onInitialUpdate() {
    onUpdate(nullptr, 0, nullptr);
}

bool DocumentView::close() {
    return true;
}

COleDocument::COleDocument() = default;

COleDocument::~COleDocument() {
    // Without this, a view or item that outlives the document would try to erase itself from a
    // deleted list.
    for (DocumentView* view : views_) view->document_ = nullptr;
    for (COleClientItem* item : items_) item->document_ = nullptr;
}

void COleDocument::SetPathName(TextView path) {
    path_ = path;
    embedded_ = false;
    // Both kinds of slash count, so "C:\docs/a.txt" gives the title "a.txt". A path without a
    // separator becomes the title as a whole.
    const std::size_t separator = path.find_last_of(u"/\\");
    SetTitle(separator == TextView::npos ? path : path.substr(separator + 1));
}

void COleDocument::updateAllViews(CObject* sender, DWORD hint, CObject* change) {
    // Copies the list, because a view may delete itself or other views while it is notified.
    const std::vector<DocumentView*> told = views_;
    for (DocumentView* view : told) {
        // A deleted view has already left `views_`, so its old pointer is only compared here and
        // not followed.
        if (view != sender && std::ranges::find(views_, view) != views_.end())
            view->onUpdate(sender, hint, change);
    }
}

void COleDocument::sendInitialUpdate() {
    const std::vector<DocumentView*> told = views_;
    for (DocumentView* view : told) {
        if (std::ranges::find(views_, view) != views_.end()) view->onInitialUpdate();
    }
}

bool COleDocument::closeAllViews() {
    while (!views_.empty()) {
        DocumentView* first = views_.front();
        if (!first->close()) return false;
        // The view may have deleted itself in `close`, and its destructor then took it off the
        // list. Otherwise it is detached here, so that each pass shortens the list and the loop
        // ends.
        const auto left = std::ranges::find(views_, first);
        if (left == views_.end()) continue;
        first->document_ = nullptr;
        views_.erase(left);
    }
    return true;
}

void COleDocument::raiseNextItemNumber(DWORD number) noexcept {
    // With a next number of 4, reading item 7 raises it to 8, while reading item 2 leaves it at 4.
    nextItemNumber_ = std::max(nextItemNumber_, number + 1);
}

void COleDocument::commitItems(bool success) {
    for (COleClientItem* item : items_) item->commitItem(success);
}

void COleDocument::Serialize(CArchive& archive) {
    if (!archive.isLoading()) {
        archive.writeValue(static_cast<DWORD>(items_.size()));
        for (const COleClientItem* item : items_) archive.WriteObject(item);
        return;
    }
    // Doesn't check the count, because a wrong one only makes the archive reach its end and fail.
    for (DWORD left = archive.readValue<DWORD>(); left > 0; --left) {
        CObject* object = archive.ReadObject(&COleClientItem::runtimeClass);
        // An item has already put itself on `items_` in its own `Serialize`. This only settles
        // whether the document also has to delete it.
        if (!object || !archive.giveObject(object, ObjectOwner::one)) continue;
        ownedItems_.emplace_back(static_cast<COleClientItem*>(object));
    }
}

bool COleDocument::newDocument() {
    deleteContents();
    modified_ = false;
    path_.clear();
    // An embedded document keeps the storage that it got from `embedIn`.
    if (embedded_) return true;
    rootStorage_.reset();
    const DWORD mode = stgm::create | stgm::transacted | stgm::readWrite | stgm::shareExclusive;
    COleException::throwIfFailed(StgCreateDocfile({}, mode, rootStorage_.out()));
    return true;
}

void COleDocument::embedIn(CountedPtr<IStorage> storage) noexcept {
    rootStorage_ = std::move(storage);
    path_.clear();
    embedded_ = true;
}

void COleDocument::closeDocument() {
    closeAllViews();
    // Disconnects views that refuse to close, as they continue to exist without the document.
    while (!views_.empty()) {
        views_.back()->document_ = nullptr;
        views_.pop_back();
    }
    // Must come before the root storage is released, because the items hold storages inside it.
    deleteContents();
    rootStorage_.reset();
    modified_ = false;
}

void COleDocument::deleteContents() {
    // The destructor of each item also removes it from `items_`. Items that others own stay there.
    ownedItems_.clear();
}

}  // namespace varnock
