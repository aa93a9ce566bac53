// Updates, converts and opens the embedded and linked objects of other programs in a document.
#include "foundation/document/document.h"

#include <algorithm>

#include "foundation/document/document_messages.h"
#include "foundation/document/ole_item.h"
#include "foundation/text/message_box.h"
#include "platform/documents/object_dialogs.h"
#include "platform/threads/message_queue.h"

namespace varnock {

void CZDoc::updateLinksOnce() {
    // Sets the flag before updating, so a failed attempt isn't repeated until `openDocument`
    // clears it. A subdocument returns before the flag is touched, because its links are updated
    // through its parent.
    if (parent_ || std::exchange(linksUpdated_, true)) return;
    if (!updateAutomaticLinks()) return;
    for (CZDoc* child : subdocuments_) {
        if (!child->updateAutomaticLinks()) return;
    }
}

bool CZDoc::updateAutomaticLinks() {
    // Stops at the first link that can't be updated, which also keeps `updateLinksOnce` from going
    // on to further subdocuments. Items that aren't links, or whose links aren't automatic, count
    // as done.
    return std::ranges::all_of(items(), [](COleClientItem* item) {
        const LinkSource* source = item->linkSource();
        return !source || source->update != LinkUpdate::always || item->updateLink();
    });
}

void CZDoc::updateModifiedFlag() {
    if (std::ranges::any_of(items(), &COleClientItem::isModified)) setModified(true, false);
    for (CZDoc* child : subdocuments_) child->updateModifiedFlag();
}

bool CZDoc::objectsAnswer() const {
    // What matters is whether the call gets through, not its answer. An object that is out of date
    // still answers, and so does one whose program isn't running.
    const auto answers = [](const COleClientItem* item) {
        const HRESULT result = item->isUpToDate();
        return succeeded(result) || result == OLE_E_NOTRUNNING;
    };
    return std::ranges::all_of(items(), answers) && std::ranges::all_of(subdocuments_, &CZDoc::objectsAnswer);
}

bool CZDoc::saveModifiedPrompt() {
    // If the program of an embedded object can't be called, the document can't be saved, so only asks whether
    // to discard the changes. Programs can't be called while another thread waits for this one, as when the
    // system shuts down.
    if (MessageQueue::isAnsweringSender() && !objectsAnswer()) {
        const CString name = path().empty() ? messageText(messages::untitled) : path();
        // Makes Cancel the default button, so that pressing Enter doesn't discard the changes.
        const DWORD style =
            messageBoxStyle::okCancel | messageBoxStyle::exclamation | messageBoxStyle::secondButton;
        return messageBoxFromIds(messages::generalCaption, messages::discardChanges, style, {name}) ==
               MessageBoxButton::ok;
    }
    // Must come before the question, so that changes made within embedded objects count as changes
    // of the document.
    updateModifiedFlag();
    return askToSaveChanges();
}

bool CZDoc::canEditLinks() const {
    return std::ranges::any_of(items(), &COleClientItem::linkSource);
}

void CZDoc::onEditLinks() {
    const std::shared_ptr<ObjectDialogs> dialogs = objectDialogs();
    if (dialogs && canEditLinks()) dialogs->editLinks(CZOleLinkInfo(*this, true));
}

bool CZDoc::canUseObject(const DocumentView& view) {
    const COleClientItem* item = view.selectedItem();
    return item && item->kind() != ItemKind::picture;
}

void CZDoc::onConvertObject(DocumentView& view) {
    // Holds the dialogs for the whole call, and does nothing if there are none.
    const std::shared_ptr<ObjectDialogs> dialogs = objectDialogs();
    if (!dialogs || !canUseObject(view)) return;
    // Can't be null, because `canUseObject` has just checked the selection.
    COleClientItem& item = *view.selectedItem();
    const std::optional<ItemConversion> wanted = dialogs->askConversion(item);
    // No conversion was chosen, so the object stays as it is.
    if (!wanted) return;
    if (wanted->toPicture) {
        item.convertToPicture();
    } else if (!item.convertTo(wanted->classId)) {
        reportObjectFailure(item);
    }
}

void CZDoc::onFirstVerb(DocumentView& view) {
    if (!canUseObject(view)) return;
    COleClientItem& item = *view.selectedItem();
    // `canUseObject` has excluded pictures, so a failure here comes from an object and is worth
    // reporting.
    if (!item.activate()) reportObjectFailure(item);
}

}  // namespace varnock
