// Subreports and pictures of the oldest report files.
#include <functional>

#include "model/objects/blob_field_object.h"
#include "model/objects/ole_object.h"
#include "model/objects/subreport_object.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

constexpr WORD firstVersion = 1280;

// Writes an object of another class as the oldest versions did.
class OldObject : public CObject {
public:
    OldObject(const CRuntimeClass& record, std::function<void(CArchive&)> write)
        : record_(record), write_(std::move(write)) {}
    const CRuntimeClass& GetRuntimeClass() const noexcept override { return record_; }
    void Serialize(CArchive& archive) override { write_(archive); }

private:
    const CRuntimeClass& record_;
    std::function<void(CArchive&)> write_;
};

void writeNumbers(CArchive& out, std::initializer_list<LONG> numbers) {
    for (const LONG value : numbers) out.writeValue(value);
}

// The part of all objects, without a place and formats.
void writeCommonPart(CArchive& out) {
    out.writeValue(firstVersion);
    out.WriteObject(nullptr);
    writeNumbers(out, {0, 0, 1440, -720, 0, 0, 0, 0});
    out.WriteObject(nullptr);
    out.WriteObject(nullptr);
}

void writeCrop(CArchive& out) {
    out.writeValue(firstVersion);
    out.writeValue(firstVersion);
    writeNumbers(out, {1, 2, 3, 4, 500, 600});
}

ErrorNumber load(RDReportObject& object, const std::function<void(CArchive&)>& write) {
    CZMemoryFile file;
    CArchive out(file.getFile(), CArchive::Mode::store);
    writeCommonPart(out);
    write(out);
    out.close();
    EXPECT_EQ(file.seekToBegin(), errors::none);
    CArchive in(file.getFile(), CArchive::Mode::load);
    return object.loadArchive(in);
}

TEST(ArchivedObjects, SubreportsGainedFormulasWithTime) {
    OldObject font(RDFontColour::runtimeClass, [](CArchive& out) {
        out.writeValue(firstVersion);
        out.writeValue(firstVersion);
        out.writeString(u"Liberation Sans");
        out.writeString(u"");
        out.writeValue(WORD{0});
        writeNumbers(out, {0, 200, 0, 0, 0xFF});
        out.writeValue(firstVersion);
        out.WriteObject(nullptr);
    });
    OldObject links(RDSubreportPromptingVarLinkObject::runtimeClass, [](CArchive& out) {
        out.writeValue(firstVersion);
        writeNumbers(out, {0});
        out.writeValue(firstVersion);
    });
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
        if (one.error) continue;
        EXPECT_EQ(object.subreportNumber(), 7u);
        EXPECT_EQ(object.isOnDemandSubreport(), one.isOnDemand);
        EXPECT_TRUE(object.links());
        EXPECT_EQ(object.getHeight(), 720);
    }
}

TEST(ArchivedObjects, PicturesHaveTheirCrop) {
    RDBlobFieldObject field;
    ASSERT_EQ(load(field,
                   [](CArchive& out) {
                       writeCrop(out);
                       out.writeValue(firstVersion);
                       out.WriteObject(nullptr);
                       writeNumbers(out, {2880, 1440, 12});
                   }),
              errors::none);
    EXPECT_EQ(field.crop().bottom, 4);
    EXPECT_EQ(field.crop().verticalScale, 600);
    EXPECT_EQ(field.blobNumber(), 12u);

    RDOleObject picture;
    const auto writePicture = [](WORD version) {
        return [version](CArchive& out) {
            writeCrop(out);
            out.writeValue(version);
            out.WriteObject(nullptr);
        };
    };
    EXPECT_EQ(load(picture, writePicture(firstVersion)), errors::none);
    EXPECT_EQ(load(picture, writePicture(firstVersion + 1)), errors::wrongVersion);
}

}  // namespace
}  // namespace varnock
