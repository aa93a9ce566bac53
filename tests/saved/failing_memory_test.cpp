// Tests in which a thread of the library runs out of memory for a moment while records are saved.
#include "support/failing_memory.h"
#include "sample_rows.h"

namespace varnock {

TEST(SavedRecords, FailOrAreCompleteWhenMemoryRunsOut) {
    const std::vector<SavedRow> rows = sampleRows(6000);
    const std::vector<SavedRow> expected = [] {
        const auto document = SavingReport::create();
        return fillSorted(*document, 6000);
    }();
    int failures = 0;
    isSparedThread = true;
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
