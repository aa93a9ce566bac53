// The order of the records of an older report, from a file of their places.
#pragma once

#include <deque>

#include "model/data/saved_record_file.h"

namespace varnock {

// Only a few pages of the file are in memory at a time.
class PagedEntryFile final : public SavedRecordOrder {
public:
    static constexpr DWORD entriesPerPage = 16000;
    static constexpr std::size_t mostPagesInMemory = 6;

    // None when the file can't be opened. It is a copy, made for reading, and is removed in the end.
    static std::unique_ptr<PagedEntryFile> open(TextView name, DWORD entryCount);
    ~PagedEntryFile() override;

    // False also for an entry that the file is too short for.
    bool findPlace(DWORD record, SavedRecordPlace& place) const override;

private:
    struct Page {
        DWORD number;
        std::vector<BYTE> bytes;
    };

    explicit PagedEntryFile(DWORD entryCount) : entryCount_(entryCount) {}
    const Page* findPage(DWORD number) const;

    DWORD entryCount_;
    mutable CZFile file_;
    // The one that was read last comes first.
    mutable std::deque<Page> pages_;
};

// In the place of the order that the records had; they have none when the file can't be opened.
inline void buildRecordOrder(SavedRecordFile& records, TextView orderFile, DWORD count) {
    records.setRecordOrder(PagedEntryFile::open(orderFile, count));
}

}  // namespace varnock
