// Requests by which viewers select records with a formula of their own.
#include "automation/server/viewers.h"
#include "platform/text/code_page.h"
#include "support/text.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;

TEST_F(Viewers, SelectAmongTheRecordsThatTheReportReadsByItself) {
    struct Question {
        const char16_t* formula;
        const char* condition;
    };
    std::vector<Question> questions{{u"{Orders.Id} < 10005", "Id < 10005"},
                                    {u"{Orders.CustomerId} = 3", "CustomerId = 3"},
                                    {u"UpperCase({Orders.Product}) > 'M'", "upper(Product) > 'M'"},
                                    {u"{Orders.Id} > 0", "1"}};
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    const auto find = [&](const char16_t* formula, const std::string& text) {
        throwIfFailed(
            report.as<IVarnockReportSource>()->FindText(connect(*sink), nullptr, Bstr(formula).get(), 1, 0,
                                                        Bstr(toWideString(text)).get(), qvForward, 0));
        return sink->heard.at(sink->heard.size() - 2);
    };
    for (const bool isGroupedByServer : {false, true}) {
        const auto firstOrders = [&] {
            const Report made = ordersByProduct();
            made.RecordSelectionFormula("{Orders.Id} < 10020");
            show(made, "RF", {"Sum({Orders.Quantity})"});
            made.Areas().Item("D").HideForDrillDown(isGroupedByServer);
            made.PerformGroupingOnServer(isGroupedByServer);
            return made;
        };
        report = firstOrders();
        const std::vector<std::string> rows = printedRows(report);
        withoutDatabase([&] {
            for (const Question& question : questions) find(question.formula, "Pepper");
            EXPECT_EQ(printedRows(report), rows);
        });
        for (std::size_t turn = 0; turn < questions.size(); ++turn) {
            std::ranges::rotate(questions, questions.begin() + 1);
            report = firstOrders();
            for (const auto& [formula, condition] : questions) {
                const std::string total =
                    sqlRows("SELECT printf('%.2f', sum(Quantity)) FROM Orders WHERE Id < 10020 AND " +
                            std::string(condition))
                        .at(0);
                EXPECT_EQ(find(formula, total), "2: 1") << condition << ' ' << toUtf8(sink->lastText);
            }
            withoutDatabase([&] { EXPECT_EQ(printedRows(report), rows); });
        }
    }
}

