// Changes that a host makes in format events: they apply to one record, and the report stays as it was.
#include "platform/com/interface_object.h"
#include "platform/drawing/metafile.h"
#include "support/change_listener.h"
#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::Pair;

class HostFormatEvents : public LedgerTest {
protected:
    // Returns the rows of a run with the handler, and those of a second run without it.
    std::vector<std::vector<std::string>> printedWith(const char* section, std::function<void()> handler) {
        std::vector<std::vector<std::string>> runs;
        {
            const auto listener = sectionOf(report, section).format([&] { handler(); });
            runs.push_back(printedRows(report));
            fonts = runShell("pdffonts " + pdf);
        }
        runs.push_back(printedRows(report));
        return runs;
    }

    std::string fonts;
};

TEST_F(HostFormatEvents, ACrossTabThatWasMovedKeepsItsNumbersInTheirCells) {
    const auto crossTab = addCrossTab("RH", {"{L.City}"}, {"{L.Kind}"}, "{L.Amount}");
    sectionOf(report, "RH").Height(5000);
    const auto before = printedRows(report);
    const LONG top = crossTab.Top();
    const auto runs = printedWith("RH", [&] { crossTab.Top(top + 420).Left(700); });
    EXPECT_THAT(runs, ElementsAre(before, before));
}

TEST_F(HostFormatEvents, EachHiddenRecordCanBeShown) {
    report.RecordSelectionFormula("{L.Id} in [2, 3, 4]");
    put("D", "{L.Id}");
    const auto details = sectionOf(report, "D");
    details.Suppress(true);
    const auto runs = printedWith("D", [&] { details.Suppress(false); });
    EXPECT_THAT(runs, ElementsAre(testing::SizeIs(3), testing::IsEmpty()));
}

TEST_F(HostFormatEvents, AHeightForOneRecordIsNoChangeOfTheReport) {
    put("D", "{L.Id}");
    const auto details = sectionOf(report, "D");
    const LONG height = details.Height();
    std::vector<LONG> changes;
    const ChangeListener listener(report, [&](LONG hint) { changes.push_back(hint); });
    printedWith("D", [&] { details.Height(details.Height() + 1000); });
    EXPECT_THAT(changes, testing::IsEmpty());
    EXPECT_EQ(details.Height(), height);
}

TEST_F(HostFormatEvents, ChangesOfAFontApplyToOneRecord) {
    report.RecordSelectionFormula("{L.Id} in [2, 3]");
    const auto field = put("D", "{L.Id}").Font();
    const auto text = sectionOf(report, "D").AddTextObject("of  records", 3000, 0);
    const auto elements = text.FieldElements();
    elements.Add(4, "{L.Weight}");
    const auto element = elements.Item(1);
    for (const auto& font : {field, text.Font(), element.Font()}) {
        bool isFirst = true;
        printedWith("D", [&] {
            if (isFirst)
                font.Bold(true);
            else
                font.Italic(true);
            font.Size(8);
            isFirst = false;
        });
        EXPECT_THAT(fonts, AllOf(HasSubstr("-Bold "), HasSubstr("Italic "), Not(HasSubstr("BoldItalic"))));
        EXPECT_EQ(font.Size(), 10);
    }
}

TEST_F(HostFormatEvents, ATextHasRoomForNewWordsAsBeforeTheRun) {
    report.RecordSelectionFormula("{L.Id} in [2, 3]");
    const auto text = sectionOf(report, "D").AddTextObject("x", 0, 0);
    const LONG width = text.Width();
    const auto runs = printedWith("D", [&] { text.SetText("Quantity 52.25"); });
    EXPECT_THAT(runs, ElementsAre(ElementsAre("Quantity 52.25", "Quantity 52.25"), ElementsAre("x", "x")));
    EXPECT_EQ(text.Width(), width);
    std::string paragraph;
    for (int word = 100; word < 200; ++word) paragraph += "w" + std::to_string(word) + " ";
    const auto rows = printedWith("D", [&] { text.SetText(paragraph); }).front();
    EXPECT_THAT(testing::PrintToString(rows), AllOf(HasSubstr("w100"), HasSubstr("w150"), HasSubstr("w199")));
}

TEST_F(HostFormatEvents, APictureThatTheHostHasChangedIsAlsoInXml) {
    report.RecordSelectionFormula("{L.Id} <= 3");
    const MetafilePtr drawing = MetafileRecorder({0, 0, 2540, 1270}).close();
    folder.write("drawing.emf", {drawing->bits().begin(), drawing->bits().end()});
    std::string narrow = folder.read("dots.bmp");
    narrow[18] = 1;
    folder.write("narrow.bmp", narrow);

    const auto object = sectionOf(report, "D").AddPictureObject(picture, 0, 0);
    int record = 0;
    const auto listener = sectionOf(report, "D").format([&] {
        if (++record > 1) object.SetOleLocation(folder.path(record == 2 ? "drawing.emf" : "narrow.bmp"));
    });
    exportTo(report, folder.path("report.xml"), qvEFTXML);
    folder.write("reader.py", R"(
import base64, struct, sys, xml.etree.ElementTree as tree
for png in tree.parse(sys.argv[1]).iterfind('.//{*}Base64'):
    print(*struct.unpack('>II', base64.b64decode(png.text)[16:24])))");
    EXPECT_EQ(runShell("/usr/bin/python3 " + folder.path("reader.py") + " " + folder.path("report.xml")),
              "2 1\n192 96\n1 1\n");
}

