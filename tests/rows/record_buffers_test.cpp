#include <gtest/gtest.h>

#include "fields/definitions/special_variable_field.h"
#include "fields/values/stored_parts.h"
#include "foundation/dates/day_numbers.h"
#include "rows/buffers/constant_record.h"
#include "rows/buffers/group_names.h"
#include "rows/buffers/record_supplier.h"
#include "rows/buffers/record_value_cache.h"
#include "support/memory_records.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

class RecordBufferTest : public testing::Test, public RecordSupplier {
protected:
    RecordBufferTest() {
        auto& database = static_cast<StoredDatabase&>(*document->report().database());
        database.addColumn(u"Orders", u"Notes", ValueType::persistentMemo);
        database.addColumn(u"Orders", u"Picture", ValueType::blob);
    }

    RDFieldDefinition& column(const CString& name) { return document->field(u"Orders." + name); }
    RDFormulaFieldDefinition& formula(const CString& name, const CString& text) {
        RDFormulaFieldDefinition& made = document->addFormula(name, text);
        uses.emplace_back(&made);
        return made;
    }
    const void* read(const RDFieldDefinition& field) {
        const void* value = nullptr;
        EXPECT_EQ(record.getValue(field, value), errors::none);
        return value;
    }
    CString readText(const RDFieldDefinition& field) {
        const void* value = read(field);
        return value ? textOfValue(value) : u"(null)";
    }

    ErrorNumber loadImages(DSRecordValueCache& wanted) override {
        ++loads;
        wanted.beginRecord();
        return errors::none;
    }
    ErrorNumber loadLongValue(DSRecordValueCache& wanted, const FieldSlot& slot) override {
        DSMemoBlobValue value(slot.type);
        // The long value has an odd number of bytes and no terminating zero.
        value.setSource(5, [this](std::span<BYTE> room) {
            ++loads;
            std::ranges::copy(std::array<BYTE, 5>{'h', 0, 'i', 0, 0}, room.begin());
            return errors::none;
        });
        wanted.storeMemo(slot, std::move(value));
        return errors::none;
    }
    ErrorNumber computeSummary(DSRecordValueCache& wanted, const FieldSlot& summary) override {
        const double total = ++loads;
        wanted.storeFieldValue(summary, &total);
        return errors::none;
    }
    ErrorNumber evaluateOnRecord(DSRecordValueCache&, RDFormulaFieldDefinitionBase& wanted) override {
        ++loads;
        return wanted.evaluate(&cursor);
    }
    ErrorNumber findFirstOfGroup(const DSRecordValueCache&, WORD, CountedPtr<DSRecordValueCache>&) override {
        return errors::none;
    }
    DSConstantRecordBuffer& getConstantRecord() override { return constants; }

    CountedPtr<StoredReport> document = StoredReport::create();
    std::deque<FieldReference> uses;
    MemoryRecords cursor;
    DSConstantRecordBuffer constants;
    DSRecordValueCache record{this, nullptr};
    int loads = 0;
};

TEST_F(RecordBufferTest, TextsAreCutToTheirSlotsOrKeptBesideTheRecord) {
    RDFieldDefinition* const columns[] = {&column(u"Region"), &column(u"City")};
    RDFieldDefinition* const formulas[] = {
        &formula(u"long", u"ReplicateString({Orders.City}, Length({Orders.Region}))")};
    record.setLayout(RecordLayout::forFields(columns, formulas));
    record.beginRecord();
    record.storeValue(*record.layout().find(*columns[1]), u"Ulm");
    record.storeText(*record.layout().find(*columns[0]), CString(253, u'x') + u"😀");
    EXPECT_EQ(readText(*columns[0]), CString(253, u'x'));
    EXPECT_EQ(readText(*columns[1]), u"Ulm");

    const FieldSlot& slot = *record.layout().find(*formulas[0]);
    for (const std::size_t length : {255, 256, 0}) {
        record.storeText(slot, CString(length, u'y'));
        EXPECT_EQ(slot.holdsLongText(record.image(RecordArea::formula).data()), length == 256);
        EXPECT_EQ(readText(*formulas[0]), CString(length, u'y'));
    }
}

