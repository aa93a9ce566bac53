// Pages one at a time: through the page engine, and through the interfaces of viewer controls.
#include "automation/server/viewers.h"
#include "automation/pages/call_log.h"
#include "automation/report/hosted_report.h"
#include "automation/viewers/view_texts.h"
#include "platform/settings/registry.h"
#include "platform/text/code_page.h"
#include "support/text.h"

namespace varnock {
namespace {

using namespace host;
using testing::ElementsAre;
using testing::HasSubstr;

TEST_F(Viewers, GetNoReportFileOfOneGroup) {
    report.ExportOptions().FormatType(qvEFTVarnockReport);
    EXPECT_FALSE(whole.Export(qvUISafeArrayType).as<std::string>().empty());
    const PageGenerator group = engine.CreatePageGenerator(arrayOf(0));
    EXPECT_THAT(failureOf([&] { group.Export(qvUISafeArrayType); }).text, HasSubstr("all groups"));
}

TEST_F(Viewers, CountThePagesOfThePdf) {
    const auto pages = whole.Pages();
    const LONG count = pages.Count();
    EXPECT_EQ(count, pdfPageWith("Wildflower"));
    EXPECT_EQ(report.PrintingStatus().NumberOfPages(), count);
    EXPECT_TRUE(pages.Item(count).IsLastPage());
    EXPECT_EQ(failureOf([&] { pages.Item(count + 1); }).result, DISP_E_BADINDEX);

    const Page held = pages.Item(count);
    EXPECT_FALSE(report.NeedUpdatePages());
    sectionOf(report, "D").Suppress(true);
    EXPECT_TRUE(report.NeedUpdatePages());
    EXPECT_EQ(pages.Count(), 1);
    for (const auto& ask : std::initializer_list<std::function<void()>>{
             [&] { held.IsLastPage(); }, [&] { held.IsMissingTotalPageCount(); },
             [&] { held.RenderEPF(qvUISafeArrayType); },
             [&] { held.RenderHTML(false, qvPlainPageStyle, qvToolbarSearchBox, "", qvUISafeArrayType); }}) {
        EXPECT_EQ(failureOf(ask).result, DISP_E_BADINDEX);
    }
}

TEST_F(Viewers, ShowTheSameOnALaterPageWithoutThePagesBeforeIt) {
    std::string words;
    for (int i = 0; i < 3000; ++i) words += "word ";
    const auto addText = [&](const Report& to) {
        to.RecordSelectionFormula("{Orders.Id} = 10001");
        const auto text = sectionOf(to, "D").KeepTogether(false).AddTextObject(words + "of", 0, 0);
        text.Width(11000).KeepTogether(false).CanGrow(true);
        text.FieldElements().Add(static_cast<LONG>(words.size() + 3), "TotalPageCount");
        return text;
    };
    const auto expectCount = [&] {
        const LONG last = whole.Pages().Count();
        EXPECT_GT(last, 1);
        EXPECT_THAT(pageOf(whole, last), HasSubstr("of" + std::to_string(last)));
    };
    sectionOf(report, "GF1").Suppress(true);
    const TextObject text = addText(report);
    expectCount();
    const auto details = sectionOf(report, "D");
    details.DeleteObject(text);
    const Report subreport = details.AddSubreportObject("Words", 0, 0).CanGrow(true).OpenSubreport();
    tablesOf(subreport).Add(database, "Orders");
    addText(subreport);
    expectCount();
}

TEST_F(Viewers, ShowNothingFromBeforeTheRefreshOfASubreport) {
    const Report subreport = sectionOf(report, "GH1").AddSubreportObject("Names", 0, 0).OpenSubreport();
    tablesOf(subreport).Add(database, "Customers");
    show(subreport, "D", {"{Customers.Name}"});
    sectionOf(report, "GF1").NewPageAfter(true);
    runSqlite(database, "UPDATE Customers SET Name = 'Former'");
    firstPageOf(whole);
    runSqlite(database, "UPDATE Customers SET Name = 'Present'");
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    throwIfFailed(subreport.as<IVarnockReportSource>()->Refresh(connect(*sink, subreport)));
    EXPECT_THAT(firstPageOf(whole), HasSubstr("Present"));
}

TEST_F(Viewers, FindTextsAndGroups) {
    sectionOf(report, "PF").AddSpecialVarFieldObject(qvSVTPageNofM, 0, 0).Width(3000);
    EXPECT_EQ(whole.FindText("Page 2 of", qvForward, 1).PageNumber.as<int>(), 2);
    const auto [isFound, page] = whole.FindText("Sea salt", qvForward, 0);
    EXPECT_TRUE(isFound);
    EXPECT_EQ(page.as<int>(), pdfPageWith("Sea salt"));
    EXPECT_FALSE(whole.FindText("Pepper", qvForward, page).result);
    EXPECT_TRUE(whole.FindText("Arabica", qvBackward, 1).result);
    EXPECT_FALSE(whole.FindText("Arabica", qvBackward, 0).result);
    EXPECT_GE(whole.GetPageNumberForGroup(arrayOf(5)), page.as<int>());
    EXPECT_EQ(failureOf([&] { engine.CreatePageGenerator(omitted); }).result, DISP_E_TYPEMISMATCH);

    const PageGenerator second = engine.CreatePageGenerator(arrayOf(1));
    EXPECT_EQ(second.GetPageNumberForGroup(arrayOf(1)), 1);
    EXPECT_EQ(second.GetPageNumberForGroup(arrayOf()), 1);
    EXPECT_EQ(second.GetPageNumberForGroup(arrayOf(2)), 0);
    const auto countGone = [&] { engine.CreatePageGenerator(arrayOf(99)).Pages().Count(); };
    EXPECT_THAT(failureOf(countGone).text, HasSubstr("The report has no such group."));

    // A group whose records open only at a click is found by its header.
    report.Areas().Item("D").HideForDrillDown(true);
    sectionOf(report, "GF1").NewPageAfter(true);
    for (int group = 0; group < 3; ++group) EXPECT_EQ(whole.GetPageNumberForGroup(arrayOf(group)), group + 1);
}

TEST_F(Viewers, HaveTheButtonsThatTheHostNames) {
    const std::pair<QVHTMLToolbarStyle, const char*> buttons[] = {{qvToolbarRefreshButton, "cmd=refresh"},
                                                                  {qvToolbarSearchBox, "cmd=search"}};
    for (const auto& [wanted, name] : buttons) {
        const auto html =
            whole.Pages()[1].RenderHTML(true, qvToolbarAtTopPageStyle, wanted, "", qvUISafeArrayType);
        for (const auto& [button, command] : buttons)
            EXPECT_EQ(html.as<std::string>().find(command) != std::string::npos, button == wanted) << command;
    }
}

TEST_F(Viewers, DontChangeTheNamesOfObjectsInXml) {
    std::vector<std::string> files;
    for (const bool isViewed : {false, true}) {
        const Report totals = ordersByProduct();
        for (const char* section : {"RH", "GF1"}) show(totals, section, {"{Orders.Id}"});
        if (isViewed) firstPageOf(totals.PageEngine().CreatePageGenerator(arrayOf(0)));
        exportTo(totals, folder.path("names.xml"), qvEFTXML);
        files.push_back(folder.read("names.xml"));
    }
    EXPECT_EQ(files[0], files[1]);
}

TEST_F(Viewers, RenderOneGroupAsHtml) {
    const auto page = engine.CreatePageGenerator(arrayOf(1), 1).Pages().Item(1);
    const auto html = [&](QVRenderResultType type) {
        return page.RenderHTML(false, qvPlainPageStyle, qvToolbarRefreshButton, "", type).as<std::string>();
    };
    EXPECT_THAT(html(qvUISafeArrayType),
                testing::AllOf(HasSubstr("Assam"), testing::Not(HasSubstr("Arabica"))));
    EXPECT_EQ(failureOf([&] { html(qvBSTRType); }).result, E_NOTIMPL);
    // `ValueFormatOptions` is for page data, and must not shorten the texts of HTML pages.
    report.FormulaFields().Add("Lines", "'one' + Chr(13) + 'two'");
    sectionOf(report, "D").AddFieldObject("{@Lines}", 0, 0).CanGrow(true);
    for (const int options : {qvIncludeFieldValues + 0, 0}) {
        engine.ValueFormatOptions(static_cast<QVValueFormatType>(options));
        EXPECT_THAT(html(qvUISafeArrayType), HasSubstr("one</div><div"));
        page.RenderEPF(qvUISafeArrayType);
        EXPECT_EQ(engine.ValueFormatOptions(), options);
    }
    const auto groups = [&] {
        return engine.RenderTotallerHTML(arrayOf(), 0, 1, omitted, arrayOf(), true, "/r", qvUISafeArrayType)
            .as<std::string>();
    };
    EXPECT_THAT(groups(), HasSubstr("Vanilla"));
    report.GroupSelectionFormula("Sum({Orders.Quantity}, {Orders.Product}) > 0 and {Orders.Product} < 'B'");
    EXPECT_THAT(groups(), testing::AllOf(HasSubstr("Assam"), testing::Not(HasSubstr("Vanilla"))));
}

// Most sites refuse to appear in a frame, so links to them must leave it.
TEST_F(Viewers, OpenLinksToOtherSitesOutsideTheFrame) {
    for (const auto& [address, leaves] : {std::pair("https://shop.example/?order=7", true),
                                          {"//shop.example/", true},
                                          {"mailto:a@b.example", false},
                                          {"/pictures//7.png", false},
                                          {"7?from=https://shop.example/", false}}) {
        sectionOf(report, "RH")
            .AddTextObject("Order", 0, 0)
            .ConditionFormula(qvHyperLinkConditionFormulaType, "'" + std::string(address) + "'");
        const std::string target = leaves ? " target=\"_top\"" : "pt\"";
        EXPECT_THAT(firstPageOf(whole), HasSubstr(target + " href=\"" + address)) << address;
    }
}

TEST_F(Viewers, CountTheOuterGroupInTheViewOfAnInnerOne) {
    report.AddGroup(1, columnOf(report, "Id"), qvGCAnyValue, qvAscendingOrder);
    report.RunningTotalFields()
        .Add("Products")
        .SetSummarizedField("{Orders.Product}")
        .SummaryType(qvSTCount)
        .EvaluateGroupNumber(1);
    report.FormulaFields().Add("Seen", "'seen ' & ToText({#Products}, 0)");
    sectionOf(report, "D").AddFieldObject("{@Seen}", 0, 0).Width(3000);
    for (const int inner : {0, 1})
        EXPECT_THAT(firstPageOf(engine.CreatePageGenerator(arrayOf(1, inner))), HasSubstr("seen 1"));
}

TEST_F(Viewers, ShowAndFindTheSameGroupsWithGroupingOnTheServer) {
    report.AddGroup(1, columnOf(report, "Id"), qvGCAnyValue, qvAscendingOrder);
    const PageGenerator second = engine.CreatePageGenerator(arrayOf(1));
    const auto tree = [&](const host::Value& root, const host::Value& most) {
        return second.RenderTotallerHTML(root, 1, 0, most, arrayOf(), true, "/r", qvUISafeArrayType)
            .as<std::string>();
    };
    for (const bool isGroupedByServer : {false, true}) {
        report.Areas().Item("D").HideForDrillDown(isGroupedByServer);
        report.Areas().Item("GH2").HideForDrillDown(isGroupedByServer);
        report.Areas().Item("GF2").HideForDrillDown(isGroupedByServer);
        report.PerformGroupingOnServer(isGroupedByServer).DiscardSavedData();
        SCOPED_TRACE(isGroupedByServer);
        for (const host::Value& most : {host::Value(omitted), host::Value(arrayOf(9, 99))}) {
            EXPECT_THAT(tree(arrayOf(), most), testing::AllOf(HasSubstr("Assam"), HasSubstr("group=1-1"),
                                                              testing::Not(HasSubstr("group=0")),
                                                              testing::Not(HasSubstr("group=2"))));
        }
        EXPECT_THAT(failureOf([&] { tree(arrayOf(2), omitted); }).text,
                    HasSubstr("The report has no such group."));
        EXPECT_EQ(whole.GetPageNumberForGroup(arrayOf(5, 0)), whole.GetPageNumberForGroup(arrayOf(5)));
        EXPECT_EQ(whole.GetPageNumberForGroup(arrayOf(99, 0)), 0);
        EXPECT_EQ(whole.GetPageNumberForGroup(arrayOf(5, 0, 0)), 0);
    }
}

TEST_F(Viewers, AnswerTheSinkThatAsked) {
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    const std::int64_t cookie = connect(*sink);
    const auto source = report.as<IVarnockReportSource>();
    throwIfFailed(source->GetPage(cookie + 8, nullptr, nullptr, 1, 0));
    throwIfFailed(source->GetPage(cookie, nullptr, nullptr, 1, 0));
    throwIfFailed(source->FindText(cookie, nullptr, nullptr, 1, 0, Bstr(u"Pepper").get(), qvForward, 0));
    throwIfFailed(source->GetPage(cookie, nullptr, nullptr, 99, 0));
    EXPECT_EQ(sink->lastText, u"There is no such item.");
    throwIfFailed(report.as<IVarnockReportSourceEx2>()->GetLastPageNumber(
        cookie, nullptr, nullptr, Bstr(u"{Orders.Id} < 10005").get(), Variant(), 0));
    EXPECT_THAT(sink->heard, ElementsAre("start", "1", "stop", "start", "4", "stop", "start", "4", "stop",
                                         "start", "2: 1", "stop"));
}

TEST_F(Viewers, GetTheSamePagesWithPlaceholdersWhateverWasAskedBefore) {
    const auto crossTab = sectionOf(report, "RH").AddCrossTabObject(0, 0);
    crossTab.RowGroups().Add("{Orders.Product}");
    crossTab.SummaryFields().Add("Sum({Orders.Quantity})");
    const auto subreport = sectionOf(report, "GH1").AddSubreportObject("Names", 3000, 0).OpenSubreport();
    tablesOf(subreport).Add(database, "Customers");
    show(subreport, "D", {"{Customers.Name}"});
    const std::string file = folder.path("placeholders.rpt");
    report.Save(file);
    std::vector<std::string> pages;
    for (const bool isCounted : {false, true}) {
        const Report opened = application.OpenReport(file, qvOpenReportByTempCopy);
        opened.PageEngine().PlaceHolderOptions(qvAllowPlaceHolders);
        const PageGenerator view = opened.PageEngine().CreatePageGenerator(arrayOf());
        if (isCounted) view.Pages().Count();
        pages.push_back(firstPageOf(view));
    }
    EXPECT_THAT(pages[0], HasSubstr("10,005.00"));
    EXPECT_EQ(pages[0], pages[1]);
}

TEST_F(Viewers, DrillIntoAGroupOfASubreport) {
    report.AddGroup(0, columnOf(report, "Quantity"), qvGCAnyValue, qvAscendingOrder);
    const auto inner = sectionOf(report, "RH").AddSubreportObject("Regions", 0, 0).OpenSubreport();
    tablesOf(inner).Add(database, "Customers");
    inner.AddGroup(0, columnOf(inner, "Region"), qvGCAnyValue, qvAscendingOrder);
    show(inner, "D", {"{Customers.Region}"});
    const auto chart = sectionOf(inner, "RH").AddGraphObject(qvGroupGraph, 0, 0).Width(9000).Height(6000);
    chart.ConditionFields().Add("{Customers.Region}");
    chart.SummaryFields().Add("Count({Customers.Id}, {Customers.Region})");

    const PageGenerator shown = whole.DrillOnSubreport(1, 1000, 2500);
    std::set<std::string> groups;
    for (LONG x = 500; x < 9000; x += 250) {
        PageGenerator group = nullptr;
        if (failureOf([&] { group = shown.DrillOnGraph(1, x, 4500); }).result != S_OK) continue;
        const std::string name = group.GroupName();
        if (!groups.insert(name).second) continue;
        EXPECT_EQ(group.ReportName(), shown.ReportName());
        EXPECT_THAT(firstPageOf(group), HasSubstr(name));
    }
    EXPECT_THAT(groups, testing::SizeIs(testing::Gt(2)));
}

TEST_F(Viewers, OpenNoSubreportThatIsHidden) {
    const auto object = sectionOf(report, "GH1").AddSubreportObject("Sales", 3000, 0);
    const Report sales = object.OpenSubreport();
    tablesOf(sales).Add(database, "Orders");
    show(sales, "D", {"{Orders.Product}"});
    object.Links().Add("{Orders.Product}", "{Orders.Product}");
    object.ConditionFormula(qvEnableSuppressConditionFormulaType,
                            "not ({Orders.Product} startswith 'Assam')");
    sectionOf(report, "D").Suppress(true);
    std::set<std::string> pages;
    for (LONG y = 0; y < 9000; y += 100) {
        PageGenerator view = nullptr;
        failureOf([&] { view = whole.DrillOnSubreport(1, 3500, y); });
        // Skips the views of whole groups, which open from the groups' footers.
        if (view && !std::string(view.ReportName()).empty()) pages.insert(firstPageOf(view));
    }
    EXPECT_THAT(pages, ElementsAre(HasSubstr("Assam")));
}

TEST_F(Viewers, ShowNoOtherSubreportThanTheOneThatWasOpened) {
    const auto object = sectionOf(report, "GH1").AddSubreportObject("Sales", 3000, 0);
    const Report sales = object.OpenSubreport();
    tablesOf(sales).Add(database, "Orders");
    sales.AddGroup(0, columnOf(sales, "Product"), qvGCAnyValue, qvAscendingOrder);
    for (const char* section : {"RH", "GH1"}) show(sales, section, {"{Orders.Product}"});
    sectionOf(sales, "D").Suppress(true);
    object.Links().Add("{Orders.Product}", "{Orders.Product}");
    sectionOf(report, "D").Suppress(true);
    PageGenerator opened = nullptr;
    for (LONG y = 0; !opened || firstPageOf(opened).find("Assam") == std::string::npos; y += 100) {
        ASSERT_LT(y, 9000);
        failureOf([&] { opened = whole.DrillOnSubreport(1, 3500, y); });
    }
    const PageGenerator itsGroup = opened.CreateSubreportPageGenerator(arrayOf(0));
    report.DiscardSavedData();
    for (const PageGenerator& view : {opened, itsGroup}) EXPECT_THAT(firstPageOf(view), HasSubstr("Assam"));

    const std::initializer_list<std::function<void()>> changes{
        [&] { runSqlite(database, "UPDATE Orders SET Product = 'Aaa' WHERE Id = 10001"); },
        [&] { sectionOf(report, "PH").Height(6000); }, [&] { sectionOf(report, "GH1").Suppress(true); }};
    for (const auto& change : changes) {
        change();
        report.DiscardSavedData();
        for (const PageGenerator& view : {opened, itsGroup})
            EXPECT_THAT(failureOf([&] { firstPageOf(view); }).text, HasSubstr("Open it again"));
    }
}

TEST_F(Viewers, ShowNoOtherGroupThanTheOneThatWasOpened) {
    const Report sales = sectionOf(report, "RH").AddSubreportObject("Sales", 0, 0).OpenSubreport();
    tablesOf(sales).Add(database, "Orders");
    sales.AddGroup(0, columnOf(sales, "Product"), qvGCAnyValue, qvAscendingOrder);
    show(sales, "GH1", {"{Orders.Product}"});
    for (const Report& of : {report, sales}) {
        sectionOf(of, "D").Suppress(true);
        // Groups with the same name must still be told apart.
        of.GroupNameFields()[1].GroupNameConditionFormula("'Tea'");
    }
    const auto openGroup = [](const PageGenerator& in, LONG y) {
        PageGenerator opened = nullptr;
        for (; !opened || firstPageOf(opened).find("Assam") == std::string::npos; y += 100) {
            if (y > 15000) throw std::runtime_error("No such group");
            failureOf([&] { opened = in.DrillOnGraph(1, 500, y); });
        }
        return opened;
    };
    const auto ofReport = openGroup(whole, 5000);
    const auto ofSubreport = openGroup(whole.DrillOnSubreport(1, 500, 300), 0);

    const auto refresh = [&](const char* change) {
        runSqlite(database, change);
        report.DiscardSavedData();
    };
    refresh("UPDATE Orders SET Quantity = Quantity + 1; DELETE FROM Orders WHERE Product LIKE 'W%'");
    for (const PageGenerator& group : {ofReport, ofSubreport})
        EXPECT_THAT(firstPageOf(group), HasSubstr("Assam"));
    refresh("UPDATE Orders SET Product = 'Aaa' WHERE Id = 10005");
    for (const PageGenerator& group : {ofReport, ofSubreport})
        EXPECT_THAT(failureOf([&] { firstPageOf(group); }).text, HasSubstr("Open it again"));
}

TEST_F(Viewers, KeepTheirRecordsWhenARefreshFails) {
    const auto subreport = sectionOf(report, "RF").AddSubreportObject("Tea", 0, 0).OpenSubreport();
    tablesOf(subreport).Add(database, "Customers");
    show(subreport, "D", {"{Customers.Name}"});
    const std::vector<std::string> before = printedRows(report);

    const std::string away = folder.path("away.db");
    const std::string file = folder.path("kept.rpt");
    for (const bool isReopened : {false, true}) {
        const CountedPtr<ViewerSink> sink(new ViewerSink);
        const std::int64_t cookie = connect(*sink);
        std::filesystem::rename(database, away);
        throwIfFailed(report.as<IVarnockReportSource>()->Refresh(cookie));
        EXPECT_THAT(sink->heard, ElementsAre("start", "4", "stop"));
        EXPECT_THAT(toUtf8(sink->lastText), HasSubstr("was not found"));
        EXPECT_EQ(printedRows(report), before);
        report.Save(file);
        std::filesystem::rename(away, database);
        if (!isReopened) report = application.OpenReport(file, qvOpenReportByTempCopy);
    }

    runSqlite(database, "UPDATE Orders SET Quantity = Quantity + 7; UPDATE Customers SET Name = 'Zoë'");
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    throwIfFailed(report.as<IVarnockReportSource>()->Refresh(connect(*sink)));
    EXPECT_EQ(toUtf8(sink->lastText), "");
    const std::vector<std::string> now = printedRows(report);
    EXPECT_THAT(now, testing::Contains("Zoë"));
    EXPECT_EQ(now, printedRows(report.DiscardSavedData()));

    // A refresh asks for the values of parameters again, which fails because there is no user.
    report.ParameterFields().Add("Least", qvNumberField).AddCurrentValue(30);
    report.RecordSelectionFormula("{Orders.Quantity} > {?Least}");
    const std::vector<std::string> selected = printedRows(report);
    throwIfFailed(report.as<IVarnockReportSource>()->Refresh(connect(*sink)));
    EXPECT_THAT(toUtf8(sink->lastText), HasSubstr("Least"));
    EXPECT_EQ(printedRows(report), selected);
}

TEST_F(Viewers, ShowNoInnerGroupThatASelectionHasRemoved) {
    report.AddGroup(1, columnOf(report, "CustomerId"), qvGCAnyValue, qvAscendingOrder);
    report.GroupSelectionFormula("Minimum({Orders.CustomerId}, {Orders.CustomerId}) < 5");
    report.Areas().Item("D").NewPageAfter(true);
    // The group's footers are on an additional last page.
    EXPECT_EQ(std::to_string(engine.CreatePageGenerator(arrayOf(0)).Pages().Count()) + "\n",
              runSqlite(database,
                        "SELECT count(*) + 1 FROM Orders WHERE CustomerId < 5 AND Product = (SELECT "
                        "min(Product) FROM Orders)"));
}

TEST_F(Viewers, FindNoGroupThatASelectionHasRemoved) {
    report.AddGroup(1, columnOf(report, "Quantity"), qvGCAnyValue, qvAscendingOrder);
    for (const bool isGroupedByServer : {false, true}) {
        report.Areas().Item("D").HideForDrillDown(isGroupedByServer);
        report.PerformGroupingOnServer(isGroupedByServer);
        for (const PageGenerator& view :
             {engine.CreatePageGenerator(arrayOf(4)), engine.CreatePageGenerator(arrayOf(4, 1)),
              engine.CreatePageGenerator(arrayOf(0, 2))}) {
            report.RecordSelectionFormula("");
            EXPECT_GT(view.Pages().Count(), 0);
            report.RecordSelectionFormula("{Orders.Id} = 10001");
            EXPECT_THAT(failureOf([&] { view.Pages().Count(); }).text,
                        HasSubstr("The report has no such group."));
        }
    }
}

TEST_F(Viewers, LeaveTheReportTheValuesOfItsParameters) {
    const auto subreport = sectionOf(report, "RF").AddSubreportObject("Tea", 0, 0).OpenSubreport();
    tablesOf(subreport).Add(database, "Customers");
    show(subreport, "D", {"{Customers.Name}"});
    report.ParameterFields().Add("Least", qvNumberField).AddCurrentValue(30);
    report.RecordSelectionFormula("{Orders.Quantity} > {?Least}");
    const std::vector<std::string> rows = printedRows(report);
    const std::string file = folder.path("kept.rpt");
    report.Save(file);

    const auto refreshSubreport = [&] {
        const CountedPtr<ViewerSink> sink(new ViewerSink);
        const Report shown = report.OpenSubreport("Tea");
        throwIfFailed(shown.as<IVarnockReportSource>()->Refresh(connect(*sink, shown)));
        EXPECT_EQ(toUtf8(sink->lastText), "");
        EXPECT_TRUE(report.HasSavedData());
    };
    const auto move = [&](const Report& of) {
        const std::string place = folder.path("moved.db");
        std::filesystem::copy_file(database, place, std::filesystem::copy_options::overwrite_existing);
        tablesOf(of).Item(1).Location(place);
    };
    for (const auto& change : std::initializer_list<std::function<void()>>{
             refreshSubreport, [&] { move(report); }, [&] { move(subreport); }}) {
        firstPageOf(engine.CreatePageGenerator(arrayOf(1)));
        change();
        EXPECT_EQ(printedRows(report), rows);
    }
    report = application.OpenReport(file, qvOpenReportByTempCopy);
    refreshSubreport();
    EXPECT_EQ(printedRows(report), rows);
}

TEST_F(Viewers, SaveASubreportThatARefreshHasLeftUnread) {
    const std::string place = folder.path("customers.db");
    const std::string file = folder.path("kept.rpt");
    const auto subreport = sectionOf(report, "RF").AddSubreportObject("Tea", 0, 0).OpenSubreport();
    tablesOf(subreport).Add(database, "Customers");
    show(subreport, "D", {"{Customers.Name}"});
    printedRows(report);
    std::filesystem::copy_file(database, place);
    tablesOf(subreport).Item(1).SetTableLocation(place, "Customers", "");
    const std::vector<std::string> before = printedRows(report);

    std::filesystem::remove(place);
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    throwIfFailed(report.as<IVarnockReportSource>()->Refresh(connect(*sink)));
    EXPECT_EQ(toUtf8(sink->lastText), "");
    report.Save(file);
    EXPECT_EQ(printedRows(application.OpenReport(file, qvOpenReportByTempCopy)), before);
}

TEST_F(Viewers, SaveNothingThatAHiddenSubreportHadBeforeARefresh) {
    const auto section = sectionOf(report, "RF");
    const auto subreport = section.AddSubreportObject("Tea", 0, 0).OpenSubreport();
    tablesOf(subreport).Add(database, "Customers");
    show(subreport, "D", {"{Customers.Name}"});
    printedRows(report);
    section.ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, "Count({Orders.Id}) > 0");
    runSqlite(database, "UPDATE Customers SET Name = 'Zoë'");
    const CountedPtr<ViewerSink> sink(new ViewerSink);
    throwIfFailed(report.as<IVarnockReportSource>()->Refresh(connect(*sink)));
    printedRows(report);
    report.Save(folder.path("kept.rpt"));
    report = application.OpenReport(folder.path("kept.rpt"), qvOpenReportByTempCopy);
    sectionOf(report, "RF").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, "");
    EXPECT_THAT(printedRows(report), testing::Contains("Zoë"));
}