TEST_F(HostFormatEvents, AFontOfTwoObjectsHasTheLooksOfTheOneThatIsFormatted) {
    report.RecordSelectionFormula("{L.Id} in [2, 3]");
    const auto field = put("D", "{L.Id}");
    const auto font = field.Font();
    const auto header = sectionOf(report, "RH");
    const auto listener = header.format([&] { font.Italic(true); });
    const std::function<void(FieldObject)> cases[] = {
        [](FieldObject) {},
        [&](FieldObject other) { other.Font(put("RH", "{L.Id}").Font()); },
        [&](FieldObject other) { header.DeleteObject(other); },
    };
    for (const auto& prepare : cases) {
        prepare(put("RH", "{L.Weight}").Font(font));
        for (const bool isHeld : {true, false}) {
            std::vector<std::pair<bool, bool>> looks;
            printedWith("D", [&] {
                const auto asked = [&] { return isHeld ? font : field.Font(); };
                if (looks.empty()) asked().Bold(true);
                asked().Size(20);
                looks.emplace_back(asked().Bold(), asked().Italic());
            });
            EXPECT_THAT(looks, ElementsAre(Pair(true, false), Pair(false, false)));
            EXPECT_THAT(fonts, HasSubstr("-Bold "));
        }
    }
}

TEST_F(HostFormatEvents, AFontThatAHostHoldsFollowsTheReport) {
    groupBy({"Region"});
    const auto name = objectOf<FieldObject>(report, "GF1", 1);
    const auto font = name.Font();
    font.Bold(false);
    report.ReportFormatStyle(qvRFTrailingBreakStyle);
    EXPECT_TRUE(font.Bold());
    // The style must make the font bold again, even if the host has given the same font to another object.
    font.Bold(false);
    put("PH", "{L.Id}").Font(font);
    report.ReportFormatStyle(qvRFTrailingBreakStyle);
    EXPECT_TRUE(name.Font().Bold());
}

// The listener is called before the second object has got the new size, and reads its font. The change must
// still reach that object.
TEST_F(HostFormatEvents, AFontChangesBothObjectsThatShareIt) {
    struct Listener : InterfaceObject<IPropertyNotifySink> {
        HRESULT OnChanged(DISPID) override {
            other.Font().Size();
            return S_OK;
        }
        HRESULT OnRequestEdit(DISPID) override { return S_OK; }
        FieldObject other = nullptr;
    };
    const auto font = put("D", "{L.Id}").Font();
    const CountedPtr<Listener> listener(new Listener);
    CountedPtr<IConnectionPoint> point;
    DWORD connection = 0;
    ASSERT_EQ(
        font.as<IConnectionPointContainer>()->FindConnectionPoint(IPropertyNotifySink::iid, point.out()),
        S_OK);
    ASSERT_EQ(point->Advise(listener.get(), &connection), S_OK);
    listener->other = put("D", "{L.Weight}").Font(font);
    put("D", "{L.Weight}").Font(font);
    font.Size(20);
    EXPECT_EQ(listener->other.Font().Size(), 20);
    EXPECT_EQ(point->Unadvise(connection), S_OK);
}

TEST_F(HostFormatEvents, AFontThatAHostHoldsOutlivesTheReport) {
    put("D", "{L.Id}").Font().Size(14);
    const auto font = objectOf<FieldObject>(reopened(report), "D", 1).Font();
    EXPECT_EQ(font.Size(), 14);
}

// A run must not fail because of the invalid formula, even if the record continues on the next page.
TEST_F(HostFormatEvents, AnInvalidFormulaAppliesOnlyToItsRecord) {
    const auto details = sectionOf(report, "D").Height(1500);
    const auto line = details.AddLineObject(0, 0, 3000, 0);
    const auto text = details.AddTextObject(std::string(4000, 'x'), 0, 0).CanGrow(true);
    const auto field = put("D", "{L.Id}");
    const std::function<void()> changes[] = {
        [&] { line.ConditionFormula(qvEnableSuppressConditionFormulaType, "1"); },
        [&] { line.ConditionFormula(qvBorderColorConditionFormulaType, "'a'"); },
        [&] { text.ConditionFormula(qvEnableSuppressConditionFormulaType, "{L.Gone}"); },
        [&] { field.ConditionFormula(qvEnableSuppressConditionFormulaType, "1"); },
        [&] { details.ConditionFormula(qvSectionAreaEnableKeepTogetherConditionFormulaType, "{L.Gone}"); }};
    for (const auto& change : changes) {
        bool isFirst = true;
        const auto listening = details.format([&] {
            if (std::exchange(isFirst, false)) change();
        });
        for (int run = 0; run < 2; ++run)
            EXPECT_EQ(failureOf([&] { exportTo(report, pdf); }).text, "") << &change - changes;
    }
}

TEST_F(HostFormatEvents, AFieldInATextKeepsItsLooks) {
    report.RecordSelectionFormula("{L.Id} in [2, 3]");
    const auto text = sectionOf(report, "D").AddTextObject("no ", 0, 0);
    text.Width(4000).FieldElements().Add(4, "{L.Id}");
    const auto element = text.FieldElements().Item(1);
    bool isFirst = true;
    const auto runs = printedWith("D", [&] {
        if (std::exchange(isFirst, false)) element.DecimalPlaces(1).Color(0xFF);
    });
    EXPECT_THAT(runs, ElementsAre(ElementsAre("no 2.0", "no 3.00"), ElementsAre("no 2.00", "no 3.00")));
    EXPECT_EQ(element.Color(), 0u);
}

}  // namespace
}  // namespace varnock
