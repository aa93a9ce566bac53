#include "foundation/archives/side_archives.h"

#include <gtest/gtest.h>

#include "foundation/archives/archive_fields.h"
#include "support/text.h"

namespace varnock {

namespace {

constexpr DWORD newStream = CFile::modeCreate | CFile::modeReadWrite | CFile::shareExclusive;

// A document that accepts only the side archive with the number 1282.
class Document : public SideStreams {
public:
    Document() {
        EXPECT_EQ(StgCreateDocfileOnILockBytes(createMemoryLockBytes().get(), newStream, storage.out()),
                  S_OK);
    }
    bool acceptsSchema(WORD id) const override { return id == 1282; }
    std::unique_ptr<CZOleStreamFile> openBinaryData(DWORD number, DWORD mode, TextView prefix,
                                                    IStorage*) override {
        auto stream = std::make_unique<CZOleStreamFile>();
        const CString name = CString(prefix) + (number == 1282 ? u" 1282l" : u" 1292l");
        const ErrorNumber error = mode & CFile::modeCreate ? stream->createStream(*storage, name, mode)
                                                           : stream->openStream(*storage, name, mode);
        return error ? nullptr : std::move(stream);
    }

    CountedPtr<IStorage> storage;
};

}  // namespace

TEST(SideArchives, AreStoredBesideTheirArchive) {
    Document document;
    CZOleStreamFile contents;
    ASSERT_EQ(contents.createStream(*document.storage, u"Contents", newStream), errors::none);
    {
        CZObjectArchive out(contents, CArchive::Mode::store, &document);
        for (const WORD id : {1282, 1292}) {
            CArchive* side = sideArchive(out, id);
            ASSERT_TRUE(side);
            EXPECT_EQ(sideArchive(out, id), side) << "a number must always give the same side archive";
            side->writeValue<WORD>(0x0500);
            side->writeValue(id);
        }
        out.writeValue<WORD>(1);
        out.close();
    }
    std::vector<ElementInfo> elements;
    ASSERT_EQ(document.storage->EnumElements(&elements), S_OK);
    ASSERT_EQ(elements.size(), 3u);
    EXPECT_EQ(elements[1].name, u"Contents KT 1282l");

    ASSERT_EQ(contents.seekToBegin(), errors::none);
    CZObjectArchive in(contents, CArchive::Mode::load, &document);
    ArchiveFields fields(in);
    WORD main = 0, beside = 0, unknown = 7;
    fields.int16(main);
    fields.side(1282, [&](ArchiveFields& more) {
        more.version();
        more.int16(beside);
    });
    fields.side(1292, [&](ArchiveFields& more) { more.int16(unknown); });
    EXPECT_EQ(fields.error(), errors::none);
    EXPECT_EQ(main, 1);
    EXPECT_EQ(beside, 1282);
    EXPECT_EQ(unknown, 7) << "a missing side archive must leave the value unchanged";
    fields.side(1282, [](ArchiveFields& more) { more.skip16(); });
    EXPECT_EQ(fields.error(), 14660) << "an error in a side archive must fail the whole archive";

    CArchive plain(contents.getFile(), CArchive::Mode::load);
    EXPECT_EQ(sideArchive(plain, 1282), nullptr);
}

TEST(SideArchives, LeaveNoErrorBehindWhenTheyAreMissing) {
    Document document;
    CZOleStreamFile contents;
    ASSERT_EQ(contents.createStream(*document.storage, u"Contents", newStream), errors::none);
    CZObjectArchive in(contents, CArchive::Mode::load, &document);
    ArchiveFields fields(in);
    clearCurrentError();
    fields.side(1282, [](ArchiveFields& more) { more.skip16(); });
    EXPECT_EQ(fields.error(), errors::none);
    EXPECT_FALSE(getCurrentError());
}

}  // namespace varnock
