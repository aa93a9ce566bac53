// Rows with values that are difficult to store: nulls, equal keys in different letter case, long texts and
// memos.
#pragma once

#include <random>

#include "foundation/text/text_compare.h"
#include "platform/text/numbered_name.h"
#include "support/saving_report.h"

namespace varnock {

inline CString paddedText(const CString& start, std::size_t length) {
    return CString(std::u16string(length, u'x')) + start;
}

inline std::vector<SavedRow> sampleRows(DWORD count) {
    static constexpr TextView regions[] = {u"North", u"south", u"South", u"\u00C9st", u"east", u""};
    std::mt19937 random(count);
    std::vector<SavedRow> rows(count);
    for (DWORD number = 0; number < count; ++number) {
        SavedRow& row = rows[number];
        if (random() % 9 != 0) row.region = CString(regions[random() % std::size(regions)]);
        row.city = numberedName(u"City ", random() % 40);
        // Long cities begin with the same 300 letters, so they differ only behind the end of their slot in
        // the record.
        if (random() % 25 == 0) row.city = paddedText(row.city, 300);
        if (random() % 7 != 0) row.amount = 100.0 * static_cast<double>(random() % 900);
        if (random() % 3 != 0)
            row.notes =
                paddedText(numberedName(u"note ", number), number % 997 == 5 ? 150000 : random() % 50);
        row.label = paddedText(numberedName(u"label ", number), random() % 40 == 0 ? 400 : number % 90);
    }
    return rows;
}

inline int compareRegions(const SavedRow& first, const SavedRow& second,
                          RDReportDefinition::StringCompare compare) {
    if (!first.region || !second.region) return first.region.has_value() - second.region.has_value();
    return compare(*first.region, *second.region);
}

// Fills the document with sample rows, sorted by region and descending city. Returns the rows in that order.
inline std::vector<SavedRow> fillSorted(SavingReport& document, DWORD count) {
    document.sortBy(document.keysOf({{SavingReport::region, QVSortDirection::ascending},
                                     {SavingReport::city, QVSortDirection::descending}}));
    std::vector<SavedRow> rows = sampleRows(count);
    EXPECT_EQ(document.fill(rows), errors::none);
    std::ranges::stable_sort(rows, [compare = document.report().getStringCompare()](const SavedRow& first,
                                                                                    const SavedRow& second) {
        const int order = compareRegions(first, second, compare);
        return order != 0 ? order < 0 : compare(first.city, second.city) > 0;
    });
    return rows;
}

// Selects only the records with an amount below `limit`, and removes all others from `rows`.
inline void selectCheaperThan(double limit, SavingReport& document, std::vector<SavedRow>& rows) {
    const auto isCheap = [limit](const SavedRow& row) { return row.amount && *row.amount < limit; };
    document.view.clearRecordFilter();
    document.view.createRecordFilter();
    DSRecordValueBuffer record(document.layout);
    for (DWORD number = 0; number < document.records->recordCount(); ++number) {
        record.forgetRecord();
        ASSERT_EQ(document.records->fetchRecord(number, record), errors::none);
        if (isCheap(document.take(record))) document.view.selectRecord(number);
    }
    std::erase_if(rows, std::not_fn(isCheap));
}

// Sorts the stored batches again, by amount, and returns all sample rows in that order.
inline std::vector<SavedRow> sortAgainByAmount(SavingReport& document) {
    document.sortBy(document.keysOf({{SavingReport::amount, QVSortDirection::ascending}}));
    document.view.clearSortIndex();
    for (WORD batch = 0; batch < document.records->getBatchCount(); ++batch)
        EXPECT_EQ(document.view.loadBlockIndex(batch), errors::none);
    document.view.finishSorting();
    std::vector<SavedRow> rows = sampleRows(document.records->recordCount());
    std::ranges::stable_sort(rows, {}, &SavedRow::amount);
    return rows;
}

}  // namespace varnock
