// The classes by which C++ hosts call the library.
#include <chrono>
#include <filesystem>

#include "support/host_report.h"

namespace varnock {
namespace {

using namespace std::chrono;
using testing::ElementsAre;
using testing::HasSubstr;

class HostClasses : public HostTest {
protected:
    host::Report report = ordersByProduct();
};

TEST_F(HostClasses, ValuesAreReadAsWhatTheyHold) {
    using host::Value;
    EXPECT_EQ(Value("1,5").as<std::string>(), "1,5");
    EXPECT_EQ(Value(7).as<double>(), 7);
    EXPECT_EQ(Value(std::uint64_t{1} << 40).as<std::int64_t>(), std::int64_t{1} << 40);
    EXPECT_EQ(Value(300).as<std::string>(), "300");
    EXPECT_EQ(failureOf([] { Value(300).as<BYTE>(); }).result, DISP_E_OVERFLOW);
    EXPECT_EQ(Value(host::qvPaperA4).as<host::QVPaperSize>(), host::qvPaperA4);
    EXPECT_TRUE(Value(true).as<bool>());
    EXPECT_TRUE(Value().empty() && Value(host::omitted).empty() && !Value("").empty());

    const sys_days day = 2025y / February / 28;
    for (const sys_seconds moment :
         {sys_seconds(day + 13h + 5min + 7s), sys_seconds(sys_days(1899y / December / 29) + 6h)}) {
        EXPECT_EQ(Value(moment).as<sys_seconds>(), moment);
        EXPECT_EQ(Value(moment).as<year_month_day>(), year_month_day(floor<days>(moment)));
    }
    // Values can also be local times, and times without a date.
    const local_seconds local(day.time_since_epoch() + 13h);
    EXPECT_EQ(Value(local).as<local_seconds>(), local);
    EXPECT_EQ(Value(local).as<sys_seconds>(), sys_seconds(day + 13h));
    for (const Value& time : {Value(13h + 30min), Value(duration<double, hours::period>(13.5))})
        EXPECT_EQ(time.variant().date, 13.5 / 24);
    EXPECT_EQ(Value(2025y / February / 28).as<sys_days>(), day);
    EXPECT_EQ(Value(day).variant().date, 45716);
    EXPECT_EQ(failureOf([] {
                  Value(9999y / December / 31).as<std::chrono::sys_time<std::chrono::nanoseconds>>();
              }).result,
              DISP_E_OVERFLOW);
    EXPECT_EQ(failureOf([] { Value(2025y / February / 29); }).result, E_INVALIDARG);
    static_assert(!std::constructible_from<Value, std::filesystem::file_time_type>);
    EXPECT_THAT(failureOf([] { Value("M\xFCller"); }).text, HasSubstr("not UTF-8"));
    EXPECT_THAT(failureOf([] { Value(std::string("other.txt\0.rpt", 14)); }).text,
                HasSubstr("null character"));

    EXPECT_THAT(host::arrayOf(1, "2").as<std::vector<int>>(), ElementsAre(1, 2));
    EXPECT_THAT(Value(std::vector<std::string>{"1", "2"}).as<std::vector<int>>(), ElementsAre(1, 2));
    EXPECT_EQ(failureOf([] { Value("x").as<std::vector<int>>(); }).result, DISP_E_TYPEMISMATCH);
    EXPECT_EQ(failureOf([] { Value("x").as<host::Section>(); }).result, DISP_E_TYPEMISMATCH);
}

TEST_F(HostClasses, ObjectsAreConvertedToTheirClasses) {
    const host::Section header = report.Sections().Item("GF1");
    host::Section none = nullptr;
    EXPECT_FALSE(none);
    EXPECT_EQ(failureOf([&] { none.Name(); }).result, E_POINTER);
    none = header.Suppress(true);
    EXPECT_TRUE(none.Suppress());
    EXPECT_EQ(
        header.ReportObjects().Item(1).as<host::FieldObject>().Field().as<host::FieldDefinition>().Name(),
        "{Orders.Product}");
    EXPECT_EQ(failureOf([&] { header.as<host::Report>(); }).result, E_NOINTERFACE);
    EXPECT_EQ(header.as<ISection>(), header.ReportObjects().Parent().as<ISection>());
}

TEST_F(HostClasses, CollectionsAreWalked) {
    std::vector<std::string> names;
    for (const host::Section section : report.Sections()) names.push_back(section.Name());
    EXPECT_EQ(names.size(), report.Sections().size());
    EXPECT_EQ(names[2], report.Sections()[3].Name());
    for (const host::ReportAlert alert : report.ReportAlerts()) ADD_FAILURE() << alert.Name();
    const host::ParameterValues values;
    values.Add(host::ParameterValue().StartValue("a")).Add(host::ParameterValue().StartValue(2));
    std::string texts;
    for (const host::ParameterValue value : values) texts += value.StartValue().as<std::string>();
    EXPECT_EQ(texts, "a2");
}

TEST_F(HostClasses, LoopsMayAddToACollectionAndDeleteFromIt) {
    const host::Section section = report.Sections()["D"];
    const auto objects = section.ReportObjects();
    for (const host::Object object : objects)
        section.AddTextObject("Label", object.as<host::ReportObject>().Left(), 0);
    EXPECT_EQ(objects.Count(), 4);
    for (const host::Object object : objects) section.DeleteObject(object);
    EXPECT_EQ(objects.Count(), 0);
}

TEST_F(HostClasses, SeveralResultsAreReturnedTogether) {
    const auto formula = report.FormulaFields().Add("Double", "2 * (");
    const auto [isSound, error] = formula.Check();
    EXPECT_TRUE(!isSound && !error.empty());
    EXPECT_TRUE(formula.Text("2").Check().Bool);
    const auto rows = report.GetNextRows(0, 3);
    EXPECT_EQ(rows.RowN, 3);
    EXPECT_EQ(rows.result.as<std::vector<host::Value>>().size() % 3, 0u);
    EXPECT_EQ(report.Database().Tables()[1].CheckDifferences(), 0);
}

TEST_F(HostClasses, FieldsCanBeGivenByNameWhereAnObjectIsExpected) {
    using namespace host;
    report.AddGroup(0, "{Orders.Ordered}", qvGCAnnually, qvAscendingOrder);
    const host::Area group = report.Areas().Item("GH1");
    const auto name = [](const host::Object& field) { return field.as<host::FieldDefinition>().Name(); };
    EXPECT_EQ(name(group.GroupConditionField()), "{Orders.Ordered}");
    EXPECT_EQ(name(group.GroupConditionField("{Orders.Price}").GroupConditionField()), "{Orders.Price}");
    const host::SortField sort = report.RecordSortFields().Add("{Orders.Id}", qvAscendingOrder).Item(1);
    EXPECT_EQ(name(sort.Field("{Orders.Quantity}").Field()), "{Orders.Quantity}");
    EXPECT_THAT(failureOf([&] { sort.Field("{Orders.Colour}"); }).text,
                HasSubstr("no field \"{Orders.Colour}\""));

    // Scripts call members by their names, and can pass the name of a field as well.
    const CountedPtr<IDispatch> object = sort.as<IDispatch>();
    const char16_t* member = u"Field";
    DISPID id = 0, put = DISPID_PROPERTYPUT;
    object->GetIDsOfNames({}, &member, 1, 0, &id);
    Variant text(u"{Orders.Product}");
    DISPPARAMS given{&text, &put, 1, 1};
    EXPECT_EQ(object->Invoke(id, {}, 0, DISPATCH_PROPERTYPUT, &given, nullptr, nullptr, nullptr), S_OK);
    EXPECT_EQ(name(sort.Field()), "{Orders.Product}");
}

TEST_F(HostClasses, HandlersHearEventsAsLongAsTheirConnectionLives) {
    std::vector<long> pages;
    int starts = 0;
    {
        const auto listening = report.BeforeFormatPage([&](long page) { pages.push_back(page); });
        const auto details = report.Sections().Item("GF1").format(
            [&](const host::Object& info) { starts += info.as<host::FormattingInfo>().IsEndOfGroup(); });
        exportTo(report, pdf);
    }
    EXPECT_THAT(pages, ElementsAre(1, 2, 3, 4));
    EXPECT_GT(starts, 0);
    report.DiscardSavedData();
    exportTo(report, pdf);
    EXPECT_THAT(pages, testing::SizeIs(4));

    report.RecordSelectionFormula("{Orders.Id} < 0");
    sectionOf(report, "PF").AddSpecialVarFieldObject(host::qvSVTPageNofM, 0, 0);
    int asked = 0;
    const auto listening = report.NoData([&](bool& cancel) { cancel = ++asked > 1; });
    exportTo(report, pdf);
    EXPECT_THAT(failureOf([&] { exportTo(report, pdf); }).text, HasSubstr("No pages"));
    EXPECT_EQ(asked, 2);
}

TEST_F(HostClasses, AnExceptionFromAHandlerEndsTheJobAndReachesItsCaller) {
    const host::Report inner = sectionOf(report, "GF1").AddSubreportObject("Names", 0, 300).OpenSubreport();
    tablesOf(inner).Add(database, "Customers");
    sectionOf(inner, "RF").AddTextObject("Inner", 0, 0);
    const auto expected = printedRows(report);
    const host::Pages pages = report.PageEngine().CreatePageGenerator(host::arrayOf()).Pages();
    const LONG pageCount = pages.Count();
    const std::function<void()> jobs[] = {[&] { exportTo(report, pdf); },
                                          [&] { report.PrintOutEx(false, 1, true, 1, 9, pdf); },
                                          [&] { pages[pageCount].RenderEPF(host::qvUISafeArrayType); }};
    for (const auto& job : jobs) {
        for (const auto& section : {sectionOf(report, "D"), sectionOf(inner, "RF")}) {
            SCOPED_TRACE(&job - jobs);
            std::filesystem::remove(pdf);
            {
                const auto failing = section.format([] { throw std::domain_error("enough"); });
                const auto others =
                    report.AfterFormatPage([] { ADD_FAILURE() << "the job must end with the exception"; });
                EXPECT_THROW(job(), std::domain_error);
            }
            EXPECT_FALSE(std::filesystem::exists(pdf));
            EXPECT_EQ(pages.Count(), pageCount);
            EXPECT_EQ(printedRows(report), expected);
        }
    }
    std::optional<host::Listening> once;
    once.emplace(report.BeforeFormatPage([&] {
        once.reset();
        throw std::domain_error("enough");
    }));
    std::filesystem::remove(pdf);
    EXPECT_THROW(exportTo(report, pdf), std::domain_error);
    EXPECT_FALSE(std::filesystem::exists(pdf));
}

}  // namespace
}  // namespace varnock
