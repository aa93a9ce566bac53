// Export formats that are made from pages, and printing.
#include <ranges>
#include <regex>

#include "export/exported_sales.h"
#include "foundation/printing/printer.h"
#include "model/objects/blob_field_object.h"
#include "platform/locale/locale_settings.h"
#include "platform/settings/profile.h"
#include "support/file_size_limit.h"
#include "support/photograph.h"
#include "support/test_printer.h"

namespace varnock {
namespace {

using enum ExportFormatType;

std::ptrdiff_t pageCountOf(const std::string& pdf) {
    return std::ranges::count(textOfPdf(pdf), '\f');
}

HRESULT printInto(ExportedSales& sales, TextView file, LONG copies = 1, bool collated = true, LONG first = 1,
                  LONG last = -1) {
    return sales.request.printOut(Variant(false), Variant(copies), Variant(collated), Variant(first),
                                  Variant(last), {}, file);
}

// Returns the page numbers that are printed on the file's pages, in the order of the file.
std::string pageNumbersOf(const std::string& pdf) {
    return runShell("pdftotext " + pdf + " - | grep -Po '(?<=Page )\\d+' | xargs");
}

TEST(PdfExport, HasTheDatabasesTotalsAndEqualsThePrintOut) {
    ExportedSales sales(300);
    designs::listing(sales);
    sales.addText(u"Grüße, Ελλάδα, שלום", sales.footer(0), designs::column(0, 5000));
    const std::string pdf = sales.exportAs(portableDocFormat);
    EXPECT_EQ(faultsOfPdf(pdf), "");
    const std::string text = textOfPdf(pdf);
    for (const std::string& total : wordsOf(sales.query(
             "SELECT printf('%,d.%02d', sum(Amount), sum(Amount) * 100 % 100) FROM Orders GROUP BY Region")))
        EXPECT_THAT(text, HasSubstr(total));
    for (const char* word : {"Grüße", "Ελλάδα", "שלום"}) EXPECT_THAT(text, HasSubstr(word));
    EXPECT_EQ(sales.request.getRecordsRead(), 300);
    EXPECT_EQ(sales.request.getRecordsPrinted(), 300);

    ASSERT_EQ(printInto(sales, sales.folder.text("printed")), S_OK) << lastErrorChain();
    EXPECT_EQ(textOfPdf(sales.folder.path("printed")), text);
}

TEST(PdfExport, HasTheHyperlinksOfItsObjects) {
    ExportedSales sales(2);
    designs::listing(sales);
    const auto inside = [&] {
        const std::string file = sales.exportAs(portableDocFormat);
        EXPECT_EQ(faultsOfPdf(file), "");
        return runShell("qpdf --qdf " + file + " -");
    };
    EXPECT_THAT(inside(), Not(HasSubstr("/Annot")));
    LONG place = 0;
    for (const char16_t* link : {u"javascript:alert(1)", u"https://example.org/?a=(ü)"}) {
        RDFieldObject& shown =
            sales.addField(sales.field(u"Orders.City"), sales.details(), designs::column(place++, 3000));
        shown.formatToChange().hyperlinkText = link;
    }
    const std::string file = inside();
    EXPECT_THAT(file, HasSubstr("/URI (https://example.org/?a=%28%C3%BC%29)"));
    EXPECT_THAT(file, Not(HasSubstr("javascript")));
}

TEST(PdfExport, TakesSeveralSheetsForAWidePage) {
    ExportedSales sales(1);
    const LONG sheet = contentSizeOf(sales.report()).cx;
    sales.report().page().pagesAcross = 2;
    sales.addText(u"first", sales.details(), {sheet - 800, 0, sheet - 100, 240});
    sales.addText(u"second", sales.details(), {sheet + 100, 0, sheet + 1000, 240});
    EXPECT_EQ(textOfPdf(sales.exportAs(portableDocFormat), "-raw"), "first\fsecond\f");
}

TEST(PdfExport, KeepsToItsPageRange) {
    ExportedSales sales(300);
    designs::listing(sales);
    const std::ptrdiff_t count = pageCountOf(sales.exportAs(portableDocFormat));
    sales.options.pdfExportAllPages = false;
    sales.options.pdfFirstPageNumber = 2;
    sales.options.pdfLastPageNumber = 3;
    EXPECT_EQ(pageNumbersOf(sales.exportAs(portableDocFormat)), "2 3\n");
    sales.options.pdfLastPageNumber = 99;
    EXPECT_EQ(pageCountOf(sales.exportAs(portableDocFormat)), count - 1);
    sales.options.pdfFirstPageNumber = 98;
    EXPECT_TRUE(failed(sales.tryExport(portableDocFormat, "none")));
    EXPECT_EQ(sales.files(), std::set<std::string>{"out"});
}

TEST(PrintOut, MakesCopiesItselfWhereThePrinterCannot) {
    ExportedSales sales(300);
    designs::listing(sales);
    for (const auto& [collated, order] : {std::pair{true, "2 3 2 3\n"}, {false, "2 2 3 3\n"}}) {
        ASSERT_EQ(printInto(sales, sales.folder.text("printed"), 2, collated, 2, 3), S_OK)
            << lastErrorChain();
        EXPECT_EQ(pageNumbersOf(sales.folder.path("printed")), order);
    }
    EXPECT_TRUE(failed(printInto(sales, sales.folder.text("beyond"), 1, true, 99)));
    EXPECT_THAT(lastErrorChain(), HasSubstr("31571"));
    EXPECT_TRUE(failed(printInto(sales, {})));
    EXPECT_THAT(lastErrorChain(), HasSubstr("31569"));
    EXPECT_EQ(sales.request.status(), PrintingProgress::failed);
    EXPECT_EQ(sales.files(), std::set<std::string>{"printed"});
}

TEST(PrintOut, IntoAFileNeedsNoPrinter) {
    ExportedSales sales(10);
    designs::listing(sales);
    DEVMODEW paper;
    paper.dmFields = pageField::orientation | pageField::paperSize;
    paper.dmOrientation = DEVMODEW::landscape;
    paper.dmPaperSize = 1;
    sales.report().page().setPrinter(createUnPrinter(&paper), true, true);
    ASSERT_EQ(printInto(sales, sales.folder.text("printed"), 2), S_OK) << lastErrorChain();
    EXPECT_EQ(pageNumbersOf(sales.folder.path("printed")), "1 1\n");
    EXPECT_THAT(runShell("pdfinfo " + sales.folder.path("printed")), HasSubstr("792 x 612"));
    EXPECT_TRUE(failed(printInto(sales, {})));
}

TEST(PrintOut, LeavesCopiesToAPrinterThatMakesThem) {
    ExportedSales sales(10);
    designs::listing(sales);
    TestPrinter peer;
    profile::setFile(sales.folder.text("settings"));
    EXPECT_TRUE(profile::write(u"devices", u"Office", u"Driver," + peer.port()));
    EXPECT_FALSE(createPrinter(u"Unknown", {}, {}, nullptr, true));
    sales.report().page().setPrinter(createPrinter(u"Office", u"Driver", peer.port(), nullptr, true), true,
                                     true);
    EXPECT_EQ(printInto(sales, {}, 3), S_OK) << lastErrorChain();
    TestPrinter::Request job = peer.takeJob();
    EXPECT_EQ(job.options["copies"], "3");
    sales.folder.write("job", job.document);
    EXPECT_EQ(pageNumbersOf(sales.folder.path("job")), "1\n");
    profile::setFile({});
}

// Returns the letters in the order of their codes, so that texts with different line breaks are equal.
std::string lettersOf(std::string text) {
    std::erase_if(text, [](char c) { return static_cast<unsigned char>(c) <= ' '; });
    std::ranges::sort(text);
    return text;
}

TEST(PageFormats, ShowTheWordsOfThePdf) {
    for (const designs::Design& design : designs::all) {
        SCOPED_TRACE(design.name);
        ExportedSales sales(120);
        design.apply(sales);
        const std::string pdf = sales.exportAs(portableDocFormat, "out.pdf");
        EXPECT_EQ(faultsOfPdf(pdf), "");
        const std::string html = textOfHtml(sales.folder, sales.exportAs(html40, "out.html"));
        const std::string plain = sales.textAs(text);
        const std::string tabSeparated = sales.textAs(tabSeparatedText);
        // Tab-separated text doesn't divide long words between lines as the other text does, so only their
        // letters are equal.
        if (design.apply == designs::memos) {
            EXPECT_EQ(lettersOf(tabSeparated), lettersOf(plain));
        } else {
            EXPECT_EQ(wordsOf(tabSeparated), wordsOf(plain));
        }
        // Skips designs with mixed writing directions, clipped texts or repeated headings, which the PDF's
        // reader shows in its own way.
        if (design.apply == designs::memos || design.apply == designs::samples ||
            design.apply == designs::crossTab)
            continue;
        const std::multiset<std::string> words = wordsOf(textOfPdf(pdf));
        EXPECT_EQ(wordsOf(html), words);
        EXPECT_EQ(wordsOf(plain), words);
    }
}

// Modules get the pages of long reports on a separate thread, which must neither mix them up nor hide a
// failure.
TEST(PageFormats, KeepTheOrderOfManyPagesAndLeaveNoFileAfterAFailure) {
    ExportedSales sales(2000);
    sales.query(
        "UPDATE Orders SET City = CASE Id % 3 WHEN 0 THEN 'Zürich' WHEN 1 THEN '東京' ELSE 'Rom' END || Id");
    sales.addField(sales.field(u"Orders.City"), sales.details(), {0, 0, 3000, 240});
    const auto inOrder = [](const std::string& text) {
        std::istringstream stream(text);
        return std::vector<std::string>(std::istream_iterator<std::string>(stream), {});
    };
    const std::vector<std::string> words = inOrder(textOfPdf(sales.exportAs(portableDocFormat)));
    EXPECT_EQ(words.size(), 2000);
    EXPECT_EQ(inOrder(sales.textAs(text)), words);
    EXPECT_EQ(inOrder(textOfHtml(sales.folder, sales.exportAs(html40))), words);

    const std::set<std::string> files = sales.files();
    const FileSizeLimit limit(100'000);
    EXPECT_TRUE(failed(sales.tryExport(html40, "none")));
    EXPECT_EQ(sales.files(), files);
}

TEST(PageFormats, HaveTheCellsOfCrossTabsInTheirRowsAndColumns) {
    ExportedSales sales(3);
    sales.query("UPDATE Orders SET Region = iif(Id = 2, 'Bonn', 'Ulm'), City = 'Q' || Id, Amount = Id");
    const auto addGrid = [&](LONG left) {
        RDCrossTabObject& grid =
            sales.add(RDCrossTabObject::create(sales.header(0)), sales.header(0), {left, 0, left + 100, 100});
        EXPECT_EQ(grid.addRow(sales.field(u"Orders.Region")), errors::none);
        EXPECT_EQ(grid.addColumn(sales.field(u"Orders.City")), errors::none);
        EXPECT_EQ(
            grid.addSummary({.field = &sales.field(u"Orders.Amount"), .operation = QVSummaryType::maximum}),
            errors::none);
        grid.borderToChange().backColor = 0x0000FF;
    };
    addGrid(1000);
    EXPECT_THAT(textOfHtml(sales.folder, sales.exportAs(html40)),
                testing::ContainsRegex("Q3\\s+Total\\s+Bonn\\s+2.00\\s+2.00\\s+Ulm\\s+1.00\\s+3.00"));
    EXPECT_THAT(sales.folder.read("out"), HasSubstr("background:#ff0000"));
    // On the narrow page, each column of the cross-tab needs a sheet of its own.
    for (const LONG width : {10000, 2000}) {
        sales.setContentSize({width, 12000});
        EXPECT_EQ(sales.textAs(tabSeparatedText),
                  "\tQ1\tQ2\tQ3\tTotal\r\nBonn\t\t2.00\t\t2.00\r\nUlm\t1.00\t\t3.00\t3.00\r\n"
                  "Total\t1.00\t2.00\t3.00\t3.00\r\n");
    }
    // A second cross-tab overlaps the last columns of the first.
    addGrid(3500);
    sales.setContentSize({20000, 12000});
    sales.addText(u"Sales", sales.header(0), {0, 0, 900, 240});
    EXPECT_THAT(sales.textAs(tabSeparatedText),
                testing::StartsWith("Sales\t\tQ1\tQ2\tQ3\tTotal\t\tQ1\tQ2\tQ3\tTotal\r\n"
                                    "\tBonn\t\t2.00\t\t2.00\tBonn\t\t2.00\t\t2.00\r\n"));
}

TEST(TextExport, LinesUpItsColumnsAndBreaksPagesAsAsked) {
    ExportedSales sales(4);
    sales.addField(sales.field(u"Orders.Region"), sales.details(), {0, 0, 1200, 240});
    sales.addField(sales.field(u"Orders.Amount"), sales.details(), {1200, 0, 2400, 240});
    // Page breaks of the report remain in addition to those after every two lines.
    sales.details().setConditionFormula(
        addCondition(sales.fields(), ConditionId::newPageAfter, u"{Orders.Id} = 1"),
        ConditionId::newPageAfter);
    sales.options.numberOfLinesPerPage = 2;
    EXPECT_EQ(sales.textAs(paginatedText),
              "West          229.75\r\n\fSouth         209.50\r\nNorth         189.25\r\n\f"
              "East          169.00\r\n");
    EXPECT_EQ(sales.textAs(tabSeparatedText),
              "West\t229.75\r\nSouth\t209.50\r\nNorth\t189.25\r\nEast\t169.00\r\n");
    sales.query("UPDATE Orders SET Region = '東京e' || char(0x301)");
    sales.request.discardSavedData();
    EXPECT_THAT(sales.textAs(text), testing::StartsWith("東京e\u0301         229.75"));
}

TEST(PageFormats, PutTextAfterATabAtTheTabStop) {
    ExportedSales sales(1);
    RDTextObject& text = sales.addText(u"\tTotal", sales.details(), {0, 0, 4050, 240});
    text.content().paragraphs().front()->format.insertTabStop(RDTabStop(2000));
    text.contentChanged();
    EXPECT_THAT(sales.textAs(html40), HasSubstr("{left:100pt}"));
    EXPECT_EQ(sales.textAs(ExportFormatType::text), std::string(17, ' ') + "Total\r\n");
    text.content().paragraphs().front()->format.setAlignment(QVAlignment::right);
    text.contentChanged();
    EXPECT_EQ(sales.textAs(ExportFormatType::text), std::string(30, ' ') + "Total\r\n");

    ExportedSales hebrew(1);
    RDTextObject& bank = hebrew.addText(u"שלום\tבנק", hebrew.details(), {0, 0, 8000, 240});
    bank.content().paragraphs().front()->format.setAlignment(QVAlignment::right);
    bank.contentChanged();
    EXPECT_THAT(hebrew.textAs(ExportFormatType::text), testing::StartsWith(std::string(20, ' ')));
}

TEST(TextExport, KeepsTheColumnsOfEmptyFieldsButNotOfHiddenOnes) {
    ExportedSales sales(2);
    sales.query("UPDATE Orders SET City = iif(Id = 1, NULL, 'Rome'), Region = 'North'");
    LONG column = 0;
    for (const char16_t* name : {u"Orders.Note", u"Orders.City", u"Orders.Region"})
        sales.addField(sales.field(name), sales.details(), designs::column(column++));
    sales.details().objects().front()->formatToChange().visible = false;
    EXPECT_EQ(sales.textAs(tabSeparatedText), "\tNorth\r\nRome\tNorth\r\n");
}

TEST(TextExport, KeepsTheColumnsOfObjectsThatAFormulaHides) {
    for (const bool isShownByDesign : {true, false}) {
        ExportedSales sales(2);
        sales.addText(u"Late", sales.details(), designs::column(0));
        sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(1));
        sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(2));
        for (int i = 0; i < 2; ++i) {
            RDReportObjectFormat& format = sales.details().objects()[i]->formatToChange();
            format.visible = isShownByDesign;
            format.setConditionFormula(
                addCondition(sales.fields(), ConditionId::objectVisibility, u"{Orders.Id} = 1"),
                ConditionId::objectVisibility);
        }
        EXPECT_EQ(sales.textAs(tabSeparatedText), "\t\t1.00\r\nLate\t2.00\t2.00\r\n");
    }
}

TEST(TextExport, KeepsOneColumnForTextsThatAreShownInTurn) {
    ExportedSales sales(3);
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(1));
    const auto addText = [&](const CString& text, const RECT& rect, const CString& hidden) {
        sales.addText(text, sales.details(), rect)
            .formatToChange()
            .setConditionFormula(addCondition(sales.fields(), ConditionId::objectVisibility, hidden),
                                 ConditionId::objectVisibility);
    };
    addText(u"open", designs::column(0), u"{Orders.Id} <> 1");
    addText(u"paid", designs::column(0), u"{Orders.Id} <> 2");
    addText(u"Late", {0, 400, 1000, 640}, u"{Orders.Id} <> 2");
    EXPECT_EQ(sales.textAs(tabSeparatedText), "open\t1.00\r\npaid\t2.00\r\nLate\r\n\t3.00\r\n");
}

