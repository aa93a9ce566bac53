#include "sample_rows.h"
#include "saved/batches/batch_store.h"
#include "saved/batches/compaction.h"
#include "support/file_size_limit.h"
#include "support/temp_folder.h"

namespace varnock {

TEST(Compaction, KeepsTheLongestTextOfEachSlotAndTellsFilesHowItMovedTheRest) {
    ValueSlot slots[] = {{ValueType::string}, {ValueType::string}, {ValueType::string}};
    for (DWORD at = 2, index = 0; const DWORD length : {8, 30, 40}) {
        slots[index].offset = at;
        slots[index++].length = length;
        at += length + 2;
    }
    constexpr DWORD size = 86;
    const auto recordOf = [&](TextView text) {
        std::vector<BYTE> record(size, 9);
        for (const ValueSlot& slot : slots) std::memset(&record[slot.offset], 0, slot.length);
        std::memcpy(&record[slots[0].offset], u"abc", 6);
        std::memcpy(&record[slots[2].offset], text.data(), text.size() * sizeof(char16_t));
        return record;
    };
    const std::vector<BYTE> first = recordOf(u"seven!!"), second = recordOf(u"now there are 18 u");
    const CompactionPlan narrow(size, slots);
    EXPECT_EQ(narrow.storedSize(), size - 14u - 24u);
    EXPECT_FALSE(narrow.planCompaction(first.data()));
    const std::optional<CompactionPlan> wide = narrow.planCompaction(second.data());
    ASSERT_TRUE(wide);
    EXPECT_EQ(wide->moves(), (std::vector<DWORD>{42, 44, 28}));

    CompactionPlan loaded(size);
    ASSERT_TRUE(loaded.assignMoves(wide->moves()));
    std::vector<BYTE> refilled(size);
    for (const std::vector<BYTE>& record : {second, first}) {
        EXPECT_FALSE(wide->planCompaction(record.data()));
        std::vector<BYTE> stored(loaded.storedSize());
        std::vector<BYTE> full(size, 0xEE);
        wide->compactRecord(record.data(), stored.data());
        loaded.expandRecord(stored.data(), full.data());
        EXPECT_EQ(full, record);
        loaded.refillRecord(stored.data(), refilled.data());
        EXPECT_EQ(refilled, record);
    }

    CompactionPlan refused(24);
    const std::vector<DWORD> unsound[] = {{10, 14},   {10, 15, 8},           {8, 16, 10},
                                          {24, 0, 0}, {10, 14, 8, 20, 2, 4}, {0xFFFFFFFF, 25, 1}};
    for (const std::vector<DWORD>& moves : unsound) EXPECT_FALSE(refused.assignMoves(moves)) << moves[0];
}

TEST(SavedRecords, ComeBackInTheOrderOfTheirKeysAndOtherwiseOfTheirArrival) {
    // The counts make no batch, one that stays in memory, one that is just full, many, and more than are
    // merged at a time.
    for (const DWORD count : {0u, 1u, 40u, 503u, 504u, 5000u, 20000u}) {
        const auto document = SavingReport::create();
        EXPECT_TRUE(document->shows(fillSorted(*document, count))) << count;
    }
}

TEST(SavedRecords, CanBeReadWhileMoreAreAdded) {
    const auto document = SavingReport::create();
    const std::vector<SavedRow> rows = sampleRows(3000);
    DSRecordValueBuffer written(document->layout);
    DSRecordValueBuffer read(document->layout);
    for (DWORD number = 0; number < rows.size(); ++number) {
        document->put(rows[number], written);
        ASSERT_EQ(document->records->addRecord(written), errors::none);
        for (const DWORD wanted : {number, number - number / 8, number / 2}) {
            read.forgetRecord();
            ASSERT_EQ(document->view.readRecord(wanted, read, {.memos = true}), errors::none);
            ASSERT_TRUE(document->take(read) == rows[wanted]) << wanted;
        }
    }
    EXPECT_EQ(document->records->fetchRecord(3000, read), savedErrors::readingRecord);
}

TEST(SavedRecords, TooLongToBeInMemoryTogetherAreReadInAnyOrder) {
    const auto document = SavingReport::create();
    KindEntryTable streams(*document->context);
    constexpr DWORD size = 2 << 20;
    RecordBatchStore many(streams, {.recordSize = size, .capacity = 1}, {});
    RecordBatchStore longer(streams, {.recordSize = 15 * size, .capacity = 1}, {});
    for (BYTE number = 0; number < 6; ++number)
        ASSERT_EQ(many.addRecord(std::vector<BYTE>(size, number)), errors::none);
    ASSERT_EQ(longer.addRecord(std::vector<BYTE>(15 * size, 9)), errors::none);
    for (RecordBatchStore* store : {&many, &longer}) ASSERT_EQ(store->finish(), errors::none);

    std::vector<BYTE> record(size);
    std::vector<BYTE> longRecord(15 * size);
    for (const BYTE number : {0, 4, 0, 5, 1, 3}) {
        ASSERT_EQ(many.getRecord(number, record), errors::none);
        EXPECT_EQ(record, std::vector<BYTE>(size, number));
        if (number != 5) continue;
        ASSERT_EQ(longer.getRecord(0, longRecord), errors::none);
        EXPECT_EQ(longRecord, std::vector<BYTE>(15 * size, 9));
    }
}

TEST(SavedRecords, MayFillMoreBatchesThanFilesCanCount) {
    const auto document = SavingReport::create();
    KindEntryTable streams(*document->context);
    RecordBatchStore store(streams, {.recordSize = sizeof(DWORD), .capacity = 1}, {});
    constexpr DWORD count = 100'000;
    std::vector<BYTE> record(sizeof(DWORD));
    for (DWORD number = 0; number < count; ++number) {
        storeLittle(record.data(), number);
        ASSERT_EQ(store.addRecord(record), errors::none);
    }
    ASSERT_EQ(store.finish(), errors::none);
    for (DWORD number = 0; number < count; number += 333) {
        ASSERT_EQ(store.getRecord(number, record), errors::none);
        ASSERT_EQ(loadLittle<DWORD>(record.data()), number);
    }
}

TEST(SavedRecords, ABatchThatIsBeingSortedIsReadInItsFinalOrder) {
    const auto document = SavingReport::create();
    document->sortBy(document->keysOf({{SavingReport::amount, QVSortDirection::descending}}));
    DSRecordValueBuffer record(document->layout);
    for (DWORD number = 0; number < 1600; ++number) {
        document->put({.region = {}, .city = {}, .amount = number, .notes = {}, .label = {}}, record);
        ASSERT_EQ(document->records->addRecord(record), errors::none);
        const RecordAddress newest = document->records->locateRecord(number);
        if (newest.index > 2) continue;
        // Reads the first record of the open batch, and that of the batch before, which another thread may be
        // sorting.
        for (WORD back = 0; back <= std::min<WORD>(newest.batch, 1); ++back) {
            record.forgetRecord();
            ASSERT_EQ(document->records->fetchRecordAt({static_cast<WORD>(newest.batch - back), 0}, record),
                      errors::none);
            EXPECT_EQ(document->take(record).amount, back == 0 ? number : number - newest.index - 1);
        }
    }
}

TEST(SavedRecords, GetNewFormulaValuesWithoutLosingTheirOrder) {
    const auto document = SavingReport::create();
    std::vector<SavedRow> rows = fillSorted(*document, 2500);
    document->records->resetFormulaLayout(document->layout);
    DSRecordValueBuffer record(document->layout);
    for (DWORD number = 0; number < rows.size(); ++number) {
        record.beginRecord();
        ASSERT_EQ(document->records->fetchRecord(number, record, {.formula = false}), errors::none);
        record.storeText(document->slot(SavingReport::label), document->take(record).city + u"!");
        ASSERT_EQ(document->records->appendFormulaRecord(record), errors::none);
    }
    EXPECT_EQ(document->records->appendFormulaRecord(record), savedErrors::appendingFormulas);
    ASSERT_EQ(document->records->finishFormulaWriting(), errors::none);
    for (SavedRow& row : rows) row.label = row.city + u"!";
    EXPECT_TRUE(document->shows(rows));
}

TEST(SavedRecords, AreWrittenAtTheEndIfTheThreadCouldNot) {
    std::vector<SavedRow> rows(
        4000, {.region = CString(u"A region"), .city = {}, .amount = {}, .notes = {}, .label = {}});
    for (std::size_t number = 0; number < rows.size(); ++number) rows[number].amount = number;
    const auto document = SavingReport::create(false);
    {
        const FileSizeLimit fullDisk(20000);
        EXPECT_EQ(document->fill(rows), savedErrors::finishing);
    }
    EXPECT_EQ(document->records->finishWriting(), errors::none);
    EXPECT_TRUE(document->shows(rows));
}

TEST(SavedRecords, OfAJoinKeepEachPhotographOnce) {
    std::mt19937 random(1);
    std::vector<CString> photographs;
    for (int number = 0; number < 3; ++number) {
        std::u16string pixels(20000, u' ');
        for (char16_t& pixel : pixels) pixel = static_cast<char16_t>(1 + random() % 0xD000);
        photographs.emplace_back(pixels);
    }
    constexpr std::size_t count = 2000;
    for (const bool areNeighbours : {true, false}) {
        std::vector<SavedRow> rows(count);
        for (std::size_t row = 0; row < count; ++row)
            rows[row].notes = photographs[areNeighbours ? row * 3 / count : row % 3];
        const TempFolder folder;
        const auto document = SavingReport::create();
        const FileSizeLimit smallDisk(1 << 20);
        ASSERT_EQ(document->fill(rows), errors::none) << areNeighbours;
        EXPECT_TRUE(document->shows(rows)) << areNeighbours;
        if (!areNeighbours) continue;
        ASSERT_EQ(document->saveDocumentCopy(folder.text("report.rpt"), 0), errors::none);
        EXPECT_TRUE(SavingReport::open(folder.text("report.rpt"))->shows(rows));
    }
}

TEST(DataView, KeepsLongValuesWithTheirRecordsThroughSelectingAndSortingAnew) {
    for (const DWORD count : {300u, 5000u}) {
        const auto document = SavingReport::create();
        std::vector<SavedRow> rows = fillSorted(*document, count);
        selectCheaperThan(60000, *document, rows);
        EXPECT_TRUE(document->shows(rows));

        rows = sortAgainByAmount(*document);
        std::vector<SavedRow> fewer = rows;
        selectCheaperThan(9000, *document, fewer);
        EXPECT_TRUE(document->shows(fewer));
        document->view.clearRecordFilter();
        EXPECT_TRUE(document->shows(rows));
    }
}

TEST(DataView, SelectsAmongRecordsInTheirOrderOfArrival) {
    const auto document = SavingReport::create();
    std::vector<SavedRow> rows = sampleRows(3000);
    ASSERT_EQ(document->fill(rows), errors::none);
    selectCheaperThan(2000, *document, rows);
    EXPECT_TRUE(document->view.isInStoredOrder());
    EXPECT_TRUE(document->shows(rows));

    DWORD first = 0;
    ASSERT_EQ(document->view.mapViewPosition(0, first), errors::none);
    document->view.deselectRecordAt(document->view.findBlockForPosition(first));
    rows.erase(rows.begin());
    EXPECT_TRUE(document->shows(rows));
    EXPECT_EQ(document->view.mapViewPosition(static_cast<DWORD>(rows.size()), first), savedErrors::locating);
}

}  // namespace varnock
