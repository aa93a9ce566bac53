// The steps before and after the writing of a report's file.
#include "document/report_document/running_document.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/document/document_messages.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/path_text.h"
#include "foundation/files/stream_file.h"
#include "foundation/text/message_box.h"
#include "model/report/report_definition.h"
#include "records/manager/data_source_manager.h"

namespace varnock {

namespace {

constexpr DWORD otherSaveFlags = 4096;
constexpr LONG olderVersionQuestion = 17311;
constexpr ErrorNumber storingDataFailed{29851};

MessageBoxButton askToReplaceOlderVersion(const CString& path, DWORD buttons) {
    return messageBox(nullptr, path + u": " + messageText(olderVersionQuestion),
                      messageText(messages::generalCaption), buttons | messageBoxStyle::exclamation);
}

// Returns the cause of a failed save. Converts a storage error, which has no text, to the corresponding file
// error.
CZErrorInfoPtr causeOfFailedSave() {
    const CZErrorInfoPtr cause = getCurrentError();
    // A null `cause` is returned unchanged, because the cast of a null pointer gives null.
    const auto* storage = dynamic_cast<const CZOleErrorInfo*>(cause.get());
    return storage ? createErrorInfo(storageErrorToCode(storage->status()), {}, {}) : cause;
}

}  // namespace

// Saves a copy, with the data if `withData` is true. False doesn't leave out the data of a report
// that has the setting turned on already.
ErrorNumber RunningDocument::saveToFile(TextView path, bool withData, DWORD flags) {
    if (isSubreport() || (flags != 0 && flags != otherSaveFlags)) return setError(errors::notSupported);
    // Removes earlier errors, which `causeOfFailedSave` could otherwise mistake for the cause of
    // this failure.
    clearCurrentError();
    const bool switchesOn = withData && !getSaveDataWithReport();
    if (switchesOn) setSaveDataWithReport(true);
    const ErrorNumber error = saveDocumentCopy(path, flags);
    // Restores the setting before the error is examined, so that a failed save doesn't leave it
    // changed either.
    if (switchesOn) setSaveDataWithReport(false);
    if (error != errors::sharingViolation) return error;
    // Adds the cause, which tells the user what to do, because `sharingViolation` is returned for any
    // failure.
    return setErrorWithCause(error, causeOfFailedSave());
}

bool RunningDocument::saveDocument(TextView path, DWORD flags) {
    // If the path is neither remembered nor the document's own, the file is a mere copy, and the
    // document keeps its title.
    const bool isKept = isRemember() || isOwnFile(path);
    notifyChange(nullptr, static_cast<DWORD>(ReportChange::saving), nullptr);
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        // Both checks come before the writing, so that unreadable older data or a cancelling user
        // stops the save while the file is still untouched.
        if (ErrorNumber unreadable = keepOlderData()) return unreadable;
        if (!isSubreport() && !checkSavedDataBeforeSave()) return setError(errors::userCancelled);
        return PagedDocument::saveDocument(path, flags) ? errors::none : errors::sharingViolation;
    });
    // Resets the flag before the error is tested, so that it applies to a single attempt, whether
    // or not this succeeds.
    leavesOutData_ = false;
    if (error) return false;
    if (isKept && !path.empty()) rebindAfterSaveAs(path);
    // Reports an error without returning it, because the file is already complete.
    if (ErrorNumber unsound = checkDataSourcesAfterSave()) reportError(unsound);
    return true;
}

// Expands the older records of all documents, including those of subreports, before they are
// written. Does nothing if the report is saved without data.
ErrorNumber RunningDocument::keepOlderData() {
    if (isSubreport() || !getSaveDataWithReport()) return errors::none;
    for (const DataDocument* document : allDocuments()) {
        const ErrorNumber error = document->dataSourceManager().expandOlderRecords();
        if (!error) continue;
        // Returns an error of the machine as it is, because the text below, which blames the data
        // or the key, would mislead the user.
        if (ensureCurrentError(error)->isOfMachine()) return error;
        return setError(
            storingDataFailed, errors::none,
            u"The report's older data can't be read, and would be lost: it is damaged, or its key is "
            u"missing in the setting \"SavedDataKey\".");
    }
    return errors::none;
}

void RunningDocument::rebindAfterSaveAs(TextView path) {
    const PathParts parts = splitPath(path);
    // The title has no folder, just the file's name and extension.
    SetTitle(CString(parts.name) + CString(parts.extension));
    notifyChange(nullptr, static_cast<DWORD>(ReportChange::savedUnderName), nullptr);
}

// Stops at the first error. `saveDocument` shows it to the user but still returns true.
ErrorNumber RunningDocument::checkDataSourcesAfterSave() {
    for (DataDocument* document : allDocuments()) {
        if (ErrorNumber error = document->dataSourceManager().verifyNextDataSources()) return error;
    }
    return errors::none;
}

// --- Saving by a user

bool RunningDocument::hasChangesOfOlderVersion() const {
    const ReportVersion current;
    // The pairs compare the major numbers first, and the minor numbers decide only if those are
    // equal. An unmodified report doesn't count, however old it is.
    return !isSubreport() && isModified() &&
           std::pair(version.major, version.minor) < std::pair(current.major, current.minor);
}

bool RunningDocument::onFileSave() {
    if (hasChangesOfOlderVersion() &&
        askToReplaceOlderVersion(path(), messageBoxStyle::yesNo) == MessageBoxButton::no)
        return false;
    return PagedDocument::onFileSave();
}

bool RunningDocument::saveModifiedPrompt() {
    if (!hasChangesOfOlderVersion()) return PagedDocument::saveModifiedPrompt();
    // This question takes the place of the usual one. "Yes" calls the save of the base class
    // directly, because `onFileSave` of this class would ask again. "No" returns true without
    // saving, and "cancel" returns false.
    const MessageBoxButton answer = askToReplaceOlderVersion(path(), messageBoxStyle::yesNoCancel);
    return answer == MessageBoxButton::yes ? PagedDocument::onFileSave() : answer == MessageBoxButton::no;
}

}  // namespace varnock
