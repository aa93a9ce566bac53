#include "foundation/records/record_stream.h"

#include <gtest/gtest.h>

#include "foundation/files/memory_files.h"
#include "foundation/records/record_fields.h"
#include "support/text.h"

namespace varnock {
namespace {

using Bytes = std::vector<BYTE>;
constexpr WORD version = TslvStream::reportVersion;

// Report files are masked with this value, so it can never change. The cases below show the bytes without it.
constexpr BYTE mask = 0x5C;

Bytes bytesOf(TslvStream& stream) {
    std::unique_ptr<CZFileBase> file;
    EXPECT_EQ(stream.detachFile(file), errors::none);
    Bytes bytes = static_cast<CZMemoryFile&>(*file).detach();
    for (BYTE& byte : bytes) byte ^= mask;
    return bytes;
}

std::unique_ptr<CZFileBase> fileOf(Bytes bytes) {
    for (BYTE& byte : bytes) byte ^= mask;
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
         [](TslvStream& s) { (void)saveFields(s, [](RecordFields& record) { record.mark(5); }); },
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
        // The body is masked with the low byte of the record's tag. The body of the inner record is masked
        // with the tags of both records.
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

TEST_F(RecordStream, WidensTheLengthOfLongRecords) {
    stream.setModes({.masked = true});
    const CString text(300, u'x');
    ASSERT_EQ(stream.beginRecord(4, version, LengthWidth::two), errors::none);
    ASSERT_EQ(stream.beginRecord(5, version, LengthWidth::one), errors::none);
    ASSERT_EQ(stream.writeString(text), errors::none);
    ASSERT_EQ(stream.endRecord(), errors::none);
    ASSERT_EQ(stream.writeInt8(7), errors::none);
    ASSERT_EQ(stream.endRecord(), errors::none);

    ASSERT_EQ(stream.rewind(), errors::none);
    WORD found = version;
    ASSERT_EQ(stream.openRecord(4, found), errors::none);
    ASSERT_EQ(stream.openRecord(5, found), errors::none);
    EXPECT_EQ(stream.remainingInRecord(), 301u);
    CString read;
    EXPECT_EQ(stream.readString(read), errors::none);
    EXPECT_EQ(read, text);
    ASSERT_EQ(stream.closeRecord(), errors::none);
    BYTE last = 0;
    EXPECT_EQ(stream.readInt8(last), errors::none);
    EXPECT_EQ(last, 7);
    EXPECT_EQ(stream.remainingInRecord(), 0u);
}

TEST_F(RecordStream, LooksForARecordOnlyInItsContainer) {
    for (const LengthWidth width : {LengthWidth::one, LengthWidth::two, LengthWidth::four}) {
        SCOPED_TRACE(static_cast<int>(width));
        startReading();
        ASSERT_EQ(stream.beginRecord(5, version, width), errors::none);
        ASSERT_EQ(stream.writeInt32(1), errors::none);
        emptyRecord(6);
        ASSERT_EQ(stream.endRecord(), errors::none);
        emptyRecord(7);

        startReading();
        WORD found = version;
        bool present = true;
        LONG value;
        ASSERT_EQ(stream.openRecord(5, found), errors::none);
        ASSERT_EQ(stream.readInt32(value), errors::none);
        EXPECT_EQ(stream.findRecord(7, present), errors::none);
        EXPECT_FALSE(present);
        EXPECT_EQ(stream.openRecord(7, found), errors::recordNotFound);
        ASSERT_EQ(stream.closeRecord(), errors::none);
        EXPECT_EQ(stream.openRecord(7, found), errors::none);
        ASSERT_EQ(stream.closeRecord(), errors::none);
    }
}

TEST_F(RecordStream, RefusesContentInARecordWithoutALength) {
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
    // Old programs wrote the length 260 as 4, because the length field has only one byte.
    EXPECT_EQ(wrapped.readRaw(bytes.data(), 260), errors::none);
    EXPECT_EQ(wrapped.closeRecord(), errors::none);

    TslvStream strict(fileOf({0xC0, 5, 0, 0, 0, 1, 1, 2, 3}), version);
    ASSERT_EQ(strict.openRecord(5, found), errors::none);
    WORD value = 0;
    EXPECT_EQ(strict.readInt16(value), errors::pastEndOfRecord);

    TslvStream newer(fileOf({0x60, 5, 0x07, 0x01, 0}), version);
    EXPECT_EQ(newer.openRecord(5, found), errors::wrongVersion);
}

class TestDocument : public RecordDocument {
public:
    const FileFormat& fileFormat() const override { return format; }
    void setFileFormat(const FileFormat& read) override { format = read; }
    const CipherBlock* sectionKey() const override { return key ? &*key : nullptr; }

    FileFormat format;
    std::optional<CipherBlock> key;
};

struct Leaf {
    CString name;
    LONG left = -1;

    void fields(RecordFields& record) {
        record.string(name);
        record.whileBytesRemain();
        record.int32(left);
    }
    friend bool operator==(const Leaf&, const Leaf&) = default;
};

enum class Kind { none = -1, plain, fancy = 300 };

class Note : public CZObject {
public:
    CString text;

    void fields(RecordFields& record) { record.string(text); }
    void addRef() { ++count_; }
    void release() {
        if (--count_ == 0) delete this;
    }

private:
    int count_ = 0;
};

struct Tree {
    Kind kind = Kind::none;
    bool visible = false;
    double factor = 0;
    RECT place;
    CString text;
    std::vector<Leaf> leaves;
    Leaf last;
    std::vector<std::unique_ptr<Leaf>> owned{};
    CountedPtr<Note> note{};
    bool hasNote = false;
    bool newer = true;  // also writes a record and a field that older readers don't know

    static constexpr RecordKind leafRecord{.tag = 1023, .width = LengthWidth::four};
    static constexpr RecordKind noteRecord{.tag = 8, .width = LengthWidth::four};

    void fields(RecordFields& record) {
        record.int16(kind);
        record.check(kind <= Kind::fancy);
        record.packed15(visible);
        record.float64(factor);
        record.packedRect(place);
        record.string(text);
        record.list16(leaves, leafRecord);
        record.list32(owned, [&](std::unique_ptr<Leaf>& leaf) {
            if (record.loading()) leaf = std::make_unique<Leaf>();
            record.string(leaf->name);
        });
        record.optionalRecord(noteRecord, hasNote, note);
        if (newer) {
            record.record({.tag = 7, .width = LengthWidth::two}, [](RecordFields& unknown) {
                unknown.spare32(12);
                unknown.spareString();
            });
        }
        record.record(leafRecord, last);
        if (newer) record.spare16();
    }
};
constexpr RecordKind treeRecord{.tag = 1024, .version = 0x0701, .width = LengthWidth::four};

Tree bigTree() {
    Tree tree{Kind::fancy, true, 0.1, {1, 2, 40000, 5}, u"\U0001F600 \xD800 end", {}, {u"last", 7}};
    for (LONG index = 0; index < 500; ++index)
        tree.leaves.push_back({CString(index % 300, u'\u00DF'), index});
    tree.owned.push_back(std::make_unique<Leaf>(Leaf{u"owned"}));
    tree.hasNote = true;
    tree.note = new Note;
    tree.note->text = u"note";
    return tree;
}

std::unique_ptr<CZFileBase> saveTree(Tree& tree, TestDocument& document, bool inSection = true) {
    TslvStream stream(std::make_unique<CZMemoryFile>(), version);
    stream.setModes({.countedStrings = true, .alwaysVersion = true, .masked = true});
    stream.setDocument(&document);
    EXPECT_EQ(inSection ? stream.writeFileHeader() : errors::none, errors::none);
    EXPECT_EQ(saveRecord(stream, treeRecord, tree), errors::none);
    EXPECT_EQ(stream.commitCompressed(), errors::none);
    std::unique_ptr<CZFileBase> file;
    EXPECT_EQ(stream.detachFile(file), errors::none);
    return file;
}

ErrorNumber loadTree(Tree& tree, std::unique_ptr<CZFileBase> file, TestDocument& document,
                     bool inSection = true) {
    TslvStream stream(std::move(file), version);
    stream.setDocument(&document);
    if (ErrorNumber error = stream.rewind()) return error;
    if (inSection) {
        if (ErrorNumber error = stream.readFileHeader()) return error;
    }
    return loadRecord(stream, treeRecord, tree);
}

// A long text needs a wider length field, and then more bytes must move than the stream buffers.
TEST(RecordFields, TakeTextsOfAnyLength) {
    struct Inner {
        CString name;
        void fields(RecordFields& record) { record.string(name); }
    };
    struct Outer {
        Inner inner;
        LONG number = 0;
        LengthWidth width;
        void fields(RecordFields& record) {
            record.record({.tag = 1030, .width = width}, inner);
            record.int32(number);
        }
    };
    for (const TslvStream::Modes& modes : {TslvStream::Modes{}, {.countedStrings = true, .masked = true}}) {
        for (const LengthWidth width : {LengthWidth::one, LengthWidth::two}) {
            for (const std::size_t length : {300, 70000, 200000}) {
                SCOPED_TRACE(length);
                TslvStream stream(std::make_unique<CZMemoryFile>(), version);
                stream.setModes(modes);
                const RecordKind kind{.tag = 5, .width = width};
                const Outer saved{{CString(length, u'x')}, 7, width};
                ASSERT_EQ(saveRecord(stream, kind, saved), errors::none);
                ASSERT_EQ(saveMark(stream, 6), errors::none);
                ASSERT_EQ(stream.rewind(), errors::none);
                Outer loaded{{}, 0, width};
                ASSERT_EQ(loadRecord(stream, kind, loaded), errors::none);
                EXPECT_EQ(loaded.inner.name, saved.inner.name);
                EXPECT_EQ(loaded.number, 7);
                EXPECT_EQ(loadMark(stream, 6), errors::none);
            }
        }
    }
}

TEST(RecordFields, AreSavedAndLoadedInASection) {
    for (const bool enciphered : {false, true}) {
        TestDocument writer;
        if (enciphered) writer.key = CipherBlock{1, 2, 3};
        Tree tree = bigTree();
        std::unique_ptr<CZFileBase> file = saveTree(tree, writer);
        const Bytes content = static_cast<CZMemoryFile&>(*file).detach();

        const auto load = [&](Tree& loaded, std::optional<CipherBlock> key) {
            auto copy = std::make_unique<CZMemoryFile>();
            copy->attach(content, 1024);
            TestDocument reader;
            reader.key = key;
            const ErrorNumber error = loadTree(loaded, std::move(copy), reader);
            EXPECT_EQ(reader.format.headerVersion, enciphered ? 1 : 0);
            return error;
        };
        Tree loaded;
        // An older reader skips the record and the field that it doesn't know.
        loaded.newer = false;
        ASSERT_EQ(load(loaded, writer.key), errors::none);
        EXPECT_EQ(loaded.kind, tree.kind);
        EXPECT_EQ(loaded.visible, tree.visible);
        EXPECT_EQ(loaded.factor, tree.factor);
        EXPECT_EQ(loaded.place, tree.place);
        EXPECT_EQ(loaded.text, tree.text);
        EXPECT_EQ(loaded.leaves, tree.leaves);
        EXPECT_EQ(loaded.last, tree.last);
        ASSERT_EQ(loaded.owned.size(), 1u);
        EXPECT_EQ(loaded.owned[0]->name, u"owned");
        ASSERT_TRUE(loaded.hasNote);
        EXPECT_EQ(loaded.note->text, u"note");

        if (enciphered) {
            EXPECT_EQ(load(loaded, CipherBlock{1, 2, 4}), errors::invalidRecord);
            EXPECT_EQ(load(loaded, std::nullopt), errors::accessDenied);
        }
    }
}

TEST(RecordFields, KeepTheirDefaultsInOlderRecords) {
    TslvStream stream(std::make_unique<CZMemoryFile>(), version);
    const RecordKind kind{.tag = 5};
    ASSERT_EQ(saveRecord(stream, kind, [](RecordFields& older) { older.spareString(); }), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    Leaf leaf{u"x", 17};
    EXPECT_EQ(loadRecord(stream, kind, leaf), errors::none);
    EXPECT_EQ(leaf, (Leaf{u"", 17}));
}

TEST(RecordFields, DoNotLookForAMissingRecordOutsideTheirOwn) {
    const RecordKind outer{.tag = 5, .width = LengthWidth::four};
    const RecordKind inner{.tag = 6, .width = LengthWidth::four};
    TslvStream stream(std::make_unique<CZMemoryFile>(), version);
    ASSERT_EQ(saveFields(stream,
                         [&](RecordFields& record) {
                             record.record(outer, [](RecordFields&) {});
                             record.record(inner, [](RecordFields&) {});
                             record.mark(7);
                         }),
              errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    Leaf leaf;
    bool present = true;
    const auto withInner = [&](RecordFields& record) { record.optionalRecord(inner, present, leaf); };
    EXPECT_EQ(loadRecord(stream, outer, withInner), errors::none);
    EXPECT_FALSE(present);
    ASSERT_EQ(stream.rewind(), errors::none);
    EXPECT_EQ(loadRecord(stream, outer, [&](RecordFields& record) { record.record(inner, leaf); }),
              errors::recordNotFound);
    const auto rest = [&](RecordFields& record) {
        record.record(inner, [](RecordFields&) {});
        record.mark(7);
        record.optionalRecord(outer, present, leaf);
    };
    EXPECT_EQ(loadFields(stream, rest), errors::none);
    EXPECT_FALSE(present);
}

// Changes each byte of a valid file once and cuts the file off everywhere. Loading must give an error or a
// valid tree, and no complaint from the sanitizers.
TEST(RecordFields, SurviveDamage) {
    for (const bool inSection : {false, true}) {
        TestDocument document;
        Tree tree = bigTree();
        tree.leaves.resize(40);
        std::unique_ptr<CZFileBase> file = saveTree(tree, document, inSection);
        const Bytes good = static_cast<CZMemoryFile&>(*file).detach();
        const auto load = [&](Bytes content) {
            auto damaged = std::make_unique<CZMemoryFile>();
            damaged->attach(std::move(content), 1024);
            Tree loaded;
            return loadTree(loaded, std::move(damaged), document, inSection);
        };
        ASSERT_EQ(load(good), errors::none);
        for (std::size_t place = 0; place < good.size(); ++place) {
            for (const BYTE change : {0x01, 0x80, 0xFF}) {
                Bytes altered = good;
                altered[place] ^= change;
                load(std::move(altered)).ignore();
            }
            EXPECT_NE(load(Bytes(good.begin(), good.begin() + place)), errors::none) << "cut at " << place;
        }
    }
}

}  // namespace
}  // namespace varnock
