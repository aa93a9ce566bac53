// The numbered streams that other subsystems store next to a document's contents.
#include <algorithm>
#include <unordered_set>

#include "foundation/document/document.h"
#include "foundation/files/stream_file.h"
#include "platform/text/numbered_name.h"

namespace varnock {

namespace {

constexpr TextView defaultPrefix = u"Binary Data";
constexpr TextView suffix = u"l";

CString streamName(TextView prefix, DWORD number) {
    return numberedName(CString(prefix.empty() ? defaultPrefix : prefix) + u' ', number, suffix);
}

// Returns the number at the end of a stream's name, or 0.
DWORD numberOf(TextView name) {
    if (!name.ends_with(suffix)) return 0;
    name.remove_suffix(suffix.size());
    const std::size_t blank = name.rfind(u' ');
    if (blank == TextView::npos) return 0;
    DWORD number = 0;
    for (const char16_t digit : name.substr(blank + 1)) {
        if (digit < u'0' || digit > u'9') return 0;
        number = number * 10 + (digit - u'0');
    }
    return number;
}

std::unordered_set<DWORD> numbersIn(IStorage& storage) {
    std::vector<ElementInfo> elements;
    COleException::throwIfFailed(storage.EnumElements(&elements));
    std::unordered_set<DWORD> numbers;
    for (const ElementInfo& element : elements) numbers.insert(numberOf(element.name));
    return numbers;
}

}  // namespace

void CZDoc::wrapBinaryDataNumber() noexcept {
    // Continues with 1 after the highest number, and instead of 0, which a damaged file can lead to: 0 means
    // "no stream".
    if (nextBinaryDataNumber_ - 1 < highestBinaryDataNumber) return;
    nextBinaryDataNumber_ = 1;
    numbersWrapped_ = true;
}

DWORD CZDoc::nextBinaryDataNumber() {
    wrapBinaryDataNumber();
    if (!rootStorage()) return nextBinaryDataNumber_++;
    // Skips the numbers of existing streams, which may come next after the numbers have started again from 1.
    std::unordered_set<DWORD> taken = numbersIn(*rootStorage());
    // During a save to a new file, skips the numbers in the old file, too. After the save, the users of an
    // old stream delete it by its number, which would delete a new stream with the same number.
    if (homeStorage() && homeStorage() != rootStorage()) taken.merge(numbersIn(*homeStorage()));
    for (std::size_t tries = 0; taken.contains(nextBinaryDataNumber_) && tries < taken.size(); ++tries) {
        ++nextBinaryDataNumber_;
        wrapBinaryDataNumber();
    }
    return nextBinaryDataNumber_++;
}

std::unique_ptr<CZOleStreamFile> CZDoc::openBinaryData(DWORD number, DWORD mode, TextView prefix,
                                                       IStorage* storage) {
    if (!numbersWrapped_) nextBinaryDataNumber_ = std::max(nextBinaryDataNumber_, number + 1);
    if (!storage) storage = rootStorage();
    if (!storage) return nullptr;
    auto file = std::make_unique<CZOleStreamFile>();
    const CString name = streamName(prefix, number);
    const ErrorNumber error = mode & stgm::create ? file->createStream(*storage, name, mode)
                                                  : file->openStream(*storage, name, mode);
    return error ? nullptr : std::move(file);
}

bool CZDoc::destroyBinaryData(DWORD number, TextView prefix) {
    // Catches the exception, because destructors call this function, possibly when memory is short.
    try {
        return rootStorage() && succeeded(rootStorage()->DestroyElement(streamName(prefix, number)));
    } catch (const std::bad_alloc&) {
        return false;
    }
}

}  // namespace varnock