TEST(TextExport, HasNoEmptyRowsForSuppressedDuplicates) {
    ExportedSales sales(2);
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0));
    sales.addText(u"Orders", sales.details(), {0, 400, 1500, 640}).setSuppressIfDuplicated(true);
    EXPECT_EQ(sales.textAs(tabSeparatedText), "1.00\r\nOrders\r\n2.00\r\n");
}

TEST(TextExport, KeepsLinesBesideLargeLettersApart) {
    ExportedSales sales(1);
    sales.addText(u"A", sales.details(), {0, 0, 1000, 1200}).setFont(sales.font(1000));
    sales.addText(u"one", sales.details(), {1440, 100, 2400, 340});
    sales.addText(u"two", sales.details(), {1440, 400, 2400, 640});
    EXPECT_EQ(sales.textAs(text), "A           one\r\n            two\r\n");
}

TEST(TextExport, KeepsAValueWithLinesAndCellsInOneColumn) {
    ExportedSales sales(1);
    sales.query("UPDATE Orders SET City = 'Rio Wordwordwordword', Region = 'North'");
    sales.addField(sales.field(u"Orders.City"), sales.details(), {0, 0, 800, 1440});
    sales
        .addField(sales.addFormula(u"Cells", u"'<table><tr><td>3</td><td>12.50</td></tr></table>'"),
                  sales.details(), {1000, 0, 2500, 240})
        .fieldFormatToChange()
        .string()
        .textFormat = TextFormat::html;
    sales.addField(sales.field(u"Orders.Region"), sales.details(), {2500, 0, 4000, 240});
    EXPECT_EQ(sales.textAs(tabSeparatedText), "Rio Wordwordwordword\t3 12.50\tNorth\r\n");
}

