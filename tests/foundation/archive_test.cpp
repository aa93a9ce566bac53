/*
 * Stores and loads object graphs in the archive format, mostly from bytes put together by hand, so
 * that damaged and hostile input can be tried as well. Small functions build the bytes, the
 * fixture loads them through a short buffer, and ArchivedNode reads itself field by field, calling
 * back into the archive for its child. The archive numbers the classes and objects it meets and
 * keeps each object until somebody owns it. Failures appear as exceptions from the archive itself
 * and as error numbers from the calls that wrap it.
 */
#include "platform/objects/archive.h"

#include <gtest/gtest.h>

#include "foundation/archives/archive_fields.h"
#include "foundation/automation/com_object.h"
#include "foundation/errors/error_chain.h"
#include "platform/files/memory_file.h"
#include "support/text.h"

namespace varnock {

// An object of a stored graph. It owns one object, shares a second one with others, and points to a third.
class ArchivedNode : public CZObject {
    VARNOCK_RUNTIME_CLASS(ArchivedNode)

    ErrorNumber loadArchive(CArchive& archive) override {
        // The fields start with the error of the base class and keep the first one that occurs, so
        // only the end needs a check. The order of the calls is the stored format and can't be
        // changed.
        ArchiveFields fields(archive, CZObject::loadArchive(archive));
        // The argument is the newest version that can be read: 0x0500 and 0x0501 are accepted,
        // 0x0502 gives an error.
        const WORD version = fields.version(0x0501);
        fields.int16(number);
        fields.string(name);
        // This takes ownership, so an object that already has an owner is refused. The reference
        // after it may name any object read so far, even the parent of this one.
        fields.object(child);
        fields.reference(friendly);
        // Version 0x0500 has no flag. Reading one anyway would take two bytes of whatever follows.
        if (version > 0x0500) fields.int16(flag);
        return fields.error();
    }

    LONG number = 0;
    CString name;
    std::unique_ptr<ArchivedNode> child;
    // Not owned. It can point back to the node that owns this one, so deleting through it would
    // delete twice.
    ArchivedNode* friendly = nullptr;
    bool flag = false;
};
VARNOCK_STORED_CLASS_RECORD(ArchivedNode, CZObject)

class ArchivedStranger : public CZObject {
    VARNOCK_RUNTIME_CLASS(ArchivedStranger)
};
VARNOCK_STORED_CLASS_RECORD(ArchivedStranger, CZObject)

namespace {

using Bytes = std::vector<BYTE>;
using Cause = CArchiveException::Cause;

// Joins parts of an archive, which the functions below make.
Bytes operator+(Bytes a, const Bytes& b) {
    // The first part is taken by value, so a caller that moves it in appends in place instead of
    // copying all the bytes.
    a.insert(a.end(), b.begin(), b.end());
    return a;
}
// Low byte first: 0x0501 becomes 01 05.
Bytes word(int value) {
    return {static_cast<BYTE>(value), static_cast<BYTE>(value >> 8)};
}
Bytes newClass(std::string_view name, int schema = 0) {
    // The word 0xFFFF announces a class that hasn't occurred yet. Its schema, the length of its
    // name and the name follow.
    return word(0xFFFF) + word(schema) + word(static_cast<int>(name.size())) +
           Bytes(name.begin(), name.end());
}
// The length has one byte, and 255 would announce a longer form, so this is only for texts of up
// to 254 bytes.
Bytes narrow(std::string_view text) {
    return Bytes{static_cast<BYTE>(text.size())} + Bytes(text.begin(), text.end());
}
// Stands for a null object. It must be defined before the graph, whose initializer uses it.
const Bytes none = word(0);

// An object whose child points back to it. An archive numbers classes and objects together: the class is 1,
// the object 2 and its child 3.
const Bytes graph = newClass("ArchivedNode") + word(0x0501) + word(7) +
                    Bytes{0xFF, 0xFE, 0xFF, 2, 'a', 0, 0xAC, 0x20} + word(0x8001) + word(0x0500) +
                    word(0xFFFE) + narrow("\xC4rger") + none + word(2) + word(3) + word(1);

struct Archive : testing::Test {
    CArchive& load(Bytes bytes) {
        // The old archive still refers to the file, so it has to go before the file gets other
        // bytes.
        archive.reset();
        file.attach(std::move(bytes), 0);
        // The buffer of 128 bytes is small on purpose, so that names and long texts cross its end.
        return *(archive = std::make_unique<CArchive>(file, CArchive::Mode::load, 128));
    }
    ErrorNumber loadNode(Bytes bytes) { return archiveReadObjectSafe(load(std::move(bytes)), node); }

