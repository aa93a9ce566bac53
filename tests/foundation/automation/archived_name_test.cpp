#include <gtest/gtest.h>

#include "foundation/archives/side_archives.h"
#include "foundation/automation/sections.h"
#include "support/text.h"

namespace varnock {
namespace {

constexpr DWORD writable = CFile::modeCreate | CFile::modeReadWrite | CFile::shareExclusive;

// A compound file in memory with an archive and the streams beside it.
class ArchiveStreams : public SideStreams {
public:
    ArchiveStreams() {
        EXPECT_EQ(StgCreateDocfileOnILockBytes(createMemoryLockBytes().get(), writable, storage_.out()),
                  S_OK);
        EXPECT_FALSE(contents.createStream(*storage_, u"Contents", writable));
    }

    bool acceptsSchema(WORD) const override { return acceptsNames; }
    std::unique_ptr<CZOleStreamFile> openBinaryData(DWORD, DWORD mode, TextView prefix, IStorage*) override {
        auto file = std::make_unique<CZOleStreamFile>();
        const ErrorNumber error = mode & CFile::modeCreate ? file->createStream(*storage_, prefix, mode)
                                                           : file->openStream(*storage_, prefix, mode);
        return error ? nullptr : std::move(file);
    }

    ErrorNumber pass(Section& section, CArchive::Mode mode) {
        CZObjectArchive archive(contents, mode, this);
        const ErrorNumber error = section.loadArchive(archive);
        archive.close();
        return error;
    }

    bool acceptsNames = true;
    CZOleStreamFile contents;

private:
    CountedPtr<IStorage> storage_;
};

TEST(ArchivedName, isStoredBesideTheArchiveOfTheObject) {
    bool documentLives = false;
    SectionsDocument document(documentLives);
    ArchiveStreams streams;
    Section& stored = document.addSection();
    EXPECT_TRUE(stored.setName(u"Totals"));
    stored.setIndex(7);
    EXPECT_EQ(streams.pass(stored, CArchive::Mode::store), errors::none);
    document.sections.clear();

    Section& loaded = document.addSection();
    EXPECT_EQ(streams.pass(loaded, CArchive::Mode::load), errors::none);
    EXPECT_EQ(loaded.storedName(), u"Totals");
    EXPECT_EQ(loaded.index(), 7);
    EXPECT_EQ(document.findNamedObject(u"totals"), &loaded);

    // An older file contains no names, so the section gets a new one.
    streams.acceptsNames = false;
    Section& nameless = document.addSection();
    EXPECT_EQ(streams.pass(nameless, CArchive::Mode::load), errors::none);
    EXPECT_EQ(nameless.getName(), u"Section1");

    CZObjectArchive alone(streams.contents, CArchive::Mode::store);
    EXPECT_EQ(loaded.loadArchive(alone), errors::memoryFull);
}

}  // namespace
}  // namespace varnock
