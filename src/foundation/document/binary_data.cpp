// The numbered streams that other subsystems keep beside a document's contents.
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

// The number at the end of a stream's name, or 0.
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
    // A damaged file may bring 0, the number that means no stream.
    if (nextBinaryDataNumber_ - 1 < highestBinaryDataNumber) return;
    nextBinaryDataNumber_ = 1;
    numbersWrapped_ = true;
}

DWORD CZDoc::takeBinaryDataNumber() {
    wrapBinaryDataNumber();
    if (!rootStorage()) return nextBinaryDataNumber_++;
    // When the numbers have started again from 1, old streams may still have some of them.
    std::unordered_set<DWORD> taken = numbersIn(*rootStorage());
    // So may streams of the file that a save replaces: their owners delete them by number once the save is
    // kept.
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
    // Destructors call it, too, and may do so because memory is short.
    try {
        return rootStorage() && succeeded(rootStorage()->DestroyElement(streamName(prefix, number)));
    } catch (const std::bad_alloc&) {
        return false;
    }
}

}  // namespace varnock
