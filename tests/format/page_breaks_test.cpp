// The options of sections and groups that end a page or keep sections together.
#include <gmock/gmock.h>

#include "short_pages.h"

namespace varnock {
namespace {

using designs::column;
using designs::rowHeight;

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

}  // namespace
}  // namespace varnock