TEST(TextExport, HasLinesForWhichTheirFieldHasNoRoom) {
    for (const LONG height : {240, 600}) {
        ExportedSales sales(1);
        sales.query(
            "UPDATE Orders SET Region = 'North', City = 'Rio' || char(13, 10, 10) || 'Word word' || "
            "char(10) || 'end'");
        sales.addField(sales.field(u"Orders.City"), sales.details(), {0, 0, 800, height});
        sales.addField(sales.field(u"Orders.Region"), sales.details(), designs::column(1));
        EXPECT_EQ(sales.textAs(tabSeparatedText), "Rio Word word end\tNorth\r\n") << height;
    }
}

TEST(TextExport, PutsTotalsUnderTheirValuesWithoutDetailsAndInSubreports) {
    ExportedSales sales(2, 1);
    sales.query("UPDATE Orders SET Region = 'North', Amount = 5");
    sales.addText(u"Number", sales.pageHeader(), designs::column(1));
    sales.addText(u"Amount", sales.pageHeader(), designs::column(2));
    sales.addField(sales.field(u"Orders.Region"), sales.footer(1), designs::column(0));
    for (const int level : {1, 0}) {
        sales.addField(sales.total(level, u"Orders.Id"), sales.footer(level), designs::column(1));
        sales.addField(sales.total(level, u"Orders.Amount"), sales.footer(level), designs::column(2));
    }
    const PageDesigner inner = sales.addSubreportOfOrders(sales.footer(0), {0, 300, 6000, 300});
    inner.addField(inner.field(u"Orders.Region"), inner.details(), designs::column(0));
    inner.addField(inner.field(u"Orders.Id"), inner.details(), designs::column(1));
    inner.addField(inner.total(0, u"Orders.Id"), inner.footer(0), designs::column(1));
    EXPECT_EQ(sales.textAs(tabSeparatedText),
              "\tNumber\tAmount\r\nNorth\t3.00\t10.00\r\n\t3.00\t10.00\r\n"
              "North\t1.00\r\nNorth\t2.00\r\n\t3.00\r\n");
}

