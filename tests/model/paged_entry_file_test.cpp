#include "model/data/paged_entry_file.h"

#include <gtest/gtest.h>

#include "platform/base/byte_order.h"

namespace varnock {
namespace {

TEST(PagedEntryFile, FindsPlacesOnMorePagesThanItKeeps) {
    constexpr DWORD count = PagedEntryFile::entriesPerPage * (PagedEntryFile::maxPagesInMemory + 2) + 5;
    std::string bytes(count * 4, '\0');
    for (DWORD i = 0; i < count; ++i) {
        storeLittle<WORD>(&bytes[i * 4], static_cast<WORD>(i / SavedRecordPlace::recordsPerBlock));
        storeLittle<WORD>(&bytes[i * 4 + 2], static_cast<WORD>(i % SavedRecordPlace::recordsPerBlock));
    }
    auto file = std::make_unique<CZFile>();
    ASSERT_FALSE(file->createUnnamedFile());
    ASSERT_FALSE(file->write(bytes.data(), static_cast<DWORD>(bytes.size())));
    // Claims one entry more than the file has, so the last one can't be found.
    const PagedEntryFile entries(std::move(file), count + 1);
    SavedRecordPlace place;
    for (DWORD step = 0; step < 40; ++step) {
        const DWORD record = count - 1 - step * 15991 % count;
        ASSERT_TRUE(entries.findPlace(record, place));
        EXPECT_EQ(place.index(), record);
    }
    EXPECT_FALSE(entries.findPlace(count, place));
}

}  // namespace
}  // namespace varnock
