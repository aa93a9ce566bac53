#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "foundation/dates/day_numbers.h"
#include "model/groups/group_options.h"
#include "platform/text/characters.h"
#include "rows/buffers/record_value_buffer.h"
#include "rows/layout/sort_keys.h"
#include "support/memory_stream.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

// Values of one type in ascending order. Each inner list contains values that are equal.
struct OrderedValues {
    const char* name;
    ValueType type;
    LONG condition;
    bool ignoresCase;
    std::vector<std::vector<ValueCopy>> ranks;
};

template <class T>
ValueCopy rawOf(ValueType type, T value) {
    return {type, &value};
}

std::vector<OrderedValues> orderedValues() {
    const auto text = [](const char16_t* value) { return ValueCopy(ValueType::string, value); };
    const auto number = [](double value) { return rawOf(ValueType::number, value); };
    const auto day = [](LONG month, LONG dayOfMonth) {
        return rawOf(ValueType::date, makeDayNumber(2024, month, dayOfMonth));
    };
    const auto time = [](LONG seconds) { return rawOf(ValueType::time, seconds); };
    const auto moment = [](LONG dayNumber, LONG seconds) {
        return rawOf(ValueType::dateTime, std::array{dayNumber, seconds});
    };
    const auto byte = [](int value) { return rawOf(ValueType::int8s, static_cast<std::int8_t>(value)); };
    const auto large = [](DWORD value) { return rawOf(ValueType::int32u, value); };
    const ValueCopy null;
    return {
        {"numbers",
         ValueType::number,
         0,
         false,
         {{null},
          {number(NAN), number(-NAN)},
          {number(-INFINITY)},
          {number(-2.5)},
          {number(-0.0), number(0)},
          {number(5e-324)},
          {number(30), number(30.000000000000004)},
          {number(170000000000000100)},
          {number(170000000000000200)},
          {number(1e300)},
          {number(INFINITY)}}},
        {"signed", ValueType::int8s, 0, false, {{null}, {byte(-128)}, {byte(-1)}, {byte(0)}, {byte(127)}}},
        {"unsigned", ValueType::int32u, 0, false, {{large(0)}, {large(0x7FFFFFFF)}, {large(0xFFFFFFFF)}}},
        {"months",
         ValueType::date,
         4,
         false,
         {{null}, {rawOf(ValueType::date, noDay)}, {day(1, 1), day(1, 31)}, {day(2, 1), day(2, 29)}}},
        {"hours", ValueType::time, 2, false, {{time(0), time(3599)}, {time(3600)}}},
        {"moments",
         ValueType::dateTime,
         8,
         false,
         {{moment(-1, -1)}, {moment(5, -1)}, {moment(5, 0)}, {moment(5, 86399)}, {moment(6, 0)}}},
        {"days of moments",
         ValueType::dateTime,
         0,
         false,
         {{moment(5, 0), moment(5, 86399)}, {moment(6, 0)}}},
        {"texts without case",
         ValueType::string,
         0,
         true,
         {{null},
          {text(u"")},
          {text(u" a")},
          {text(u"_")},
          {text(u"10")},
          {text(u"9")},
          {text(u"a"), text(u"A")},
          {text(u"a\u001D"), text(u"A\u001D")},
          {text(u"ä"), text(u"Ä"), text(u"a\u0308")},
          {text(u"a ")},
          {text(u"ab"), text(u"AB")},
          {text(u"B")},
          {text(u"ω"), text(u"Ω")},
          {text(u"東京")}}},
        {"texts with case",
         ValueType::string,
         0,
         false,
         {{text(u"a")},
          {text(u"A")},
          {text(u"ä")},
          {text(u"ab")},
          {text(u"aB")},
          {text(u"Ab")},
          {text(u"b")}}},
    };
}

int signOfOrder(std::strong_ordering order) {
    return (order > 0) - (order < 0);
}