TEST(TextExport, PutsAllLinesOfASubreportIntoItsColumns) {
    ExportedSales sales(2);
    sales.query("UPDATE Orders SET Region = 'North'");
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0));
    const PageDesigner inner = sales.addSubreportOfOrders(sales.details(), {3000, 0, 9000, 300});
    inner.addField(inner.field(u"Orders.Region"), inner.details(), designs::column(0));
    inner.addField(inner.field(u"Orders.Id"), inner.details(), designs::column(1));
    EXPECT_EQ(sales.textAs(tabSeparatedText),
              "1.00\tNorth\t1.00\r\n\tNorth\t2.00\r\n2.00\tNorth\t1.00\r\n\tNorth\t2.00\r\n");
}

TEST(TextExport, PutsASubreportBesideOtherValuesBelowItsHeading) {
    for (const bool isInFooter : {false, true}) {
        ExportedSales sales(1, 1);
        sales.query("UPDATE Orders SET Region = 'North'");
        for (const int column : {0, 1, 2})
            sales.addText(CString(std::u16string(1, u'A' + column)), sales.pageHeader(),
                          designs::column(column));
        RDSection& section = isInFooter ? sales.footer(1) : sales.details();
        sales.addField(sales.field(u"Orders.Id"), section, designs::column(0));
        sales.addField(sales.field(u"Orders.Region"), section, designs::column(2));
        const PageDesigner inner = sales.addSubreportOfOrders(section, designs::column(1));
        inner.addField(inner.total(0, u"Orders.Id"), inner.footer(0), designs::column(0));
        EXPECT_EQ(sales.textAs(tabSeparatedText), "A\tB\tC\r\n1.00\t1.00\tNorth\r\n");
        EXPECT_EQ(sales.textAs(commaSeparatedValues), "\"A\",\"B\",\"C\"\r\n1,,\"North\"\r\n,1\r\n");
    }
}

TEST(TextExport, KeepsTheColumnsOfASubreportThatIsEmpty) {
    ExportedSales sales(1);
    sales.query("UPDATE Orders SET Region = 'North'");
    for (const int column : {0, 1, 2, 3})
        sales.addText(CString(std::u16string(1, u'A' + column)), sales.pageHeader(), designs::column(column));
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0));
    sales.addField(sales.field(u"Orders.Region"), sales.details(), designs::column(3));
    RECT place = designs::column(1);
    place.right = designs::column(2).right;
    const PageDesigner inner = sales.addSubreportOfOrders(sales.details(), place);
    inner.addField(inner.field(u"Orders.Id"), inner.details(), designs::column(0));
    inner.addField(inner.field(u"Orders.Region"), inner.details(), designs::column(1));
    EXPECT_EQ(sales.textAs(tabSeparatedText), "A\tB\tC\tD\r\n1.00\t1.00\tNorth\tNorth\r\n");
    EXPECT_EQ(sales.textAs(commaSeparatedValues),
              "\"A\",\"B\",\"C\",\"D\"\r\n1,,,\"North\"\r\n,1,\"North\"\r\n");
    inner.select(u"{Orders.Id} > 1");
    EXPECT_EQ(sales.textAs(tabSeparatedText), "A\tB\tC\tD\r\n1.00\t\t\tNorth\r\n");
}

