// The data of version 5 reports: an archive for each source, imploded streams, and a byte for each character.
#include "legacy_files.h"
#include "saved/batches/record_batch.h"
#include "support/old_objects.h"

namespace varnock::legacy_file {
namespace {

// Takes such data in the place of none.
class ArchivedDocument : public RunningDocument {
public:
    ~ArchivedDocument() override { deleteContents(); }

    void writeStream(TextView name, DWORD number, const Bytes& bytes) {
        const auto file = openBinaryData(number, stgm::create | ownReadWrite, name);
        ASSERT_EQ(file->write(bytes.data(), static_cast<DWORD>(bytes.size())), errors::none);
    }
    bool takeData(DWORD sourceNumber) {
        OldArchive directory([&](CArchive& out) {
            writeWords(out, {1, firstArchiveVersion});
            writeNumbers(out, {static_cast<LONG>(sourceNumber), 0, 0, 0, 0, 0});
        });
        bool usable = false;
        return !loadArchivedData(directory.in(), 0x0501, usable) && usable && !prepareSavedDataForLoad(true);
    }
};

Bytes batchOf(StoreKind kind, DWORD recordSize, const Bytes& records) {
    const auto count = static_cast<DWORD>(records.size() / recordSize);
    Bytes head(BatchImageHeader::size + count * sizeof(WORD), 0);
    BatchImageHeader{kind, count, recordSize, 1000}.write(reinterpret_cast<BYTE*>(head.data()));
    return head + records;
}

using ArchivedData = RunningReportTest;

TEST_F(ArchivedData, IsWidenedShownAndSavedInThePresentForm) {
    const Report listing{
        .bands = {band(4000,
                       {line({item(0, region), item(1500, product), item(3000, amount), item(4500, note)})})},
        .hasData = false};
    const CString path = folder_.write("listing.rpt", listing.bytes());

    constexpr int version = firstArchiveVersion;
    constexpr int recordSize = saleSize + 4;
    Bytes records;
    Bytes items;
    Bytes memos;
    for (const Sale& sale : sales) {
        records += saleImage(sale, 0) + dword(records.size() / recordSize);
        items += dword(3) + dword(memos.size()) + dword(sale.note.size() + 1);
        memos += memoOf(sale);
    }
    const Bytes parameters = words({0, 1, version, 1, 1, 0});
    Bytes columns = words({4});
    for (const int index : {0, 1, 2, 3})
        columns += words({0, 3, version, 0, 0, index, version, 1 + 8 * index, index, version});
    const Bytes savedRecords = words({0, 1, version, recordSize, 0, 1, 0}) + dword(3) +
                               words({1, 0, 0, 1, 1, 0, 0}) + dword(2) + dword(3) + dword(0) + dword(0) +
                               dword(0) + words({0});
    const Bytes source = words({1, 0x0501}) + parameters + words({0}) +           // no subreports
                         words({0x0502, version, 0, 3, 1, 0, 0, 0}) + dword(0) +  // counts of fields
                         words({0, 0, recordSize, 0, 0}) + dword(3) + words({0}) + dword(2450000) + dword(0) +
                         columns + words({0, 0, 0, 1, 1, 0, 0, 0, 0}) +  // no other items
                         words({1, 0, 0, 1}) +                           // what is valid
                         words({0, 0, 0}) + dword(0) + words({0}) + savedRecords;

    const std::string expected = "South plums 3 North apples 1 cr\u00E8me South pears 2 ripe";
    for (const bool showsFirst : {true, false}) {
        const CountedPtr<ArchivedDocument> document(new ArchivedDocument);
        ASSERT_EQ(document->openDocument(path, AccessMode::readOnly, false), errors::none);
        document->writeStream(u"DataSource0", 1, source);
        document->writeStream(u"SavedRecordsStream", 2,
                              imploded(batchOf(StoreKind::database, recordSize, records) +
                                       batchOf(StoreKind::memoItems, 12, items)));
        document->writeStream(u"MemoValuesStream", 3, imploded(memos));
        document->writeStream(u"ReportParametersStream", 0, words({1, 0, 1, version, 1, 1, 1}) + parameters);
        ASSERT_TRUE(document->takeData(1));
        if (showsFirst) {
            EXPECT_EQ(wordsOf(*document), expected);
        }
        ASSERT_EQ(document->saveToFile(folder_.text("new.rpt"), true), errors::none);
        EXPECT_EQ(wordsOf(*open("new.rpt")), expected);
    }
}

}  // namespace
}  // namespace varnock::legacy_file