TEST_F(RecordBufferTest, EachSettingConvertsItsOwnNulls) {
    RDFieldDefinition* const columns[] = {&column(u"Date"), &column(u"Picture")};
    RDFieldDefinition* const formulas[] = {&formula(u"twice", u"2 * {Orders.Amount}")};
    record.setSupplier(nullptr);
    for (const NullConversion nulls : {NullConversion{}, {true, false}, {false, true}}) {
        record.setLayout(RecordLayout::forFields(columns, formulas, nulls));
        record.beginRecord();
        const void* date = read(*columns[0]);
        EXPECT_EQ(date && readStored<LONG>(date) == noDay, nulls.databaseNulls);
        EXPECT_EQ(read(*formulas[0]) != nullptr, nulls.otherNulls);
        EXPECT_EQ(read(*columns[1]), nullptr);
    }
}

TEST_F(RecordBufferTest, ImagesAndMemosAreFetchedOnceWhenTheyAreAskedFor) {
    RDFieldDefinition* const columns[] = {&column(u"Amount"), &column(u"Notes"), &column(u"Picture")};
    record.setLayout(RecordLayout::forFields(columns));
    EXPECT_EQ(readText(*columns[1]), u"hi");
    EXPECT_EQ(readText(*columns[1]), u"hi");
    EXPECT_EQ(read(*columns[0]), nullptr);
    EXPECT_EQ(loads, 2);

    DataValuePtr picture;
    ASSERT_EQ(record.getFieldValue(*columns[2], picture), errors::none);
    record.setAtEnd(true);
    EXPECT_EQ(read(*columns[1]), nullptr);
    EXPECT_EQ(loads, 2);
    EXPECT_EQ(picture->getGlobalHandle()->size(), 5u);

    const void* value = nullptr;
    EXPECT_EQ(record.getValue(column(u"City"), value), errors::fieldHasNoSlot);
}

TEST_F(RecordBufferTest, LayoutsOfFilesAreCheckedAndMayHaveTextsAtOddOffsets) {
    const auto layoutWith = [&](DWORD textOffset, WORD textBit, DWORD length) {
        RecordLayout::Contents contents;
        contents.slots.emplace_back(column(u"Date"), RecordArea::database, NullConversion()).offset = 1;
        FieldSlot& text =
            contents.slots.emplace_back(column(u"City"), RecordArea::database, NullConversion());
        text.offset = textOffset;
        text.presenceBit = textBit;
        contents.databaseLength = length;
        return RecordLayoutPtr(new RecordLayout(contents));
    };
    EXPECT_FALSE(layoutWith(4, 1, 519)->isSound());
    EXPECT_FALSE(layoutWith(5, 0, 519)->isSound());
    EXPECT_FALSE(layoutWith(5, 8, 519)->isSound());
    EXPECT_FALSE(layoutWith(5, 1, 518)->isSound());
    EXPECT_FALSE(layoutWith(0xFFFFFFF0, 1, 519)->isSound());

    record.setLayout(layoutWith(5, 1, 519));
    ASSERT_TRUE(record.layout().isSound());
    std::ranges::fill(record.image(RecordArea::database), BYTE{0x43});
    record.layout().endTexts(RecordArea::database, record.image(RecordArea::database).data());
    record.setImagesLoaded();
    EXPECT_EQ(readText(column(u"City")), CString(254, u'\x4343'));
}

