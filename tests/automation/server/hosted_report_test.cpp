#include <thread>

#include "platform/storage/storage.h"
#include "support/host_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;

class ReportForHosts : public HostTest {
protected:
    std::vector<std::string> sums(const std::string& condition) const {
        return sqlRows("SELECT Product, printf('%.2f', sum(Quantity)) FROM Orders WHERE " + condition +
                       " GROUP BY 1");
    }
    Ref<IReport> report = ordersByProduct();
};

TEST_F(ReportForHosts, IsSavedOpenedAndSelectedAnew) {
    const std::string file = folder.path("orders.rpt");
    const std::vector<std::string> first = printedRows(report);
    EXPECT_THAT(first, IsSupersetOf(sums("1")));
    report.call(&IReport::put_ReportAuthor, "Zoë").call(&IReport::Save, file);

    report = application.call(&IApplication::OpenReport, file, qvOpenReportByTempCopy);
    EXPECT_EQ(report.call(&IReport::get_ReportAuthor), "Zoë");
    EXPECT_TRUE(report.call(&IReport::get_HasSavedData));
    EXPECT_EQ(printedRows(report), first);
    report.call(&IReport::put_RecordSelectionFormula, "{Orders.Quantity} > 30");
    EXPECT_THAT(printedRows(report), IsSupersetOf(sums("Quantity > 30")));

    askSqlite(database, "UPDATE Orders SET Quantity = Quantity + 7");
    EXPECT_FALSE(report.call(&IReport::DiscardSavedData).call(&IReport::get_HasSavedData));
    EXPECT_THAT(printedRows(report), IsSupersetOf(sums("Quantity > 30")));
    EXPECT_EQ(failureOf([&] { report.call(&IReport::Save, folder.path("none/a.rpt")); }).text,
              "Invalid directory.");
}