TEST(ValueOrder, ComparingAndSortKeysGiveOneOrder) {
    for (const OrderedValues& values : orderedValues()) {
        const TextOrder texts(values.ignoresCase);
        TextSortKeys known(texts);
        std::vector<std::pair<std::size_t, const void*>> ranked;
        for (std::size_t rank = 0; rank < values.ranks.size(); ++rank) {
            for (const ValueCopy& value : values.ranks[rank]) ranked.emplace_back(rank, value.get());
        }
        for (const QVSortDirection direction : {QVSortDirection::ascending, QVSortDirection::descending}) {
            // Adds a byte that stands for the next sort key, which must never decide between different
            // values.
            const auto keyOf = [&](const void* value, BYTE next) {
                std::vector<BYTE> key;
                appendSortKey(key, value, values.type, values.condition, direction, known);
                key.push_back(next);
                return key;
            };
            for (const auto& [firstRank, first] : ranked) {
                for (const auto& [secondRank, second] : ranked) {
                    SCOPED_TRACE(testing::Message() << values.name << ' ' << firstRank << ' ' << secondRank);
                    const int expected = signOfOrder(firstRank <=> secondRank) *
                                         (direction == QVSortDirection::ascending ? 1 : -1);
                    EXPECT_EQ(
                        compareFieldValues(first, second, values.type, values.condition, direction, texts),
                        expected);
                    EXPECT_EQ(signOfOrder(keyOf(first, 0xFF) <=> keyOf(second, 0)),
                              expected == 0 ? 1 : expected);
                }
            }
        }
    }
}

TEST(ValueOrder, KeysOfManyRandomTextsAgreeWithTheirComparison) {
    const TextView alphabet = u"aAbBzZ 09-_.'äÄéßñ\u0301\t\u00AD東";
    std::mt19937 random(1);
    for (const TextOrder order : {TextOrder(false), TextOrder(true)}) {
        TextSortKeys known(order);
        std::u16string last;
        std::vector<BYTE> lastKey;
        known.append(last, lastKey);
        // Tries more texts than the cache of sort keys can hold.
        for (int round = 0; round < 90'000; ++round) {
            std::u16string text = last.substr(0, random() % 4);
            for (auto length = random() % (round % 1000 == 0 ? 400 : 7); length > 0; --length)
                text += alphabet[random() % alphabet.size()];
            std::vector<BYTE> key;
            known.append(text, key);
            ASSERT_EQ(signOfOrder(key <=> lastKey), order.compare(text, last))
                << narrow(text) << '|' << narrow(last);
            last = text;
            lastKey = key;
        }
    }
}

TEST(ValueOrder, RecordsKeepNoTrailingBlanks) {
    EXPECT_EQ(TextOrder(true).compare(withoutTrailingBlanks(u"North \t"), u"north"), 0);
    EXPECT_EQ(TextOrder(true).compare(withoutTrailingBlanks(u" north"), u"north"), -1);
}

TEST(ValueOrder, ConditionsOfBooleansTellWhereGroupsBegin) {
    // For each condition, the results for no-no, no-yes, yes-no and yes-yes.
    const std::array<int, 4> expected[] = {{0, -1, 1, 0},  {0, -1, 0, 0},  {0, 0, -1, 0}, {0, 0, -1, -1},
                                           {-1, -1, 0, 0}, {0, -1, 0, -1}, {-1, 0, -1, 0}};
    for (LONG condition = 0; condition < 7; ++condition) {
        for (WORD pair = 0; pair < 4; ++pair) {
            EXPECT_EQ(compareBooleansByCondition(pair / 2, pair % 2, condition), expected[condition][pair])
                << "condition " << condition << " for pair " << pair;
        }
    }
}

