/*
 * Drives compound files through IStorage and IStream, on disk, in memory and in temporary files,
 * and mostly compares what they hold with maps from element paths to bytes. The fixture gives a
 * test its own folder and one file name, and its helpers record a failure when a root or child
 * can't be created or opened. An open root can lock others out, and its release ends the elements
 * below it, so the scopes, reset() calls and unnamed temporaries in the tests decide when a file
 * is closed and may be opened again.
 */
#include "platform/storage/storage.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <random>
#include <thread>

#include "platform/objects/exceptions.h"
#include "platform/storage/disk_bytes.h"
#include "platform/storage/read_failures.h"
#include "platform/storage/whole_streams.h"
#include "support/compound_files.h"
#include "support/shell.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

constexpr DWORD newFile = stgm::create | ownReadWrite;
constexpr DWORD transacted = stgm::transacted | ownReadWrite;

// The same size and seed give the same bytes, so an expected value can be made again instead of
// being kept. A seed of 0 acts like 1, by the rule of the standard generator.
std::string someBytes(std::size_t size, unsigned seed = 1) {
    std::minstd_rand numbers(seed);
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(numbers() >> 8);
    return bytes;
}

class Storage : public testing::Test {
protected:
    CountedPtr<IStorage> create(DWORD mode = newFile) {
        CountedPtr<IStorage> root;
        EXPECT_EQ(StgCreateDocfile(path, mode, root.out()), S_OK);
        return root;
    }
    CountedPtr<IStorage> open(DWORD mode = ownReadWrite) {
        CountedPtr<IStorage> root;
        EXPECT_EQ(StgOpenStorage(path, mode, root.out()), S_OK);
        return root;
    }
    // The caller must hold the storage for as long as it uses the child: once the storage above is
    // released, the child answers STG_E_REVERTED.
    CountedPtr<IStorage> child(IStorage& storage, TextView name, DWORD mode, bool isNew = false) {
        CountedPtr<IStorage> made;
        EXPECT_EQ(isNew ? storage.CreateStorage(name, mode, made.out())
                        : storage.OpenStorage(name, mode, made.out()),
                  S_OK);
        return made;
    }

    // Declared before path, which is initialized from it.
    const TempFolder folder;
    const CString path = folder.text("file.rpt");
};

TEST_F(Storage, IsReadAndWrittenByOtherPrograms) {
    const std::string large = someBytes(9'000'000);
    {
        const auto root = create();
        writeStream(*root, u"Contents", large);
        writeStream(*root, u"empty", "");
        // The octal escape ends before the S, so the name starts with the character 5. The single
        // quotes in the command below hand that byte through the shell unchanged. The unnamed
        // child is released at the end of this statement.
        writeStream(*child(*root, u"Subdocument 1", ownReadWrite, true), u"\5Small", "some text");
        for (int number = 0; number < 100; ++number) {
            writeStream(*root, fromUtf8("n" + std::to_string(number)), std::to_string(number));
        }
    }
    const std::string file = folder.path("file.rpt");
    EXPECT_EQ(runShell("gsf cat " + file + " Contents"), large);
    EXPECT_EQ(runShell("gsf cat " + file + " 'Subdocument 1/\5Small'"), "some text");
    EXPECT_EQ(runShell("gsf cat " + file + " empty"), "");
    std::string names;
    std::string texts;
    // Asks for the hundred streams in one command. They are printed in the order of the names, so
    // the output must be 0, 1, 2 and so on up to 99, run together.
    for (int number = 0; number < 100; ++number) {
        names += " n" + std::to_string(number);
        texts += std::to_string(number);
    }
    EXPECT_EQ(runShell("gsf cat " + file + names), texts);

    folder.write("short", "short text");
    folder.write("long", large);
    // Now the other way round: the other program writes the file, and the comparison below also
    // fails if an element turns up that wasn't put in.
    runShell("cd " + folder.path() + " && gsf createole file.rpt short long");
    const auto root = open(ownRead);
    EXPECT_EQ(contentsOf(*root), (Contents{{"short", "short text"}, {"long", large}}));
}

