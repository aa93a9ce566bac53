// Reads the order of an older report's records from a file that lists the place of each record.
#pragma once

#include <deque>

#include "model/data/saved_record_file.h"

namespace varnock {

// A record order that is read from a file when needed. Keeps only a few pages of the file in memory.
class PagedEntryFile final : public SavedRecordOrder {
public:
    static constexpr DWORD entriesPerPage = 16000;
    static constexpr std::size_t maxPagesInMemory = 6;

    PagedEntryFile(std::unique_ptr<CZFile> file, DWORD entryCount)
        : file_(std::move(file)), entryCount_(entryCount) {}

    // Returns false if the file has no entry for the record.
    bool findPlace(DWORD record, SavedRecordPlace& place) const override;

private:
    struct Page {
        DWORD number;
        std::vector<BYTE> bytes;
    };

    const Page* findPage(DWORD number) const;

    std::unique_ptr<CZFile> file_;
    DWORD entryCount_;
    // The page that was read last comes first.
    mutable std::deque<Page> pages_;
};

}  // namespace varnock
