#include <gtest/gtest.h>

#include <ctime>

#include "foundation/document/summary_info.h"
#include "platform/base/byte_order.h"
#include "platform/base/file_time.h"
#include "support/text.h"

namespace varnock {
namespace {

using Bytes = std::vector<BYTE>;
using Id = CZSummaryInfo::Id;

constexpr GUID someFormat{0x01020304, 0x0506, 0x0708, {9, 10, 11, 12, 13, 14, 15, 16}};
constexpr GUID summaryFormat{0xF29F85E0, 0x4FF9, 0x1068, {0xAB, 0x91, 0x08, 0x00, 0x2B, 0x27, 0xB3, 0xD9}};

class PropertySet : public testing::Test {
protected:
    PropertySet() {
        EXPECT_EQ(StgCreateDocfile({}, stgm::readWrite | stgm::shareExclusive, storage.out()), S_OK);
    }

    CountedPtr<IStream> streamWith(const Bytes& bytes) {
        CountedPtr<IStream> stream;
        EXPECT_EQ(storage->CreateStream(u"set", stgm::readWrite | stgm::create, stream.out()), S_OK);
        EXPECT_EQ(stream->Write(bytes.data(), static_cast<ULONG>(bytes.size()), nullptr), S_OK);
        EXPECT_EQ(stream->Seek(0, SeekOrigin::begin, nullptr), S_OK);
        return stream;
    }

    Bytes written(const CZPropertySet& set) {
        const CountedPtr<IStream> stream = streamWith({});
        EXPECT_TRUE(set.writeToStream(*stream));
        std::uint64_t size = 0;
        EXPECT_EQ(stream->Seek(0, SeekOrigin::current, &size), S_OK);
        EXPECT_EQ(stream->Seek(0, SeekOrigin::begin, nullptr), S_OK);
        Bytes bytes(size);
        EXPECT_EQ(stream->Read(bytes.data(), static_cast<ULONG>(size), nullptr), S_OK);
        return bytes;
    }

    bool reads(const Bytes& bytes, CZPropertySet& set) { return set.readFromStream(*streamWith(bytes)); }

    CountedPtr<IStorage> storage;
};

TEST_F(PropertySet, KeepsThePublishedLayout) {
    CZPropertySet set;
    set.setOsVersion(0x0002000A);
    set.setClassId(someFormat);
    CZPropertySection& section = set.addSection(someFormat);
    EXPECT_EQ(&set.addSection(someFormat), &section);
    ASSERT_TRUE(section.setValue(3, Bytes{0xFF, 0xFF}, PropertyType::boolean));
    ASSERT_TRUE(section.setText(2, u"A"));
    ASSERT_TRUE(section.setName(2, u"N"));

    const Bytes expected{
        0xFE, 0xFF, 0, 0, 0x0A, 0,    2, 0,                                    // byte order, format, system
        4,    3,    2, 1, 6,    5,    8, 7, 9,   10, 11, 12, 13,  14, 15, 16,  // class
        1,    0,    0, 0,                                                      // sections
        4,    3,    2, 1, 6,    5,    8, 7, 9,   10, 11, 12, 13,  14, 15, 16,  //
        48,   0,    0, 0,                                                      // where the section begins
        68,   0,    0, 0, 3,    0,    0, 0,                                    // its size and properties
        0,    0,    0, 0, 32,   0,    0, 0, 3,   0,  0,  0,  48,  0,  0,  0,  2, 0, 0, 0, 56, 0, 0, 0,  //
        1,    0,    0, 0, 2,    0,    0, 0, 2,   0,  0,  0,  'N', 0,  0,  0,  // names
        11,   0,    0, 0, 0xFF, 0xFF, 0, 0,                                   //
        31,   0,    0, 0, 2,    0,    0, 0, 'A', 0,  0,  0,                   //
    };
    EXPECT_EQ(written(set), expected);
}

TEST_F(PropertySet, KeepsValuesOfEveryTypeAndRefusesOthers) {
    struct Case {
        DWORD type;
        Bytes value;
        bool isValue = true;
    };
    const Case cases[]{
        {0, {}},
        {2, {1, 2}},
        {3, {1, 2, 3, 4}},
        {5, {1, 2, 3, 4, 5, 6, 7, 8}},
        {30, {2, 0, 0, 0, 'a', 0}},
        {8, {2, 0, 0, 0, 'a', 0, 0, 0}},
        {71, {3, 0, 0, 0, 1, 2, 3}},
        {72, Bytes(16, 7)},
        {0x1002, {3, 0, 0, 0, 1, 0, 2, 0, 3, 0}},
        {0x101E, {2, 0, 0, 0, 1, 0, 0, 0, 0, 2, 0, 0, 0, 'a', 0}},
        {3, {1, 2}, false},
        {12, {}, false},
        {30, {9, 0, 0, 0, 'a', 0}, false},
        {0x101E, {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0}, false},
        {0x1000, {0xFF, 0xFF, 0xFF, 0xFF}, false},
    };
    CZPropertySet set;
    CZPropertySection& section = set.addSection(someFormat);
    set.addSection(summaryFormat).setInt32(5, 5);
    DWORD id = 2;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.type);
        EXPECT_EQ(section.setValue(id++, c.value, static_cast<PropertyType>(c.type)), c.isValue);
    }

