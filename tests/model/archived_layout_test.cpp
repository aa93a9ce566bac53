// Lines and guidelines in the oldest report files.
#include "foundation/archives/archive_values.h"
#include "model/areas/ruler.h"
#include "model/areas/section.h"
#include "model/objects/drawing_object.h"
#include "support/old_objects.h"

namespace varnock {
namespace {

// Writes old archives by hand, in which objects refer to each other in circles, and checks that
// reading restores the links, owners and positions or refuses the file. An OldObject pairs a class
// name with a function that writes its body. These functions reach other objects through captured
// pointers, which are null until every object exists, so the pointers must be set before an
// OldArchive is made. Reading starts at one object and pulls in whatever it refers to. Objects
// that nobody took over are handed out by takeOrphans.
void writeLineEnd(CArchive& out, POINT end) {
    writeWords(out, {firstArchiveVersion});
    out.WriteObject(nullptr);  // no other section, so the line ends in its own
    writeNumbers(out, {end.x, end.y});
    writeWords(out, {1, firstArchiveVersion, 0});
}

TEST(ArchivedLayout, LinesAreAttachedToGuidelines) {
    // The line, its connection and the guideline refer to each other in the file.
    const OldObject* parts[3] = {};
    // The function captures the array and not the address in it, because parts[1] is still null
    // here. It looks the pointer up when the line is written.
    const OldObject line("RDLineObject", [&](CArchive& out) {
        writeReportObjectPart(out, nullptr, {parts[1]});
        writeLineEnd(out, {500, 700});
    });
    const OldObject connection("RDGuidelineConnection", [&](CArchive& out) {
        writeWords(out, {firstArchiveVersion});
        out.WriteObject(parts[0]);
        writeWords(out, {firstArchiveVersion, 1, 2});
        writeNumbers(out, {0, 0});
        writeWords(out, {firstArchiveVersion});
        out.WriteObject(parts[2]);
    });
    const OldObject guideline("RDVerticalGuideline", [&](CArchive& out) {
        writeWords(out, {firstArchiveVersion});
        out.WriteObject(nullptr);
        // The position is followed by the number of connections, so the 1 must match the single
        // object written next.
        writeNumbers(out, {1440, 1});
        out.WriteObject(parts[1]);
        writeWords(out, {firstArchiveVersion});
    });
    parts[0] = &line;
    parts[1] = &connection;
    parts[2] = &guideline;

    OldArchive archive([&](CArchive& out) { out.WriteObject(&line); });
    std::unique_ptr<RDLineObject> read;
    ASSERT_EQ(archiveReadObjectSafe(archive.in(), read), errors::none);
    EXPECT_EQ(read->getHeight(), 720);
    ASSERT_EQ(read->settle(), errors::none);
    EXPECT_EQ(read->endPoint(), (POINT{0, 700}));  // straight down, although the file has a slanted line
    EXPECT_TRUE(read->extendToBottomOfSection);
    ASSERT_EQ(read->connections().size(), 1u);
    EXPECT_EQ(read->connections()[0]->horizontalAnchor(), HorizontalAnchor::right);
    {
        // The guideline was read only because the connection refers to it, and the test takes over
        // just the line. It therefore turns up among the orphans, which must stay alive while the
        // connection is examined.
        const auto others = archive.in().takeOrphans();
        ASSERT_TRUE(read->connections()[0]->guideline());
        EXPECT_EQ(read->connections()[0]->guideline()->position(), 1440);
    }
    // The guideline was destroyed at the end of the block, and the line's connection to it went
    // too. No connection may be left that points to a dead guideline.
    EXPECT_TRUE(read->connections().empty());
}

// Writes the options that areas and sections share. The ten null objects stand for formulas that
// aren't set, and leaving one out would shift everything behind them.
void writeOptions(CArchive& out) {
    writeWords(out, {firstArchiveVersion, firstArchiveVersion, 4, 1, 0, 1, 1, 0, 0, 0, 0, 0, 0, 0});
    writeNumbers(out, {-1});
    writeWords(out, {firstArchiveVersion});
    for (int formula = 0; formula < 10; ++formula) out.WriteObject(nullptr);
}

// Writes the code of an area. The area and its sections write the same words, and each section
// adds its own index.
void writeAreaCode(CArchive& out) {
    writeWords(out, {firstArchiveVersion, firstArchiveVersion, 4, 0, 1});
}

// All sections have a line on the same guideline. Reading the first line therefore reads the other sections
// from inside the first one, before their turn.
TEST(ArchivedLayout, SectionsAreReadInsideEachOther) {
    constexpr std::size_t count = 1000;
    const OldObject* area = nullptr;
    const OldObject* ruler = nullptr;
    const OldObject* guideline = nullptr;
    // The functions below look up their neighbours in these vectors by index. They capture `i` by
    // value, because the loop variable has changed by the time they run.
    std::vector<std::unique_ptr<OldObject>> sections(count);
    std::vector<std::unique_ptr<OldObject>> containers(count);
    std::vector<std::unique_ptr<OldObject>> lines(count);
    std::vector<std::unique_ptr<OldObject>> connections(count);
    for (std::size_t i = 0; i < count; ++i) {
        sections[i] = std::make_unique<OldObject>("RDDetailSection", [&, i](CArchive& out) {
            writeWords(out, {firstArchiveVersion});
            out.WriteObject(area);
            writeWords(out, {firstArchiveVersion});
            writeAreaCode(out);
            writeWords(out, {static_cast<WORD>(i)});
            writeNumbers(out, {500});
            out.WriteObject(nullptr);
            writeOptions(out);
            // One object follows, the section's line.
            writeNumbers(out, {1});
            out.WriteObject(lines[i].get());
            writeWords(out, {firstArchiveVersion});
        });
        containers[i] = std::make_unique<OldObject>("RDSectionContainerRef", [&, i](CArchive& out) {
            writeWords(out, {firstArchiveVersion});
            out.WriteObject(sections[i].get());
            // The line's x position is its section's index, so that the checks at the end can tell
            // whether a line landed in the wrong section.
            writeNumbers(out, {static_cast<LONG>(i), 0});
        });
        lines[i] = std::make_unique<OldObject>("RDLineObject", [&, i](CArchive& out) {
            writeReportObjectPart(out, containers[i].get(), {connections[i].get()});
            writeLineEnd(out, {0, 100});
        });
        connections[i] = std::make_unique<OldObject>("RDGuidelineConnection", [&, i](CArchive& out) {
            writeWords(out, {firstArchiveVersion});
            out.WriteObject(lines[i].get());
            writeWords(out, {firstArchiveVersion, 0, 2});
            writeNumbers(out, {0, 0});
            writeWords(out, {firstArchiveVersion});
            out.WriteObject(guideline);
        });
    }
    const OldObject theGuideline("RDVerticalGuideline", [&](CArchive& out) {
        writeWords(out, {firstArchiveVersion});
        out.WriteObject(ruler);
        writeNumbers(out, {1440, count});
        for (const auto& connection : connections) out.WriteObject(connection.get());
        writeWords(out, {firstArchiveVersion});
    });
    const OldObject theRuler("RDHorizontalRulerDefinition", [&](CArchive& out) {
        writeWords(out, {firstArchiveVersion, firstArchiveVersion});
        writeNumbers(out, {1});
        out.WriteObject(guideline);
        writeWords(out, {firstArchiveVersion});
        out.WriteObject(nullptr);
    });
    const OldObject theArea("RDArea", [&](CArchive& out) {
        writeWords(out, {firstArchiveVersion});
        writeOptions(out);
        out.WriteObject(nullptr);
        writeAreaCode(out);
        writeNumbers(out, {count});
        for (const auto& section : sections) out.WriteObject(section.get());
        writeNumbers(out, {0});
    });
    area = &theArea;
    ruler = &theRuler;
    guideline = &theGuideline;

    // The ruler was already written as part of the guideline, so the second entry merely refers to
    // it. It's needed to give the caller a way to take over the ruler.
    OldArchive archive([&](CArchive& out) {
        out.WriteObject(area);
        out.WriteObject(ruler);
    });
    std::unique_ptr<RDArea> readArea;
    ASSERT_EQ(archiveReadObjectSafe(archive.in(), readArea), errors::none);
    std::unique_ptr<RDHorizontalRulerDefinition> readRuler;
    ASSERT_EQ(archiveReadObjectSafe(archive.in(), readRuler), errors::none);
    // The area owns the sections with their lines, and the ruler owns the guideline. With both
    // taken over, nothing may be left without an owner.
    EXPECT_TRUE(archive.in().takeOrphans().empty());
    ASSERT_EQ(readArea->sections().size(), count);
    ASSERT_EQ(readRuler->guidelines().size(), 1u);
    EXPECT_EQ(readRuler->guidelines()[0]->connections().size(), count);
    // A section that was read out of turn must still have its line exactly once, at the right
    // place and with a link back to the section.
    for (std::size_t i = 0; i < count; ++i) {
        const RDSection& section = *readArea->sections()[i];
        ASSERT_EQ(section.objects().size(), 1u);
        EXPECT_EQ(section.objects()[0]->getPosition().x, static_cast<LONG>(i));
        EXPECT_EQ(section.objects()[0]->getSection(), &section);
        EXPECT_EQ(section.objects()[0]->connections().size(), 1u);
    }
}

// The line lies in a container that refers back to the line, so it would have to contain itself.
// Reading must end with an error, not in endless recursion or a cycle of owners.
TEST(ArchivedLayout, AnObjectInsideItselfIsRefused) {
    const OldObject* self = nullptr;
    const OldObject container("RDTextContainerRef", [&](CArchive& out) {
        writeWords(out, {firstArchiveVersion});
        out.WriteObject(self);
        writeNumbers(out, {10, 20});
    });
    const OldObject line("RDLineObject", [&](CArchive& out) {
        writeReportObjectPart(out, &container);
        writeLineEnd(out, {});
    });
    self = &line;
    OldArchive archive([&](CArchive& out) { out.WriteObject(&line); });
    std::unique_ptr<RDLineObject> read;
    EXPECT_NE(archiveReadObjectSafe(archive.in(), read), errors::none);
}

}  // namespace
}  // namespace varnock
