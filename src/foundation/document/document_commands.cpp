// The commands that a document gets from its user, or from a container in whose file it is embedded.
#include "foundation/document/document.h"
#include "foundation/document/document_messages.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_box.h"
#include "platform/storage/read_failures.h"

namespace varnock {

namespace {

// Cuts the path after its last slash, backslash or colon: "C:\data\may.rpt" and "C:may.rpt" both
// give "may.rpt". A path without any of them is returned whole.
TextView fileTitle(TextView path) {
    const std::size_t separator = path.find_last_of(u"/\\:");
    return separator == TextView::npos ? path : path.substr(separator + 1);
}

// Returns the message for a storage's failure, or `otherwise` if there is none.
LONG storagePrompt(HRESULT status, bool saving, LONG otherwise) {
    switch (status) {
        case STG_E_FILENOTFOUND:
        case STG_E_PATHNOTFOUND:
            return messages::fileNotFound;
        case STG_E_ACCESSDENIED:
        case STG_E_SHAREVIOLATION:
        case STG_E_LOCKVIOLATION:
            // The same three failures mean different things to the user: that the file can't be
            // written when saving, but that another program has it open when loading.
            return saving ? messages::notWritable : messages::openedByOthers;
        case STG_E_WRITEFAULT:
            return messages::writeFault;
        case STG_E_READFAULT:
        case STG_E_DAMAGED:
            return messages::readFault;
        case STG_E_MEDIUMFULL:
            return messages::diskFull;
        default:
            return otherwise;
    }
}

}  // namespace

void CZDoc::reportLoadSaveFailure(TextView path, const CException& exception, bool saving,
                                  LONG defaultPrompt) {
    // The default prompt also serves as a mark. While `prompt` still equals it, no storage message
    // fits, so the exception's own text is preferred, and the formatted default is loaded just if
    // that text is empty. A storage status with a message of its own replaces the prompt, and the
    // exception's text is then not used.
    LONG prompt = defaultPrompt;
    if (const auto* storage = dynamic_cast<const COleException*>(&exception)) {
        prompt = storagePrompt(storage->status, saving, defaultPrompt);
    }
    CString text;
    if (prompt == defaultPrompt) text = exception.message();
    if (text.empty()) loadFormattedMessage(text, prompt, fileTitle(path));
    CString caption;
    loadMessageText(messages::generalCaption, caption);
    messageBox(nullptr, text, caption, messageBoxStyle::exclamation);
}

void CZDoc::reportCurrentException(TextView path, bool saving, LONG defaultPrompt) {
    try {
        // Throws the exception that is being handled once more to find out its type. So this must
        // be called from a catch block: without a current exception, `throw` ends the program.
        throw;
    } catch (const CException& exception) {
        reportLoadSaveFailure(path, exception, saving, defaultPrompt);
    } catch (...) {
        reportLoadSaveFailure(path, CMemoryException(), saving, defaultPrompt);
    }
}

bool CZDoc::onFileSave() {
    if (root_ != this) return root_->onFileSave();
    // A document with read-only access passes an empty path, as `onFileSaveAs` does, instead of
    // the path of the file that it may not write.
    return doSaveCopy(isReadOnlyAccess(accessMode_) ? CString() : path(), true, 0);
}

void CZDoc::onFileSaveAs() {
    doSaveCopy({}, true, 0);
}

void CZDoc::onFileClose() {
    if (root_ != this) return root_->onFileClose();
    // Marks the report as modified if one of its subreports is.
    setModifiedFlag(anyModified());
    if (saveModified()) closeDocument();
}

bool CZDoc::saveModified() {
    // Asks the user last: a subdocument, or a document that isn't to ask, may close at once.
    return parent_ || !askBeforeClosing_ || saveModifiedPrompt();
}

void CZDoc::closeDocument() {
    if (!parent_) COleDocument::closeDocument();
}

CString CZDoc::getDefaultSaveName(bool useTitle) const {
    if (!path().empty() || !useTitle) return path();
    // Keeps the title up to the first character that a file name can't contain: "Sales: May"
    // becomes "Sales". Without such a character the position is `npos`, and `substr` takes the
    // whole title.
    const std::size_t end = title().view().find_first_of(u"*?\"<>|:/\\");
    CString name(title().view().substr(0, end));
    if (documentTemplate()) name += documentTemplate()->extension;
    return name;
}

CString CZDoc::getFileFilter(std::vector<LONG>& kinds) const {
    kinds.push_back(0);
    return u"All Files|*.*|";
}

bool CZDoc::newDocument() {
    summary_ = std::make_unique<CZSummaryInfo>();
    summary_->startNew();
    return COleDocument::newDocument() && afterNew();
}

ErrorNumber CZDoc::initNewInStorage(IStorage* storage) {
    return guarded([&] {
        deleteContents();
        embedIn(storage);
        // `newDocument` tells just success or failure, so a failure is returned as too little
        // memory.
        const ErrorNumber error = newDocument() ? errors::none : errors::memoryFull;
        setModified(true, false);
        sendInitialUpdate();
        return error;
    });
}

ErrorNumber CZDoc::loadFromGivenStorage(IStorage* storage) {
    return guarded([&] {
        deleteContents();
        embedIn(storage);
        // With an empty path, `openDocument` keeps the root storage and shows no message on
        // failure; the container gets the error as the result.
        if (ErrorNumber error = openReport({}, AccessMode::edit, false)) return error;
        setModified(false, false);
        sendInitialUpdate();
        return errors::none;
    });
}

ErrorNumber CZDoc::saveToGivenStorage(IStorage* storage, bool sameAsLoad) {
    // Drops the actions that still wait from an earlier save.
    settleAdoptions(false);
    const SaveFlags saving(*this, sameAsLoad, false);
    const ErrorNumber error = guarded([&] {
        if (!sameAsLoad) writeTo(storage);
        saveToStorage(0);
    });
    // Also needed after a failure: `writeTo` has replaced the root storage, and this puts the
    // earlier one back.
    leaveSavedStorage(false);
    // Runs or drops the `whenSaveIsKept` actions now, unless this was a save to another storage: only
    // `saveCompleted` tells whether the document continues with that storage.
    if (error || sameAsLoad) settleAdoptions(!error);
    // After a save to another storage the document stays marked as modified until `saveCompleted`
    // accepts that storage.
    if (!error && sameAsLoad) setModified(false, false);
    return error;
}

ErrorNumber CZDoc::saveCompleted(IStorage* storage) {
    return guarded([&] {
        if (!storage) return settleAdoptions(false);
        // Leaves the old storage before taking the new one, and runs the waiting actions last,
        // when the new storage is open.
        closeStorage();
        embedIn(storage);
        setModified(false, false);
        reopenStorage();
        settleAdoptions(true);
    });
}

}  // namespace varnock
