// The places of sections on pages, and the breaks between pages.
#include <gmock/gmock.h>

#include "designs.h"
#include "support/ink.h"
#include "support/outside_readers.h"

namespace varnock {
namespace {

using designs::column;
using designs::rowHeight;
using testing::ElementsAre;

// A report of twelve orders in the groups A (3), B (4) and C (5), on pages with room for five lines.
template <class Document = PagedDocument>
class ShortPages : public PagedSales<Document> {
public:
    ShortPages() : PagedSales<Document>(12) {
        this->query(
            "UPDATE Orders SET Region = CASE WHEN Id <= 3 THEN 'A' WHEN Id <= 7 THEN 'B' ELSE 'C' END");
        this->setContentSize({6000, 5 * rowHeight});
        group = &designs::groupBy(*this, u"Orders.Region");
        this->addField(this->field(u"Orders.Region"), this->header(1), column(0));
        this->addField(this->addFormula(u"Id", u"ToText({Orders.Id}, 0)"), this->details(), column(0));
    }
    // Returns the texts of all pages, with blanks between sections and slashes between pages.
    std::string shown() {
        std::string all;
        for (std::string page : this->texts()) {
            std::ranges::replace(page, '\n', ' ');
            all += (all.empty() ? "" : "/ ") + page;
        }
        return all.substr(0, all.size() - 1);
    }
    // Adds "Page N of M" to the page footer, which begins at 1 again after each group.
    void numberGroups() {
        this->addField(this->special(QVSpecialVarType::pageNofM), this->pageFooter(), column(0, 3000));
        group->footerArea().options().resetPageNumberAfter = true;
    }
    // Adds a page number to the page header, which a formula counts in a variable.
    void countPages() {
        const CString text = u"WhilePrintingRecords; NumberVar p; p := p + 1; 'p' + ToText(p, 0)";
        this->addField(this->addFormula(u"Pages", text), this->pageHeader(), column(0));
    }
    // Selects only two orders in each of the groups A and C. Adds a second section to the groups' footer and
    // returns it.
    RDSection& splitFooter() {
        this->select(u"{Orders.Id} < 3 or {Orders.Id} > 10");
        this->report().addSection(group->createSection(false, 1));
        this->addText(u"Sum", this->footer(1), column(0));
        return *group->footerArea().sections()[1];
    }

