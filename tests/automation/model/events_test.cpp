// What a host changes while a section is formatted holds for that record, and leaves nothing behind.
#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class HostFormatEvents : public LedgerTest {
protected:
    // In one run, and in the next one without the handler.
    std::vector<std::vector<std::string>> printedWith(const char* section, std::function<void()> handler) {
        std::vector<std::vector<std::string>> runs;
        {
            const EventListener listener(sectionOf(report, section).get(), ISectionEvent::iid,
                                         [&](DISPID, auto) { handler(); });
            runs.push_back(printedRows(report));
            fonts = askReader("pdffonts " + pdf).text;
        }
        runs.push_back(printedRows(report));
        return runs;
    }

    std::string fonts;
};

TEST_F(HostFormatEvents, ACrossTabThatWasMovedKeepsItsNumbersInTheirCells) {
    const auto crossTab = addCrossTab("RH", {"{L.City}"}, {"{L.Kind}"}, "{L.Amount}");
    sectionOf(report, "RH").call(&ISection::put_Height, 5000);
    const auto before = printedRows(report);
    const LONG top = crossTab.call(&ICrossTabObject::get_Top);
    const auto runs = printedWith("RH", [&] {
        crossTab.call(&ICrossTabObject::put_Top, top + 420).call(&ICrossTabObject::put_Left, 700);
    });
    EXPECT_THAT(runs, ElementsAre(before, before));
}

TEST_F(HostFormatEvents, AFontStartsEachRecordAsItIsStored) {
    report.call(&IReport::put_RecordSelectionFormula, "{L.Id} in [2, 3]");
    const auto field = put("D", "{L.Id}").call(&IFieldObject::get_Font);
    const auto text = sectionOf(report, "D").call(&ISection::AddTextObject, "of  records", 3000, 0);
    const auto elements = text.call(&ITextObject::get_FieldElements);
    elements.call(&IFieldElements::Add, 4, "{L.Weight}");
    const auto element = elements.call(&IFieldElements::get_Item, 1);
    for (const auto& font :
         {field, text.call(&ITextObject::get_Font), element.call(&IFieldElement::get_Font)}) {
        bool isFirst = true;
        printedWith("D", [&] {
            font.call(isFirst ? &IFontDisp::put_Bold : &IFontDisp::put_Italic, true);
            font.call(&IFontDisp::put_Size, 8);
            isFirst = false;
        });
        EXPECT_THAT(fonts, AllOf(HasSubstr("-Bold "), HasSubstr("Italic "), Not(HasSubstr("BoldItalic"))));
        EXPECT_EQ(font.call(&IFontDisp::get_Size).int64, 100000);
    }
}

TEST_F(HostFormatEvents, AFontThatAHostHoldsFollowsTheReport) {
    groupBy({"Region"});
    const auto font = objectOf<IFieldObject>(report, "GF1", 1).call(&IFieldObject::get_Font);
    font.call(&IFontDisp::put_Bold, false);
    report.call(&IReport::put_ReportFormatStyle, qvRFTrailingBreakStyle);
    EXPECT_TRUE(font.call(&IFontDisp::get_Bold));
}

TEST_F(HostFormatEvents, AFieldInATextKeepsItsLooks) {
    report.call(&IReport::put_RecordSelectionFormula, "{L.Id} in [2, 3]");
    const auto text = sectionOf(report, "D").call(&ISection::AddTextObject, "no ", 0, 0);
    text.call(&ITextObject::put_Width, 4000)
        .call(&ITextObject::get_FieldElements)
        .call(&IFieldElements::Add, 4, "{L.Id}");
    const auto element = text.call(&ITextObject::get_FieldElements).call(&IFieldElements::get_Item, 1);
    bool isFirst = true;
    const auto runs = printedWith("D", [&] {
        if (std::exchange(isFirst, false))
            element.call(&IFieldElement::put_DecimalPlaces, 1).call(&IFieldElement::put_Color, 0xFF);
    });
    EXPECT_THAT(runs, ElementsAre(ElementsAre("no 2.0", "no 3.00"), ElementsAre("no 2.00", "no 3.00")));
    EXPECT_EQ(element.call(&IFieldElement::get_Color), 0u);
}

}  // namespace
}  // namespace varnock
