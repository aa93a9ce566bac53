#include "document/report_document/report_location.h"

#include <filesystem>

#include "foundation/document/document.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/file_replace.h"
#include "platform/files/native_path.h"

namespace varnock {

namespace {

// Moving a file aside asks only the folder; it must not get round those who have the file open or protect it.
ErrorNumber checkReplaceable(TextView path) {
    std::error_code unknown;
    if (!std::filesystem::is_regular_file(nativePath(path), unknown)) return setError(errors::accessDenied);
    CZFile file;
    return file.open(path, CFile::modeReadWrite | CFile::shareDenyWrite);
}

}  // namespace

bool ReportFileLocation::saveDocument(CZDoc& document, DWORD flags) const {
    if (document.isOwnFile(path_)) return document.saveDocument(path_, flags);
    if (fileExists(path_)) return saveOverFile(document, flags);
    if (document.saveDocument(path_, flags)) return true;
    const CZErrorInfoPtr failure = getCurrentError();
    if (fileExists(path_)) safeRemoveFile(textFromNative(behindLinks(nativePath(path_)))).ignore();
    setCurrentError(failure).ignore();
    return false;
}

bool ReportFileLocation::saveOverFile(CZDoc& document, DWORD flags) const {
    if (checkReplaceable(path_)) return false;
    CZFileAccessCheck access;
    access.checkInputFile(path_).ignore();
    CString backup;
    if (!moveToTempName(path_, backup)) return false;
    if (document.saveDocument(path_, flags)) {
        access.checkOutputFile(path_).ignore();
        safeRemoveFile(backup).ignore();
        return true;
    }
    const CZErrorInfoPtr failure = getCurrentError();
    // Where even that fails, the old file is at least kept under its other name.
    replaceFile(backup, path_);
    setCurrentError(failure).ignore();
    return false;
}

}  // namespace varnock