    RDGroupAreaPair* group;
};

TEST(Pages, BreakAsTheOptionsOfSectionsAndGroupsSay) {
    using Report = ShortPages<>;
    const struct {
        const char* name;
        void (*change)(Report&);
        const char* pages;
    } cases[] = {
        {"as it is", [](Report&) {}, "A 1 2 3 B / 4 5 6 7 C / 8 9 10 11 12"},
        {"lines that lack less than half a dot",
         [](Report& r) {
             r.setContentSize({6000, 5 * rowHeight - 5});
         },
         "A 1 2 3 B / 4 5 6 7 C / 8 9 10 11 12"},
        {"headers again", [](Report& r) { r.group->repeatGroupHeader = true; },
         "A 1 2 3 B / B 4 5 6 7 / C 8 9 10 11 / C 12"},
        {"headers again, which alone are marked as continued",
         [](Report& r) {
             r.select(u"{Orders.Id} in [2, 3, 4, 5, 8]");
             r.group->repeatGroupHeader = true;
             RDFieldDefinition& mark =
                 r.addFormula(u"Mark", u"If InRepeatedGroupHeader Then 'more' Else '-'");
             for (RDSection* section : {&r.pageHeader(), &r.header(1), &r.details()})
                 r.addField(mark, *section, column(1));
         },
         "- A|- 2|- 3|- B|- / - B|more 4|- 5|- C|- / - C|more 8|-"},
        {"headers again, but none of groups that have only a hidden end left",
         [](Report& r) {
             r.select(u"{Orders.Id} in [1, 2, 4]");
             r.group->repeatGroupHeader = true;
             r.addFormula(u"Inner", u"{Orders.Region}");
             designs::groupBy(r, u"@Inner");
             r.details().ownOptions().newPageAfter = true;
             r.addText(u"End", r.footer(0), column(0));
         },
         "A 1 / A 2 / B 4 / End"},
        {"groups together", [](Report& r) { r.group->keepGroupTogether = true; },
         "A 1 2 3 / B 4 5 6 7 / C 8 9 10 11 / 12"},
        {"new page before", [](Report& r) { r.header(1).ownOptions().newPageBefore = true; },
         "A 1 2 3 / B 4 5 6 7 / C 8 9 10 11 / 12"},
        {"a first group that has to stay together but needs two pages",
         [](Report& r) {
             r.select(u"{Orders.Id} > 7");
             r.group->keepGroupTogether = true;
         },
         "C 8 9 10 11 / 12"},
        {"groups together whose inner groups must stay together as well",
         [](Report& r) {
             r.group->keepGroupTogether = true;
             designs::groupBy(r, u"Orders.Id").keepGroupTogether = true;
         },
         "A 1 2 3 / B 4 5 6 7 / C 8 9 10 11 / 12"},
        {"new page before an area of two sections",
         [](Report& r) {
             r.report().addSection(r.group->createSection(true, 1));
             r.addText(u"Orders", *r.group->headerArea().sections()[1], column(0));
             r.group->headerArea().options().newPageBefore = true;
         },
         "A Orders 1 2 3 / B Orders 4 5 6 / 7 / C Orders 8 9 10 / 11 12"},
        {"new page before a hidden area",
         [](Report& r) {
             r.group->headerArea().options().visible = false;
             r.group->headerArea().options().newPageBefore = true;
         },
         "1 2 3 / 4 5 6 7 / 8 9 10 11 12"},
        {"new page after a hidden footer",
         [](Report& r) {
             r.footer(1).ownOptions().visible = false;
             r.footer(1).ownOptions().newPageAfter = true;
         },
         "A 1 2 3 / B 4 5 6 7 / C 8 9 10 11 / 12"},
        {"copies that begin on one page and end on the next",
         [](Report& r) {
             r.select(u"{Orders.Id} <= 3");
             r.header(1).ownOptions().visible = false;
             static_cast<RDDetailArea*>(r.details().getAreaPair())->copiesToPrint = 3;
         },
         "1 1 1 2 2 / 2 3 3 3"},
        {"copies of which each needs a page",
         [](Report& r) {
             r.select(u"{Orders.Id} <= 2");
             r.header(1).ownOptions().visible = false;
             r.details().setHeight(4 * rowHeight);
             static_cast<RDDetailArea*>(r.details().getAreaPair())->copiesToPrint = 3;
         },
         "1 / 1 / 1 / 2 / 2 / 2"},
        {"new page by formula",
         [](Report& r) {
             r.details().setConditionFormula(
                 addCondition(r.fields(), ConditionId::newPageAfter, u"{Orders.Id} = 2"),
                 ConditionId::newPageAfter);
         },
         "A 1 2 / 3 B 4 5 6 / 7 C 8 9 10 / 11 12"},
        {"new page by a formula that counts",
         [](Report& r) {
             r.header(1).ownOptions().visible = false;
             r.details().setConditionFormula(
                 addCondition(r.fields(), ConditionId::newPageAfter, u"NumberVar n; n := n + 1; n Mod 3 = 0"),
                 ConditionId::newPageAfter);
         },
         "1 2 3 / 4 5 6 / 7 8 9 / 10 11 12"},
        {"hidden details", [](Report& r) { r.details().ownOptions().visible = false; }, "A B C"},
        {"header under its details", [](Report& r) { r.header(1).ownOptions().underlaySection = true; },
         "A 1 2 3 B 4 5 / 6 7 C 8 9 10 / 11 12"},
        {"blank details",
         [](Report& r) {
             r.clear(r.details());
             r.addField(r.field(u"Orders.Note"), r.details(), column(0));
             r.details().ownOptions().suppressIfBlank = true;
         },
         "A Note 3 B Note 6 C / Note 9 Note 12"},
        {"a letterhead as high as the page",
         [](Report& r) {
             r.addText(u"Letterhead", r.pageHeader(), {0, 0, 1400, 4 * rowHeight - 20});
             r.pageHeader().ownOptions().underlaySection = true;
             r.addText(u"Title", r.header(0), column(0));
             r.addText(u"Foot", r.pageFooter(), column(0));
         },
         "Title Letterhead A 1 2 Foot / Letterhead 3 B 4 5 Foot / Letterhead 6 7 C 8 Foot / "
         "Letterhead 9 10 11 12 Foot"},
        {"page header and footer",
         [](Report& r) {
             r.addField(r.field(u"@Id"), r.pageHeader(), column(1));
             r.addField(r.field(u"@Id"), r.pageFooter(), column(1));
             r.header(1).ownOptions().visible = false;
         },
         "1 1 2 3 3 / 4 4 5 6 6 / 7 7 8 9 9 / 10 10 11 12 12"},
        {"page header above headers again, behind the hidden end of an inner group",
         [](Report& r) {
             r.select(u"{Orders.Id} <= 3");
             r.group->repeatGroupHeader = true;
             designs::groupBy(r, u"@Id");
             r.footer(2).ownOptions().visible = false;
             r.details().ownOptions().newPageAfter = true;
             for (RDSection* section : {&r.pageHeader(), &r.header(1)})
                 r.addField(r.field(u"@Id"), *section, column(1));
         },
         "1 A|1 1 / 2 A|2 2 / 3 A|3 3"},
        {"page header above headers again, and above details whose blank end had no room",
         [](Report& r) {
             r.select(u"{Orders.Id} <= 3");
             r.group->repeatGroupHeader = true;
             r.addField(r.field(u"@Id"), r.pageHeader(), column(1));
             RDArea& area = *r.details().area();
             r.report().addSection(area.areaPair()->createSection(true, 1));
             r.addField(r.field(u"Orders.Note"), *area.sections()[1], column(0));
             area.options().keepTogether = true;
         },
         "1 A 1 / 2 A 2 / 3 A 3 Note 3"},
        {"page header above empty details",
         [](Report& r) {
             r.clear(r.details());
             r.details().setHeight(0);
             r.header(1).ownOptions().visible = false;
             r.addField(r.field(u"@Id"), r.pageHeader(), column(1));
             r.addText(u"End", r.footer(0), column(0));
         },
         "1 End"},
        {"page numbers of each group",
         [](Report& r) {
             r.numberGroups();
             r.header(1).ownOptions().newPageBefore = true;
         },
         "A 1 2 3 Page 1 of 1 / B 4 5 6 Page 1 of 2 / 7 Page 2 of 2 / C 8 9 10 Page 1 of 2 / 11 12 Page 2 of "
         "2"},
        {"page numbers that begin after a cover",
         [](Report& r) {
             r.addText(u"Cover", r.header(0), column(0));
             r.header(0).ownOptions().resetPageNumberAfter = r.header(0).ownOptions().newPageAfter = true;
             r.addField(r.special(QVSpecialVarType::pageNofM), r.pageFooter(), column(0, 3000));
         },
         "Cover / A 1 2 3 Page 1 of 4 / B 4 5 6 Page 2 of 4 / 7 C 8 9 Page 3 of 4 / 10 11 12 Page 4 of 4"},
        {"page numbers of each group, whose footer goes on",
         [](Report& r) {
             r.numberGroups();
             r.addText(u"Terms", r.splitFooter(), column(0));
             r.header(1).ownOptions().newPageBefore = true;
         },
         "A 1 2 Sum Page 1 of 2 / Terms Page 2 of 2 / C 11 12 Sum Page 1 of 2 / Terms Page 2 of 2"},
        {"a page header on all pages of a group but the last",
         [](Report& r) {
             r.query("UPDATE Orders SET Region = CASE WHEN Id <= 7 THEN 'A' ELSE 'B' END");
             r.addText(u"Head", r.pageHeader(), column(0));
             r.pageHeader().setConditionFormula(
                 addCondition(r.fields(), ConditionId::sectionVisibility, u"PageNumber = TotalPageCount"),
                 ConditionId::sectionVisibility);
             r.numberGroups();
             r.header(1).ownOptions().newPageBefore = true;
         },
         "Head A 1 2 Page 1 of 3 / Head 3 4 5 Page 2 of 3 / 6 7 Page 3 of 3 / Head B 8 9 Page 1 of 2 / "
         "10 11 12 Page 2 of 2"},
        {"a page header once there are several pages",
         [](Report& r) {
             r.addText(u"Head", r.pageHeader(), column(0));
             r.pageHeader().setConditionFormula(
                 addCondition(r.fields(), ConditionId::sectionVisibility, u"not (PageNofM like '* of *')"),
                 ConditionId::sectionVisibility);
             r.addField(r.special(QVSpecialVarType::pageNofM), r.pageFooter(), column(0, 3000));
         },
         "Head A 1 2 Page 1 of 5 / Head 3 B 4 Page 2 of 5 / Head 5 6 7 Page 3 of 5 / Head C 8 9 Page 4 of 5 "
         "/ Head 10 11 12 Page 5 of 5"},
        {"a page header that is blank on a single page",
         [](Report& r) {
             r.select(u"{Orders.Id} <= 10");
             r.addField(r.addFormula(u"Head", u"if TotalPageCount > 1 then PageNofM else ''"), r.pageHeader(),
                        column(0, 3000));
             r.pageHeader().ownOptions().suppressIfBlank = true;
         },
         "Page 1 of 4 A 1 2 3 / Page 2 of 4 B 4 5 6 / Page 3 of 4 7 C 8 9 / Page 4 of 4 10"},
        {"a page header with a text for the last page",
         [](Report& r) {
             r.addText(u"Last", r.pageHeader(), column(0));
             r.pageHeader().objects().front()->setConditionFormula(
                 addCondition(r.fields(), ConditionId::objectVisibility, u"PageNumber < TotalPageCount"),
                 static_cast<LONG>(ConditionId::objectVisibility));
             r.pageHeader().ownOptions().suppressIfBlank = true;
             r.addField(r.special(QVSpecialVarType::pageNofM), r.pageFooter(), column(0, 3000));
         },
         "A 1 2 3 Page 1 of 4 / B 4 5 6 Page 2 of 4 / 7 C 8 9 Page 3 of 4 / Last 10 11 12 Page 4 of 4"},
        {"an end for the last page alone, which has no room for it",
         [](Report& r) {
             r.select(u"{Orders.Id} <= 7");
             r.addField(r.addFormula(u"Head", u"'of ' + ToText(TotalPageCount, 0)"), r.pageHeader(),
                        column(0));
             r.addText(u"End", r.footer(0), column(0));
             r.footer(0).setConditionFormula(
                 addCondition(r.fields(), ConditionId::sectionVisibility, u"PageNumber < TotalPageCount"),
                 ConditionId::sectionVisibility);
             r.addField(r.special(QVSpecialVarType::pageNofM), r.pageFooter(), column(0, 3000));
         },
         "of 4 A 1 2 Page 1 of 4 / of 4 3 B 4 Page 2 of 4 / of 4 5 6 7 Page 3 of 4 / of 4 End Page 4 of 4"},
        {"a text that grows once there are several pages",
         [](Report& r) {
             r.select(u"{Orders.Id} <= 5");
             const CString text = u"if TotalPageCount > 1 then 'Head' + Chr(10) + 'er' else 'Head'";
             r.addField(r.addFormula(u"Head", text), r.pageHeader(), column(0)).formatToChange().canGrow =
                 true;
             r.addField(r.special(QVSpecialVarType::pageNofM), r.pageFooter(), column(0, 3000));
         },
         "Header A 1 Page 1 of 4 / Header 2 3 Page 2 of 4 / Header B 4 Page 3 of 4 / Header 5 Page 4 of 4"},
        {"page numbers of each group, whose footer has a hidden end",
         [](Report& r) {
             r.numberGroups();
             r.splitFooter().ownOptions().visible = false;
             r.footer(1).ownOptions().newPageAfter = true;
         },
         "A 1 2 Sum Page 1 of 1 / C 11 12 Sum Page 1 of 1"},
        {"page numbers of each group, whose empty footer follows a new page",
         [](Report& r) {
             r.select(u"{Orders.Id} < 6");
             r.numberGroups();
             r.details().ownOptions().newPageAfter = true;
         },
         "A 1 Page 1 of 3 / 2 Page 2 of 3 / 3 Page 3 of 3 / B 4 Page 1 of 2 / 5 Page 2 of 2"},
        {"page numbers of each group, whose footer behind a new page may be blank",
         [](Report& r) {
             r.select(u"{Orders.Id} in [2, 3, 4, 5, 8]");
             r.addField(r.field(u"@Id"), r.pageHeader(), column(1));
             r.numberGroups();
             r.details().ownOptions().newPageAfter = true;
             r.addField(r.field(u"Orders.Note"), r.footer(1), column(0));
             r.footer(1).ownOptions().suppressIfBlank = r.footer(1).ownOptions().newPageAfter = true;
         },
         "2 A 2 Page 1 of 3 / 3 3 Page 2 of 3 / 3 Note 3 Page 3 of 3 / 4 B 4 Page 1 of 2 / 5 5 Page 2 of 2 / "
         "8 C 8 Page 1 of 1"},
        {"variables of each page",
         [](Report& r) {
             const CString sum = u"WhilePrintingRecords; NumberVar sum; ";
             r.addField(r.addFormula(u"Add", sum + u"sum := sum + {Orders.Id}; ''"), r.details(), column(1));
             r.addField(
                 r.addFormula(u"Show", sum + u"Local NumberVar was := sum; sum := 0; '=' + ToText(was, 0)"),
                 r.pageFooter(), column(0));
         },
         "A 1 2 3 =6 / B 4 5 6 =15 / 7 C 8 9 =24 / 10 11 12 =33"},
        {"variables that sections set which show nothing and have no room",
         [](Report& r) {
             const CString sum = u"WhilePrintingRecords; NumberVar sum";
             r.select(u"{Orders.Id} > 1");
             RDArea& area = *r.details().area();
             r.report().addSection(area.areaPair()->createSection(true, 1));
             r.addField(r.addFormula(u"Add", sum + u" := sum + {Orders.Id}; ''"), *area.sections()[1],
                        column(0));
             r.addField(r.addFormula(u"End", sum + u" := 0; ''"), r.footer(1), column(0));
             r.addField(r.addFormula(u"Show", sum + u"; '=' + ToText(sum, 0)"), r.pageFooter(), column(0));
         },
         "A 2 3 =0 / B 4 5 =9 / 6 7 =0 / C 8 9 =17 / 10 11 =38 / 12 =0"},
        {"variables of formats in details that may be blank",
         [](Report& r) {
             const CString sum = u"WhilePrintingRecords; NumberVar sum";
             r.header(1).ownOptions().visible = false;
             r.details().ownOptions().suppressIfBlank = true;
             r.details().objects().front()->setConditionFormula(
                 addCondition(r.fields(), ConditionId::fontColour, sum + u" := sum + 1; Red"),
                 static_cast<LONG>(ConditionId::fontColour));
             r.addField(r.addFormula(u"Show", sum + u"; '=' + ToText(sum, 0)"), r.pageFooter(), column(0));
         },
         "1 2 3 4 =4 / 5 6 7 8 =8 / 9 10 11 12 =12"},
        {"variables of formats in details that have to be divided",
         [](Report& r) {
             const CString sum = u"WhilePrintingRecords; NumberVar sum";
             r.select(u"{Orders.Id} <= 4");
             r.header(1).ownOptions().visible = false;
             r.addText(u"low", r.details(), {0, 200, 1400, 440});
             r.details().setHeight(2 * rowHeight);
             r.details().ownOptions().keepTogether = false;
             r.details().ownOptions().suppressIfBlank = true;
             r.details().objects().front()->setConditionFormula(
                 addCondition(r.fields(), ConditionId::fontColour, sum + u" := sum + 1; Red"),
                 static_cast<LONG>(ConditionId::fontColour));
             r.addField(r.addFormula(u"Show", sum + u"; '=' + ToText(sum, 0)"), r.footer(0), column(0));
         },
         "1|low 2|low 3 / low 4|low =4"},
        {"variables of formats below a page header with variables",
         [](Report& r) {
             const CString sum = u"WhilePrintingRecords; NumberVar sum";
             r.countPages();
             r.header(1).ownOptions().visible = false;
             r.details().setConditionFormula(
                 addCondition(r.fields(), ConditionId::sectionBackgroundColour, sum + u" := sum + 1; Silver"),
                 ConditionId::sectionBackgroundColour);
             r.addField(r.addFormula(u"Show", sum + u"; '=' + ToText(sum, 0)"), r.footer(0), column(0));
         },
         "p1 1 2 3 4 / p2 5 6 7 8 / p3 9 10 11 12 / p4 =12"},
        {"a page header with variables, which a title that the first group leaves behind doesn't have",
         [](Report& r) {
             r.select(u"{Orders.Id} > 3");
             r.countPages();
             r.addText(u"Title", r.header(0), column(0));
             r.header(1).ownOptions().visible = false;
             r.group->keepGroupTogether = true;
         },
         "Title / p1 4 5 6 7 / p2 8 9 10 11 / p3 12"},
        {"a page header with variables, which a title that the first area leaves behind doesn't have",
         [](Report& r) {
             r.select(u"{Orders.Id} < 3");
             r.countPages();
             r.addText(u"Title", r.header(0), column(0));
             r.header(1).ownOptions().visible = false;
             RDArea& area = *r.details().area();
             r.report().addSection(area.areaPair()->createSection(true, 1));
             r.details().setHeight(3 * rowHeight);
             r.addText(u"more", *area.sections()[1], column(0));
             area.options().keepTogether = true;
         },
         "Title / p1 1 more / p2 2 more"},
        {"subreports in headers again, which change shared variables only once",
         [](Report& r) {
             const CString seen = u"WhilePrintingRecords; Shared NumberVar seen";
             r.group->repeatGroupHeader = true;
             const PageDesigner inner = r.addSubreportOfOrders(r.header(1), column(1));
             inner.select(u"{Orders.Id} = 1");
             inner.addField(inner.addFormula(u"Add", seen + u" := seen + 1; '#'"), inner.details(),
                            column(0));
             r.addField(r.addFormula(u"Seen", seen + u"; '=' + ToText(seen, 0)"), r.footer(0), column(0));
         },
         "A # 1 2 3 B # / B # 4 5 6 7 / C # 8 9 10 11 / C # 12 =3"},
        {"no records",
         [](Report& r) {
             r.select(u"{Orders.Id} < 0");
             r.addText(u"Title", r.header(0), column(0));
             r.addText(u"End", r.footer(0), column(0));
             r.addText(u"Group", r.header(1), column(1));
             r.addText(u"Sum", r.footer(1), column(1));
         },
         "Title End"},
        {"no records, and nothing but a page header and footer",
         [](Report& r) {
             r.select(u"{Orders.Id} < 0");
             for (RDSection* hidden : {&r.header(0), &r.footer(0)}) hidden->ownOptions().visible = false;
             r.addText(u"Head", r.pageHeader(), column(0));
             r.addText(u"Foot", r.pageFooter(), column(0));
         },
         "Head Foot"},
    };
    for (const auto& [name, change, pages] : cases) {
        Report report;
        change(report);
        EXPECT_EQ(report.shown(), pages) << name;
        // A request for a page behind the last one gives the last page, even before the pages are counted.
        const DWORD last = report.page(100)->pageNumber();
        report.startAnew().options.allowsMissingPageCount = true;
        EXPECT_EQ(report.page(100)->pageNumber(), last) << name;
    }
}

TEST(Pages, KeepTheFormatsOfADividedSection) {
    ShortPages report;
    report.clear(report.header(1));
    report.clear(report.details());
    report.select(u"{Orders.Id} < 5");
    RDFormulaFieldDefinition& text = report.addFormula(u"Long", u"ReplicateString('words ', 50)");
    RDFieldObject& field = report.addField(text, report.details(), column(0));
    field.formatToChange().canGrow = true;
    field.formatToChange().keepTogether = false;
    report.details().ownOptions().keepTogether = false;
    const auto alternating = [&](ConditionId id, const CString& name) {
        const CString count = u"NumberVar " + name + u"; " + name + u" := " + name + u" + 1; ";
        return addCondition(report.fields(), id,
                            count + u"If " + name + u" Mod 2 = 0 Then Silver Else White");
    };
    constexpr auto ofSection = ConditionId::sectionBackgroundColour;
    report.details().setConditionFormula(alternating(ofSection, u"a"), ofSection);
    for (const auto& [id, name] :
         {std::pair(ConditionId::fontColour, u"b"), {ConditionId::backgroundColour, u"c"}})
        field.setConditionFormula(alternating(id, name), static_cast<LONG>(id));

    std::size_t slices = 0;
    report.forEachPage([&](const PFFormattedPage& page) {
        for (const auto& section : page.sections()) {
            const COLORREF colour = section->recordNumber() % 2 == 0 ? 0xFFFFFF : 0xC0C0C0;
            const auto& shown = static_cast<const PFFormattedFieldObject&>(*section->objects().front());
            EXPECT_EQ(section->options().backColor, colour) << section->recordNumber();
            EXPECT_EQ(shown.fontColour().colour, colour) << section->recordNumber();
            EXPECT_EQ(shown.borderFormat().backColor, colour) << section->recordNumber();
            ++slices;
        }
    });
    EXPECT_GT(slices, 6u);
}

TEST(Pages, EvaluateTheFormatsOfAnObjectOnlyWhereItIsShown) {
    ShortPages report;
    report.clear(report.header(1));
    report.select(u"{Orders.Id} < 5");
    report.details().ownOptions().keepTogether = false;
    RDFieldObject& low = report.addField(report.field(u"Orders.Id"), report.details(),
                                         {0, 6 * rowHeight, 1400, 7 * rowHeight});
    const auto count = addCondition(report.fields(), ConditionId::fontColour,
                                    u"NumberVar n; n := n + 1; If n Mod 2 = 0 Then Silver Else White");
    low.setConditionFormula(count, static_cast<LONG>(ConditionId::fontColour));

    std::vector<COLORREF> colours;
    report.forEachPage([&](const PFFormattedPage& page) {
        for (const auto& section : page.sections())
            for (const auto& object : section->objects())
                if (&object->reportObject() == &low)
                    colours.push_back(
                        static_cast<const PFFormattedFieldObject&>(*object).fontColour().colour);
    });
    EXPECT_THAT(colours, ElementsAre(0xFFFFFF, 0xC0C0C0, 0xFFFFFF, 0xC0C0C0));

    // If the object is hidden, there is no page for it alone, whether or not its formats use variables.
    const auto hides = addCondition(report.fields(), ConditionId::objectVisibility, u"{Orders.Id} < 0");
    low.setConditionFormula(hides, static_cast<LONG>(ConditionId::objectVisibility));
    report.startAnew();
    const std::vector<std::string> pages = report.texts();
    low.setConditionFormula(nullptr, static_cast<LONG>(ConditionId::fontColour));
    report.startAnew();
    EXPECT_EQ(pages, report.texts());
}

// The section is a form with 75 lines, which may overlap a little. No line may be cut or shown twice.
TEST(Pages, DivideATallSectionBetweenItsLines) {
    constexpr LONG lineHeight = 223, count = 75;
    for (const LONG step : {lineHeight, lineHeight - 1, LONG{100}}) {
        SCOPED_TRACE(step);
        designs::Sales sales(1);
        RDSection& form = sales.header(0);
        std::vector<std::string> written, shown;
        for (LONG line = 0; line < count; ++line) {
            written.push_back("Line " + std::to_string(line));
            const LONG top = line * step, column = line % 2 * 3000;
            sales.addText(fromUtf8(written.back()), form, {column, top, column + 2900, top + lineHeight});
            const DrawingShape rule{.start = {0, top}, .endSection = &form, .end = {5900, top}};
            form.addObject(std::make_unique<RDLineObject>(&form, rule));
        }
        sales.setContentSize({6000, 6000});
        std::size_t rules = 0;
        LONG pages = 0;
        sales.forEachPage([&](const PFFormattedPage& page) {
            ++pages;
            rules += page.lines().size();
            for (const auto& section : page.sections()) {
                for (const auto& object : section->objects()) {
                    shown.push_back(textOfObject(*object));
                    EXPECT_EQ(object->getBounds().height(), lineHeight);
                    EXPECT_LE(object->getBounds().bottom, 6000);
                }
            }
        });
        EXPECT_EQ(shown, written);
        EXPECT_EQ(rules, std::size_t{count});
        EXPECT_EQ(pages, (count * step + 5999) / 6000);
    }
}

TEST(Pages, HaveTheirDetailsInColumnsOrOnLabels) {
    const struct {
        ReportKind kind;
        ColumnDirection direction;
        std::vector<POINT> firstPlaces;
        std::size_t pages;
    } cases[] = {
        {ReportKind::multiColumn, ColumnDirection::acrossThenDown, {{0, 0}, {3000, 0}, {0, 440}}, 2},
        {ReportKind::multiColumn, ColumnDirection::downThenAcross, {{0, 0}, {0, 440}, {0, 880}}, 2},
        {ReportKind::label, ColumnDirection::acrossThenDown, {{0, 0}, {3000, 0}, {0, 700}}, 3},
        {ReportKind::label, ColumnDirection::downThenAcross, {{0, 0}, {0, 700}, {3000, 0}}, 3},
    };
    for (const auto& [kind, direction, firstPlaces, pages] : cases) {
        // Two columns and two rows of labels fill a page exactly.
        ShortPages report;
        report.setContentSize({5800, 1200});
        report.clear(report.header(1));
        report.report().reportKind = kind;
        DetailColumnLayout& layout = report.report().detailColumnLayout;
        layout.detailWidth = 2800;
        layout.detailHeight = 500;
        layout.horizontalGap = layout.verticalGap = 200;
        layout.direction = direction;
        std::vector<POINT> places;
        report.forEachPage([&](const PFFormattedPage& page) {
            for (const auto& section : page.sections()) places.push_back(section->position());
        });
        ASSERT_EQ(places.size(), 12u);
        places.resize(3);
        EXPECT_EQ(places, firstPlaces);
        EXPECT_EQ(report.texts().size(), pages);
    }
}

// Orders of different heights must not cover each other or the report's footer, which spans all columns.
TEST(Pages, KeepColumnsAndLabelsApart) {
    for (const ReportKind kind : {ReportKind::multiColumn, ReportKind::label}) {
        for (const auto direction : {ColumnDirection::acrossThenDown, ColumnDirection::downThenAcross}) {
            SCOPED_TRACE(kind == ReportKind::label ? "labels" : "columns");
            ShortPages report;
            report.select(u"{Orders.Id} <= 11");
            report.clear(report.header(1));
            report.report().reportKind = kind;
            DetailColumnLayout& layout = report.report().detailColumnLayout;
            layout.detailWidth = 2800;
            layout.detailHeight = 480;
            layout.horizontalGap = 200;
            layout.verticalGap = 90;
            layout.direction = direction;
            report.fields().findFormulaFieldByName(u"Id")->setFormulaText(
                u"ToText({Orders.Id}, 0) + If {Orders.Id} in [1, 7] Then Chr(10) + 'urgent' Else ''",
                QVFormulaSyntax::varnock);
            report.details().objects().front()->formatToChange().canGrow = true;
            report.footer(0).setHeight(50);
            report.footer(0).ownOptions().backColor = 0xC0C0C0;
            std::size_t orders = 0;
            report.forEachPage([&](const PFFormattedPage& page) {
                std::vector<RECT> places;
                for (const auto& section : page.sections()) {
                    const RECT place = section->getRect();
                    orders += section->section().code().kind == AreaPairKind::details;
                    for (const RECT& other : places) {
                        const bool isBeside =
                            place.left >= other.right + 200 || other.left >= place.right + 200;
                        EXPECT_TRUE(isBeside || place.top >= other.bottom + 90)
                            << "page " << page.pageNumber();
                    }
                    places.push_back(place);
                }
            });
            EXPECT_EQ(orders, 11u);
        }
    }
}

TEST(Pages, HaveTheTotalsOfGroupsAtTheirBottom) {
    for (const bool isForArea : {false, true}) {
        ShortPages report;
        report.setContentSize({6000, 7 * rowHeight});
        RDSection& terms = report.splitFooter();
        report.addText(u"Terms", terms, column(0));
        report.addText(u"Foot", report.pageFooter(), column(0));
        (isForArea ? report.group->footerArea().options() : terms.ownOptions()).printAtBottomOfPage = true;
        EXPECT_EQ(report.shown(), "A 1 2 Sum Terms Foot / C 11 12 Sum Terms Foot");
        report.forEachPage([&](const PFFormattedPage& page) {
            EXPECT_EQ(page.sections().at(3)->position().y, (isForArea ? 4 : 3) * rowHeight);
            EXPECT_EQ(page.sections().at(4)->position().y, 5 * rowHeight);
        });
    }
}

TEST(Pages, FillAllColumnsAlthoughABlankRowLacksRoom) {
    ShortPages report;
    report.clear(report.header(1));
    report.report().reportKind = ReportKind::multiColumn;
    DetailColumnLayout& layout = report.report().detailColumnLayout;
    layout.detailWidth = 2800;
    layout.horizontalGap = 200;
    layout.direction = ColumnDirection::downThenAcross;
    report.fields().findFormulaFieldByName(u"Id")->setFormulaText(
        u"If {Orders.Id} = 6 Then '' Else ToText({Orders.Id}, 0)", QVFormulaSyntax::varnock);
    EXPECT_EQ(report.shown(), "1 2 3 4 5 7 8 9 10 / 11 12");
}

TEST(Pages, KeepObjectsInsideASectionThatOnlyATextContinues) {
    designs::Sales sales(3);
    sales.setContentSize({6000, 10 * rowHeight});
    const CString words = u"ReplicateString('some words ', 40)";
    RDFieldObject& text =
        sales.addField(sales.addFormula(u"Words", words), sales.details(), {0, 0, 1800, rowHeight});
    text.formatToChange().canGrow = true;
    text.formatToChange().keepTogether = false;
    sales.details().ownOptions().keepTogether = false;
    sales.addPicture(*designs::flag(), sales.details(), {3000, 200, 3600, 200 + 4 * rowHeight});
    std::size_t cuts = 0;
    sales.forEachPage([&](const PFFormattedPage& page) {
        for (const auto& section : page.sections()) {
            cuts += section->isContinued() && section->objects().size() == 1;
            for (const auto& object : section->objects())
                EXPECT_LE(object->getBounds().bottom, section->size().cy) << "page " << page.pageNumber();
        }
    });
    EXPECT_GT(cuts, 0u);
}

TEST(Pages, HaveTightFramesAroundTheWordsOfFieldsOnly) {
    designs::Sales sales(1);
    RDReportObject* const objects[] = {
        &sales.addField(sales.addFormula(u"Words", u"'some words'"), sales.details(), column(0, 3000)),
        &sales.addText(u"some words", sales.details(), column(0, 3000))};
    for (RDReportObject* object : objects) object->borderToChange().tightHorizontal = true;
    sales.forEachPage([&](const PFFormattedPage& page) {
        std::vector<RECT> frames;
        for (const auto& section : page.sections())
            for (const auto& object : section->objects()) frames.push_back(object->getBounds());
        ASSERT_EQ(frames.size(), 2u);
        EXPECT_LT(frames[0].width(), 1500);
        EXPECT_EQ(frames[1].width(), 2900);
    });
}

TEST(Pages, HaveFramesAroundTheirColumnsAndLabels) {
    for (const ReportKind kind : {ReportKind::columnar, ReportKind::multiColumn, ReportKind::label}) {
        for (const auto direction : {ColumnDirection::acrossThenDown, ColumnDirection::downThenAcross}) {
            ShortPages report;
            report.clear(report.header(1));
            report.setContentSize({6000, 8 * rowHeight});
            report.report().reportKind = kind;
            DetailColumnLayout& layout = report.report().detailColumnLayout;
            layout.detailWidth = 2800;
            layout.detailHeight = 500;
            layout.horizontalGap = 200;
            layout.direction = direction;
            for (RDSection* section :
                 {&report.pageHeader(), &report.pageFooter(), &report.header(0), &report.footer(0)})
                section->setHeight(rowHeight);
            const auto addBox = [](RDSection& from, RDSection& to) {
                const DrawingShape box{.start = {0, 40}, .endSection = &to, .end = {5900, 200}};
                from.addObject(std::make_unique<RDBoxObject>(&from, box));
            };
            addBox(report.pageHeader(), report.pageFooter());
            addBox(report.header(0), report.footer(0));
            report.forEachPage([&](const PFFormattedPage& page) {
                ASSERT_EQ(page.boxes().size(), 2u);
                const PFPageDrawingObject &ofReport = page.boxes()[0], &ofPage = page.boxes()[1];
                // On the first page, the report's header comes before the page header.
                EXPECT_EQ(ofPage.start.y, 40 + (page.pageNumber() == 1 ? rowHeight : 0));
                EXPECT_EQ(ofPage.end.y, 7 * rowHeight + 200);
                LONG lowest = 0;
                for (const auto& section : page.sections())
                    if (!section->isPageArea()) lowest = std::max(lowest, section->bottom());
                EXPECT_EQ(ofReport.end.y, page.isLastPage() ? lowest - 40 : lowest);
                EXPECT_EQ(ofReport.isTopClosed, page.pageNumber() == 1);
                EXPECT_EQ(ofReport.isBottomClosed, page.isLastPage());
            });
        }
    }
}

TEST(Pages, IndentGroupsWithinGroups) {
    designs::Sales sales(5);
    designs::groupAsHierarchy(sales).groupIndent = 100;
    sales.addField(sales.field(u"Orders.Id"), sales.details(), column(0));
    sales.setContentSize({6000, 3 * rowHeight});
    std::vector<LONG> indents;
    sales.forEachPage([&](const PFFormattedPage& page) {
        for (const auto& section : page.sections()) indents.push_back(section->position().x);
    });
    EXPECT_THAT(sales.texts(), ElementsAre("1.00\n2.00\n4.00\n", "5.00\n3.00\n"));
    EXPECT_THAT(indents, ElementsAre(0, 100, 200, 200, 100));
}

TEST(Pages, HaveOneBoxAroundTheRecordsOfAGroup) {
    for (const bool hidesFooter : {false, true}) {
        ShortPages report;
        report.setContentSize({6000, 20 * rowHeight});
        for (const WORD level : {0, 1}) report.footer(level).setHeight(rowHeight);
        report.footer(1).ownOptions().visible = !hidesFooter;
        const DrawingShape box{.start = {0, 40}, .endSection = &report.footer(1), .end = {3000, 100}};
        report.details().addObject(std::make_unique<RDBoxObject>(&report.details(), box));
        std::vector<LONG> heights;
        for (const PFPageDrawingObject& drawn : report.page(1)->boxes())
            heights.push_back(drawn.end.y - drawn.start.y + 40 - (hidesFooter ? 0 : 100));
        EXPECT_THAT(heights, ElementsAre(3 * rowHeight, 4 * rowHeight, 5 * rowHeight));
    }
}

// The other box ends near the top of the section, so later pages must not show a rest of it.
TEST(Pages, ContinueOnlyTheBoxThatGrowsWithItsSection) {
    designs::Sales sales(1);
    sales.setContentSize({6000, 3000});
    sales.addField(sales.addFormula(u"Long", u"ReplicateString('words ', 300)"), sales.details(), column(0))
        .formatToChange()
        .canGrow = true;
    sales.details().ownOptions().keepTogether = false;
    for (const LONG left : {1500, 3000}) {
        const DrawingShape box{.start = {left, 0}, .endSection = &sales.details(), .end = {left + 900, 200}};
        sales.details().addObject(std::make_unique<RDBoxObject>(&sales.details(), box));
    }
    static_cast<RDDrawingObject&>(*sales.details().objects().back()).extendToBottomOfSection = true;
    sales.forEachPage([](const PFFormattedPage& page) {
        const bool isFirst = page.pageNumber() == 1;
        ASSERT_EQ(page.boxes().size(), isFirst ? 2u : 1u);
        const PFPageDrawingObject& growing = page.boxes().back();
        EXPECT_EQ(growing.start.x, 3000);
        EXPECT_EQ(growing.end.y, page.sections().front()->bottom());
        EXPECT_EQ(growing.isTopClosed, isFirst);
        EXPECT_EQ(growing.isBottomClosed, page.isLastPage());
    });
    EXPECT_GT(sales.texts().size(), 2u);
}

TEST(Pages, ShowOrHideTheRestOfABoxLikeItsBeginning) {
    for (const char16_t* hidden : {u"{Orders.Region} = 'North'", u"NumberVar n := n + 1; n = 2"}) {
        PagedSales report(200, 2);
        designs::groupBy(report, u"Orders.Region");
        report.addField(report.field(u"Orders.Id"), report.details(), designs::column(0));
        for (RDSection* section : {&report.header(1), &report.footer(1)}) section->setHeight(300);
        const DrawingShape box{.start = {0, 0}, .endSection = &report.footer(1), .end = {7600, 200}};
        report.header(1).addObject(std::make_unique<RDBoxObject>(&report.header(1), box));
        report.header(1).objects().back()->formatToChange().setConditionFormula(
            addCondition(report.fields(), ConditionId::objectVisibility, hidden),
            ConditionId::objectVisibility);
        const PagePtr page = report.page(2);
        ASSERT_EQ(page->boxes().size(), 2u);
        EXPECT_FALSE(page->boxes()[0].format->visible);
        EXPECT_TRUE(page->boxes()[1].format->visible);
    }
}

TEST(Pages, ContinueTheBoxOfAnInnerGroupBelowRepeatedHeaders) {
    ShortPages report;
    report.group->repeatGroupHeader = true;
    report.addFormula(u"Inner", u"{Orders.Region}");
    designs::groupBy(report, u"@Inner");
    report.header(2).setHeight(rowHeight);
    report.footer(2).setHeight(rowHeight);
    const DrawingShape box{.start = {0, 0}, .endSection = &report.footer(2), .end = {3000, 100}};
    report.header(2).addObject(std::make_unique<RDBoxObject>(&report.header(2), box));
    EXPECT_FALSE(report.page(1)->boxes().back().isBottomClosed);
    // The second page begins with the repeated header and the footer that ends the box.
    const PagePtr page = report.page(2);
    ASSERT_FALSE(page->boxes().empty());
    EXPECT_EQ(page->boxes().front().start.y, rowHeight);
    EXPECT_FALSE(page->boxes().front().isTopClosed);
}

TEST(Pages, OfADrillDownShowDetailsThatAreHiddenBefore) {
    ShortPages report;
    report.addText(u"Head", report.pageHeader(), column(0));
    report.report().toggleAreaHideForDrillDown(*report.details().area());
    EXPECT_EQ(report.shown(), "Head A B C");

    EXPECT_EQ(textOfPage(*DrillDown(report.data().parameters(), 1).page(1)), "B\n4\n5\n6\n7\n");
}

TEST(Pages, AreRefusedWhenTheirHeaderLeavesNoRoom) {
    ShortPages report;
    report.addText(u"Tall", report.pageHeader(), {0, 0, 1000, 5 * rowHeight});
    EXPECT_THAT([&] { report.page(2); },
                testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("too large for the page")));
}

TEST(Pages, InAPdfFileHaveEveryRowOnceAndTheTotalsOfTheDatabase) {
    designs::Sales sales(400);
    designs::groupBy(sales, u"Orders.Region");
    sales.sortBy(u"Orders.Id");
    sales.addField(sales.field(u"Orders.Id"), sales.details(), column(0));
    sales.addField(sales.total(1), sales.footer(1), column(0));
    std::istringstream words(textOfPdf(sales.writePdf()));
    std::string found;
    for (std::string word; words >> word;) found += word + '\n';
    std::erase(found, ',');
    EXPECT_EQ(found,
              sales.query("SELECT shown FROM (SELECT Region, Id, Id || '.00' AS shown FROM Orders UNION ALL "
                          "SELECT Region, 1e9, printf('%.2f', sum(Amount)) FROM Orders GROUP BY Region) "
                          "ORDER BY Region, Id"));
}

TEST(Pages, HaveArabicAmountsAlikeInFieldsAndTexts) {
    setUserLocale("ar-SA");
    const auto shown = [](bool isInText) {
        designs::Sales sales(1);
        RDFieldDefinition& price = sales.addFormula(u"Price", u"CCur(-1234.5)");
        if (isInText) {
            sales.addText(u"", sales.details(), column(0, 3000))
                .insertFieldElement(&price, sales.font(), 0, 0);
        } else {
            sales.addField(price, sales.details(), column(0, 3000));
        }
        std::string line = textOfPdf(sales.writePdf());
        std::erase(line, ' ');
        return line;
    };
    EXPECT_EQ(shown(true), shown(false));
    setUserLocale("en-US");
}

// If a formula hides a section or text from the second page on, the rest of a text from the first page must
// still be shown.
TEST(Pages, ContinueATextWithoutLosingACharacter) {
    CString whole;
    for (int copy = 0; copy < 20; ++copy) whole += designs::mixedScripts;
    for (const bool isTextHidden : {false, true}) {
        designs::Sales sales(1);
        sales.setContentSize({6000, 3000});
        RDTextObject& text = sales.addText(whole, sales.details(), column(0, 4000));
        text.formatToChange().canGrow = true;
        const auto hidden = [&](ConditionId id) {
            return addCondition(sales.fields(), id, u"PageNumber > 1");
        };
        if (isTextHidden) {
            constexpr auto id = ConditionId::objectVisibility;
            text.setConditionFormula(hidden(id), static_cast<LONG>(id));
        } else {
            constexpr auto id = ConditionId::sectionVisibility;
            for (RDSectionOptions* options :
                 {&sales.details().ownOptions(), &sales.details().area()->options()})
                options->setConditionFormula(hidden(id), id);
        }
        std::string shown;
        sales.forEachPage([&](const PFFormattedPage& page) {
            ASSERT_FALSE(page.sections().empty());
            const PFFormattedReportObject& object = *page.sections().at(0)->objects().at(0);
            EXPECT_LE(object.getBounds().bottom, 3000);
            EXPECT_EQ(object.isSplitAtBottom(), !page.isLastPage());
            shown += textOfObject(object);
        });
        EXPECT_GT(sales.texts().size(), 2u);
        EXPECT_EQ(shown, toUtf8(whole));
    }
}

TEST(Pages, KeepTheAccentsAboveTheFirstLineOfAContinuedText) {
    designs::Sales sales(1);
    sales.setContentSize({6000, 2 * rowHeight});
    sales.addText(u"\u1EA4\n\u1EA4\n\u1EA4\n\u1EA4", sales.details(), column(0)).formatToChange().canGrow =
        true;
    sales.details().ownOptions().keepTogether = false;
    std::vector<LONG> tops;
    sales.forEachPage([&](const PFFormattedPage& page) {
        const BitmapPtr paper = whitePaper(600, 100);
        CZDrawContext context(createBitmapContext(paper));
        context.setParent(FormatEnvironment(sales.report()).measuringContext());
        page.drawObjects(context, {0, 300});
        tops.push_back(inkBox(*paper).top);
    });
    EXPECT_GT(tops.size(), 1u);
    EXPECT_THAT(tops, testing::Each(tops.front()));
}

class ListeningDocument : public PagedDocument {
public:
    bool fireNoData() override { return true; }
    void fireBeforeFormatPage(DWORD page, RecordCursor&) override { events += "(" + std::to_string(page); }
    void fireAfterFormatPage(DWORD, RecordCursor&) override { events += ")"; }
    bool hasFormatListener(const RDSection& section) const override {
        return section.code().kind == AreaPairKind::details;
    }
    void fireFormatEvent(RDSection& section, RecordCursor& cursor) override {
        if (cursor.getCurrentRecordNumber() % 2 != 0) section.optionsToChange().visible = false;
    }

