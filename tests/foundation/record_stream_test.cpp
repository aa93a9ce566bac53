#include "foundation/records/record_stream.h"

#include <gtest/gtest.h>

#include "foundation/files/memory_files.h"
#include "foundation/records/record_fields.h"
#include "support/text.h"

namespace varnock {
namespace {

using Bytes = std::vector<BYTE>;
constexpr WORD version = TslvStream::reportVersion;

// The stream's bytes before their mask, and a stream over such bytes.
Bytes bytesOf(TslvStream& stream) {
    std::unique_ptr<CZFileBase> file;
    EXPECT_EQ(stream.detachFile(file), errors::none);
    Bytes bytes = static_cast<CZMemoryFile&>(*file).detach();
    for (BYTE& byte : bytes) byte ^= TslvStream::initialMask;
    return bytes;
}

std::unique_ptr<CZFileBase> fileOf(Bytes bytes) {
    for (BYTE& byte : bytes) byte ^= TslvStream::initialMask;
    auto file = std::make_unique<CZMemoryFile>();
    file->attach(std::move(bytes), 1024);
    return file;
}

class RecordStream : public testing::Test {
protected:
    TslvStream stream{std::make_unique<CZMemoryFile>(), version};

    void startReading() { ASSERT_EQ(stream.rewind(), errors::none); }
    void emptyRecord(WORD tag, LengthWidth width = LengthWidth::one) {
        ASSERT_EQ(stream.beginRecord(tag, version, width), errors::none);
        ASSERT_EQ(stream.endRecord(), errors::none);
    }
};

TEST_F(RecordStream, KeepsItsByteLayout) {
    struct Case {
        const char* name;
        TslvStream::Modes modes;
        void (*write)(TslvStream&);
        Bytes bytes;
    };
    const Case cases[]{
        {"short tag",
         {},
         [](TslvStream& s) {
             (void)s.beginRecord(1023, version, LengthWidth::one);
             (void)s.writeInt16(0x1234);
             (void)s.endRecord();
         },
         {0x43, 0xFF, 2, 0x12, 0x34}},
        {"long tag, own version",
         {},
         [](TslvStream& s) {
             (void)s.beginRecord(1024, 0x0701, LengthWidth::two);
             (void)s.writeInt32(0x01020304);
             (void)s.endRecord();
         },
         {0xA4, 0x00, 0x04, 0x00, 0x07, 0x01, 0, 4, 1, 2, 3, 4}},
        {"mark with its version",
         {.alwaysVersion = true},
         [](TslvStream& s) { (void)saveMark(s, 5); },
         {0x20, 0x05, 0x07, 0x00}},
        {"long lengths",
         {.shortLengths = false},
         [](TslvStream& s) {
             (void)s.beginRecord(5, version, LengthWidth::one);
             (void)s.writeInt8(9);
             (void)s.endRecord();
         },
         {0xC0, 0x05, 0, 0, 0, 1, 9}},
        {"packed numbers",
         {},
         [](TslvStream& s) {
             for (const LONG value : {127, 128, 32767, 40000, -1}) (void)s.writePackedInt15(value);
             for (const std::int64_t value : {32767ll, 32768ll, 0x7FFFFFFFll, 0x80000000ll, -1ll}) {
                 (void)s.writePackedInt31(value);
             }
         },
         {0x7F, 0x80, 0x80, 0xFF, 0xFF, 0,    0, 0x7F, 0xFF, 0x80, 0,
          0x80, 0,    0xFF, 0xFF, 0xFF, 0xFF, 0, 0,    0,    0}},
        {"counted strings",
         {.countedStrings = true},
         [](TslvStream& s) {
             (void)s.writeMissingString();
             (void)s.writeString(u"");
             (void)s.writeString(u"\u00E9\U0001F600");
         },
         {0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 7, 0xC3, 0xA9, 0xF0, 0x9F, 0x98, 0x80, 0}},
        {"plain strings",
         {},
         [](TslvStream& s) {
             (void)s.writeMissingString();
             (void)s.writeString(u"a\u20ACb");
         },
         {0, 'a', 0xE2, 0x82, 0xAC, 'b', 0}},
        // The body's mask is the low byte of the tag, and that of the inner body of both tags.
        {"masked",
         {.masked = true},
         [](TslvStream& s) {
             (void)s.beginRecord(0x0103, version, LengthWidth::one);
             (void)s.writeInt8(0);
             (void)s.beginRecord(0x0010, version, LengthWidth::one);
             (void)s.writeInt8(0);
             (void)s.endRecord();
             (void)s.writeInt8(0);
             (void)s.endRecord();
         },
         {0x49, 0x03, 6, 0x03, 0x48 ^ 0x03, 0x10 ^ 0x03, 1 ^ 0x03, 0x13, 0x03}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        TslvStream written(std::make_unique<CZMemoryFile>(), version);
        written.setModes(c.modes);
        c.write(written);
        EXPECT_EQ(bytesOf(written), c.bytes);
    }
}

TEST_F(RecordStream, FindsARecordAmongOthers) {
    for (const WORD tag : {7, 9, 5}) {
        ASSERT_EQ(stream.beginRecord(tag, version, LengthWidth::one), errors::none);
        ASSERT_EQ(stream.writeInt32(tag), errors::none);
        ASSERT_EQ(stream.endRecord(), errors::none);
    }
    startReading();
    WORD found = version;
    DWORD consumed = 0;
    EXPECT_EQ(stream.openRecord(5, found, 9, &consumed), errors::recordNotFound);
    EXPECT_EQ(consumed, 7u);
    bool next = false;
    EXPECT_EQ(stream.peekRecordTag(9, next), errors::none);
    EXPECT_TRUE(next);

    ASSERT_EQ(stream.openRecord(5, found, TslvStream::defaultStopTag, &consumed), errors::none);
    EXPECT_EQ(consumed, 7u + 7u + 3u);
    EXPECT_EQ(stream.remainingInRecord(), 4u);
    LONG value = 0;
    EXPECT_EQ(stream.readInt32(value), errors::none);
    EXPECT_EQ(value, 5);
    EXPECT_EQ(stream.closeRecord(), errors::none);
    EXPECT_EQ(stream.openRecord(5, found), errors::endOfFile);
}

TEST_F(RecordStream, RefusesWhatItCannotHold) {
    const Bytes body(300);
    ASSERT_EQ(stream.beginRecord(5, version, LengthWidth::one), errors::none);
    ASSERT_EQ(stream.writeRaw(body.data(), 300), errors::none);
    EXPECT_EQ(stream.endRecord(), errors::notSupported);
    ASSERT_EQ(stream.beginRecord(5, version, LengthWidth::none), errors::none);
    ASSERT_EQ(stream.writeInt8(1), errors::none);
    EXPECT_EQ(stream.endRecord(), errors::notSupported);
}

TEST_F(RecordStream, BoundsReadersByTheLengthOfTheRecord) {
    Bytes bytes{0x40, 5, 4};
    bytes.resize(3 + 260);
    TslvStream wrapped(fileOf(bytes), version);
    WORD found = version;
    ASSERT_EQ(wrapped.openRecord(5, found), errors::none);
    // Old writers let a length of 260 wrap to 4.
    EXPECT_EQ(wrapped.readRaw(bytes.data(), 260), errors::none);
    EXPECT_EQ(wrapped.closeRecord(), errors::none);

    TslvStream strict(fileOf({0xC0, 5, 0, 0, 0, 1, 1, 2, 3}), version);
    ASSERT_EQ(strict.openRecord(5, found), errors::none);
    WORD value = 0;
    EXPECT_EQ(strict.readInt16(value), errors::pastEndOfRecord);

    TslvStream newer(fileOf({0x60, 5, 0x07, 0x01, 0}), version);
    EXPECT_EQ(newer.openRecord(5, found), errors::wrongVersion);
}

}  // namespace
}  // namespace varnock
