// The ready-made report styles. GALLERY=<folder> keeps the PDF files for you to look at.
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;

// A name's index is cast to `QVReportFormatStyle`, so the order must follow that enumeration. The
// text only labels failures and the kept PDF files.
constexpr const char* styleNames[] = {"standard",     "leading_break",  "trailing_break", "table",
                                      "drop_table",   "leading_boxes",  "trailing_boxes", "shading",
                                      "red_and_blue", "maroon_and_teal"};

// Only the first test uses these two helpers. The others build smaller reports, in which the exact
// positions of a few objects matter.
class ReadyMadeStyles : public ModelTest {
protected:
    // Makes a report with long names, a logo in the place of the title, a picture beside each record and two
    // lines of totals.
    Report sales() const {
        const Report report = newReport({"Orders"});
        report.RecordSelectionFormula("{Orders.Id} > 10110").ReportTitle("Sales of the last months");
        // The group must be added before the loop at the end asks for its footer, GF1.
        report.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
        sectionOf(report, "PH").AddPictureObject(picture, 0, 0).Width(900).Height(400);
        int left = 0;
        // The columns start at 0, 1600, 3200 and 4800, and each field is 1500 wide, which leaves a
        // gap of 100. After the loop `left` is 6400, where the record's picture goes.
        for (const char* column : {"Ordered", "Product", "Quantity", "Price"}) {
            sectionOf(report, "PH").AddTextObject(column, left, 500);
            sectionOf(report, "D")
                .AddFieldObject("{Orders." + std::string(column) + "}", left, 0)
                .Width(1500);
            left += 1600;
        }
        sectionOf(report, "D").AddPictureObject(picture, left, 0).Width(900).Height(200);
        for (const char* section : {"GF1", "RF"}) {
            // The summaries stand at 3200, the left edge of the Quantity column, and the second
            // line of totals starts 240 below the first.
            const auto footer = sectionOf(report, section);
            footer.AddTextObject("Sum", 0, 0);
            footer.AddSummaryFieldObject("{Orders.Quantity}", qvSTSum, 3200, 0);
            footer.AddTextObject("Mean", 0, 240);
            footer.AddSummaryFieldObject("{Orders.Quantity}", qvSTAverage, 3200, 240);
        }
        return report;
    }
    // Returns the pairs of objects that overlap.
    static std::vector<std::string> coverings(const Report& report) {
        // Compares each object only with the earlier ones of its own section, so that a pair is
        // reported once and positions from different sections are never mixed.
        std::vector<std::string> found;
        for (const auto section : report.Sections()) {
            std::vector<ReportObject> before;
            for (const auto object : section.as<Section>().ReportObjects()) {
                const auto one = object.as<ReportObject>();
                // Lines and boxes may cross or enclose other objects, so they are neither checked
                // nor remembered.
                if (one.Kind() == qvLineObject || one.Kind() == qvBoxObject) continue;
                for (const ReportObject& other : before) {
                    // Two rectangles are apart if one ends at or before the start of the other,
                    // across or down. Touching edges are allowed: an object from 0 to 1500 is
                    // apart from one that starts at 1500, but not from one beside it at 1499.
                    const bool isApart = one.Left() + one.Width() <= other.Left() ||
                                         other.Left() + other.Width() <= one.Left() ||
                                         one.Top() + one.Height() <= other.Top() ||
                                         other.Top() + other.Height() <= one.Top();
                    if (!isApart) found.push_back(one.Name() + " and " + other.Name());
                }
                before.push_back(one);
            }
        }
        return found;
    }
};

