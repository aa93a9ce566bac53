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

    PagedEntryFile(std::unique_ptr<CZFile> file, DWORD entryCount)
        : file_(std::move(file)), entryCount_(entryCount) {}

    // False also for an entry that the file is too short for.
    bool findPlace(DWORD record, SavedRecordPlace& place) const override;

private:
    struct Page {
        DWORD number;
        std::vector<BYTE> bytes;
    };

    const Page* findPage(DWORD number) const;

    std::unique_ptr<CZFile> file_;
    DWORD entryCount_;
    // The one that was read last comes first.
    mutable std::deque<Page> pages_;
};

}  // namespace varnock
