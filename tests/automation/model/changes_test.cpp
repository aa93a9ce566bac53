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
    const auto id = put("D", "{L.Id}").call(&IFieldObject::put_DecimalPlaces, 0);
    details.call(&ISection::put_Height, 600);
    const auto all = sqlRows("SELECT Id FROM L ORDER BY Id");
    ASSERT_EQ(printedRows(report), all);
    {
        const EventListener listener(details.get(), ISectionEvent::iid, [&](DISPID, auto) {
            Variant value;
            variantChangeType(value, id.call(&IFieldObject::get_Value), 0, VT_I4);
            details.call(&ISection::put_Suppress, value.i4 % 3 != 0);
        });
        EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM L WHERE Id % 3 = 0 ORDER BY Id"));
    }
    EXPECT_EQ(printedRows(report), all);
    // Nor those from before the handler has come to another answer.
    const char* shown = "early";
    const auto text = sectionOf(report, "PH").call(&ISection::AddTextObject, "as designed", 3000, 0);
    const EventListener listener(sectionOf(report, "PH").get(), ISectionEvent::iid,
                                 [&](DISPID, auto) { text.call(&ITextObject::SetText, shown); });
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
    report.call(&IReport::put_GroupSelectionFormula, std::string(amounts) + " > 400");
    const auto expectBeside = [&](const std::string& figure) {
        SCOPED_TRACE(figure);
        expectFigures("SELECT Region, " + figure +
                      ", sum(Amount) FROM L GROUP BY 1 HAVING sum(Amount) > 400");
    };
    expectBeside("sum(Amount)");
    total.call(&ISummaryFieldDefinition::put_SummaryType, qvSTMaximum);
    expectBeside("max(Amount)");
    total.call(&ISummaryFieldDefinition::SetSummarizedField, "{L.Weight}");
    expectBeside("max(Weight)");
}

}  // namespace
}  // namespace varnock