// The order must not depend on which subreport begins a little higher.
TEST(TextExport, HasSubreportsInOnePlaceInTheOrderOfTheirNames) {
    for (const LONG first : {0, 100}) {
        ExportedSales sales(1);
        sales.query("UPDATE Orders SET Region = 'North'");
        for (const auto& [field, top] : {std::pair(u"Orders.Region", first), {u"Orders.Id", 100 - first}}) {
            const PageDesigner inner = sales.addSubreportOfOrders(sales.details(), {0, top, 6000, top + 300});
            inner.addField(inner.field(field), inner.details(), designs::column(0));
        }
        EXPECT_EQ(sales.textAs(tabSeparatedText), "North\t1.00\r\n") << first;
    }
}

// Letters of 12 points have lines of 240 twips, so texts that are farther apart have empty lines between
// them.
TEST(TextExport, KeepsTheEmptyLinesOfAForm) {
    ExportedSales sales(1);
    for (const LONG line : {1, 2, 5})
        sales.addText(u"Line", sales.details(), {0, line * 240, 1000, line * 240 + 240})
            .setFont(sales.font(240));
    EXPECT_EQ(sales.textAs(paginatedText), "\r\nLine\r\nLine\r\n\r\n\r\nLine\r\n");
}

TEST(TextExport, PutsTheParagraphsOfATextBesideTheirFields) {
    ExportedSales sales(1);
    sales.query("UPDATE Orders SET City = 'Rome', Region = 'North'");
    const LONG lineHeight = sales.font()->height();
    sales.addText(u"City:\nRegion:\nNo\tWordword wordword", sales.details(), {0, 0, 1500, 1440});
    sales.addField(sales.field(u"Orders.City"), sales.details(), {1500, 0, 3000, 240});
    sales.addField(sales.field(u"Orders.Region"), sales.details(),
                   {1500, lineHeight, 3000, lineHeight + 240});
    EXPECT_EQ(sales.textAs(tabSeparatedText), "City:\tRome\r\nRegion:\tNorth\r\nNo\tWordword wordword\r\n");
}

TEST(TextExport, PutsTheLinesOfAValueInsideATextIntoOneRow) {
    ExportedSales sales(2);
    sales.query(
        "UPDATE Orders SET City = iif(Id = 1, 'High St', '') || char(10) || 'London', Region = 'North'");
    sales.addText(u"\nUK", sales.details(), {0, 0, 1500, 1440})
        .insertFieldElement(&sales.field(u"Orders.City"), sales.font(), 0, 0);
    sales.addField(sales.field(u"Orders.Region"), sales.details(), designs::column(1));
    EXPECT_EQ(sales.textAs(tabSeparatedText), "High St London\tNorth\r\nUK\r\nLondon\tNorth\r\nUK\r\n");
}

TEST(TextExport, HasLettersOfTheChosenWidth) {
    ExportedSales sales(1);
    sales.addText(u"Sales", sales.details(), {720, 0, 1440, 240});
    sales.options.useDefaultCharactersPerInch = false;
    sales.options.userDefinedCharactersPerInch = 20;
    EXPECT_EQ(sales.textAs(paginatedText), "          Sales\r\n");
}

TEST(HtmlExport, NeverTurnsDataIntoMarkup) {
    ExportedSales sales(2);
    sales.query("UPDATE Orders SET City = '<script>a&b\"'");
    for (const char16_t* link : {u"javascript:alert(1)", u"https://example.org/?a=\"&b"}) {
        const auto place = static_cast<LONG>(sales.details().objects().size());
        RDFieldObject& shown =
            sales.addField(sales.field(u"Orders.City"), sales.details(), designs::column(place, 3000));
        shown.formatToChange().hyperlinkText = link;
    }
    const std::string html = sales.textAs(html40);
    EXPECT_THAT(html, Not(HasSubstr("<script")));
    EXPECT_THAT(html, Not(HasSubstr("javascript:")));
    EXPECT_THAT(html, HasSubstr("href=\"https://example.org/?a=&quot;&amp;b\""));
    EXPECT_THAT(textOfHtml(sales.folder, sales.folder.path("out")), HasSubstr("<script>a&b\""));
}

TEST(HtmlExport, NeedsNoSymbolFontsToShowTheirSymbols) {
    ExportedSales sales(1);
    sales.query("UPDATE Orders SET City = 'þ¨7 a'");
    for (LONG place = 0; const char16_t* face : {u"Wingdings", u"SYMBOL"}) {
        RDFieldObject& shown =
            sales.addField(sales.field(u"Orders.City"), sales.details(), designs::column(place++, 3000));
        shown.fontColourToChange().font = sales.report().getFontCache()->getFont(face, 0, 0, {.size = 200});
    }
    const std::string html = sales.textAs(html40);
    EXPECT_THAT(html, HasSubstr(">☑◻7 a<"));
    EXPECT_THAT(html, HasSubstr(">þ¨7 α<"));
}

TEST(HtmlExport, CutsOnlyNumbersThatPagesCutToo) {
    ExportedSales sales(1);
    const auto addAmount = [&](LONG left, LONG width) -> RDFieldObject& {
        return sales.addField(sales.field(u"Orders.Amount"), sales.details(), {left, 0, left + width, 240});
    };
    RDFieldObject& amount = addAmount(0, 300);
    const char* const cut = "height:12pt;display:flex;justify-content:flex-end;text-align:right";
    const char* const whole = "height:12pt;overflow:visible;display:flex;justify-content:flex-end";
    EXPECT_THAT(sales.textAs(html40), HasSubstr(cut));
    amount.formatToChange().horAlignment = QVAlignment::justified;
    EXPECT_THAT(sales.textAs(html40), Not(HasSubstr("text-align:right")));
    amount.formatToChange().horAlignment = QVAlignment::standard;
    amount.fieldFormatToChange().common().useSystemDefaults = false;
    amount.fieldFormatToChange().number().allowFieldClipping = false;
    EXPECT_THAT(sales.textAs(html40), HasSubstr(whole));
    // A number that fits on pages isn't cut, because the reader's font may be wider than theirs.
    amount.fieldFormatToChange().number().allowFieldClipping = true;
    EXPECT_THAT(sales.textAs(html40), Not(HasSubstr(whole)));
    addAmount(1000, 900);
    EXPECT_THAT(sales.textAs(html40), HasSubstr(whole));
}