    CZPropertySet read;
    ASSERT_TRUE(reads(written(set), read));
    ASSERT_EQ(read.sections().size(), 2u);
    EXPECT_EQ(read.sections()[1]->formatId(), summaryFormat);
    const auto& properties = read.sections()[0]->properties();
    ASSERT_EQ(properties.size(), section.properties().size());
    for (std::size_t index = 0; index < properties.size(); ++index) {
        SCOPED_TRACE(cases[index].type);
        EXPECT_EQ(properties[index]->id(), index + 2);
        EXPECT_EQ(static_cast<DWORD>(properties[index]->type()), cases[index].type);
        EXPECT_TRUE(std::ranges::equal(properties[index]->get(), cases[index].value));
    }
}

TEST_F(PropertySet, SurvivesDamage) {
    CZSummaryInfo summary;
    summary.setTitle(u"Orders");
    summary.setThumbnail(Bytes(100, 1));
    summary.addSection(summaryFormat).setName(2, u"Title");
    const Bytes good = written(summary);
    for (std::size_t length = 0; length < good.size(); ++length) {
        CZPropertySet cut;
        EXPECT_FALSE(reads(Bytes(good.begin(), good.begin() + length), cut)) << length;
    }
    for (std::size_t place = 0; place < good.size(); ++place) {
        for (const BYTE value : {0x00, 0x01, 0x7F, 0xFF}) {
            Bytes altered = good;
            altered[place] = value;
            CZPropertySet set;
            if (!reads(altered, set)) continue;
            for (const auto& section : set.sections()) section->getText(2);
        }
    }

    // All 50,000 properties refer to the same long value, which would fill the memory if each had a copy.
    constexpr DWORD count = 50'000;
    Bytes section(8 + count * 8 + 8 + 1'000'000);
    for (DWORD index = 0; index < count; ++index) {
        storeLittle(section.data() + 8 + index * 8, index + 1);
        storeLittle(section.data() + 12 + index * 8, 8 + count * 8);
    }
    storeLittle(section.data(), static_cast<DWORD>(section.size()));
    storeLittle(section.data() + 4, count);
    storeLittle(section.data() + 8 + count * 8, 65u);
    storeLittle(section.data() + 12 + count * 8, 1'000'000u);
    CZPropertySection read(someFormat);
    EXPECT_FALSE(read.readFromStream(*streamWith(section)));
}

TEST_F(PropertySet, SummaryReadsNarrowTextInItsCodePage) {
    struct Case {
        WORD codePage;
        Bytes text;
        const char16_t* title;
    };
    const Case cases[]{
        {1252, {2, 0, 0, 0, 0xE9, 0}, u"\u00E9"},
        {1251, {2, 0, 0, 0, 0xE9, 0}, u"\u0439"},
        {65001, {3, 0, 0, 0, 0xC3, 0xA9, 0}, u"\u00E9"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.codePage);
        CZSummaryInfo summary;
        CZPropertySection& section = summary.addSection(summaryFormat);
        section.setValue(1, Bytes{static_cast<BYTE>(c.codePage), static_cast<BYTE>(c.codePage >> 8)},
                         PropertyType::int16);
        section.setValue(2, c.text, PropertyType::narrowText);
        ASSERT_TRUE(summary.writeToStorage(*storage));
        CZSummaryInfo read;
        ASSERT_TRUE(read.readFromStorage(*storage));
        EXPECT_EQ(read.getTitle(), c.title);
    }
}

TEST_F(PropertySet, SummaryCountsSavesAndEditingTime) {
    CZSummaryInfo summary;
    EXPECT_EQ(summary.getCreateDay(), -1);
    summary.setAuthor(u"Ada");
    summary.startNew();
    const CZPropertySection& section = *summary.findSection(summaryFormat);
    const auto time = [&](Id id) { return section.getFileTime(static_cast<DWORD>(id)); };
    for (const char16_t* revision : {u"1", u"2"}) {
        summary.prepareSave();
        EXPECT_EQ(summary.getStringProperty(Id::revisionNumber), revision);
        EXPECT_EQ(time(Id::editingTime), time(Id::lastSaved) - time(Id::created));
    }
    EXPECT_EQ(summary.getStringProperty(Id::lastAuthor), u"Ada");

    for (const auto& [before, after] : {std::pair{u"41", u"42"}, {u"", u"1"}, {u"draft", u"1"}}) {
        summary.setProperty(Id::revisionNumber, before);
        summary.prepareSave();
        EXPECT_EQ(summary.getStringProperty(Id::revisionNumber), after);
    }

    const CZPropertySection& changed = summary.addSection(summaryFormat);
    EXPECT_TRUE(summary.setThumbnail(Bytes{3, 0, 0, 0, 9}));
    EXPECT_EQ(summary.getThumbnail().size(), 5u);
    EXPECT_TRUE(summary.setThumbnail({}));
    EXPECT_EQ(changed.findProperty(17), nullptr);
    summary.addSection(summaryFormat)
        .setFileTime(static_cast<DWORD>(Id::created), fileTimeOf1970 + 10957 * 86400 * fileTimesPerSecond);
    EXPECT_EQ(summary.getCreateDay(), 2451544);
}

}  // namespace
}  // namespace varnock
