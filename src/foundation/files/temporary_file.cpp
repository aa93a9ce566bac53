// Creates temporary files. Their names can't be guessed, and an existing file or link is never opened.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "foundation/errors/error_chain.h"
#include "foundation/files/disk_file.h"
#include "foundation/files/path_text.h"
#include "foundation/text/message_texts.h"
#include "platform/base/own_descriptor.h"
#include "platform/com/guid.h"
#include "platform/files/native_path.h"
#include "platform/files/replacement_file.h"
#include "platform/text/numbered_name.h"

namespace varnock {

namespace {

constexpr int attempts = 100;
constexpr std::size_t maxPrefixLength = 3;
constexpr LONG defaultPrefix = 4357;

// Returns "~" and at most three characters, so the prefix "abcdef" gives "~abc". An empty prefix
// is replaced by a message text.
CString firstCharacters(TextView prefix) {
    CString text(prefix);
    if (prefix.empty()) loadMessageText(defaultPrefix, text);
    return u"~" + text.left(maxPrefixLength);
}

// Tries names with a fresh GUID in one folder. Only a name that is already taken leads to another
// attempt; other errors end the loop at once, since a new name wouldn't help.
CFileException::Cause createIn(TextView folder, TextView start, DWORD mode, CFile& file) {
    for (int attempt = 0; attempt < attempts; ++attempt) {
        const CString name = makePath(folder, start + guidText(createGuid()), u".tmp");
        const std::string path = nativePath(name);
        // O_EXCL makes the check for the name and the creation one step, so no other process can
        // put a file there in between. The mode 0600 lets only the owner read and write.
        const int descriptor =
            ownDescriptor(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        if (descriptor >= 0) {
            const CFileException::Cause cause = file.adopt(descriptor, name, mode);
            // If the file object doesn't take the new file, its name is removed again, so that no
            // empty file stays behind.
            if (cause != CFileException::Cause::none) ::unlink(path.c_str());
            return cause;
        }
        if (errno != EEXIST) return CFileException::causeFromErrno(errno, name);
    }
    return CFileException::Cause::fileExists;
}

ErrorNumber failure(CFileException::Cause cause) {
    return setError(fileExceptionCauseToCode(cause), errors::none,
                    u"No file can be created in the temporary folder.");
}

}  // namespace

ErrorNumber CZFile::createTempFile(TextView folderHint, DWORD mode, TextView prefix) {
    using Cause = CFileException::Cause;
    return guarded([&]() -> ErrorNumber {
        const CString start = firstCharacters(prefix);
        // Starts as a failure, so an empty hint leads straight to the temporary folder.
        Cause cause = Cause::fileNotFound;
        // Only the folder part of the hint counts: "a/b.txt" gives "a/". A hint without a
        // separator gives an empty folder, which means the current directory.
        if (!folderHint.empty()) cause = createIn(splitPath(folderHint).folder, start, mode, file_);
        // When all attempts met taken names, the temporary folder isn't tried; other failures lead
        // there.
        if (cause != Cause::none && cause != Cause::fileExists) {
            std::error_code error;
            const std::filesystem::path folder = std::filesystem::temp_directory_path(error);
            cause = createIn(textFromNative(error ? "/tmp" : folder.native()), start, mode, file_);
        }
        if (cause != Cause::none) return failure(cause);
        name_ = file_.path();
        return errors::none;
    });
}

ErrorNumber CZFile::createUnnamedFile() {
    return guarded([&]() -> ErrorNumber {
        ReplacementFile made;
        auto cause = CFileException::causeFromErrno(made.createTemporary(), {});
        if (cause == CFileException::Cause::none) {
            // The name contains the descriptor's number, so it must be made before takeDescriptor
            // gives the descriptor away.
            const CString name = numberedName(unnamedFileStart, static_cast<DWORD>(made.descriptor()));
            cause = file_.adopt(made.takeDescriptor(), name, CFile::modeReadWrite | CFile::shareDenyNone);
        }
        if (cause != CFileException::Cause::none) return failure(cause);
        name_ = file_.path();
        return errors::none;
    });
}

}  // namespace varnock
