/*
 * Finds a record's place through a table of 4-byte entries in a file. findPlace turns the record
 * into a page number and an offset, and findPage returns that page from memory or reads it. The
 * last six pages read are kept.
 */
#include "model/data/paged_entry_file.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "platform/base/byte_order.h"

namespace varnock {

namespace {

constexpr DWORD placeEntrySize = 2 * sizeof(WORD);

}  // namespace

const PagedEntryFile::Page* PagedEntryFile::findPage(DWORD number) const {
    const auto found = std::ranges::find(pages_, number, &Page::number);
    if (found != pages_.end()) return &*found;
    Page page{number, std::vector<BYTE>(entriesPerPage * placeEntrySize)};
    const std::uint64_t start = std::uint64_t{number} * page.bytes.size();
    DWORD done = 0;
    if (start >= file_->getLength() || file_->seekTo(static_cast<DWORD>(start)) ||
        file_->read(page.bytes.data(), static_cast<DWORD>(page.bytes.size()), done)) {
        return nullptr;
    }
    // The file's last page may be short, so findPlace checks its offset against this size.
    page.bytes.resize(done);
    if (pages_.size() == maxPagesInMemory) pages_.pop_back();
    return &pages_.emplace_front(std::move(page));
}

bool PagedEntryFile::findPlace(DWORD record, SavedRecordPlace& place) const {
    const Page* page = record < entryCount_ ? findPage(record / entriesPerPage) : nullptr;
    // Record 16001 is entry 1 of page 1, at byte 4.
    const DWORD offset = record % entriesPerPage * placeEntrySize;
    if (!page || offset + placeEntrySize > page->bytes.size()) return false;
    place = {loadLittle<WORD>(&page->bytes[offset]), loadLittle<WORD>(&page->bytes[offset + sizeof(WORD)])};
    return true;
}

}  // namespace varnock
