// Saving records when memory ends for a moment. This program's own `new` can fail once on other threads than
// the test's.
#include <atomic>
#include <cstdlib>
#include <new>

#include "sample_rows.h"

namespace {

thread_local bool isTestThread = false;
// Until one fails; below 1 none does.
std::atomic<int> allocationsLeft = 0;

void* allocateOrFail(std::size_t size) noexcept {
    const bool fails = !isTestThread && allocationsLeft > 0 && --allocationsLeft == 0;
    return fails ? nullptr : std::malloc(size ? size : 1);
}

void* allocateOrThrow(std::size_t size) {
    if (void* block = allocateOrFail(size)) return block;
    throw std::bad_alloc();
}

}  // namespace

// All of one kind: the sanitizers hold them against each other.
void* operator new(std::size_t size) {
    return allocateOrThrow(size);
}
void* operator new[](std::size_t size) {
    return allocateOrThrow(size);
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return allocateOrFail(size);
}
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept {
    return allocateOrFail(size);
}
void operator delete(void* block) noexcept {
    std::free(block);
}
void operator delete[](void* block) noexcept {
    std::free(block);
}
void operator delete(void* block, std::size_t) noexcept {
    std::free(block);
}
void operator delete[](void* block, std::size_t) noexcept {
    std::free(block);
}

namespace varnock {

TEST(SavedRecords, ThatMemoryWasTooShortForLeaveTheNextOnesSound) {
    const std::vector<SavedRow> rows = sampleRows(6000);
    const std::vector<SavedRow> expected = [] {
        const auto document = SavingReport::create();
        return fillSorted(*document, 6000);
    }();
    int failures = 0;
    isTestThread = true;
    for (int last = 1; last < 60; ++last) {
        const auto document = SavingReport::create();
        document->sortBy(document->keysOf({{SavingReport::region, QVSortDirection::ascending},
                                           {SavingReport::city, QVSortDirection::descending}}));
        allocationsLeft = last;
        const ErrorNumber error = guarded([&] { return document->fill(rows); });
        allocationsLeft = 0;
        if (error) {
            ++failures;
        } else {
            EXPECT_TRUE(document->shows(expected)) << last;
        }
    }
    EXPECT_GT(failures, 10);
}

}  // namespace varnock
