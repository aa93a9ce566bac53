#include "model/data/saved_record_file.h"

#include "foundation/errors/error_chain.h"
#include "platform/base/byte_order.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

constexpr WORD headerSize = 8;
constexpr WORD recordSize = 100;
constexpr ErrorNumber recordFileFailed{31627};
constexpr ErrorNumber memoFileFailed{31628};

std::unique_ptr<CZFile> fileOf(const std::vector<BYTE>& bytes) {
    auto file = std::make_unique<CZFile>();
    EXPECT_EQ(file->createUnnamedFile(), errors::none);
    EXPECT_EQ(file->write(bytes.data(), static_cast<std::uint32_t>(bytes.size())), errors::none);
    return file;
}

// Returns a header and records, each of which begins with its number.
std::vector<BYTE> numberedRecords(DWORD count) {
    std::vector<BYTE> bytes(headerSize + std::size_t{count} * recordSize);
    for (DWORD i = 0; i < count; ++i) storeLittle(&bytes[headerSize + std::size_t{i} * recordSize], i);
    return bytes;
}

class ListedOrder : public SavedRecordOrder {
public:
    explicit ListedOrder(std::vector<SavedRecordPlace> places) : places_(std::move(places)) {}
    bool findPlace(DWORD record, SavedRecordPlace& place) const override {
        if (record >= places_.size()) return false;
        place = places_[record];
        return true;
    }

private:
    std::vector<SavedRecordPlace> places_;
};

std::vector<DWORD> readAll(SavedRecordFile& file, bool useOrder) {
    std::vector<DWORD> numbers;
    std::vector<BYTE> data;
    for (bool got = true; got;) {
        if (ErrorNumber error = file.readRecord(data, nullptr, got, useOrder)) {
            ADD_FAILURE() << error.value();
            break;
        }
        if (got) numbers.push_back(loadLittle<DWORD>(data.data()));
    }
    return numbers;
}

TEST(SavedRecords, AreReadInTheirOwnOrderOrAnother) {
    constexpr DWORD count = 1300;  // more than the file reads in two steps
    SavedRecordFile file(headerSize, recordSize);
    file.setFiles(fileOf(numberedRecords(count)), nullptr);
    file.recordCount = count;
    std::vector<DWORD> expected(count);
    for (DWORD i = 0; i < count; ++i) expected[i] = i;
    EXPECT_EQ(readAll(file, false), expected);

    file.recordCount = 5;
    file.setRecordOrder(
        std::make_unique<ListedOrder>(std::vector<SavedRecordPlace>{{0, 7}, {0, 8}, {0, 9}, {1, 0}, {1, 1}}));
    file.rewind();
    EXPECT_EQ(readAll(file, true), (std::vector<DWORD>{7, 8, 9, 1000, 1001}));

    // The file claims to have six records, but the order lists only five. Reading already fails at the fourth
    // record, because it looks ahead.
    file.recordCount = 6;
    file.rewind();
    std::vector<BYTE> data;
    bool got = false;
    for (int record = 0; record < 3; ++record) {
        EXPECT_EQ(file.readRecord(data, nullptr, got, true), errors::none);
    }
    EXPECT_EQ(file.readRecord(data, nullptr, got, true), recordFileFailed);
    EXPECT_FALSE(got);
}

TEST(SavedRecords, AreSplitIntoDataAndFormulaValues) {
    SavedRecordFile file(0, 2);
    // One record: two bytes of data, a gap, the values of two formulas, and the bits that tell which have a
    // value.
    file.setFiles(fileOf({1, 2, 9, 9, 9, 9, 3, 4, 5}), nullptr);
    file.recordCount = 1;
    file.recordFormulaCount = 2;
    file.recordFormulaSize = 3;
    std::vector<BYTE> data;
    std::vector<BYTE> formulas{7};
    bool got = false;
    // Reading fails until the length of the records has been computed.
    EXPECT_EQ(file.readRecord(data, &formulas, got, false), recordFileFailed);

    MemoryReport report;
    ASSERT_EQ(file.computeHeaderLayout(*report.getFieldManager(), {}), errors::none);
    EXPECT_EQ(file.recordSize(), 9);
    // Computing the layout makes the file skip the formulas. This call makes it read them again.
    file.dropFormulaFieldItems(false);
    ASSERT_EQ(file.readRecord(data, &formulas, got, false), errors::none);
    EXPECT_EQ(data, (std::vector<BYTE>{1, 2}));
    EXPECT_EQ(formulas, (std::vector<BYTE>{5, 3, 4}));
    file.rewind();
    file.dropFormulaFieldItems(true);
    formulas = {7};
    ASSERT_EQ(file.readRecord(data, &formulas, got, false), errors::none);
    EXPECT_EQ(formulas, (std::vector<BYTE>{7}));
}