TEST(HtmlExport, ShowsAllNumbersThatFitOnPages) {
    ExportedSales sales(1);
    sales.query("UPDATE Orders SET Amount = 999.99");
    // One field for each width from too narrow to wide enough.
    constexpr LONG narrowest = 570, count = 40;
    for (LONG i = 0; i < count; ++i) {
        RDFieldObject& amount = sales.addField(sales.field(u"Orders.Amount"), sales.details(),
                                               {0, 240 * i, narrowest + i, 240 * (i + 1)});
        amount.fieldFormatToChange().common().useSystemDefaults = false;
        amount.fieldFormatToChange().number().allowFieldClipping = false;
    }
    const auto shownIn = [](const std::string& text) {
        return std::ranges::distance(std::views::split(text, std::string_view("999.99"))) - 1;
    };
    const auto onPages = shownIn(textOfPdf(sales.exportAs(portableDocFormat)));
    EXPECT_THAT(onPages, testing::AllOf(testing::Gt(0), testing::Lt(count)));
    EXPECT_THAT(shownIn(sales.textAs(html40)), testing::AllOf(testing::Ge(onPages), testing::Lt(count)));
}

TEST(HtmlExport, KeepsRoomForTheBracketsOfOtherNumbersInTheColumn) {
    for (const WORD rotation : {0, 90, 270}) {
        ExportedSales sales(2);
        sales.query("UPDATE Orders SET Amount = iif(Id = 1, 5, -5)");
        // The second field also has room for the closing bracket, which is all that pages need. The third has
        // room only for the digits, so pages show marks there.
        LONG left = 0;
        for (const LONG length : {1500, 470, 410}) {
            const SIZE size = rotation == 0 ? SIZE{length, 240} : SIZE{240, length};
            RDFieldObject& amount = sales.addField(sales.field(u"Orders.Amount"), sales.details(),
                                                   {left, 0, left + size.cx, size.cy});
            amount.formatToChange().rotation = rotation;
            amount.fieldFormatToChange().common().useSystemDefaults = false;
            amount.fieldFormatToChange().number().negativeType = NegativeType::bracketed;
            amount.fieldFormatToChange().number().allowFieldClipping = false;
            left += length;
        }
        const std::string html = sales.textAs(html40);
        const std::regex digits(">5\\.00<");
        EXPECT_EQ(std::distance(std::sregex_iterator(html.begin(), html.end(), digits), {}), 2);

        const auto widthOf = [&](const std::string& value) {
            std::smatch found;
            const std::regex element("class=\"_[0-9]+ (_[0-9]+)\" [^>]*>" + value + "<");
            if (!std::regex_search(html, found, element)) return 0.0;
            const std::regex rule("\\." + found.str(1) + "\\{left:[^;]+;width:([0-9.]+)pt");
            return std::regex_search(html, found, rule) ? std::stod(found.str(1)) : 0.0;
        };
        constexpr double bracket = 3.33;  // the width in points
        EXPECT_NEAR(widthOf("\\(5\\.00\\)") - widthOf("5\\.00"), bracket, 0.1) << rotation;
    }
}

TEST(HtmlExport, PutsLinksInTheirPlaceAndDescribesPictures) {
    ExportedSales sales(1);
    for (const char16_t* tip : {u"''", u"'A \"flag\"'"}) {
        RDReportObjectFormat& format =
            sales.addPicture(*designs::flag(), sales.details(), {0, 300, 300, 540}).formatToChange();
        format.hyperlinkText = u"https://example.org/";
        format.setConditionFormula(addCondition(sales.fields(), ConditionId::toolTipText, tip),
                                   ConditionId::toolTipText);
        format.cssClass = u"mark";
    }
    const std::string html = sales.textAs(html40);
    EXPECT_THAT(html,
                testing::ContainsRegex("<a class=\"_[0-9]+\" style=\"top:[0-9.]+pt\" "
                                       "href=\"https://example.org/\"><img alt=\"https://example.org/\""));
    EXPECT_THAT(html,
                HasSubstr("aria-label=\"A &quot;flag&quot;\" title=\"A &quot;flag&quot;\" class=\"mark "));
}

TEST(HtmlExport, AlignsSingleLinesAsTheirMarkupAndIndentsSay) {
    ExportedSales sales(1);
    RDFieldObject& field = sales.addField(sales.addFormula(u"Marked", u"'<p align=right>x'"), sales.details(),
                                          designs::column(0));
    field.fieldFormatToChange().string().textFormat = TextFormat::html;
    EXPECT_THAT(sales.textAs(html40), HasSubstr("text-align:right"));
    field.fieldFormatToChange().string().rightIndent = 300;
    sales.request.discardSavedData();
    EXPECT_THAT(sales.textAs(html40), HasSubstr("right:15pt"));
}

TEST(HtmlExport, ContinuesParagraphsThatPagesDivide) {
    ExportedSales sales(1);
    sales.setContentSize({9000, 3000});
    // Each word is so long that it fills a line.
    RDFieldDefinition& text =
        sales.addFormula(u"Long", u"ReplicateString('Wordwordwordword ', 20) + 'Endendendendend'");
    RDFieldObject& field = sales.addField(text, sales.details(), {0, 0, 2400, 240});
    field.fieldFormatToChange().string().firstLineIndent = 300;
    field.formatToChange().canGrow = true;
    field.formatToChange().keepTogether = false;
    field.formatToChange().horAlignment = QVAlignment::justified;
    sales.details().ownOptions().keepTogether = false;
    const std::string html = sales.textAs(html40);
    EXPECT_THAT(html, HasSubstr("id=\"page2\""));
    EXPECT_EQ(html.find("left:15pt"), html.rfind("left:15pt"));
    // All lines but the last are justified by a class that they share, so no line has a style of its own.
    EXPECT_THAT(html, Not(HasSubstr("<div style=")));
}

