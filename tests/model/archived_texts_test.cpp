// Texts in the oldest report files.
#include "foundation/drawing/font_description.h"
#include "support/old_objects.h"
#include "support/placed_objects.h"

namespace varnock {
namespace {

// Writes a report text in the first archive layout, value by value, and checks that it loads into
// an RDTextContent. The fixture nests an element and a tab stop in a paragraph, stores them in a
// memory file, rewinds it and loads the result. Loading takes two steps: loadArchive reads the
// stored values, and finishArchive then applies settings of the report, so these must be set
// before the second step.
void writeFont(CArchive& out) {
    for (const WORD version : {firstArchiveVersion, firstArchiveVersion}) out.writeValue(version);
    out.writeString(u"Arial");
    out.writeString(u"");
    for (const BYTE value : {BYTE{0}, BYTE{0}}) out.writeValue(value);
    for (const DWORD value : {0u, 240u, fontGroup::all, fontGroup::italic | fontGroup::weight, 0x55u}) {
        out.writeValue(value);
    }
    out.writeValue(firstArchiveVersion);
    out.WriteObject(nullptr);
}

class ArchivedTexts : public PlacedObjects {
protected:
    ErrorNumber load(RDTextContent& content, WORD paragraphVersion) {
        CZMemoryFile file;
        CArchive out(file.getFile(), CArchive::Mode::store);
        const OldObject element("RDTextElement", [](CArchive& archive) {
            archive.writeValue(firstArchiveVersion);
            archive.WriteObject(nullptr);
            writeFont(archive);
            archive.writeValue(firstArchiveVersion);
            archive.writeString(u"old\r\ntext\n");
        });
        const OldObject tabStop("RDTabStop", [](CArchive& archive) {
            archive.writeValue(firstArchiveVersion);
            archive.WriteObject(nullptr);
            archive.writeValue(LONG{700});
            archive.writeValue(WORD{3});
        });
        // The callback captures by reference, so the element and the tab stop are declared first
        // and outlive it. Each list is a count followed by its objects, so a second element would
        // need DWORD{2} in front.
        const OldObject paragraph("RDParagraph", [&](CArchive& archive) {
            archive.writeValue(paragraphVersion);
            archive.WriteObject(nullptr);
            archive.writeValue(DWORD{1});
            archive.WriteObject(&element);
            for (const LONG indent : {100, 200, -50}) archive.writeValue(indent);
            archive.writeValue(DWORD{1});
            archive.WriteObject(&tabStop);
            archive.writeValue(WORD{0});
        });
        out.writeValue(DWORD{1});
        out.WriteObject(&paragraph);
        out.close();
        // Both archives share one file position, so storing must be closed and the file rewound
        // before the loading archive is made.
        EXPECT_EQ(file.seekToBegin(), errors::none);
        CArchive in(file.getFile(), CArchive::Mode::load);
        return content.loadArchive(in);
    }
};

TEST_F(ArchivedTexts, GetTheirFontsFromTheReport) {
    RDTextContent content;
    ASSERT_EQ(load(content, firstArchiveVersion), errors::none);
    report().use70TextCompatibility = true;
    report().multiplyFontSize = 90;
    content.finishArchive(report());
    ASSERT_EQ(content.paragraphs().size(), 1u);
    // The line break inside the text comes back as one space, and the one at the end disappears.
    EXPECT_EQ(content.getText(), u"old text");
    const RDParagraph& paragraph = *content.paragraphs().front();
    EXPECT_EQ(paragraph.getReportDefinition(), &report());
    EXPECT_EQ(paragraph.format.alignment(), QVAlignment::left);
    EXPECT_EQ(paragraph.format.leftIndent, 100);
    EXPECT_EQ(paragraph.format.rightIndent, 200);
    EXPECT_EQ(paragraph.format.firstLineIndent, -50);
    ASSERT_EQ(paragraph.format.tabStops().size(), 1u);
    EXPECT_EQ(paragraph.format.tabStops()[0].alignment, RDTabStop::right);
    const RDParagraphElement& element = *content.firstElement();
    ASSERT_TRUE(element.font());
    // The archived size of 240 times 90 percent is 216.
    EXPECT_EQ(element.font()->size(), 216);
    EXPECT_EQ(element.font()->weight(), boldWeight);
    EXPECT_TRUE(element.font()->italic());
    EXPECT_EQ(element.colour(), 0x55u);

    RDTextContent refused;
    // Only the paragraph carries the higher version, so one unknown version among the nested
    // objects is enough to refuse the text.
    EXPECT_EQ(load(refused, firstArchiveVersion + 1), errors::wrongVersion);
}

}  // namespace
}  // namespace varnock