TEST_F(ReadyMadeStyles, KeepNamesWholeAndObjectsApart) {
    const char* const kept = std::getenv("GALLERY");
    // Runs once, before the loop, because each run would append the 15 characters again. The
    // expected rows come from the same database, so they hold the long names too.
    runSqlite(database, "UPDATE Orders SET Product = Product || ', first harvest'");
    for (int style = 0; style < std::ssize(styleNames); ++style) {
        SCOPED_TRACE(styleNames[style]);
        // Each style gets a new report, so that it doesn't start from the layout that the previous
        // style left.
        const Report report = sales();
        report.ReportFormatStyle(QVReportFormatStyle{style});
        EXPECT_THAT(coverings(report), testing::IsEmpty());
        const std::vector<std::string> printed = printedRows(report);
        // With the two table styles, the group's name isn't expected in the line of the sum. For a
        // product "Tea" with quantities 10 and 20, the others give "Sum|Tea|30.00" and these
        // "Sum|30.00", each followed by "Mean|15.00" on a new line.
        const bool isTable = style == qvRFTableStyle || style == qvRFDropTableStyle;
        const std::string name = isTable ? "" : "Product || '|' || ";
        // The printed rows may contain more than the groups' totals, such as headings and records,
        // so the expected rows need only be among them.
        EXPECT_THAT(printed, testing::IsSupersetOf(sqlRows(
                                 "SELECT 'Sum|' || " + name +
                                 "printf('%.2f', sum(Quantity)) || char(10) || 'Mean|' || printf('%.2f', "
                                 "avg(Quantity)) FROM Orders WHERE Id > 10110 GROUP BY Product")));
        if (kept)
            std::filesystem::copy_file(pdf, std::string(kept) + "/style_" + styleNames[style] + ".pdf",
                                       std::filesystem::copy_options::overwrite_existing);
    }
}

// A group's footer with more objects in its line than a record must not move the values away from their
// headings.
TEST_F(ReadyMadeStyles, HaveHeadingsOverTheirValues) {
    for (int style = 0; style < std::ssize(styleNames); ++style) {
        const Report report = newReport({"Orders"});
        std::vector<std::pair<TextObject, FieldObject>> columns;
        // Each heading gets the same left edge as its field, so a difference after formatting
        // comes from the style.
        for (const auto& [name, left] : {std::pair("Product", 0), {"Quantity", 2608}, {"Price", 4045}})
            columns.emplace_back(
                sectionOf(report, "PH").AddTextObject(name, left, 0),
                sectionOf(report, "D").AddFieldObject("{Orders." + std::string(name) + "}", left, 0));
        report.AddGroup(0, "{Orders.CustomerId}", qvGCAnyValue, qvAscendingOrder);
        const Section footer = sectionOf(report, "GF1");
        footer.AddSummaryFieldObject("{Orders.Id}", qvSTCount, 0, 0);
        footer.AddTextObject("orders", 1200, 0);
        // Starts 143 to the left of the Price column at 4045, so this text and the next total
        // compete for the same place. The footer has four objects in its line, a record only
        // three.
        footer.AddTextObject("Total of this customer:", 3902, 0);
        footer.AddSummaryFieldObject("{Orders.Price}", qvSTSum, 4045, 0);
        report.ReportFormatStyle(QVReportFormatStyle{style});
        // Compares the two with each other and not with their first positions, because a style may
        // move a whole column.
        for (const auto& [heading, values] : columns)
            EXPECT_EQ(heading.Left(), values.Left()) << styleNames[style] << " " << values.Name();
    }
}

// The total is wider than its column and at first covers the next one. Only the first time may the style move
// it.
TEST_F(ReadyMadeStyles, ChangeNothingWhenAppliedAgain) {
    for (int style = 0; style < std::ssize(styleNames); ++style) {
        const Report report = newReport({"Orders"});
        report.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
        report.AddGroup(1, "{Orders.CustomerId}", qvGCAnyValue, qvAscendingOrder);
        sectionOf(report, "D").AddFieldObject("{Orders.Quantity}", 0, 0).Width(900);
        sectionOf(report, "D").AddFieldObject("{Orders.Product}", 1000, 0).Width(2500);
        sectionOf(report, "D").AddFieldObject("{Orders.Price}", 3600, 0);
        sectionOf(report, "GF1").AddSummaryFieldObject("{Orders.Quantity}", qvSTSum, 0, 0);
        sectionOf(report, "RF").AddTextObject("Mean", 1000, 0);
        sectionOf(report, "RF").AddSummaryFieldObject("{Orders.Price}", qvSTAverage, 3600, 0);
        std::vector<std::string> pages;
        // Formats the same report twice. The text must be read before the next round, which
        // exports to the same path.
        for (int times = 0; times < 2; ++times) {
            report.ReportFormatStyle(QVReportFormatStyle{style});
            exportTo(report, pdf);
            // With `-bbox` the text includes the coordinates of each word, so a moved object makes
            // a difference even if the words stay the same.
            pages.push_back(textOfPdf(pdf, "-bbox"));
        }
        EXPECT_EQ(pages[0], pages[1]) << styleNames[style];
    }
}

}  // namespace
}  // namespace varnock
