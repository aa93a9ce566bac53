#include "foundation/buffers/imploder.h"
#include "platform/settings/registry.h"
#include "sample_rows.h"
#include "saved/batches/record_batch.h"
#include "saved/saved_records/saved_streams.h"
#include "support/compound_files.h"
#include "support/file_size_limit.h"
#include "support/shown_messages.h"
#include "support/temp_folder.h"

namespace varnock {

class SavedDataFile : public testing::Test {
protected:
    ~SavedDataFile() override { registry::setFile({}); }

    // Saves a report with sorted and selected records, and returns these records.
    std::vector<SavedRow> writeReport(DWORD count) {
        const auto document = SavingReport::create();
        std::vector<SavedRow> rows = fillSorted(*document, count);
        selectCheaperThan(80000, *document, rows);
        EXPECT_EQ(document->saveDocumentCopy(path_, 0), errors::none);
        return rows;
    }
    static CountedPtr<IStorage> storageOf(TextView path) {
        CountedPtr<IStorage> storage;
        EXPECT_EQ(StgOpenStorage(path, ownReadWrite, storage.out()), S_OK);
        return storage;
    }
    static std::string streamOf(TextView path, std::string_view name) {
        for (const auto& [element, content] : contentsOf(*storageOf(path))) {
            if (element.starts_with(name)) return content;
        }
        return {};
    }