    std::string events;
};

TEST(Pages, ApplyTheChangesThatAHostMakesInEvents) {
    ShortPages<ListeningDocument> report;
    EXPECT_EQ(report.shown(), "A 1 3 B 5 / 7 C 9 11");
    EXPECT_EQ(report.data().document->events, "(1)(2)");

    report.select(u"{Orders.Id} < 0");
    report.startAnew();
    EXPECT_THAT(report.texts(), ElementsAre());
}

// A host that colours the details and their first object on odd pages.
class PaintingDocument : public PagedDocument {
public:
    void fireBeforeFormatPage(DWORD page, RecordCursor&) override { page_ = static_cast<LONG>(page); }
    bool hasFormatListener(const RDSection& section) const override {
        return section.code().kind == AreaPairKind::details;
    }
    void fireFormatEvent(RDSection& section, RecordCursor&) override {
        if (page_ % 2 == 0) return;
        section.optionsToChange().backColor = page_;
        section.objects().front()->borderToChange().backColor = static_cast<COLORREF>(page_);
    }

private:
    LONG page_ = 0;
};

TEST(Pages, ApplyTheChangesOfAHostToEveryPartOfADividedSection) {
    PagedSales<PaintingDocument> sales(1);
    sales.setContentSize({6000, 5 * rowHeight});
    sales.addField(sales.addFormula(u"Long", u"ReplicateString('words ', 200)"), sales.details(), column(0))
        .formatToChange()
        .canGrow = true;
    constexpr auto id = ConditionId::sectionVisibility;
    sales.details().setConditionFormula(addCondition(sales.fields(), id, u"PageNumber > 1"), id);
    LONG number = 0;
    sales.forEachPage([&](const PFFormattedPage& page) {
        const bool isPainted = ++number % 2 != 0;
        ASSERT_EQ(page.sections().size(), 1u);
        const PFFormattedPageContent& section = *page.sections().front();
        EXPECT_EQ(section.options().backColor, isPainted ? number : RDSectionOptionsInstance::noBackColor);
        EXPECT_EQ(section.objects().front()->borderFormat().backColor,
                  isPainted ? static_cast<COLORREF>(number) : RDAdornmentOptions::noBackColor);
    });
    EXPECT_GT(number, 3);
}

TEST(Pages, HaveDetailsForEachRecordOnlyWhereRecordsAreRead) {
    PagedSales<> report(12);
    report.addText(u"order", report.details(), column(0));
    report.addText(u"end", report.footer(0), column(0));
    EXPECT_THAT(report.texts(), ElementsAre("order\nend\n"));
    report.select(u"1 > 2");
    report.startAnew();
    EXPECT_THAT(report.texts(), ElementsAre("end\n"));
    report.addField(report.field(u"Orders.Region"), report.details(), column(1));
    report.select(u"{Orders.Id} < 0");
    report.startAnew();
    EXPECT_THAT(report.texts(), ElementsAre("end\n"));
}

TEST(Subreports, SeeWhatTheMainReportSharesAndTakeNoRoomWhenBlank) {
    ShortPages report;
    report.clear(report.details());
    const CString shared = u"WhilePrintingRecords; Shared StringVar region";
    report.addField(report.addFormula(u"Share", shared + u" := {Orders.Region}; ''"), report.header(1),
                    column(1));
    RDSubreportObject* object = nullptr;
    const PageDesigner inner = report.addSubreportOfOrders(report.footer(1), column(0, 4000), &object);
    RDPromptingVarFieldDefinition& region = inner.addParameter(u"Region", ValueType::string);
    inner.select(u"{Orders.Region} = {?Region} And {Orders.Id} Mod 8 = 1");
    report.report().subreports().setLink(region, &report.field(u"Orders.Region"), nullptr, *object, -1);
    inner.addField(inner.addFormula(u"Shown", shared + u"; region + ToText({Orders.Id}, 0)"), inner.details(),
                   column(0));
    inner.addText(u"of", inner.header(0), column(0));
    object->setSuppressIfBlank(true);
    report.footer(1).ownOptions().suppressIfBlank = true;
    EXPECT_EQ(report.shown(), "A of A1 B C / of C9");
}

TEST(Subreports, ContinueOverPagesAndShareTheirVariables) {
    designs::Sales sales(60);
    sales.setContentSize({9000, 10 * rowHeight});
    designs::subreports(sales);
    std::string shown;
    for (const std::string& page : sales.texts()) shown += page;
    EXPECT_EQ(shown,
              sales.query("WITH counted AS (SELECT Region, Id, row_number() OVER (ORDER BY Region, Id) AS n "
                          "FROM Orders) SELECT shown FROM ("
                          "SELECT Region, Id, Id || '.00|' || n || '.00' AS shown FROM counted UNION ALL "
                          "SELECT Region, 0, Region FROM counted GROUP BY Region UNION ALL "
                          "SELECT Region, 1e9, max(n) || '.00' FROM counted GROUP BY Region) "
                          "ORDER BY Region, Id"));
}

// The frame has room for ten rows, so the last two of the twelve aren't shown.
TEST(Subreports, ThatCanNotGrowContinueToTheEndOfTheirFrames) {
    for (const bool isKeptTogether : {false, true}) {
        designs::Sales sales(12);
        sales.select(u"{Orders.Id} = 1");
        sales.setContentSize({6000, 2000});
        sales.addText(u"Above", sales.header(0), {0, 0, 1500, 950});
        RDSubreportObject* object = nullptr;
        const PageDesigner inner = sales.addSubreportOfOrders(sales.details(), {0, 0, 4000, 3000}, &object);
        inner.addField(inner.addFormula(u"Number", u"ToText({Orders.Id}, 0)"), inner.details(),
                       {0, 0, 1500, 300});
        object->formatToChange().canGrow = false;
        object->formatToChange().keepTogether = isKeptTogether;
        sales.details().ownOptions().keepTogether = isKeptTogether;
        sales.addText(u"Below", sales.footer(0), column(0));
        if (isKeptTogether) {
            EXPECT_THAT(sales.texts(), ElementsAre("Above\n", "1\n2\n3\n4\n5\n6\n", "7\n8\n9\n10\nBelow\n"));
        } else {
            EXPECT_THAT(sales.texts(), ElementsAre("Above\n1\n2\n3\n", "4\n5\n6\n7\n8\n9\n", "10\nBelow\n"));
        }
    }
}

TEST(Subreports, NumberTheirOwnPages) {
    ShortPages report;
    report.select(u"{Orders.Id} <= 3");
    report.footer(0).ownOptions().newPageBefore = true;
    const PageDesigner inner = report.addSubreportOfOrders(report.footer(0), column(0, 4000));
    inner.select(u"{Orders.Id} <= 5");
    inner.addField(inner.special(QVSpecialVarType::pageNofM), inner.details(), column(0, 3000));
    inner.details().setHeight(2 * rowHeight);
    EXPECT_EQ(report.shown(), "A 1 2 3 / Page 1 of 3 Page 1 of 3 / Page 2 of 3 Page 2 of 3 / Page 3 of 3");
}

TEST(Subreports, AreWidenedForGridsThatContinueOnTheNextSheet) {
    designs::Sales sales(60);
    sales.setContentSize({9000, 9000});
    const PageDesigner inner = sales.addSubreportOfOrders(sales.header(0), {1000, 0, 4000, 300});
    inner.addFormula(u"Month", u"ToText({Orders.Day}, 'MM')");
    designs::addCrossTab(inner, inner.header(0), {u"Orders.City"}, {u"@Month"});
    inner.addText(u"Cut at the frame", inner.footer(0), {2000, 0, 5000, 240});

    const PagePtr page = sales.page(1);
    const auto& shown =
        static_cast<PFFormattedInPlaceSubReportObject&>(*page->sections().front()->objects().front());
    std::size_t columns = 0;
    LONG end = 0;
    for (const auto& object : shown.subreportPage()->sections().front()->objects()) {
        columns += static_cast<PFFormattedGridObject&>(*object).piece()->bands.columns.size();
        end = 1000 + object->getBounds().right;
        EXPECT_EQ((1000 + object->getBounds().left) / 9000, (end - 1) / 9000);
    }
    EXPECT_EQ(columns, 13u);
    EXPECT_GE(shown.getBounds().right, end);
    EXPECT_GE(page->computeExtent(), end);
    EXPECT_EQ(shown.subreportPage()->sections().back()->size().cx, 3000);
}

}  // namespace
}  // namespace varnock