// Makes the same random changes to a file and to a map of strings, which must remain equal.
TEST_F(Storage, HoldsWhatWasWritten) {
    std::minstd_rand numbers(7);
    // Gives a number from 0 to limit - 1, so the limit must not be zero.
    const auto below = [&](std::size_t limit) { return (numbers() >> 4) % limit; };
    // Short streams are kept in pieces of 64 bytes, and a stream of 4096 bytes or more goes to
    // ordinary sectors. Sizes just beside these borders exercise the move from one kind of storage
    // to the other when a stream grows or shrinks.
    constexpr std::size_t sizes[] = {0, 1, 63, 64, 65, 4095, 4096, 4097, 65535, 65537, 300'000};
    Contents expected;
    create();
    for (int round = 0; round < 40; ++round) {
        const bool isTransacted = below(2);
        // A fresh root in each round makes the comparison below test what the previous round left
        // in the file, not what an open root remembers.
        const auto root = open(isTransacted ? transacted : ownReadWrite);
        ASSERT_EQ(contentsOf(*root), expected) << "round " << round;
        for (int change = 0; change < 12; ++change) {
            const std::string name = "stream" + std::to_string(below(15));
            const CString wideName = fromUtf8(name);
            const std::string bytes = someBytes(sizes[below(std::size(sizes))], change);
            CountedPtr<IStream> stream;
            if (const std::size_t kind = below(4); kind == 0) {
                // erase returns how many entries it removed, so the same call updates the map and
                // tells which answer to expect.
                EXPECT_EQ(root->DestroyElement(wideName), expected.erase(name) ? S_OK : STG_E_FILENOTFOUND);
            } else if (kind == 1 || !expected.contains(name)) {
                EXPECT_EQ(writeStream(*root, wideName, bytes), S_OK);
                expected[name] = bytes;
            } else {
                std::string& content = expected[name];
                EXPECT_EQ(root->OpenStream(wideName, ownReadWrite, stream.out()), S_OK);
                // The place can lie up to 4999 bytes behind the end, so SetSize both cuts and
                // extends, and writes can leave a gap. The map fills a gap with zeros, and so must
                // the stream.
                const std::size_t place = below(content.size() + 5000);
                if (kind == 2) {
                    EXPECT_EQ(stream->SetSize(place), S_OK);
                    content.resize(place);
                } else if (!bytes.empty()) {
                    // Empty writes are left out, because the resize of the map's string would
                    // extend it to the place even though nothing is written there.
                    EXPECT_EQ(stream->Seek(static_cast<std::int64_t>(place), SeekOrigin::begin, nullptr),
                              S_OK);
                    EXPECT_EQ(stream->Write(bytes.data(), static_cast<ULONG>(bytes.size()), nullptr), S_OK);
                    // With 100 bytes of content, a write of 64 bytes at 150 gives max(100, 214) =
                    // 214 bytes, of which 50 in the middle are zeros.
                    content.resize(std::max(content.size(), place + bytes.size()));
                    content.replace(place, bytes.size(), bytes);
                }
            }
        }
        ASSERT_EQ(contentsOf(*root), expected) << "round " << round;
        // A transacted root must commit, or the map would be ahead of the file. A direct root
        // commits only by chance, because its changes must arrive without a commit too.
        if (isTransacted || below(2)) {
            EXPECT_EQ(root->Commit(commitDefault), S_OK);
            ASSERT_EQ(contentsOf(*root), expected) << "round " << round;
        }
    }
    // Fifteen streams of 300,000 bytes come to 4,500,000, so the limit has to grow if more names
    // or larger sizes are used.
    EXPECT_LT(folder.read("file.rpt").size(), 6'000'000u)
        << "the file must reuse the space of earlier commits";
}

TEST_F(Storage, KeepsManyElementsInOrder) {
    Contents expected;
    {
        const auto root = create(stgm::transacted | newFile);
        // Keeps the whole chain open, because a storage ends when the one above it is released.
        std::vector<CountedPtr<IStorage>> chain{root};
        std::string name;
        for (int depth = 0; depth < 150; ++depth) {
            chain.push_back(child(*chain.back(), u"inner", ownReadWrite, true));
            // Extends the path by one level and, through operator[], enters it with empty content.
            expected[name += "inner/"];
        }
        for (int number = 0; number < 3000; ++number) {
            // 7919 shares no factor with 3000, so each number from 0 to 2999 comes exactly once,
            // but scattered: 0, 1919, 838 and so on. The names therefore don't arrive in sorted
            // order.
            const std::string text = "s" + std::to_string(number * 7919 % 3000);
            EXPECT_EQ(writeStream(*root, fromUtf8(text), text), S_OK);
            expected[text] = text;
        }
        EXPECT_EQ(root->Commit(commitDefault), S_OK);
    }
    const auto root = open(ownRead);
    EXPECT_EQ(contentsOf(*root), expected);
    std::vector<ElementInfo> elements;
    EXPECT_EQ(root->EnumElements(&elements), S_OK);
    // Shorter names come first, and only names of equal length are compared by their characters:
    // s9, s10, inner, s1000.
    EXPECT_TRUE(std::ranges::is_sorted(elements, [](const ElementInfo& a, const ElementInfo& b) {
        return std::pair(a.name.length(), a.name) < std::pair(b.name.length(), b.name);
    }));
}

TEST_F(Storage, NamesAreToldApartWithoutRegardToCase) {
    const auto root = create();
    ASSERT_EQ(writeStream(*root, u"Contents", "1"), S_OK);
    CountedPtr<IStream> stream;
    CountedPtr<IStorage> storage;
    EXPECT_EQ(root->CreateStream(u"CONTENTS", ownReadWrite, stream.out()), STG_E_FILEALREADYEXISTS);
    EXPECT_EQ(contentOf(*root, u"cONTENTS"), "1");
    // The name exists but belongs to a stream, so a search for a storage must not find it.
    EXPECT_EQ(root->OpenStorage(u"Contents", ownRead, storage.out()), STG_E_FILENOTFOUND);
    // An empty name, one with a slash, and one of 32 characters. The name of 31 characters below
    // is the longest that is accepted.
    for (const TextView name :
         {TextView(u""), TextView(u"a/b"), TextView(u"12345678901234567890123456789012")}) {
        EXPECT_EQ(root->CreateStream(name, ownReadWrite, stream.out()), STG_E_INVALIDNAME) << narrow(name);
    }
    EXPECT_EQ(writeStream(*root, u"1234567890123456789012345678901", "31"), S_OK);

    // The new name differs only in case and so collides with nothing but the element itself. The
    // next call is refused because its target belongs to another element.
    EXPECT_EQ(root->RenameElement(u"contents", u"CONTENTS"), S_OK);
    EXPECT_EQ(root->RenameElement(u"Contents", u"1234567890123456789012345678901"), STG_E_ACCESSDENIED);
    EXPECT_EQ(root->RenameElement(u"Contents", u"Other"), S_OK);
    EXPECT_EQ(contentOf(*root, u"Other"), "1");
}

TEST_F(Storage, AnElementIsOpenOnceAndEndsWithItsStorage) {
    auto root = create();
    auto inner = child(*root, u"inner", ownReadWrite, true);
    CountedPtr<IStorage> second;
    EXPECT_EQ(root->OpenStorage(u"inner", ownRead, second.out()), STG_E_ACCESSDENIED);
    CountedPtr<IStream> stream;
    ASSERT_EQ(inner->CreateStream(u"text", ownReadWrite, stream.out()), S_OK);
    CountedPtr<IStream> other;
    EXPECT_EQ(inner->OpenStream(u"text", ownRead, other.out()), STG_E_ACCESSDENIED);

    ASSERT_EQ(stream->Write("abc", 3, nullptr), S_OK);
    // The clone takes over the position, 3, but then moves on its own and outlives the original.
    // One step back leads to 2, where the c is.
    ASSERT_EQ(stream->Clone(other.out()), S_OK);
    stream.reset();
    EXPECT_EQ(other->Seek(-1, SeekOrigin::current, nullptr), S_OK);
    char character = 0;
    EXPECT_EQ(other->Read(&character, 1, nullptr), S_OK);
    EXPECT_EQ(character, 'c');

    // An element can be destroyed while it's open. Whatever was opened in it stays a valid object,
    // but answers STG_E_REVERTED from then on.
    EXPECT_EQ(root->DestroyElement(u"inner"), S_OK);
    EXPECT_EQ(other->Write("x", 1, nullptr), STG_E_REVERTED);
    EXPECT_EQ(inner->Commit(commitDefault), STG_E_REVERTED);
    // The name is free again at once, even though the clone from the destroyed storage still
    // exists.
    inner = child(*root, u"inner", ownReadWrite, true);
    root.reset();
    EXPECT_EQ(inner->DestroyElement(u"text"), STG_E_REVERTED);
}

TEST_F(Storage, TransactionsPublishToTheStorageAbove) {
    const auto root = create(stgm::create | stgm::transacted | stgm::readWrite | stgm::shareDenyWrite);
    // A transacted root makes no file until its first commit.
    EXPECT_FALSE(std::filesystem::exists(folder.path("file.rpt")));
    auto middle = child(*root, u"middle", transacted, true);
    auto inner = child(*middle, u"inner", transacted, true);
    const std::string large = someBytes(100'000);
    ASSERT_EQ(writeStream(*inner, u"text", large), S_OK);
    const Contents none{{"middle/", {}}};
    const Contents all{{"middle/", {}}, {"middle/inner/", {}}, {"middle/inner/text", large}};

    // This publishes only to middle, which is then released without a commit of its own, so the
    // text never reaches the root. Middle itself remains, because it was created directly in the
    // root's transaction.
    ASSERT_EQ(inner->Commit(commitDefault), S_OK);
    ASSERT_EQ(writeStream(*inner, u"text", "never committed"), S_OK);
    inner.reset();
    middle.reset();
    EXPECT_EQ(contentsOf(*root), none) << "changes must be lost without a commit";

    middle = child(*root, u"middle", transacted);
    // This time inner isn't transacted, so its writes go straight into middle's transaction and
    // need no commit of their own.
    inner = child(*middle, u"inner", ownReadWrite, true);
    ASSERT_EQ(writeStream(*inner, u"text", large), S_OK);
    ASSERT_EQ(middle->Commit(commitDefault), S_OK);
    ASSERT_EQ(root->Commit(commitDefault), S_OK);
    ASSERT_EQ(writeStream(*inner, u"text", "reverted"), S_OK);
    // Takes middle back to its last commit, with the large text, and ends the storage that was
    // opened below it.
    ASSERT_EQ(middle->Revert(), S_OK);
    EXPECT_EQ(inner->DestroyElement(u"text"), STG_E_REVERTED);
    inner.reset();
    middle.reset();
    EXPECT_EQ(contentsOf(*root), all);

    ASSERT_EQ(root->DestroyElement(u"middle"), S_OK);
    // The removal exists only in the root's transaction, so another opener still finds the whole
    // tree in the file.
    EXPECT_EQ(contentsOf(*open(stgm::read | stgm::shareDenyNone | stgm::transacted)), all);
    ASSERT_EQ(root->Revert(), S_OK);
    EXPECT_EQ(contentsOf(*root), all);
}

TEST_F(Storage, FilesKeepTheirPermissionsEvenWhenSomebodyRemovesThem) {
    const std::filesystem::path file = folder.path("file.rpt");
    const auto permissions = [&] { return std::filesystem::status(file).permissions(); };
    // The unnamed root is released at the end of the statement, so the transacted open below isn't
    // locked out.
    create()->Commit(commitDefault);
    std::filesystem::permissions(file, std::filesystem::perms(0640));
    const auto root = open(transacted);
    for (const bool isRemoved : {false, true}) {
        // In the second pass there is no file left to copy the permissions from, so the root must
        // remember them from before.
        if (isRemoved) std::filesystem::remove(file);
        writeStream(*root, isRemoved ? u"Second" : u"First", "text");
        ASSERT_EQ(root->Commit(commitDefault), S_OK);
        EXPECT_EQ(permissions(), std::filesystem::perms(0640));
    }
}

TEST_F(Storage, ReadersMayChangeTheirTransactionOnly) {
    writeStream(*create(), u"text", "old");
    const auto reader = open(stgm::read | stgm::shareDenyNone | stgm::transacted);
    // The transaction takes changes even though the file was opened for reading. Only the commit
    // is refused, whereas without a transaction the write itself fails.
    EXPECT_EQ(writeStream(*reader, u"text", "new"), S_OK);
    EXPECT_EQ(contentOf(*reader, u"text"), "new");
    EXPECT_EQ(reader->Commit(commitDefault), STG_E_ACCESSDENIED);
    EXPECT_EQ(writeStream(*open(stgm::read | stgm::shareDenyNone), u"text", "new"), STG_E_ACCESSDENIED);
    EXPECT_EQ(contentOf(*open(stgm::read | stgm::shareDenyNone), u"text"), "old");
}

TEST_F(Storage, OpenersKeepToEachOthersShareModes) {
    writeStream(*create(), u"text", "1");
    constexpr DWORD writer = stgm::readWrite | stgm::shareDenyWrite | stgm::transacted;
    auto first = open(writer);
    CountedPtr<IStorage> second;
    EXPECT_EQ(StgOpenStorage(path, writer, second.out()), STG_E_LOCKVIOLATION);
    EXPECT_EQ(StgCreateDocfile(path, newFile, second.out()), STG_E_LOCKVIOLATION);
    EXPECT_EQ(StgOpenStorage(path, ownRead, second.out()), STG_E_LOCKVIOLATION);

    // A reader still sees the state that it opened, and the writer keeps its lock even though its commit has
    // replaced the file.
    const auto reader = open(stgm::read | stgm::shareDenyNone);
    writeStream(*first, u"text", "2");
    ASSERT_EQ(first->Commit(commitDefault), S_OK);
    EXPECT_EQ(contentOf(*reader, u"text"), "1");
    EXPECT_EQ(StgOpenStorage(path, writer, second.out()), STG_E_LOCKVIOLATION);
    // Only the release of the writer frees the file for the next one.
    first.reset();
    EXPECT_EQ(contentOf(*open(writer), u"text"), "2");

    const auto early = open(stgm::readWrite | stgm::shareDenyNone | stgm::transacted);
    // This root is released at the end of the statement, and its change has reached the file
    // behind the back of the older transaction. That one must then refuse to overwrite it.
    writeStream(*open(stgm::readWrite | stgm::shareDenyNone), u"text", "3");
    writeStream(*early, u"text", "4");
    EXPECT_EQ(early->Commit(commitOnlyIfCurrent), STG_E_NOTCURRENT);
    EXPECT_EQ(contentOf(*open(ownRead | stgm::shareDenyNone), u"text"), "3");
}

// Two writers can create the same file as long as it doesn't exist. The second commit waits until the first
// writer has closed the file.
TEST_F(Storage, TwoWritersThatCreateTheSameFileTakeTurns) {
    constexpr DWORD saving = stgm::create | stgm::readWrite | stgm::shareDenyWrite | stgm::transacted;
    const auto later = create(saving);
    auto first = create(saving);
    ASSERT_EQ(first->Commit(commitDefault), S_OK);
    // Declared after first, so it's destroyed, and thereby joined, before the pointer that it
    // refers to goes away.
    const std::jthread ending([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        first.reset();
    });
    writeStream(*later, u"text", "later");
    EXPECT_EQ(later->Commit(commitOnlyIfCurrent), S_OK);
    EXPECT_EQ(contentOf(*open(stgm::read | stgm::shareDenyNone), u"text"), "later");
}

TEST_F(Storage, ANewFileReplacesOneThatWasCreatedMeanwhile) {
    create();
    constexpr DWORD saving = stgm::create | stgm::readWrite | stgm::shareDenyNone | stgm::transacted;
    const auto first = create(saving), second = create(saving);
    EXPECT_EQ(first->Commit(commitOnlyIfCurrent), S_OK);
    // A root made with stgm::create doesn't count as outdated on its first commit, although the
    // file has changed since. After that commit it's bound to what it wrote, so the last commit
    // below fails because the second root has replaced the file.
    EXPECT_EQ(second->Commit(commitOnlyIfCurrent), S_OK);
    writeStream(*first, u"text", "first");
    EXPECT_EQ(first->Commit(commitOnlyIfCurrent), STG_E_NOTCURRENT);
}

TEST_F(Storage, AnswersWhyAFileCannotBeOpened) {
    folder.write("plain", "plain bytes");
    std::filesystem::create_directory(folder.path("folder"));
    create();
    struct Case {
        const char* name;
        HRESULT isStorage;
        HRESULT opened;
        HRESULT created;
    };
    // The order matters: the case of the missing file ends by creating it, so the next path leads
    // through a plain file instead of a folder.
    const Case cases[]{
        {"file.rpt", S_OK, S_OK, STG_E_FILEALREADYEXISTS},
        {"plain", S_FALSE, STG_E_INVALIDHEADER, STG_E_FILEALREADYEXISTS},
        {"missing", STG_E_FILENOTFOUND, STG_E_FILENOTFOUND, S_OK},
        {"missing/file", STG_E_PATHNOTFOUND, STG_E_PATHNOTFOUND, STG_E_PATHNOTFOUND},
        {"folder", STG_E_ACCESSDENIED, STG_E_ACCESSDENIED, STG_E_ACCESSDENIED},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const CString name = folder.text(c.name);
        CountedPtr<IStorage> storage;
        EXPECT_EQ(StgIsStorageFile(name), c.isStorage);
        EXPECT_EQ(StgOpenStorage(name, ownReadWrite, storage.out()), c.opened);
        // Closes the file first, so that a refused creation is due to the file's existence and not
        // to a lock held by this test.
        storage.reset();
        EXPECT_EQ(StgCreateDocfile(name, ownReadWrite, storage.out()), c.created);
    }
}

TEST_F(Storage, AnUnreadableFileIsNotTakenForAnotherFormat) {
    // The file can be opened, but reading at its start fails. S_FALSE would count as success here,
    // so the answer has to be a real error.
    EXPECT_TRUE(failed(StgIsStorageFile(u"/proc/self/mem")));
}

TEST_F(Storage, TellsADamagedStreamFromAFailureOfTheDisk) {
    const Contents expected{{"small", "text"}, {"large", someBytes(9000)}, {"damaged", someBytes(9000)}};
    {
        const auto root = create();
        for (const auto& [name, content] : expected) writeStream(*root, fromUtf8(name), content);
    }
    std::string bytes = folder.read("file.rpt");
    constexpr std::size_t firstSectorInEntry = 116;
    // The entry starts with its name in UTF-16, so the match plus 116 is where the first sector
    // number lies. Its three low bytes become 0x00FFFFFF, far beyond the end of so small a file.
    // The length 6 is needed because the text contains zeros.
    bytes.replace(bytes.find(std::string("d\0a\0m\0", 6)) + firstSectorInEntry, 3, "\xFF\xFF\xFF");
    folder.write("file.rpt", bytes);

    const int file = ::open(folder.path("file.rpt").c_str(), O_RDONLY);
    // The duplicate keeps the real file reachable, while reads from a directory fail. Exchanging
    // the two under one descriptor number makes the disk fail and recover without the storage
    // being told.
    const int readable = ::dup(file), unreadable = ::open("/", O_RDONLY);
    const CountedPtr<ILockBytes> disk(new DiskBytes(file));
    CountedPtr<IStorage> root;
    ASSERT_EQ(StgOpenStorageOnILockBytes(disk.get(), ownRead, root.out()), S_OK);
    ::dup2(unreadable, file);
    // The two streams are stored in different ways, short and long, so both ways of reading meet
    // the failure.
    for (const TextView name : {u"small", u"large"}) {
        EXPECT_THROW(readElement(*root, name), COleException);
        EXPECT_EQ(takeReadFailure(root.get()), STG_E_READFAULT);
    }
    ::dup2(readable, file);
    for (const auto& [name, content] : expected) {
        const std::vector<BYTE> read = readElement(*root, fromUtf8(name));
        // With the disk back, the damaged stream reads as empty and the others are whole again.
        EXPECT_EQ(std::string(read.begin(), read.end()), name == "damaged" ? "" : content) << name;
    }
    // Damage doesn't count as a failure of the disk, and the earlier failures were handed out once
    // and not kept.
    EXPECT_EQ(takeReadFailure(root.get()), S_OK);
    ::close(readable);
    ::close(unreadable);
}

TEST_F(Storage, ConvertsAnotherFileWithTheFirstCommit) {
    const std::string bytes = someBytes(10'000);
    folder.write("file.rpt", bytes);
    constexpr DWORD mode = stgm::convert | transacted;
    CountedPtr<IStorage> root;
    ASSERT_EQ(StgCreateDocfile(path, mode, root.out()), STG_S_CONVERTED);
    EXPECT_EQ(contentOf(*root, u"Contents"), bytes);
    // Released without a commit, so the original bytes must still be in place.
    root.reset();
    EXPECT_EQ(folder.read("file.rpt"), bytes);

    ASSERT_EQ(StgCreateDocfile(path, mode, root.out()), STG_S_CONVERTED);
    ASSERT_EQ(root->Commit(commitDefault), S_OK);
    root.reset();
    EXPECT_EQ(contentsOf(*open()), (Contents{{"Contents", bytes}}));
    // The file is a storage by now, so there's nothing left to convert, and without stgm::create
    // it isn't replaced.
    EXPECT_EQ(StgCreateDocfile(path, mode, root.out()), STG_E_FILEALREADYEXISTS);
}

TEST_F(Storage, LivesInMemoryAndInTemporaryFiles) {
    const CountedPtr<ILockBytes> bytes = createMemoryLockBytes();
    const Contents expected{{"inner/", {}}, {"inner/large", someBytes(100'000)}, {"inner/small", "text"}};
    CountedPtr<IStorage> root;
    ASSERT_EQ(StgCreateDocfileOnILockBytes(bytes.get(), newFile, root.out()), S_OK);
    {
        const auto inner = child(*root, u"inner", ownReadWrite, true);
        writeStream(*inner, u"large", expected.at("inner/large"));
        writeStream(*inner, u"small", "text");
    }
    // Opens the same bytes again, so that the comparison sees what was stored in them.
    ASSERT_EQ(StgOpenStorageOnILockBytes(bytes.get(), ownRead, root.out()), S_OK);
    EXPECT_EQ(contentsOf(*root), expected);

    CountedPtr<IStorage> temporary;
    ASSERT_EQ(StgCreateDocfile({}, ownReadWrite, temporary.out()), S_OK);
    ASSERT_EQ(root->CopyTo(temporary.get()), S_OK);
    // Copies a storage into its own child, which must not go on forever. The child already exists
    // when the copying starts, so the result also has an empty copy inside the copy.
    ASSERT_EQ(temporary->CopyTo(child(*temporary, u"copy", ownReadWrite, true).get()), S_OK);
    Contents twice = expected;
    twice["copy/"];
    for (const auto& [name, content] : expected) twice["copy/" + name] = content;
    twice["copy/copy/"];
    EXPECT_EQ(contentsOf(*temporary), twice);
}

}  // namespace
}  // namespace varnock
