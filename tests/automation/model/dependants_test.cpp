// Changes that affect other parts of a report, such as the totals of a changed formula.
#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::ElementsAre;
using testing::HasSubstr;

class HostChanges : public LedgerTest {
protected:
    HostChanges() { put("D", "{L.Id}"); }

    std::string failure() {
        return failureOf([&] { printedRows(report); }).text;
    }
};

TEST_F(HostChanges, ATotalThatBecomesInvalidFailsWhereverItIsUsed) {
    const auto amount = addFormula(report, "A", "{L.Amount}");
    report.AddGroup(0, columnOf(report, "City"), qvGCAnyValue, qvAscendingOrder);
    addFormula(report, "Total", "Sum({@A})");
    for (const bool isInSelection : {true, false}) {
        amount.Text("{L.Amount}");
        report.GroupSelectionFormula(isInSelection ? "Sum({@A}, {L.City}) > 3" : "");
        if (!isInSelection) put("RF", "{@Total}");
        EXPECT_EQ(failure(), "");
        amount.Text("1");
        EXPECT_THAT(failure(), HasSubstr("This field cannot be summarized"));
    }
}

TEST_F(HostChanges, FormulasAndSelectionsFollowTheTextsOfTheReport) {
    addFormula(report, "Constant", "'by ' & FileAuthor");
    addFormula(report, "Of record", "{L.Region} & ReportComments");
    for (const char* field : {"{@Constant}", "{@Of record}"}) put("D", field);
    report.RecordSelectionFormula("{L.Id} in 4 to 6 and {L.Region} <> ReportTitle");
    const auto printed = [&](const char* author, const char* comment, const char* title) {
        report.ReportAuthor(author).ReportComments(comment);
        return printedRows(report.ReportTitle(title));
    };
    EXPECT_EQ(printed("Ann", "!", "none"),
              sqlRows("SELECT Id || '.00|by Ann|' || Region || '!' FROM L WHERE Id BETWEEN 4 AND 6"));
    EXPECT_EQ(printed("Bob", "?", "East"),
              sqlRows("SELECT Id || '.00|by Bob|' || Region || '?' FROM L WHERE Id BETWEEN 4 AND 6 AND "
                      "Region <> 'East'"));
}

TEST_F(HostChanges, AnAlertSaysItsPresentMessageAndIsNamedWhenItFails) {
    report.AddGroup(0, columnOf(report, "City"), qvGCAnyValue, qvAscendingOrder);
    const auto alert = report.ReportAlerts().Add("Many", "many", true, "Sum({L.Amount}, {L.City}) > 3",
                                                 "DefaultAttribute & '!'");
    const auto message = [&] {
        EXPECT_EQ(failure(), "");
        return alert.AlertInstances().Item(1).AlertMessage();
    };
    EXPECT_EQ(message(), "many!");
    alert.DefaultMessage("lots");
    EXPECT_EQ(message(), "lots!");
    report.DeleteGroup(1);
    EXPECT_THAT(failure(), HasSubstr("Details: formula of alert Many"));
}

TEST_F(HostChanges, AMissingDatabaseIsReportedInSpiteOfAnInvalidDisabledAlert) {
    report.ReportAlerts().Add("Old", "", false, "{L.Gone} > 1");
    EXPECT_EQ(failure(), "");
    tablesOf(report)[1].Location(folder.path("nowhere.db"));
    EXPECT_THAT(failure(), HasSubstr("nowhere.db\" was not found"));
    EXPECT_THAT(failureOf([&] { report.Database().Verify(); }).text, HasSubstr("was not found"));
}

TEST_F(HostChanges, ParameterValuesAreKeptUntilTheParameterIsUsed) {
    const auto parameter = addParameter(report, "P", qvNumberField);
    parameter.EnableMultipleValues(true).AddCurrentValue(3).AddCurrentValue(5);
    report.EnableParameterPrompting(false).RecordSelectionFormula("{L.Id} in {?P}");
    EXPECT_THAT(printedRows(report), ElementsAre("3.00", "5.00"));
    EXPECT_EQ(parameter.NumberOfCurrentValues(), 2);
}

}  // namespace
}  // namespace varnock