TEST_F(RecordBufferTest, PrintTimeValuesLastAsLongAsWhatTheyComeFrom) {
    RDGroupAreaPair& group = document->addGroup(u"Orders.Region");
    RDFieldDefinition *page, *grandTotal, *groupTotal;
    RDFieldManager& fields = document->fieldsOf();
    ASSERT_EQ(fields.getOrCreateSpecialVarField(QVSpecialVarType::pageNumber, page), errors::none);
    ASSERT_EQ(
        fields.getOrCreateSummaryField(
            {.areaPair = document->report().getReportAreaPair(), .field = &column(u"Amount")}, grandTotal),
        errors::none);
    ASSERT_EQ(fields.getOrCreateSummaryField({.areaPair = &group, .field = &column(u"Amount")}, groupTotal),
              errors::none);
    RDFieldDefinition& nextPage = formula(u"next", u"PageNumber + 1");
    RecordLayout::Contents contents;
    for (RDFieldDefinition* field : {&nextPage, page, grandTotal, groupTotal})
        contents.slots.emplace_back(*field, RecordArea::printTime, NullConversion());
    contents.onDemandFormulaCount = contents.printFormulaCount = 1;
    contents.levelStarts = {2, 3};
    record.setLayout(new RecordLayout(contents));

    EXPECT_EQ(readStored<double>(read(*grandTotal)), 1);
    EXPECT_EQ(readStored<double>(read(*groupTotal)), 2);
    for (const DWORD number : {7, 8}) {
        cursor.setValue(*page, FLValue::integer(static_cast<LONG>(number)));
        ASSERT_EQ(record.storeFieldValue(*page, &number), errors::none);
        EXPECT_EQ(readStored<double>(read(nextPage)), (number + 1) * 100.0);
        read(nextPage);
    }
    EXPECT_EQ(loads, 4);

    DSRecordValueCache before(this, &record.layout());
    before.copyFrom(record, true);
    record.releaseRecord();
    record.markGroupBegin(1);
    record.copyFrom(before, true);
    EXPECT_EQ(readStored<DWORD>(read(*page)), 8u);
    EXPECT_EQ(readStored<double>(read(*grandTotal)), 1);
    EXPECT_EQ(readStored<double>(read(*groupTotal)), 5);
    record.restoreSnapshot(*before.takeSnapshot());
    EXPECT_EQ(readStored<double>(read(*groupTotal)), 2);
}

TEST_F(RecordBufferTest, GroupsAreNamedByTheirCodesOrTheirValues) {
    RDGroupOptions options(&column(u"Date"), 7, QVSortDirection::specifiedOrder);
    RDValueRangeList groups;
    groups.ranges = {{u"Early", u"true"}, {u"Late", u"true"}};
    options.setSpecifiedGroups(&groups);
    options.setSpecifiedOthersName(u"Rest");
    const LONG day = makeDayNumber(2024, 5, 17);
    const std::pair<LONG, const char16_t*> names[] = {
        {-4, u""}, {-3, u"Early"}, {-2, u"Late"}, {-1, u"Others"}, {0, u"Rest"}, {1, u""}, {2, u"2024"}};
    for (const auto& [code, name] : names) {
        CString text;
        EXPECT_EQ(formatGroupNameText(code, &day, {}, options, text), errors::none);
        EXPECT_EQ(text, name) << narrow(text);
    }
}

TEST_F(RecordBufferTest, ConstantsArePackedAtTheirTrueLengthsAndCheckedWhenTheyComeBack) {
    RecordLayout::Contents contents;
    WORD bit = 0;
    for (RDFieldDefinition* field :
         {&formula(u"a", u"'ten letter'"), &formula(u"b", u""), &formula(u"c", u"1.5")}) {
        contents.slots.emplace_back(*field, RecordArea::constantFormula, NullConversion()).presenceBit =
            bit++;
    }
    record.setLayout(new RecordLayout(contents));
    ASSERT_EQ(constants.evaluateFormulas(record.layout(), cursor), errors::none);
    DSConstantRecordBuffer::Packed packed = constants.pack(record.layout(), RecordArea::constantFormula);
    EXPECT_EQ(packed.image.size(), 1u + 22 + 8);

    constants.reset();
    ASSERT_EQ(constants.unpack(record.layout(), RecordArea::constantFormula, packed), errors::none);
    EXPECT_EQ(readText(document->field(u"@a")), u"ten letter");
    EXPECT_EQ(read(document->field(u"@b")), nullptr);
    EXPECT_EQ(readStored<double>(read(document->field(u"@c"))), 150);
    while (!packed.image.empty()) {
        packed.image.pop_back();
        EXPECT_EQ(constants.unpack(record.layout(), RecordArea::constantFormula, packed),
                  errors::invalidRecord);
    }
}

}  // namespace
}  // namespace varnock