    ShownMessages messages_;
    TempFolder folder_;
    CString path_ = folder_.text("report.rpt");
};

TEST_F(SavedDataFile, TheOpenReportAndEachFileReadAfterAnyOrderOfSaves) {
    enum Save { copy, inPlace, underNewName, withoutData };
    Save saves[] = {copy, inPlace, underNewName, withoutData};
    do {
        const std::vector<SavedRow> rows = writeReport(1200);
        const auto document = SavingReport::open(path_);
        for (const Save save : saves) {
            const CString target = save == copy           ? folder_.text("copy.rpt")
                                   : save == underNewName ? folder_.text("new.rpt")
                                                          : document->path();
            document->setSaveDataWithReport(save != withoutData);
            ASSERT_TRUE(document->doSaveCopy(target, save != copy, 0)) << save;
            const auto saved = SavingReport::open(target, AccessMode::readOnly);
            EXPECT_TRUE(save == withoutData ? testing::AssertionResult(!saved->records) : saved->shows(rows))
                << save;
        }
        // Reads the open report only now, so that the saves had to copy batches that had never been read.
        EXPECT_TRUE(document->shows(rows));
    } while (std::ranges::next_permutation(saves).found);
}

TEST_F(SavedDataFile, ANewOrderGoesIntoTheFileWithTheOldRecords) {
    writeReport(2500);
    std::vector<SavedRow> rows;
    {
        const auto document = SavingReport::open(path_);
        rows = sortAgainByAmount(*document);
        selectCheaperThan(30000, *document, rows);
        ASSERT_TRUE(document->saveDocument(path_, 0));
    }
    EXPECT_TRUE(SavingReport::open(path_)->shows(rows));
}

TEST_F(SavedDataFile, AFailedSaveLeavesTheFileAndTheOpenReportAsTheyWere) {
    const std::vector<SavedRow> rows = writeReport(1200);
    const std::string before = folder_.read("report.rpt");
    const auto document = SavingReport::open(path_);
    document->failsToSave = true;
    EXPECT_FALSE(document->saveDocument(path_, 0));
    document->failsToSave = false;
    rlim_t room = 0;
    for (bool saved = false; !saved; room += 3000) {
        ASSERT_TRUE(folder_.read("report.rpt") == before) << room;
        const FileSizeLimit fullDisk(room);
        saved = document->saveDocument(path_, 0);
    }
    EXPECT_GT(room, 9000u);
    EXPECT_TRUE(document->shows(rows));
    EXPECT_TRUE(SavingReport::open(path_, AccessMode::readOnly)->shows(rows));
}

TEST_F(SavedDataFile, ASaveIntoItsOwnStorageLeavesTheRecordsWhereTheyAre) {
    const std::vector<SavedRow> rows = writeReport(1200);
    const auto recordStreamsOf = [](IStorage& storage) {
        Contents contents = contentsOf(storage);
        std::erase_if(contents,
                      [](const auto& element) { return !element.first.starts_with("SavedRecordsStream"); });
        return contents;
    };
    {
        const CountedPtr<IStorage> storage = storageOf(path_);
        const Contents before = recordStreamsOf(*storage);
        CountedPtr<SavingReport> document(new SavingReport);
        ASSERT_EQ(document->loadFromGivenStorage(storage.get()), errors::none);
        ASSERT_EQ(document->saveToGivenStorage(storage.get(), true), errors::none);
        EXPECT_TRUE(recordStreamsOf(*storage) == before);

        // Moves the report into another storage, as a program does that contains it as an embedded object.
        CountedPtr<IStorage> other;
        ASSERT_EQ(StgCreateDocfile(folder_.text("other.rpt"), stgm::create | ownReadWrite, other.out()),
                  S_OK);
        ASSERT_EQ(document->saveToGivenStorage(other.get(), false), errors::none);
        ASSERT_EQ(document->saveCompleted(other.get()), errors::none);
        EXPECT_TRUE(document->shows(rows));
        document->setClosing(true);
    }
    EXPECT_TRUE(SavingReport::open(path_)->shows(rows));
}

TEST_F(SavedDataFile, AKeyThatIsSetLaterEncryptsEveryStream) {
    const std::vector<SavedRow> rows = writeReport(1200);
    const std::string_view names[] = {"SavedRecordsStream",    "MemoValuesStream",     "FormulaRecordsStream",
                                      "DatabaseSpilledFields", "FormulaSpilledFields", "DataViewSortIndex",
                                      "DataViewRecordFilter"};
    // Whether the stream is compressed but not encrypted. All such streams begin with these bytes.
    const auto isPlain = [&](std::string_view name) { return streamOf(path_, name).starts_with("\x78\x5E"); };
    for (const std::string_view name : names) EXPECT_TRUE(isPlain(name)) << name;

    registry::setFile(folder_.write(
        "registry.ini",
        "[" + narrow(registry::productKey) + "]\nSectionKey = \"000102030405060708090a0b0c0d0e0f\"\n"));
    ASSERT_TRUE(SavingReport::open(path_)->saveDocument(path_, 0));
    for (const std::string_view name : names)
        EXPECT_FALSE(isPlain(name) || streamOf(path_, name).empty()) << name;
    EXPECT_TRUE(SavingReport::open(path_)->shows(rows));
}

TEST_F(SavedDataFile, AlteredDataGivesAnErrorOrRecordsThatCanBeRead) {
    writeReport(520);
    const std::string whole = folder_.read("report.rpt");
    int refused = 0;
    for (const auto& [name, content] : contentsOf(*storageOf(path_))) {
        if (!name.ends_with('l')) continue;
        // Alters every byte of the directory. The other streams are compressed, so a few of their bytes are
        // enough.
        const std::size_t step = name.starts_with("DataSourceManager") ? 1 : content.size() / 5 + 1;
        for (std::size_t at = 0; at < content.size(); at += step) {
            const CString altered = folder_.write("altered.rpt", whole);
            std::string bytes = content;
            bytes[at] = static_cast<char>(bytes[at] ^ (at % 2 ? 0x01 : 0xC0));
            ASSERT_EQ(writeStream(*storageOf(altered), textFromNative(name), bytes), S_OK);
            const auto document = SavingReport::open(altered);
            std::vector<SavedRow> rows;
            refused += !document->records || document->readAll(rows);
        }
    }
    EXPECT_GT(refused, 100);
}

// A former format of saved records, in which each stream was compressed as a whole, memos followed each other
// without batches, and the records came with their own sort index.
struct OlderForm {
    WORD format;
    bool isImploded;
};
class OlderStreams : public SavedDataFile, public testing::WithParamInterface<OlderForm> {};
INSTANTIATE_TEST_SUITE_P(, OlderStreams,
                         testing::Values(OlderForm{0x0700, true}, OlderForm{0x0701, false},
                                         OlderForm{0x1001, false}));

TEST_P(OlderStreams, AreReadOnFirstUseWithTheirKeyAndSavedInThePresentForm) {
    const auto [olderFormat, isImploded] = GetParam();
    const auto setKey = [&](const std::string& value) {
        registry::setFile(folder_.write(
            "registry.ini", "[" + narrow(registry::productKey) + "]\nSavedDataKey = \"" + value + "\"\n"));
    };
    setKey("000102030405060708090a0b0c0d0e0f");
    const auto document = SavingReport::create();
    std::vector<SavedRow> rows(3);
    std::vector<BYTE> bytes[savedStreamCount];
    const auto append = [](std::vector<BYTE>& to, std::span<const BYTE> more) {
        to.insert(to.end(), more.begin(), more.end());
    };
    const auto appendNumbers = [&](std::vector<BYTE>& to, std::initializer_list<DWORD> numbers) {
        append(to, {reinterpret_cast<const BYTE*>(numbers.begin()), numbers.size() * sizeof(DWORD)});
    };
    const auto beginBatch = [&](SavedStream stream, StoreKind kind, DWORD recordSize) {
        BYTE start[BatchImageHeader::size + 3 * sizeof(WORD)] = {};
        BatchImageHeader{kind, 3, recordSize, 1000}.write(start);
        append(bytes[stream], start);
    };
    beginBatch(databaseStream, StoreKind::database, document->layout->databaseLength());
    beginBatch(formulaStream, StoreKind::formula, document->layout->formulaLength());
    std::vector<BYTE> items;
    DSRecordValueBuffer record(document->layout);
    for (DWORD number = 0; number < rows.size(); ++number) {
        rows[number] = {{}, numberedName(u"City ", number), number, numberedName(u"note ", number), u"label"};
        document->put(rows[number], record);
        record.setSequenceNumber(number);
        append(bytes[databaseStream], record.image(RecordArea::database));
        append(bytes[formulaStream], record.image(RecordArea::formula));
        const DSMemoBlobValue& memo = record.memoValues()[0];
        appendNumbers(items, {7, static_cast<DWORD>(bytes[memoStream].size()), memo.size()});
        appendNumbers(bytes[memoStream], {memo.size()});
        append(bytes[memoStream], memo.bytes());
    }
    beginBatch(databaseStream, StoreKind::memoItems, 12);
    append(bytes[databaseStream], items);
    beginBatch(indexStream, StoreKind::recordIndex, 4);
    appendNumbers(bytes[indexStream], {2 << 16, 0 << 16, 1 << 16});

    SavedRecordsDirectory directory(olderFormat);
    directory.databaseSize = document->layout->databaseLength();
    directory.formulaSize = document->layout->formulaLength();
    directory.memoCount = 1;
    directory.recordCount = 3;
    directory.finished = directory.hasIndex = true;
    SavedRecordStreams streams(*document->context);
    CZBatchStreamCodec codec(nullptr, 0);
    for (const SavedStream stream : {databaseStream, memoStream, formulaStream, indexStream}) {
        if (isImploded) {
            const DWORD number = directory.locators[stream].storageNumber = document->nextBinaryDataNumber();
            CZMemoryFile plain;
            plain.attach(bytes[stream], 0);
            const auto file = document->openBinaryData(number, stgm::create | ownReadWrite,
                                                       streams.stored[stream].locator().name);
            ASSERT_TRUE(CZImploder(&plain, file.get()).implode());
            continue;
        }
        StoredStreamWriter writer(streams.stored[stream], codec);
        ASSERT_EQ(writer.compressWhole(static_cast<DWORD>(bytes[stream].size()),
                                       CZBatchStreamCodec::sourceOf(bytes[stream])),
                  errors::none);
        directory.locators[stream] = writer.locator();
    }
    ASSERT_EQ(document->context->getSubStorageCache().closeAll(), errors::none);
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(saveRecord(stream, {.tag = 44}, [](RecordFields& keys) { keys.spare16(); }), errors::none);
    // A directory of imploded streams is shorter than a present one, because it contains no offsets.
    const auto shortDirectory = [&](RecordFields& fields) {
        const auto putWords = [&](std::initializer_list<DWORD> values) {
            for (DWORD value : values) fields.int16(value);
        };
        putWords({directory.databaseSize, 1, directory.formulaSize, 0, 3, 0, 0, 1, 1, 0, 0});
        for (const SavedStream each : {databaseStream, memoStream, formulaStream, indexStream})
            putWords({0, directory.locators[each].storageNumber, 0x0600});
        putWords({1});
    };
    ASSERT_EQ(isImploded ? saveRecord(stream, {.tag = 45}, shortDirectory) : directory.save(stream),
              errors::none);
    ASSERT_EQ(saveMark(stream, 46), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);

    setKey("");
    ASSERT_EQ(document->records->load(stream, olderFormat), errors::none);
    bool formulasInvalid = false;
    if (!isImploded) {
        EXPECT_TRUE(document->records->loadSavedData(formulasInvalid));
        EXPECT_FALSE(document->records->isLoaded()) << "after a wrong key, the data can be loaded again";
    }
    setKey("000102030405060708090a0b0c0d0e0f");
    ASSERT_EQ(document->records->loadSavedData(formulasInvalid), errors::none);
    EXPECT_FALSE(formulasInvalid);
    ASSERT_EQ(document->view.openStoredParts(), errors::none);
    const std::vector<SavedRow> ordered{rows[2], rows[0], rows[1]};
    EXPECT_TRUE(document->shows(ordered));
    ASSERT_EQ(document->saveDocumentCopy(path_, 0), errors::none);
    EXPECT_TRUE(SavingReport::open(path_)->shows(ordered));
}

}  // namespace varnock