TEST_F(Viewers, GetTheFormerRecordsAlthoughAnotherOnesFormulaHasReadAColumn) {
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    const std::int64_t cookie = connect(*sink);
    const std::vector<std::string> before = printedRows(report);
    runSqlite(database, "UPDATE Orders SET Quantity = Quantity + 1000, Id = Id + 1000");
    throwIfFailed(report.as<IVarnockReportSourceEx2>()->GetLastPageNumber(
        cookie, nullptr, nullptr, Bstr(u"{Orders.CustomerId} = 3").get(), Variant(), 0));
    report.TopMargin(report.TopMargin());
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(Viewers, SelectRecordsForTheirOwnQuestionsAlone) {
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    const std::int64_t cookie = connect(*sink);
    const auto source = report.as<IVarnockReportSourceEx2>();
    const auto pagesOfViewer = [&](const char16_t* formula) {
        throwIfFailed(source->GetLastPageNumber(cookie, nullptr, nullptr, Bstr(formula).get(), Variant(), 0));
        return sink->heard[sink->heard.size() - 2];
    };
    const std::string file = folder.path("kept.rpt");
    const char16_t* const first = u"{Orders.Id} < 10005";
    for (const std::string own : {"{Orders.Id} > 10050", "{Orders.Quantity} > 5"}) {
        report.RecordSelectionFormula(own);
        const std::vector<std::string> rows = printedRows(report);
        const LONG count = whole.Pages().Count();
        EXPECT_GT(count, 1);
        const std::function<void()> questions[] = {
            [&] { EXPECT_EQ(report.RecordSelectionFormula(), own); },
            [&] { withoutDatabase([&] { EXPECT_EQ(pagesOfViewer(first), "2: 1"); }); },
            [&] { EXPECT_EQ(whole.Pages().Count(), count); },
            [&] { EXPECT_EQ(pagesOfViewer(u""), "2: " + std::to_string(count)); },
            [&] { EXPECT_EQ(printedRows(report), rows); },
            [&] {
                report.Save(file);
                const Report saved = application.OpenReport(file, qvOpenReportByTempCopy);
                EXPECT_EQ(saved.RecordSelectionFormula(), own);
                withoutDatabase([&] { EXPECT_EQ(printedRows(saved), rows); });
            }};
        for (const auto& ask : questions) {
            SCOPED_TRACE(&ask - questions);
            EXPECT_EQ(pagesOfViewer(first), "2: 1");
            ask();
        }
    }
}

TEST_F(Viewers, SelectNothingThatTheReportLeavesOut) {
    report.FormulaFields().Add("Other", "global numberVar mine := 10005; true");
    printedRows(report);
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    const std::int64_t cookie = connect(*sink);
    const auto answer = [&](const char16_t* formula, const char16_t* text) {
        throwIfFailed(report.as<IVarnockReportSource>()->FindText(cookie, nullptr, Bstr(formula).get(), 1, 0,
                                                                  Bstr(text).get(), qvForward, 0));
        return sink->heard[sink->heard.size() - 2] + " " + toUtf8(sink->lastText);
    };
    const char* const outside = "does not appear to be part of the formula";
    const struct {
        const char* own;
        const char16_t* formula;
        const char* answer;
    } cases[] = {
        {"{Orders.Id} = 10003", u"true", "2: 1"},
        {"{Orders.Id} = 10003", u"local numberVar least := 10002; {Orders.Id} > least // or so", "2: 1"},
        {"{Orders.Id} = 10003", u"// as it is", "2: 1"},
        {"{Orders.Id} = 10003", u"true) or (true", outside},
        {"global numberVar mine; if mine = 0 then mine := 10003; {Orders.Id} = mine", u"true", "2: 1"},
        {"global numberVar mine; if mine = 0 then mine := 10003; {Orders.Id} = mine",
         u"global numberVar mine := 10005; true", "variables"},
        {"global numberVar mine; if mine = 0 then mine := 10003; {Orders.Id} = mine", u"{@Other}",
         "variables"},
        {"{Orders.Id} = 10003", u"{@Other}", "2: 1"},
        {"// {Orders.Id} = 10005", u"{Orders.Id} = 10003", "2: 1"},
        {" ", u"{Orders.Id} = 10003", "2: 1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(toUtf8(c.formula));
        report.RecordSelectionFormula(c.own);
        EXPECT_THAT(answer(c.formula, u"10,003"), HasSubstr(c.answer));
        EXPECT_THAT(answer(c.formula, u"10,005"), HasSubstr(*c.answer == '2' ? "4" : c.answer));
    }
}

TEST_F(Viewers, SelectAmongTheRecordsOfANewSelectionThatNobodyHasPrinted) {
    report.RecordSelectionFormula("{Orders.Id} = 10001");
    printedRows(report);
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    const std::int64_t cookie = connect(*sink);
    const auto finds = [&](const char16_t* text) {
        throwIfFailed(report.as<IVarnockReportSource>()->FindText(
            cookie, nullptr, Bstr(u"{Orders.Id} > 10002").get(), 1, 0, Bstr(text).get(), qvForward, 0));
        return sink->heard[sink->heard.size() - 2] == "2: 1";
    };
    report.RecordSelectionFormula("{Orders.Id} < 10005");
    EXPECT_TRUE(finds(u"10,003"));
    EXPECT_FALSE(finds(u"10,001"));
    EXPECT_FALSE(finds(u"10,005"));
}

TEST_F(Viewers, KeepTheValuesOfParametersWhereNobodyIsAsked) {
    report.EnableParameterPrompting(false);
    report.ParameterFields().Add("Most", qvNumberField).SetCurrentValue(10005);
    report.RecordSelectionFormula("IsNull({?Most}) or {Orders.Id} < {?Most}");
    const std::vector<std::string> rows = printedRows(report);
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    throwIfFailed(report.as<IVarnockReportSource>()->Refresh(connect(*sink)));
    EXPECT_EQ(toUtf8(sink->lastText), "");
    EXPECT_EQ(printedRows(report), rows);
}

TEST_F(Viewers, SearchAtOnceAfterARefresh) {
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    // The report shows the first of these columns, but not the second.
    for (const char16_t* formula : {u"{Orders.Id} < 10050", u"{Orders.CustomerId} = 3"}) {
        for (const bool hasSubreport : {false, true}) {
            SCOPED_TRACE(toUtf8(formula) + (hasSubreport ? " with a subreport" : ""));
            const Report shown = ordersByProduct();
            if (hasSubreport) {
                const auto section = sectionOf(shown, "RF");
                tablesOf(section.AddSubreportObject("Tea", 0, 0).OpenSubreport()).Add(database, "Customers");
            }
            const std::int64_t cookie = connect(*sink, shown);
            const auto source = shown.as<IVarnockReportSourceEx>();
            throwIfFailed(source->GetPage(cookie, nullptr, nullptr, nullptr, Variant(), 1, 0));
            runSqlite(database, "DELETE FROM Orders WHERE Id = (SELECT max(Id) FROM Orders)");
            throwIfFailed(shown.as<IVarnockReportSource>()->Refresh(cookie));
            for (int time = 0; time < 2; ++time) {
                throwIfFailed(source->Search(cookie, nullptr, nullptr, Bstr(formula).get(), Variant(), 1, 0,
                                             Bstr(u"Month({Orders.Ordered}) = 3").get()));
                EXPECT_EQ(toUtf8(sink->lastText), "");
            }
            EXPECT_EQ(printedRows(shown), printedRows(ordersByProduct()));
        }
    }
}

}  // namespace
}  // namespace varnock