TEST_F(Viewers, DrillIntoASavedReportThatTheServerHasGrouped) {
    const std::string file = folder.path("kept.rpt");
    report.AddGroup(1, columnOf(report, "Id"), qvGCAnyValue, qvAscendingOrder);
    report.Areas().Item("D").HideForDrillDown(true);
    report.PerformGroupingOnServer(true);
    const auto shownGroup = [](const Report& of) {
        return firstPageOf(of.PageEngine().CreatePageGenerator(arrayOf(1)));
    };
    engine.CreatePageGenerator(arrayOf(1, 0)).Pages().Count();
    const std::string before = shownGroup(report);
    report.Save(file);
    EXPECT_EQ(shownGroup(application.OpenReport(file, qvOpenReportByTempCopy)), before);
}

TEST(ViewTexts, NameGroupsAndSubreports) {
    const PageRequestContext view = parseView(u"2-1", u"x:Sub1:1-2:3:100-200");
    EXPECT_THAT(view.groupPath, ElementsAre(2, 1));
    EXPECT_EQ(view.reportName, u"Sub1");
    EXPECT_THAT(view.containingGroupPath, ElementsAre(1, 2));
    EXPECT_EQ(view.drillPageNumber, 3u);
    EXPECT_EQ(parseView({}, u"x:Sub1:2:100-200").drillPoint.y, 200);
    EXPECT_THROW(parseView({}, u"x:Sub1"), Outcome);
}

TEST_F(Viewers, AreLoggedWhenTheAdministratorWantsIt) {
    registry::setFile(
        folder.write("registry.ini", "[Logging\\qelvrun9.methods]\nDestinations = 1\nPosition = 3\n"));
    CallLog log;
    log.readSettings(u"Logging");
    registry::setFile({});
    { const CallLogEntry entry(u"IPage::RenderEPF", *HostedReport::create(nullptr), log); }
    const std::string file = nativePath(log.path());
    EXPECT_THAT(runShell("cat " + file + " && rm " + file),
                testing::MatchesRegex("Thread\tStart\tTime\tPrintJob\tFunction\tReport\tDesc\tErrCode\n"
                                      "0x[0-9a-f]+\t..:..:..\t\t[0-9]+\tIPage::RenderEPF\t\t\t0\n"
                                      "0x[0-9a-f]+\t..:..:..\t[0-9]+\t[0-9]+\tIPage::RenderEPF\t\t\t0\n"));
}

}  // namespace
}  // namespace varnock