TEST_F(ReportForHosts, TellsWhatToDoAboutAFailureAndKeepsTheOldFile) {
    const struct {
        std::function<void()> mishap;
        std::string named;
    } cases[] = {
        {[&] { report.call(&IReport::put_RecordSelectionFormula, "{Orders.Colour} = 1"); },
         "field name is not known"},
        {[&] { report.call(&IReport::put_RecordSelectionFormula, "({Orders.Id} > 1"); }, ") is missing"},
        {[&] { report.call(&IReport::put_RecordSelectionFormula, "1 / ({Orders.Id} - 10100) > 0"); },
         "Division by zero"},
        {[&] { tablesOf(report).call(&IDatabaseTables::Add, database, "Invoices"); }, "Invoices"},
        {[&] { exportTo(report, folder.path("none/report.pdf")); }, folder.path("none")},
        {[&] { std::filesystem::remove(database); }, database},
    };
    for (const auto& [mishap, named] : cases) {
        report = ordersByProduct();
        folder.write("report.pdf", "old");
        const HostFailure failure = failureOf([&] {
            mishap();
            exportTo(report, pdf);
        });
        EXPECT_THAT(failure.text, HasSubstr(named));
        EXPECT_EQ(folder.read("report.pdf"), "old");
    }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

TEST_F(ReportForHosts, KeepsOnePaperSettingWhenAnotherIsSet) {
    const auto pageSize = [&] {
        exportTo(report, pdf);
        return askReader("pdfinfo " + pdf + " | grep 'Page size'").text;
    };
    report.call(&IReport::SetUserPaperSize, 2540, 1270);
    EXPECT_THAT(pageSize(), HasSubstr("360 x 720"));
    report.call(&IReport::put_PaperSize, qvPaperA4).call(&IReport::put_PaperOrientation, qvLandscape);
    EXPECT_THAT(pageSize(), testing::ContainsRegex("84[12][.0-9]* x 595"));

    EXPECT_EQ(failureOf([&] { report.call(&IReport::put_PaperSize, 257); }).result, E_INVALIDARG);
    EXPECT_EQ(failureOf([&] { report.call(&IReport::put_LeftMargin, 20000); }).result, E_INVALIDARG);
    EXPECT_EQ(failureOf([&] { report.call(&IReport::SelectPrinter, "a", "b", "c"); }).result,
              resultOfError(30415));
    EXPECT_EQ(report.call(&IReport::PrinterSetupEx, 0), 1) << "nobody can be asked";
    EXPECT_EQ(report.call(&IReport::get_PaperSize), qvPaperA4);
}

TEST_F(ReportForHosts, AddsSwapsAndDeletesGroups) {
    const auto groups = [&] {
        std::vector<std::string> names;
        for (int number = 1; number <= report.call(&IReport::get_NumberOfGroup); ++number) {
            const auto area =
                report.call(&IReport::get_Areas).call(&IAreas::get_Item, "GH" + std::to_string(number));
            names.push_back(area.call(&IArea::get_GroupConditionField)
                                .as<IFieldDefinition>()
                                .call(&IFieldDefinition::get_Name));
        }
        return names;
    };
    const auto add = [&](int number, QVGroupCondition condition, QVSortDirection direction) {
        return failureOf([&] {
                   report.call(&IReport::AddGroup, number, columnOf(report, "Ordered"), condition, direction);
               })
            .result;
    };
    exportTo(report, pdf);
    EXPECT_EQ(add(2, qvGCAnnually, qvAscendingOrder), resultOfError(30473));
    EXPECT_EQ(add(0, qvGCAnnually, qvSpecifiedOrder), resultOfError(30413));
    EXPECT_EQ(add(0, qvGCToYes, qvAscendingOrder), resultOfError(30425));
    EXPECT_EQ(add(0, qvGCAnnually, qvAscendingOrder), S_OK);
    EXPECT_THAT(groups(), ElementsAre("{Orders.Ordered}", "{Orders.Product}"));
    EXPECT_THAT(printedRows(report), IsSupersetOf(sums("Ordered LIKE '2024%'")));

    report.call(&IReport::SwapGroups, 1, 2);
    EXPECT_THAT(groups(), ElementsAre("{Orders.Product}", "{Orders.Ordered}"));
    EXPECT_THAT(printedRows(report.call(&IReport::DeleteGroup, 2)), IsSupersetOf(sums("1")));
}

TEST_F(ReportForHosts, SharesVariablesWithItsFormulasAndRefusesChangesInEvents) {
    report.call(&IReport::AddReportVariable, qvRVNumber, "Mark");
    EXPECT_EQ(failureOf([&] { report.call(&IReport::AddReportVariable, qvRVDate, "MARK"); }).result,
              resultOfError(31425));
    EXPECT_EQ(failureOf([&] { report.call(&IReport::GetReportVariableValue, "Mark"); }).result,
              E_ACCESSDENIED);
    report.call(&IReport::get_FormulaFields)
        .call(&IFormulaFieldDefinitions::Add, "Shown",
              "WhilePrintingRecords; NumberVar Mark; 'Mark ' + ToText(Mark, 0)");
    show(report, "PH", {"{@Shown}"});

    const EventListener listener(report.get(), IReportEvent::iid, [&](DISPID event, auto arguments) {
        if (event != IReportEvent::BeforeFormatPage) return;
        report.call(&IReport::SetReportVariableValue, "Mark", arguments[0].i4 * 5);
        EXPECT_EQ(report.call(&IReport::GetReportVariableValue, "mark").r8, arguments[0].i4 * 5);
        EXPECT_FALSE(application.call(&IApplication::CanClose));
        for (const auto& change : std::initializer_list<std::function<void()>>{
                 [&] { report.call(&IReport::Export, false); },
                 [&] { report.call(&IReport::DiscardSavedData); },
                 [&] { report.call(&IReport::SwapGroups, 1, 1); },
                 [&] { report.call(&IReport::put_TopMargin, 0); },
                 [&] { tablesOf(report).call(&IDatabaseTables::Delete, 1); }}) {
            EXPECT_EQ(failureOf(change).result, E_ACCESSDENIED);
        }
    });
    EXPECT_THAT(printedRows(report), IsSupersetOf({"Mark 5", "Mark 10"}));
}

TEST_F(ReportForHosts, IsCancelledFromAnEventAndLeavesNoFile) {
    const auto status = report.call(&IReport::get_PrintingStatus);
    EXPECT_EQ(status.call(&IPrintingStatus::get_Progress), qvPrintingNotStarted);
    {
        const EventListener listener(report.get(), IReportEvent::iid,
                                     [&](DISPID, auto) { report.call(&IReport::CancelPrinting); });
        exportTo(report, pdf);
    }
    EXPECT_EQ(status.call(&IPrintingStatus::get_Progress), qvPrintingCancelled);
    EXPECT_FALSE(std::filesystem::exists(pdf));
    EXPECT_THAT(printedRows(report), IsSupersetOf(sums("1")));
    EXPECT_EQ(status.call(&IPrintingStatus::get_Progress), qvPrintingCompleted);
    EXPECT_EQ(status.call(&IPrintingStatus::get_NumberOfRecordSelected), 140);
}

TEST_F(ReportForHosts, IsWatchedAndCancelledFromAnotherThread) {
    const auto status = report.call(&IReport::get_PrintingStatus);
    const auto read = [&] { return status.call(&IPrintingStatus::get_NumberOfRecordRead); };
    const auto progress = [&] { return status.call(&IPrintingStatus::get_Progress); };
    bool cancels = false;
    const EventListener listener(report.get(), IReportEvent::iid, [&](DISPID, auto) {
        std::thread([&] {
            EXPECT_EQ(progress(), qvPrintingInProgress);
            EXPECT_EQ(read(), 140);
            if (cancels) report.call(&IReport::CancelPrinting);
        }).join();
    });
    const std::jthread watcher([&](std::stop_token stop) {
        while (!stop.stop_requested()) ASSERT_LE(read(), 140);
    });
    for (int run = 0; run < 5; ++run) exportTo(report.call(&IReport::DiscardSavedData), pdf);
    cancels = true;
    exportTo(report.call(&IReport::DiscardSavedData), pdf);
    EXPECT_EQ(progress(), qvPrintingCancelled);
}

TEST_F(ReportForHosts, RefusesChangesWhileItsSubreportRunsByItself) {
    const auto section = sectionOf(report, "RF");
    const auto inner =
        section.call(&ISection::AddSubreportObject, "Names", 0, 0).call(&ISubreportObject::OpenSubreport);
    tablesOf(inner).call(&IDatabaseTables::Add, database, "Customers");
    show(inner, "D", {"{Customers.Name}"});
    int events = 0;
    const EventListener listener(inner.get(), IReportEvent::iid, [&](DISPID, auto) {
        ++events;
        for (const auto& change : std::initializer_list<std::function<void()>>{
                 [&] { section.call(&ISection::DeleteObject, 1); },
                 [&] { report.call(&IReport::DiscardSavedData); },
                 [&] { inner.call(&IReport::DiscardSavedData); },
                 [&] { report.call(&IReport::put_PaperSize, qvPaperA3); }}) {
            EXPECT_EQ(failureOf(change).result, E_ACCESSDENIED);
        }
    });
    EXPECT_EQ(printedRows(inner), sqlRows("SELECT Name FROM Customers"));
    EXPECT_GT(events, 0);
    report.call(&IReport::put_PaperSize, qvPaperA3);
}

TEST_F(ReportForHosts, HandsOutItsRows) {
    LONG count = 3;
    Variant rows;
    report = newReport({"Customers"});
    show(report, "D", {"{Customers.Name}", "{Customers.Id}"});
    ASSERT_EQ(report->GetNextRows(10, &count, rows.out()), S_OK);
    EXPECT_EQ(count, 2);
    const auto* cells = static_cast<const Variant*>(rows.array->data);
    EXPECT_EQ(cells[1].r8, 11);
    EXPECT_EQ(cells[2].vt, VT_EMPTY);
    EXPECT_EQ(cells[4].textView(), u"Thistle Fine Foods");
    EXPECT_THAT(report.call(&IReport::get_SQLQueryString), HasSubstr("FROM \"Customers\""));
}

TEST_F(ReportForHosts, BindsUnboundFieldsByTheirNames) {
    report = newReport({"Customers"});
    sectionOf(report, "D")
        .call(&ISection::AddUnboundFieldObject, qvStringField, 0, 0)
        .call(&IFieldObject::put_Name, "Region")
        .call(&IFieldObject::put_Width, 3000);
    report.call(&IReport::AutoSetUnboundFieldSource, qvBMTNameAndValue);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Region FROM Customers"));
}

TEST_F(ReportForHosts, CountsTheRecordsThatFireAnAlert) {
    const auto alerts = report.call(&IReport::get_ReportAlerts);
    const auto alert =
        alerts.call(&IReportAlerts::Add, "Large", "A large order", true, "{Orders.Quantity} > 55");
    EXPECT_EQ(failureOf([&] { alerts.call(&IReportAlerts::Add, "LARGE", "", true, ""); }).text,
              "Invalid Name.");
    const auto instances = alert.call(&IReportAlert::get_AlertInstances);
    EXPECT_EQ(instances.call(&IReportAlertInstances::get_Count), 0);
    report.call(&IReport::ReadRecords);
    EXPECT_THAT(sqlRows("SELECT count(*) FROM Orders WHERE Quantity > 55"),
                ElementsAre(std::to_string(instances.call(&IReportAlertInstances::get_Count))));
    EXPECT_EQ(
        instances.call(&IReportAlertInstances::get_Item, 1).call(&IReportAlertInstance::get_AlertMessage),
        "A large order");
    EXPECT_EQ(alerts.call(&IReportAlerts::Delete, "large").call(&IReportAlerts::get_Count), 0);
}

TEST_F(ReportForHosts, HasItsObjectsAsProperties) {
    const auto classes = report.as<IProvideDynamicClassInfo>();
    CountedPtr<IClassInfo> description;
    DWORD before = 0, after = 0;
    ASSERT_EQ(classes->GetDynamicClassInfo(description.out(), &before), S_OK);
    const auto text = sectionOf(report, "RH").call(&ISection::AddTextObject, "Orders", 0, 0);
    text.call(&ITextObject::put_Name, "Heading");
    classes->GetDynamicClassInfo(nullptr, &after);
    EXPECT_GT(after, before);
    report.call(&IReport::get_Areas)
        .call(&IAreas::get_Item, "D")
        .call(&IArea::get_Sections)
        .call(&ISections::Add);
    before = after;
    classes->GetDynamicClassInfo(nullptr, &after);
    EXPECT_GT(after, before) << "sections are properties too";

    const char16_t* name = u"HEADING";
    DISPID id = 0;
    ASSERT_EQ(report->GetIDsOfNames(IID(), &name, 1, 0, &id), S_OK);
    ASSERT_TRUE(description->Describe().find(u"Heading"));
    EXPECT_EQ(description->Describe().find(u"Heading")->id, id);
    DISPPARAMS none;
    Variant found;
    ASSERT_EQ(report->Invoke(id, IID(), 0, DISPATCH_PROPERTYGET, &none, found.out(), nullptr, nullptr), S_OK);
    EXPECT_EQ(queryInterface<ITextObject>(found.dispatch), text);
    EXPECT_NE(failureOf([&] { text.call(&ITextObject::put_Name, "Export"); }).result, S_OK)
        << "it would hide a member";
}

TEST_F(ReportForHosts, IsKeptInAContainersStorage) {
    const std::vector<std::string> expected = printedRows(report);
    CountedPtr<IStorage> storage;
    ASSERT_EQ(StgCreateDocfile(folder.text("container"),
                               stgm::create | stgm::transacted | stgm::readWrite | stgm::shareExclusive,
                               storage.out()),
              S_OK);
    ASSERT_EQ(report.as<IPersistStorage>()->Save(storage.get(), false), S_OK);
    ASSERT_EQ(storage->Commit(0), S_OK);

    const Ref<IPersistStorage> embedded = createObject<IPersistStorage>(CLSID_Report);
    EXPECT_EQ(failureOf([&] { embedded.as<IReport>().call(&IReport::get_Sections); }).result, E_POINTER);
    ASSERT_EQ(embedded->Load(storage.get()), S_OK);
    EXPECT_EQ(embedded->IsDirty(), S_FALSE);
    EXPECT_EQ(embedded->Load(storage.get()), CO_E_ALREADYINITIALIZED);
    EXPECT_EQ(printedRows(embedded.as<IReport>()), expected);

    CountedPtr<IStream> stream;
    const std::string bytes = folder.read("container");
    ASSERT_EQ(
        storage->CreateStream(u"Copy", stgm::create | stgm::readWrite | stgm::shareExclusive, stream.out()),
        S_OK);
    stream->Write(bytes.data(), static_cast<ULONG>(bytes.size()), nullptr);
    stream->Seek(0, SeekOrigin{}, nullptr);
    const Ref<IPersistStreamInit> streamed = createObject<IPersistStreamInit>(CLSID_Report);
    ASSERT_EQ(streamed->Load(stream.get()), S_OK);
    EXPECT_EQ(printedRows(streamed.as<IReport>()), expected);
}

TEST_F(ReportForHosts, MovesAndRenamesItsTables) {
    const std::string other = folder.path("other.db");
    std::filesystem::copy_file(database, other);
    askSqlite(database, "DELETE FROM Orders WHERE Id > 10050");
    exportTo(report, pdf);
    const auto table = tablesOf(report).call(&IDatabaseTables::get_Item, 1);
    table.call(&IDatabaseTable::put_Location, other).call(&IDatabaseTable::put_Name, "Sales");
    EXPECT_EQ(table.call(&IDatabaseTable::get_Location), other);
    EXPECT_TRUE(table.call(&IDatabaseTable::TestConnectivity));
    database = other;
    EXPECT_THAT(printedRows(report), IsSupersetOf(sums("1")));

    const auto properties = table.call(&IDatabaseTable::get_ConnectionProperties);
    const Variant password = properties.call(&INameValuePairs::get_Item, "Password");
    Ref<IDispatch>(password.dispatch).as<IConnectionProperty>().call(&IConnectionProperty::put_Value, "hush");
    EXPECT_THAT(table.call(&IDatabaseTable::get_ConnectBufferString), testing::Not(HasSubstr("hush")));
    EXPECT_EQ(failureOf([&] { tablesOf(report).call(&IDatabaseTables::Delete, 1); }).result,
              resultOfError(31817));
}

}  // namespace
}  // namespace varnock