class RecordOrderTest : public testing::Test {
protected:
    void layOut(NullConversion nulls = {}) {
        RDFieldDefinition* const columns[] = {&amount, &region, &city};
        layout = RecordLayout::forFields(columns, {}, nulls);
    }
    void addKey(const RDFieldDefinition& field, bool followsValue = false) {
        DSKeyEntry key(*layout->find(field), QVSortDirection::ascending, 0);
        key.followsValue = followsValue;
        keys.add(key);
    }
    struct Row {
        std::optional<double> amount;
        const char16_t* region;
        const char16_t* city;
    };
    // Compares the records by their values and by their sort keys, which must agree.
    int compare(const Row& first, const Row& second) {
        DSRecordValueBuffer records[] = {DSRecordValueBuffer(layout), DSRecordValueBuffer(layout)};
        std::vector<BYTE> bytes[2];
        SortKeyMaker maker(keys);
        for (const int i : {0, 1}) {
            const Row& row = i == 0 ? first : second;
            records[i].beginRecord();
            records[i].storeValue(*layout->find(amount), row.amount ? &*row.amount : nullptr);
            records[i].storeValue(*layout->find(region), row.region);
            records[i].storeValue(*layout->find(city), row.city);
            // Copies the record to an odd address, because records in files may begin there.
            const DWORD length = layout->databaseLength();
            std::vector<BYTE> stored(length + 1);
            RecordImages images = records[i].images();
            std::copy_n(images.database, length, stored.begin() + 1);
            images.database = stored.data() + 1;
            maker.append(images, bytes[i]);
        }
        const int order = keys.compareRecords(records[0].images(), records[1].images());
        EXPECT_EQ(signOfOrder(bytes[0] <=> bytes[1]), order);
        return order;
    }

    CountedPtr<StoredReport> document = StoredReport::create();
    RDFieldDefinition& amount = document->field(u"Orders.Amount");
    RDFieldDefinition& region = document->field(u"Orders.Region");
    RDFieldDefinition& city = document->field(u"Orders.City");
    RecordLayoutPtr layout;
    DSKeyList keys{TextOrder(true)};
};

TEST_F(RecordOrderTest, OnlyRecordsWithGroupsOfTheirOwnAreOrderedByTheGroupsField) {
    layOut();
    addKey(amount, true);
    addKey(region);
    addKey(city);
    EXPECT_EQ(compare({-200, u"West", u"Bonn"}, {-200, u"East", u"Ulm"}), -1);
    EXPECT_EQ(compare({200, u"West", u"Bonn"}, {200, u"East", u"Ulm"}), 1);
    EXPECT_EQ(compare({-200, u"West", u"ULM"}, {-200, u"East", u"Ulm"}), 0);
}

TEST_F(RecordOrderTest, ConvertedNullsAreOrderedAsTheirDefaults) {
    layOut({.databaseNulls = true});
    addKey(amount);
    addKey(region);
    EXPECT_EQ(compare({{}, nullptr, u""}, {0, u"", u""}), 0);
    EXPECT_EQ(compare({{}, u"", u""}, {-100, u"", u""}), 1);
}

TEST_F(RecordOrderTest, StoredKeysComeBackAndAreCheckedAgainstTheSizeOfRecords) {
    // Keeps the columns in use, because a stored key refers to its column by the number among those in use.
    const FieldReference uses[] = {FieldReference(&amount), FieldReference(&region)};
    layOut();
    DSKeyEntry key(*layout->find(region), QVSortDirection::descending, 4);
    key.offset = 70'000;
    TslvStream written = memoryStream();
    ASSERT_EQ(key.store(written), errors::none);
    TslvStream stream = readAgain(written);
    DSKeyEntry loaded;
    ASSERT_EQ(loaded.load(stream, document->fieldsOf()), errors::none);
    EXPECT_TRUE(loaded.isEqual(key));
    keys.add(loaded);
    EXPECT_TRUE(keys.fitsImages(70'510, 0));
    EXPECT_FALSE(keys.fitsImages(70'509, 0));
}

}  // namespace
}  // namespace varnock