TEST(SavedRecords, RefuseSizesThatTheFileDoesNotHave) {
    const struct {
        WORD header;
        WORD record;
        DWORD count;
    } cases[] = {{0, 0, 1}, {0, 11, 1}, {5, 6, 1}, {0, 1, 0xFFFFFFFF}};
    for (const auto& one : cases) {
        SavedRecordFile file(one.header, one.record);
        file.setFiles(fileOf(std::vector<BYTE>(10)), nullptr);
        file.recordCount = one.count;
        std::vector<BYTE> data;
        bool got = true;
        EXPECT_EQ(file.readRecord(data, nullptr, got, false), recordFileFailed)
            << one.header << ' ' << one.record;
        EXPECT_FALSE(got);
    }
}

class SavedMemos : public FormulaTest {
protected:
    RDFieldDefinition& column(const CString& name, ValueType type) {
        addColumn(u"Notes", name, type);
        RDFieldDefinition* field = nullptr;
        EXPECT_EQ(fields().findOrCreateDatabaseFieldByName(u"Notes." + name, field), errors::none);
        return *field;
    }
};

TEST_F(SavedMemos, AreReadWhereTheRecordPoints) {
    RDFieldDefinition& memo = column(u"Text", ValueType::persistentMemo);
    RDFieldDefinition& picture = column(u"Picture", ValueType::blob);
    SavedRecordFile file(0, recordSize);
    file.setFiles(nullptr, fileOf({4, 0, 0, 0, 'a', 0xE9, 0, 'x', 1, 0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0x7F}));

    // Presence bits, then the positions of three values.
    std::vector<BYTE> record{0x07, 0, 0, 0, 0, 8, 0, 0, 0, 13, 0, 0, 0};
    SavedMemoValue value;
    ASSERT_EQ(file.readMemoValue(memo, record, 1, 0, value), errors::none);
    EXPECT_EQ(value.text, u"a\u00E9");
    EXPECT_EQ(value.size, 6u);
    ASSERT_EQ(file.readMemoValue(memo, record, 5, 1, value), errors::none);
    EXPECT_EQ(value.size, 0u);
    ASSERT_EQ(file.readMemoValue(picture, record, 1, 0, value), errors::none);
    ASSERT_TRUE(value.blob);
    EXPECT_EQ(value.blob->size(), 4u);
    // Reads a value with a length of two gigabytes, one whose position is outside the record, and one that is
    // missing.
    EXPECT_EQ(file.readMemoValue(picture, record, 9, 2, value), memoFileFailed);
    EXPECT_EQ(file.readMemoValue(picture, record, 10, 2, value), memoFileFailed);
    EXPECT_EQ(file.readMemoValue(picture, record, 9, 3, value), errors::none);
    EXPECT_FALSE(value.blob);
}

TEST_F(SavedMemos, KnowTheFieldsThatTheyWereSavedWith) {
    RDFieldDefinition& text = column(u"Text", ValueType::string);
    RDFormulaFieldDefinition& formula = addFormula(u"Twice", u"2");
    SavedRecordFile file(0, recordSize);
    file.addDatabaseFieldItem(text, 1, 2);
    file.addDatabaseFieldItem(text, 3, 4);
    file.addFormulaFieldItem(formula, 5, 6);
    EXPECT_EQ(file.countWhileReadingRecords(), 1u);
    EXPECT_EQ(file.countBeforeReadingRecords(), 0u);
    EXPECT_FALSE(file.takeFormulaFieldItem(text));
    ASSERT_TRUE(file.takeFormulaFieldItem(formula));
    EXPECT_FALSE(file.takeFormulaFieldItem(formula));
    const std::vector<SavedFieldItem> items = file.takeDatabaseFieldItems();
    ASSERT_EQ(items.size(), 1u);
    EXPECT_EQ(items[0].value, 2);
}

}  // namespace
}  // namespace varnock
