#include <gtest/gtest.h>

#include "foundation/containers/indexed_list.h"
#include "foundation/containers/option_map.h"
#include "foundation/containers/pointer_array.h"
#include "foundation/containers/sorted_string_map.h"
#include "foundation/containers/value_arrays.h"
#include "platform/files/memory_file.h"
#include "support/text.h"

namespace varnock {

namespace {

// Writes its number into a log when it is destroyed.
class Numbered : public CZObject {
public:
    explicit Numbered(int number, std::vector<int>* log = nullptr) : number(number), log_(log) {}
    ~Numbered() override {
        if (log_) log_->push_back(number);
    }
    bool isEqual(const CZObject& other) const override {
        return number == static_cast<const Numbered&>(other).number;
    }

    int number;

private:
    std::vector<int>* log_;
};

}  // namespace

TEST(PointerArrays, DeleteOnlyWhenAsked) {
    std::vector<int> log;
    CZTypedPtrArray<Numbered> list;
    list.add(new Numbered(1, &log));
    list.add(nullptr);
    list.setAtGrow(new Numbered(3, &log), 4);
    EXPECT_EQ(list.size(), 5);
    std::unique_ptr<Numbered> kept(list[0]);
    EXPECT_EQ(list.remove(kept.get()), 0);
    EXPECT_EQ(list.remove(kept.get()), -1);
    list.insertAt(new Numbered(2, &log), 0);
    EXPECT_EQ(log, std::vector<int>());
    list.deleteAll();
    EXPECT_EQ(log, (std::vector<int>{3, 2}));
    EXPECT_TRUE(list.empty());
}

TEST(PointerArrays, CanRefuseEqualObjects) {
    Numbered one(1), sameNumber(1), two(2);
    CZObjectSet<Numbered> set;
    EXPECT_TRUE(set.addUnique(&one));
    EXPECT_FALSE(set.addUnique(&sameNumber));
    EXPECT_TRUE(set.addUnique(&two));
    EXPECT_EQ(set.findMatch(sameNumber), &one);
}

TEST(ValueArrays, FindInsertAndRemove) {
    CZStringArray texts{u"Alpha", u"beta"};
    texts.insertAt(u"first", 0);
    texts.insertAt(u"last", 9);
    EXPECT_EQ(texts.find(u"BETA"), -1);
    EXPECT_EQ(texts.find(u"BETA", false), 2);
    EXPECT_EQ(texts[3], u"last");

    CZPairArray pairs{{1, 2}, {3, 4}};
    pairs.removePair(0);
    EXPECT_EQ(pairs, (CZPairArray{{3, 4}}));
}

TEST(BitSets, SetWholeRanges) {
    struct Case {
        DWORD first, last;
        std::vector<BYTE> bytes;
    };
    const Case cases[] = {
        {3, 3, {0x08, 0, 0}}, {3, 5, {0x38, 0, 0}}, {7, 8, {0x80, 1, 0}}, {4, 19, {0xF0, 0xFF, 0xF}}};
    for (const Case& each : cases) {
        std::vector<BYTE> bytes(3);
        setBitRange(bytes.data(), each.first, each.last);
        EXPECT_EQ(bytes, each.bytes) << each.first << " to " << each.last;
        for (DWORD bit = each.first; bit <= each.last; ++bit) clearBitInSet(bytes.data(), bit);
        EXPECT_EQ(bytes, std::vector<BYTE>(3));
    }
}

TEST(SortedStringMaps, KeepTheCallersOrder) {
    std::vector<int> log;
    CZSortedStringMap<Numbered> map;
    map.setOrdering(
        [](const Numbered& listed, const Numbered& added) { return listed.number > added.number; });
    const auto keys = [&] {
        std::string order;
        for (const Numbered* value : map.values()) {
            for (const char16_t key : {u'a', u'b', u'c', u'd'}) {
                if (map.lookup(CString(1, key)) == value) order += static_cast<char>(key);
            }
        }
        return order;
    };
    for (const auto& [key, number] : {std::pair(u"a", 5), {u"b", 3}, {u"c", 5}, {u"d", 9}}) {
        map.setAt(key, std::make_unique<Numbered>(number, &log));
    }
    EXPECT_EQ(keys(), "bacd");
    map.setAt(u"b", std::make_unique<Numbered>(7));
    EXPECT_EQ(keys(), "acbd");
    EXPECT_EQ(log, std::vector<int>{3}) << "the replaced value must be deleted";
    EXPECT_EQ(map.removeKey(u"a")->number, 5);
    EXPECT_EQ(keys(), "cbd");
}

TEST(IndexedLists, GrowAndShrinkByRowsAndColumns) {
    int cell = 0;
    CZIndexedList<int> list(1, 1);
    list.insertColumn(5);
    list.setAt(&cell, 0, 1);
    list.addRow(0);
    EXPECT_EQ(list.getAt(1, 1), &cell);
    EXPECT_EQ(list.getAt(0, 1), nullptr);
    list.removeColumn(0);
    EXPECT_EQ(list.getAt(1, 0), &cell);
    list.removeRow(0);
    list.removeRow(0);
    EXPECT_EQ(list.getCount(), 0);
    EXPECT_EQ(list.getColumnCount(), 0);
}

TEST(OptionMaps, AreSavedAndLoadedInArchives) {
    CZMapDWordToDWord options;
    options.setAt(0x20002, 7);
    options.setAt(18, 0xFFFFFFFF);
    CMemFile file;
    CArchive out(file, CArchive::Mode::store);
    options.Serialize(out);
    out.close();
    file.seek(0, CFile::Origin::begin);

    CZMapDWordToDWord loaded;
    CArchive in(file, CArchive::Mode::load);
    loaded.Serialize(in);
    EXPECT_EQ(loaded.size(), 3);
    DWORD value;
    EXPECT_TRUE(loaded.lookup(2, value));
    EXPECT_EQ(value, 7u);
    EXPECT_TRUE(loaded.lookup(18, value));
    EXPECT_EQ(value, 0xFFFFFFFF);
    EXPECT_FALSE(loaded.lookup(3, value));
}

}  // namespace varnock