    CMemFile file;
    std::unique_ptr<CArchive> archive;
    std::unique_ptr<ArchivedNode> node;
};

constexpr LONG archiveError(Cause cause) {
    return 14657 + static_cast<LONG>(cause);
}

}  // namespace

TEST_F(Archive, ReadsBackWhatItWrote) {
    // The lengths are chosen for their stored forms: empty, not representable in plain ASCII, too
    // long for one byte, and too long for 16 bits.
    const CString texts[] = {u"", u"short \x20AC", CString(300, u'x'), CString(70000, u'y')};
    const ArchivedStranger stranger;
    CArchive out(file, CArchive::Mode::store, 128);
    for (const CString& text : texts) out.writeString(text);
    // 0xFFFF fits into a word but is also the mark for a longer count, so it needs the long form.
    for (DWORD count : {3u, 0xFFFFu}) out.writeCount(count);
    // The second time only the number of the object is written, which is why reading gives the
    // same pointer twice.
    for (int i = 0; i < 2; ++i) out.WriteObject(&stranger);
    out.writeValue(1.5);
    out.close();

    CArchive& in = load(file.detach());
    for (const CString& text : texts) EXPECT_EQ(in.readString(), text);
    for (DWORD count : {3u, 0xFFFFu}) EXPECT_EQ(in.readCount(), count);
    const CObject* object = in.ReadObject(nullptr);
    EXPECT_TRUE(object->isKindOf(ArchivedStranger::runtimeClass));
    EXPECT_EQ(in.ReadObject(nullptr), object);
    EXPECT_EQ(in.readValue<double>(), 1.5);
    // Everything has been read, so even a single byte is too much. This also shows that no value
    // before it was read too short.
    EXPECT_THROW(in.readValue<BYTE>(), CArchiveException);
}

TEST_F(Archive, ReadsAGraphOfObjects) {
    ASSERT_EQ(loadNode(graph), errors::none);
    EXPECT_EQ(node->number, 7);
    EXPECT_EQ(node->name, u"a\x20AC");
    EXPECT_TRUE(node->flag);
    ASSERT_TRUE(node->child);
    EXPECT_EQ(node->friendly, node->child.get());
    EXPECT_EQ(node->child->number, -2);
    EXPECT_EQ(node->child->name, u"\xC4rger");
    EXPECT_EQ(node->child->friendly, node.get());
    EXPECT_TRUE(archive->takeOrphans().empty());
}

TEST_F(Archive, SkipsUnreadBytes) {
    // The unread bytes have different lengths, so that the name of the class also lies across the end of the
    // buffer.
    for (const std::size_t length : {0, 1, 120, 127, 300}) {
        // Bytes of FF look like the start of a new class, so the search has to go on after many
        // false beginnings.
        Bytes unread(length, 0xFF);
        // The first class name is the wanted one without its last letter, and must not be taken
        // for it.
        CArchive& in = load(unread + newClass("ArchivedStrange") + newClass("ArchivedStranger") + word(7));
        in.skipToFirstOf(ArchivedStranger::runtimeClass);
        EXPECT_TRUE(in.ReadObject(&ArchivedStranger::runtimeClass)) << length;
        EXPECT_EQ(in.readValue<WORD>(), 7);
        EXPECT_THROW(in.skipToFirstOf(ArchivedStranger::runtimeClass), CArchiveException);
    }
}

TEST_F(Archive, RefusesInvalidGraphs) {
    const Bytes start = newClass("ArchivedNode") + word(0x0500) + word(1) + narrow("");
    const Bytes sibling = word(0x8001) + word(0x0500) + word(1) + narrow("");
    struct Case {
        const char* what;
        Bytes bytes;
        LONG error;
    };
    // In the case with two owners the root is 2, its child 3 and the child of that 4. The friend
    // of 3 is a new object, 5, which then claims 4 as its child although 3 already owns it.
    const Case cases[] = {
        {"unknown class", newClass("Nobody"), archiveError(Cause::badClass)},
        {"other schema", newClass("ArchivedNode", 1), archiveError(Cause::badSchema)},
        {"class that is not wanted", newClass("ArchivedStranger"), archiveError(Cause::badClass)},
        {"other version", newClass("ArchivedNode") + word(0x0502), 14598},
        {"end in a value", newClass("ArchivedNode") + word(0x0500) + Bytes{1},
         archiveError(Cause::endOfFile)},
        {"end in a long text",
         newClass("ArchivedNode") + word(0x0500) + word(1) +
             Bytes{0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xF0, 0xFF, 0xFF, 0xFF, 1, 2},
         archiveError(Cause::endOfFile)},
        {"number of nothing", start + word(9), archiveError(Cause::badIndex)},
        {"class as an object", start + word(1), archiveError(Cause::badIndex)},
        {"object as a class", start + word(0x8002), archiveError(Cause::badIndex)},
        {"object that owns itself", start + word(2), archiveError(Cause::badIndex)},
        {"child with two owners", start + sibling + sibling + none + none + sibling + word(4),
         archiveError(Cause::badIndex)},
    };
    for (const Case& each : cases) EXPECT_EQ(loadNode(each.bytes).value(), each.error) << each.what;

    Bytes deep = start;
    // Each of these is the child of the one before. Loading calls itself for every level, so
    // without a limit the stack would run out.
    for (int i = 0; i < 100000; ++i) deep = std::move(deep) + sibling;
    EXPECT_EQ(loadNode(deep).value(), archiveError(Cause::generic))
        << "objects that are nested too deeply must give an error";
}

TEST_F(Archive, ThrowsForErrorsThatWereOnlyReturned) {
    struct Failing : CZCOMObject {
        ErrorNumber serializeArchive(CArchive&) override { return errors::wrongVersion; }
    };
    // An error left by an earlier test could otherwise be the one that is thrown.
    clearCurrentError();
    EXPECT_THROW(Failing().Serialize(load(none)), CException);
}

TEST_F(Archive, EndsAListAtItsFirstError) {
    const Bytes endlessCount = word(0xFFFF) + word(0xFFFF);
    // The count promises far more entries than there are. After one object comes 9, which numbers
    // nothing, and reading must stop there and keep the first entry instead of working through the
    // count.
    const Bytes bytes = endlessCount + newClass("ArchivedStranger") + word(9) + none + none;
    std::vector<std::unique_ptr<ArchivedStranger>> owned;
    ArchiveFields owners(load(bytes));
    owners.objects(owned);
    EXPECT_EQ(owners.error().value(), archiveError(Cause::badIndex));
    EXPECT_EQ(owned.size(), 1u);

    CZTypedPtrArray<ArchivedStranger> used;
    ArchiveFields users(load(bytes));
    users.references(used);
    EXPECT_EQ(users.error().value(), archiveError(Cause::badIndex));
    EXPECT_EQ(used.size(), 1);
}

TEST_F(Archive, SurvivesDamagedFiles) {
    // The last word of the graph is needed for the flag, so every shorter piece must give an
    // error.
    for (std::size_t length = 0; length < graph.size(); ++length) {
        EXPECT_TRUE(loadNode(Bytes(graph.begin(), graph.begin() + length))) << "cut at " << length;
    }
    for (std::size_t at = 0; at < graph.size(); ++at) {
        // The values 0 to 4 turn numbers into null, the class, one of the two objects or the first
        // unused number. The rest hit the marks for lengths and classes.
        for (const int value : {0, 1, 2, 3, 4, 0x7F, 0x80, 0xFE, 0xFF}) {
            Bytes damaged = graph;
            damaged[at] = static_cast<BYTE>(value);
            // Some of the changed graphs are still valid, so the result doesn't matter, only that
            // loading comes to an end.
            loadNode(damaged).ignore();
            archive->takeOrphans();
        }
    }
}

TEST_F(Archive, KeepsObjectsUntilTheyHaveAnOwner) {
    // Two objects of class 1, numbered 2 and 3, and then each of them once more by its number.
    const Bytes bytes = newClass("ArchivedStranger") + word(0x8001) + word(2) + word(3);
    CArchive& in = load(bytes);
    CObject* kept = in.ReadObject(nullptr);
    std::unique_ptr<CObject> taken(in.ReadObject(nullptr));
    // The archive must be told about the new owner, or it would delete the object as well. A
    // second owner of any kind is refused.
    EXPECT_TRUE(in.giveObject(taken.get(), ObjectOwner::one));
    EXPECT_FALSE(in.giveObject(taken.get(), ObjectOwner::counted));
    taken.reset();
    EXPECT_EQ(in.ReadObject(nullptr), kept);
    EXPECT_THROW(in.ReadObject(nullptr), CArchiveException) << "a deleted object can't be read again";
    // Only the object that nobody has taken is left, and it passes to the caller here.
    const auto orphans = in.takeOrphans();
    ASSERT_EQ(orphans.size(), 1u);
    EXPECT_EQ(orphans[0].get(), kept);
}

}  // namespace varnock