TEST(HtmlExport, PutsTheRoomOfExactLineSpacingAboveTheLetters) {
    ExportedSales sales(1);
    RDFieldObject& field = sales.addField(sales.field(u"Orders.City"), sales.details(), {0, 0, 3000, 600});
    auto& format = field.fieldFormatToChange().string();
    const LogicalFont& font = *sales.font();
    format.lineSpacingType = LineSpacingType::exact;
    format.lineSpacing = font.ascent() + font.descent() + font.externalLeading() + 300;
    EXPECT_THAT(sales.textAs(html40), HasSubstr("style=\"top:15pt\""));
}

TEST(HtmlExport, ReadsHebrewFromTheRightUnlessItsAuthorArrangedIt) {
    ExportedSales sales(1);
    const CString hebrew = u"שלום (Bank).";
    sales.query("UPDATE Orders SET City = '" + toUtf8(hebrew) + "'");
    const auto linesFromTheRight = [&] {
        const std::string html = sales.textAs(html40);
        std::ptrdiff_t count = 0;
        for (std::size_t at = 0; (at = html.find("dir=\"rtl\"", at)) != std::string::npos; ++at) ++count;
        return count;
    };
    sales.addField(sales.field(u"Orders.City"), sales.details(), designs::column(0, 3000));
    EXPECT_EQ(linesFromTheRight(), 1);
    RDTextObject& text = sales.addText(hebrew, sales.details(), designs::column(1, 3000));
    EXPECT_EQ(linesFromTheRight(), 2);
    text.content().paragraphs().front()->format.rightToLeft = false;
    text.contentChanged();
    EXPECT_EQ(linesFromTheRight(), 1);

    RDTextObject& fields = sales.addText(u" ,", sales.details(), designs::column(2, 3000));
    for (int i = 0; i < 2; ++i) fields.insertFieldElement(&sales.field(u"Orders.City"), sales.font(), 0, 1);
    EXPECT_EQ(linesFromTheRight(), 2);
}

TEST(HtmlExport, MeasuresIndentsOfHebrewFromTheRight) {
    ExportedSales sales(1);
    LONG column = 0;
    for (const char16_t* hebrew : {u"שלום", u"שלום\tבנק"}) {
        RDTextObject& text = sales.addText(hebrew, sales.details(), designs::column(column++, 4000));
        ParagraphFormat& format = text.content().paragraphs().front()->format;
        format.setAlignment(QVAlignment::justified);
        format.leftIndent = 300;
        format.insertTabStop(RDTabStop(2000));
        text.contentChanged();
    }
    const std::string html = sales.textAs(html40);
    EXPECT_THAT(html, Not(HasSubstr("text-align:left")));
    EXPECT_THAT(html, HasSubstr("right:15pt"));
    EXPECT_THAT(html, HasSubstr("{right:85pt}"));
}

TEST(HtmlExport, AlignsDecimalPointsAndJustifiesWhatFollowsTabs) {
    ExportedSales sales(1);
    RDTextObject& text = sales.addText(u"Sum\t12.50\na)\tWords that take more than a line", sales.details(),
                                       {0, 0, 2400, 960});
    for (const auto& paragraph : text.content().paragraphs())
        paragraph->format.setAlignment(QVAlignment::justified);
    text.content().paragraphs().front()->format.insertTabStop(RDTabStop(1000, RDTabStop::decimal));
    text.contentChanged();
    const std::string html = sales.textAs(html40);
    EXPECT_THAT(html,
                testing::ContainsRegex("left:50pt;translate:-100%.*>12</span><b [^>]*><span [^>]*>\\.50<"));
    EXPECT_THAT(html, HasSubstr(";right:0;white-space:nowrap;text-align-last:justify"));
}

TEST(HtmlExport, TellsBrowsersTheLanguageOfChineseCharacters) {
    ExportedSales sales(1);
    sales.addText(u"直", sales.details(), designs::column(0));
    setUserLocale("zh-CN");
    EXPECT_THAT(sales.textAs(html40), HasSubstr("<html lang=\"zh-CN\">"));
    setUserLocale("en-US");
}

TEST(HtmlExport, CutsOffOnlyALastLineThatDoesNotFit) {
    ExportedSales sales(1);
    sales.addText(u"1\n2\n3", sales.details(), {0, 0, 1000, 700});
    EXPECT_THAT(sales.textAs(html40), Not(HasSubstr("clip-path")));
    sales.addText(u"1\n2\n3", sales.details(), {1000, 0, 2000, 600});
    EXPECT_THAT(sales.textAs(html40), HasSubstr("clip-path"));
}

TEST(HtmlExport, HasFixedCurrencySymbolsAtTheLeftEdge) {
    ExportedSales sales(1);
    RDFieldObject& field =
        sales.addField(sales.addFormula(u"Price", u"5"), sales.details(), designs::column(0));
    field.fieldFormatToChange().common().useSystemDefaults = false;
    auto& number = field.fieldFormatToChange().number();
    number.currencySymbol = u"€";
    number.currencySymbolType = CurrencySymbolType::fixedSymbol;
    EXPECT_THAT(sales.textAs(html40), testing::ContainsRegex("<i[^>]*>€</i>5.00</div>"));
    EXPECT_THAT(sales.textAs(tabSeparatedText), HasSubstr("€5.00"));
}

TEST(HtmlExport, CutsOnlyWhatIsTooWideForItsSubreport) {
    ExportedSales sales(1);
    const PageDesigner inner = sales.addSubreportOfOrders(sales.details(), {1000, 0, 4000, 240});
    inner.addText(u"inside", inner.details(), {0, 0, 3000, 240});
    EXPECT_THAT(sales.textAs(html40), Not(HasSubstr("clip-path")));
    inner.addText(u"cut", inner.details(), {2000, 0, 3600, 240});
    EXPECT_THAT(sales.textAs(html40), HasSubstr("clip-path:inset(0pt 30pt 0pt -100pt)"));
}

