// Subreports and pictures in the oldest report files.
#include "model/objects/blob_field_object.h"
#include "model/objects/ole_object.h"
#include "model/objects/subreport_object.h"
#include "support/old_objects.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

// Loads the old form of subreports, picture fields and OLE objects into objects that the tests
// create themselves. `load` writes the part common to all report objects, then the fields of the
// tested class, and returns the error of loadArchive. The tests check the fields that were read
// and the versions at which reading changes or is refused.
void writeCrop(CArchive& out) {
    out.writeValue(firstArchiveVersion);
    out.writeValue(firstArchiveVersion);
    writeNumbers(out, {1, 2, 3, 4, 500, 600});
}

// The object reads its own body directly, so the archive contains no class name for it, unlike the
// fonts and links inside. The caller keeps the object and can examine it afterwards.
ErrorNumber load(RDReportObject& object, const std::function<void(CArchive&)>& write) {
    OldArchive archive([&](CArchive& out) {
        writeReportObjectPart(out);
        write(out);
    });
    return object.loadArchive(archive.in());
}

TEST(ArchivedObjects, SubreportsHaveMoreFieldsInLaterVersions) {
    OldObject font("RDFontColour", [](CArchive& out) {
        out.writeValue(firstArchiveVersion);
        out.writeValue(firstArchiveVersion);
        out.writeString(u"Liberation Sans");
        out.writeString(u"");
        out.writeValue(WORD{0});
        writeNumbers(out, {0, 200, 0, 0, 0xFF});
        out.writeValue(firstArchiveVersion);
        out.WriteObject(nullptr);
    });
    // A list with one link, which is missing.
    OldObject links("RDSubreportPromptingVarLinkObject", [](CArchive& out) {
        // The count is 1 although the link is null, so the reader must leave out the missing link
        // and not keep a null entry.
        out.writeValue(firstArchiveVersion);
        writeNumbers(out, {1});
        out.WriteObject(nullptr);
        out.writeValue(firstArchiveVersion);
    });
    // The same fields are written for each version. Version 1280 has no on-demand field yet, so
    // the 1 written for it has no effect there, while 1281 and 1537 read it. Version 1538 is one
    // too new.
    const struct {
        WORD version;
        bool isOnDemand;
        ErrorNumber error;
    } cases[] = {{1280, false, {}}, {1281, true, {}}, {1537, true, {}}, {1538, false, errors::wrongVersion}};
    for (const auto& one : cases) {
        RDSubreportObject object;
        EXPECT_EQ(load(object,
                       [&](CArchive& out) {
                           out.writeValue(one.version);
                           writeNumbers(out, {7});
                           out.WriteObject(&font);
                           out.WriteObject(&links);
                           out.writeValue(WORD{1});
                           out.WriteObject(nullptr);
                           out.WriteObject(nullptr);
                       }),
                  one.error)
            << one.version;
        // After an error the fields may not have been read, so they aren't checked.
        if (one.error) continue;
        EXPECT_EQ(object.subreportNumber(), 7u);
        EXPECT_EQ(object.isOnDemandSubreport(), one.isOnDemand);
        ASSERT_TRUE(object.links());
        EXPECT_TRUE(object.links()->links().empty());
        EXPECT_EQ(object.getHeight(), 720);
    }
}

TEST(ArchivedObjects, PicturesHaveTheirCrop) {
    RDBlobFieldObject field;
    ASSERT_EQ(load(field,
                   [](CArchive& out) {
                       writeCrop(out);
                       out.writeValue(firstArchiveVersion);
                       out.WriteObject(nullptr);
                       writeNumbers(out, {2880, 1440, 12});
                   }),
              errors::none);
    // Bottom is the fourth number of the crop and the vertical scale the sixth. A skipped or
    // swapped number would show in them.
    EXPECT_EQ(field.crop().bottom, 4);
    EXPECT_EQ(field.crop().verticalScale, 600);
    EXPECT_EQ(field.blobNumber(), 12u);

    RDOleObject picture;
    const auto writePicture = [](WORD version) {
        // The version is captured by value, because the returned function runs after writePicture
        // has ended.
        return [version](CArchive& out) {
            writeCrop(out);
            out.writeValue(version);
            out.WriteObject(nullptr);
        };
    };
    EXPECT_EQ(load(picture, writePicture(firstArchiveVersion)), errors::none);
    EXPECT_EQ(load(picture, writePicture(firstArchiveVersion + 1)), errors::wrongVersion);
}

}  // namespace
}  // namespace varnock
