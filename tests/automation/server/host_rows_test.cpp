// Reports of rows that their host gives them.
#include <thread>

#include "automation/server/figures.h"
#include "support/host_rows.h"

namespace varnock {
namespace {

using namespace host;
using testing::ElementsAre;
using testing::HasSubstr;

TEST_F(Figures, NewRowsOfAHostTakeThePlaceOfItsOldOnes) {
    showPlainly(report, "D", {"{Orders.Id}"});
    showPlainly(report, "RF", {"Sum({Orders.Id})"});
    showPlainly(addSubreport(report, "RF", "Again").OpenSubreport(), "D", {"{Orders.Id}"});
    printedRows(report);
    for (const LONG id : {7, 8, 9}) {
        if (id == 9) report = reopened(report);
        HostRows::Data rows{{{u"Id", VT_I4}}, {{Variant(id)}}};
        const CountedPtr<IDispatch> object(new HostRows(rows));
        tablesOf(report).Item(1).SetDataSource(Variant(object.get()));
        EXPECT_THAT(printedRows(report), testing::ElementsAreArray(std::vector(3, std::to_string(id))));
    }
}

TEST_F(Figures, RowsThatAHostGivesToASubreportTooChangeWithTheReport) {
    std::vector<HostRows::Data> rows(3, {{{u"Id", VT_I4}}, {}});
    std::vector<CountedPtr<IDispatch>> objects;
    for (HostRows::Data& each : rows) {
        each.values = {{Variant(static_cast<LONG>(objects.size()))}};
        objects.emplace_back(new HostRows(each));
    }
    report = newReport({});
    const auto innerIn = [&](const char* section) {
        return sectionOf(report, section).AddSubreportObject(section, 0, 0).OpenSubreport();
    };
    for (const auto& [part, number] : {std::pair(report, 0), {innerIn("RF"), 0}, {innerIn("RH"), 1}}) {
        tablesOf(part).Add("T", omitted, Variant(objects[static_cast<std::size_t>(number)].get()));
        showPlainly(part, "D", {"{T.Id}"});
    }
    EXPECT_THAT(printedRows(report), ElementsAre("1", "0", "0"));
    report.Database().SetDataSource(Variant(objects[2].get()));
    EXPECT_THAT(printedRows(report), ElementsAre("1", "2", "2"));
}

TEST_F(Figures, RowsOfAHostWithOtherNamesAreTakenByPositionInSubreportsToo) {
    showPlainly(report, "D", {"{Orders.Id}"});
    showPlainly(addSubreport(report, "RF", "Again").OpenSubreport(), "D", {"{Orders.Id}"});
    HostRows::Data rows{{{u"Number", VT_R8}}, {{Variant(7.0)}}};
    const CountedPtr<IDispatch> object(new HostRows(rows));
    tablesOf(report).Item(1).SetDataSource(Variant(object.get()));
    EXPECT_THAT(printedRows(report), ElementsAre("7", "7"));
}

TEST_F(Figures, RowsOfAHostAreReadAgainOnceTheFormerOnesAreDiscarded) {
    showPlainly(report, "D", {"{Orders.Id}"});
    HostRows::Data rows{{{u"Id", VT_I4}}, {{Variant(LONG{7})}}};
    const CountedPtr<IDispatch> object(new HostRows(rows));
    tablesOf(report).Item(1).SetDataSource(Variant(object.get()));
    EXPECT_THAT(printedRows(report), ElementsAre("7"));
    rows.values = {{Variant(LONG{8})}, {Variant(LONG{9})}};
    report.DiscardSavedData();
    EXPECT_THAT(printedRows(report), ElementsAre("8", "9"));
    rows.values.clear();
    report.DiscardSavedData();
    EXPECT_THAT(printedRows(report), ElementsAre());
    rows = {{{u"Name", VT_BSTR}, {u"ID", VT_I4}}, {{Variant(u"Al"), Variant(LONG{10})}}};
    report.DiscardSavedData();
    EXPECT_THAT(printedRows(report), ElementsAre("10"));
    rows.columns.pop_back();
    report.DiscardSavedData();
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("other fields"));
}

TEST_F(Figures, RowsOfAHostHaveTheTypesThatTheyHaveNow) {
    show(report, "D", {"{Orders.Quantity}"});
    HostRows::Data rows;
    const auto replaceBy = [&](VARTYPE type, Variant value) {
        rows = {{{u"Quantity", type}}, {{std::move(value)}}};
        report.DiscardSavedData();
    };
    replaceBy(VT_I4, Variant(LONG{7}));
    const CountedPtr<IDispatch> object(new HostRows(rows));
    tablesOf(report).Item(1).SetDataSource(Variant(object.get()));
    EXPECT_THAT(printedRows(report), ElementsAre("7"));
    report.VerifyOnEveryPrint(false);
    replaceBy(VT_R8, Variant(1.5));
    EXPECT_THAT(printedRows(report), ElementsAre("1.50"));
    // Some hosts take the type of a column from its values, so a column without values has no type. Later
    // values may then have any type.
    replaceBy(VT_EMPTY, {});
    EXPECT_THAT(printedRows(report), ElementsAre());
    replaceBy(VT_BSTR, Variant(u"x1"));
    EXPECT_THAT(printedRows(report), ElementsAre("x1"));
    report.RecordSelectionFormula("{Orders.Quantity} = 'x1'");
    replaceBy(VT_I4, Variant(LONG{7}));
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("Quantity has another type now"));
}

TEST_F(Figures, ThreadsReadAllRowsOfAHostThatTheyShare) {
    HostRows::Data rows{{{u"Id", VT_I4}}, std::vector(300, std::vector{Variant(LONG{1})})};
    const CountedPtr<IDispatch> object(new HostRows(rows));
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            const Application own;
            const Report shared = own.NewReport().DisplayProgressDialog(false);
            tablesOf(shared).Add(database, "Orders");
            show(shared, "D", {"{Orders.Id}"});
            tablesOf(shared).Item(1).SetDataSource(Variant(object.get()));
            for (int run = 0; run < 10; ++run) {
                shared.DiscardSavedData();
                shared.ReadRecords();
                EXPECT_EQ(shared.PrintingStatus().NumberOfRecordSelected(), 300);
            }
        });
    }
}

}  // namespace
}  // namespace varnock