TEST(HtmlExport, EndsAtTheRightMarginAsPaperDoes) {
    ExportedSales sales(1);
    constexpr LONG width = 12240 - 2 * 1000;
    sales.report().page().setMargins({1000, 400, 1000, 1000});
    sales.addText(u"whole", sales.details(), {width - 3000, 0, width, 240});
    EXPECT_THAT(sales.textAs(html40), Not(HasSubstr("clip-path")));
    sales.addText(u"cut", sales.details(), {width - 1000, 0, width + 200, 240});
    sales.addText(u"outside", sales.details(), {width + 50, 0, width + 400, 240});
    const PageDesigner inner =
        sales.addSubreportOfOrders(sales.details(), {width - 2000, 300, width + 1000, 540});
    inner.addText(u"outside", inner.details(), {2100, 0, 2900, 240});
    const std::string html = sales.textAs(html40);
    EXPECT_THAT(html, HasSubstr("clip-path:inset(-20pt 10pt "));
    EXPECT_THAT(html, Not(HasSubstr("outside")));
}

TEST(HtmlExport, PrintsEachPageOnItsOwnPaper) {
    ExportedSales sales(60);
    sales.report().page().setMargins({1000, 1000, 1000, 1000});
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0));
    designs::addCrossTab(sales, sales.footer(0), {u"Orders.Region"}, {u"Orders.Id"});
    const std::string html = sales.textAs(html40);
    EXPECT_THAT(html, HasSubstr("@page{margin:0;size:612pt 792pt}"));
    EXPECT_THAT(html, HasSubstr("@page p2{margin:0;size:"));
}

TEST(HtmlExport, NamesTheKindOfEachFont) {
    ExportedSales sales(1);
    const auto addText = [&](const CString& face, BYTE storedFamily) {
        sales.addText(face, sales.details(), {0, 0, 3000, 240})
            .setFont(sales.report().getFontCache()->getFont(face, storedFamily, 0, {.size = 200}));
    };
    addText(u"Arial", fontFamily::roman);
    addText(u"Courier New", fontFamily::unknown);
    const std::string html = sales.textAs(html40);
    EXPECT_THAT(html, HasSubstr("'Arial',sans-serif"));
    EXPECT_THAT(html, HasSubstr("'Courier New',monospace"));
}

TEST(HtmlExport, SpacesLettersWithoutSeparatingTheirAccents) {
    ExportedSales sales(1);
    const auto addSpaced = [&](const CString& text) {
        RDFieldObject& field = sales.addField(sales.addFormula(text, u"'" + text + u"'"), sales.details(),
                                              designs::column(0, 3000));
        field.fieldFormatToChange().string().characterSpacing = 300;
    };
    addSpaced(u"e\u0301t");
    addSpaced(u"\u05D0\u05D1");
    const std::string html = sales.textAs(html40);
    EXPECT_THAT(html, testing::ContainsRegex(">e\u0301</b><b[^>]*>t</b>"));
    EXPECT_THAT(html, testing::ContainsRegex("dir=\"rtl\"[^>]*><span[^>]*><b[^>]*>\u05D0</b>"));
}

TEST(HtmlExport, HasTheColourOfAFieldThatIsEmptyInAllButTheLastRecord) {
    ExportedSales sales(5);
    sales.query("UPDATE Orders SET Amount = NULL WHERE Id < (SELECT max(Id) FROM Orders)");
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0));
    sales.addField(sales.field(u"Orders.Amount"), sales.details(), designs::column(1)).setColour(0x0000FF);
    EXPECT_THAT(sales.textAs(html40), HasSubstr("color:#ff0000"));
}

TEST(HtmlExport, ContainsRepeatedPicturesAndStylesOnce) {
    ExportedSales sales(40);
    sales.addPicture(*designs::flag(), sales.details(), {0, 0, 300, 240});
    sales.addField(sales.field(u"Orders.Region"), sales.details(), designs::column(1));
    const std::string html = sales.textAs(html40);
    const auto count = [&](std::string_view part) {
        int found = 0;
        for (std::size_t at = 0; (at = html.find(part, at)) != html.npos; at += part.size()) ++found;
        return found;
    };
    EXPECT_EQ(count("<img"), 1);
    EXPECT_EQ(count("data:image"), 2);
    EXPECT_LE(count("left:"), 5);
    EXPECT_EQ(count("top:"), 80);
}

TEST(HtmlExport, ShowsTheSectionsColourBesideANarrowPicture) {
    ExportedSales sales(1);
    const std::vector<BYTE> upright = photograph(6);
    sales.folder.write("photo", {upright.begin(), upright.end()});
    sales.query("CREATE TABLE Photos (Photo BLOB); INSERT INTO Photos VALUES (readfile('" +
                sales.folder.path("photo") + "'))");
    sales.addTable(sales.folder.text("sales.db"), u"Photos");
    sales.add(std::make_unique<RDBlobFieldObject>(&sales.details(), &sales.field(u"Photos.Photo")),
              sales.details(), {0, 0, 1500, 750});
    sales.details().ownOptions().backColor = rgb(0, 128, 0);
    const BitmapPtr picture = pictureIn(sales.folder, sales.exportAs(html40));
    ASSERT_TRUE(picture);
    for (const LONG x : {LONG{0}, picture->width() - 1}) {
        EXPECT_EQ(picture->pixel(x, 0), rgb(0, 128, 0));
        EXPECT_EQ(picture->pixel(x, picture->height() - 1), rgb(0, 128, 0));
    }
}

TEST(HtmlExport, SeparatesPagesIntoFilesOfItsOwn) {
    ExportedSales sales(130);
    designs::listing(sales);
    sales.options.htmlFileName = sales.folder.text("a b.html");
    sales.options.htmlEnableSeparatedPages = sales.options.htmlHasPageNavigator = true;
    sales.exportAs(html40);
    EXPECT_EQ(sales.files(), (std::set<std::string>{"a b.html", "a b2.html", "a b3.html", "a bLast.html"}));
    EXPECT_THAT(sales.folder.read("a b2.html"),
                testing::AllOf(HasSubstr("href=\"a%20b3.html\""), HasSubstr(">Previous</a>")));
}

}  // namespace
}  // namespace varnock
