// What a host changes in a report that has already been printed.
#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;

class ChangedReport : public LedgerTest {
protected:
    static constexpr const char* amounts = "Sum({L.Amount}, {L.Region})";
};

TEST_F(ChangedReport, HasNoPagesOfListenersThatCameOrWent) {
    const auto details = sectionOf(report, "D");
    const auto id = put("D", "{L.Id}").DecimalPlaces(0);
    details.Height(600);
    const auto all = sqlRows("SELECT Id FROM L ORDER BY Id");
    ASSERT_EQ(printedRows(report), all);
    {
        const auto listener =
            details.format([&](const auto&) { details.Suppress(id.Value().as<int>() % 3 != 0); });
        EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM L WHERE Id % 3 = 0 ORDER BY Id"));
    }
    EXPECT_EQ(printedRows(report), all);
    // Nor those from before the handler has come to another answer.
    const char* shown = "early";
    const auto text = sectionOf(report, "PH").AddTextObject("as designed", 3000, 0);
    const auto listener = sectionOf(report, "PH").format([&](const auto&) { text.SetText(shown); });
    EXPECT_THAT(printedRows(report), testing::Contains("early"));
    shown = "late";
    EXPECT_THAT(printedRows(report), testing::Not(testing::Contains("early")));
}

// The footer and the formula share one summary until it becomes another.
TEST_F(ChangedReport, KeepsTheTotalsThatItsFormulasName) {
    groupBy({"Region"});
    addFormula(report, "Named", amounts);
    const auto total = summarize(1, "{L.Amount}", qvSTSum);
    put("GF1", "{@Named}");
    report.GroupSelectionFormula(std::string(amounts) + " > 400");
    const auto expectBeside = [&](const std::string& figure) {
        SCOPED_TRACE(figure);
        expectFigures("SELECT Region, " + figure +
                      ", sum(Amount) FROM L GROUP BY 1 HAVING sum(Amount) > 400");
    };
    expectBeside("sum(Amount)");
    total.SummaryType(qvSTMaximum);
    expectBeside("max(Amount)");
    total.SetSummarizedField("{L.Weight}");
    expectBeside("max(Weight)");
}

}  // namespace
}  // namespace varnock
