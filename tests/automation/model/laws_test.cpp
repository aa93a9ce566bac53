// Laws for all properties of a report: files keep their values, and changes that are undone leave no trace.
// Reports are compared by the records that they save.
#include <random>

#include "automation/report/hosted_report.h"
#include "foundation/automation/object_proxy.h"
#include "foundation/files/memory_files.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"
#include "records/parameters/shared_object_pool.h"
#include "records/source/data_source_base.h"
#include "support/compound_files.h"
#include "support/member_sweep.h"

namespace varnock {
namespace {

// Properties that change when a report is reopened. Add none: this list may only become shorter.
const std::set<std::string> lostByOpening{
    // A host may set this before the fields of the hierarchy, but opening a report ends a hierarchy without
    // fields.
    "IArea.EnableHierarchicalGroupSorting",
    // Applies only while the report is open: opening one allows page breaks in all its cross-tabs.
    "ICrossTabObject.KeepTogether",
    // An invalid formula keeps the fields it used, and parameters keep their values, until the formula is
    // corrected or the report is closed.
    "IFormulaFieldDefinition.Text", "IParameterFieldDefinition.EnableMultipleValues",
    // After a report has been opened, all its parameters accept null.
    "IParameterFieldDefinition.EnableNullValue"};

class ReportLaws : public MemberSweep {
protected:
    using Names = std::set<std::string>;
    using Records = std::vector<BYTE>;

    ReportLaws() {
        HostedReport& other = documentOf(foreign);
        std::unique_ptr<DSReportParametersRef> run;
        EXPECT_EQ(DSReportParametersRef::create(other, {}, run), errors::none);
        EXPECT_EQ(other.internSharedObject(std::move(run)).prepareDataSource(anySource), errors::none);
        asMade = recordsOf(report);
        start();
    }

    static HostedReport& documentOf(host::Report of) {
        const CZObjectWithProxy* const section =
            getModelObjectFromUnknown(sectionOf(of, "D").as<ISection>().get());
        return static_cast<HostedReport&>(*section->getDocument());
    }
    static Records written(HostedReport& document) {
        TslvStream stream(std::make_unique<CZMemoryFile>(1 << 16), TslvStream::reportVersion);
        stream.setDocument(&document);
        EXPECT_EQ(document.reportDefinition()->save(stream), errors::none);
        std::unique_ptr<CZFileBase> bytes;
        EXPECT_EQ(stream.detachFile(bytes), errors::none);
        return static_cast<CZMemoryFile&>(*bytes).detach();
    }
    // Returns what the report saves. Gives all objects their names first, as they get them only on request,
    // and clears the numbers of the charts' streams, which differ each time.
    static Records recordsOf(host::Report of) {
        constexpr std::size_t width = 4;
        documentOf(of).reportDefinition()->forEachObject([](RDReportObject& object) { object.getName(); });
        Records records = written(documentOf(of));
        const Records again = written(documentOf(of));
        EXPECT_EQ(records.size(), again.size());
        for (std::size_t end = std::min(records.size(), again.size()); end >= width; --end) {
            if (records[end - 1] == again[end - 1]) continue;
            end -= width - 1;
            std::fill_n(records.begin() + static_cast<std::ptrdiff_t>(end - 1), width, 0);
        }
        return records;
    }
    static Records onceOpened(host::Report what) {
        CountedPtr<IStorage> storage;
        EXPECT_EQ(StgCreateDocfileOnILockBytes(createMemoryLockBytes().get(), stgm::create | ownReadWrite,
                                               storage.out()),
                  S_OK);
        EXPECT_EQ(what.as<IPersistStorage>()->Save(storage.get(), false), S_OK);
        const auto copy = createObject<IPersistStorage>(CLSID_Report);
        EXPECT_EQ(copy->Load(storage.get()), S_OK);
        return recordsOf(host::Object(copy.get()).as<host::Report>());
    }

    void start() {
        report = opened(file);
        before = recordsOf(report);
    }
    // Makes the report keep a formatted page, which the next change must discard.
    void keepAPage() {
        documentOf(report).getViewFormatInfo(*anySource, nullptr);
        documentOf(report).setModified(false, false);
    }

    std::vector<Route> withReport() const {
        std::vector<Route> all = routes;
        all.push_back({{}, &IReport::description});
        return all;
    }
    // Returns the setters to try. Of the interface that all objects share, these are only the positions and
    // sizes.
    static std::vector<const MemberDescription*> putsOf(const Route& route) {
        std::vector<const MemberDescription*> puts;
        for (const MemberDescription& member : route.interface->members) {
            const bool isPlace = std::ranges::count(std::array{u"Left", u"Top", u"Width", u"Height"},
                                                    TextView(member.name)) > 0;
            if (member.kind & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF) &&
                (isPlace || route.interface != &IReportObject::description))
                puts.push_back(&member);
        }
        return puts;
    }

    DSDataSourceBase* anySource = nullptr;
    Records asMade, before;
};

// A quarter of the interfaces, so that the longest of all tests can run in parallel.
class ReportLawsInParts : public ReportLaws, public testing::WithParamInterface<int> {
public:
    static constexpr int parts = 4;

protected:
    std::vector<Route> ownRoutes() const {
        std::vector<Route> own = withReport();
        std::erase_if(own, [](const Route& route) {
            const auto place = std::ranges::find(sweptInterfaces, route.interface);
            return (place - sweptInterfaces.begin()) % parts != GetParam();
        });
        return own;
    }
};
INSTANTIATE_TEST_SUITE_P(On, ReportLawsInParts, testing::Range(0, ReportLawsInParts::parts));

TEST_P(ReportLawsInParts, EachChangeSurvivesSavingAndOpening) {
    ASSERT_EQ(before, asMade);
    ASSERT_EQ(onceOpened(report), before);
    const std::vector<Route> own = ownRoutes();
    Names lost, untold, lasting, expected = lostByOpening;
    std::erase_if(expected, [&](const std::string& name) {
        return std::ranges::none_of(
            own, [&](const Route& route) { return name.starts_with(toUtf8(route.interface->name) + "."); });
    });
    for (const Route& route : own) {
        for (const MemberDescription* const member : putsOf(route)) {
            const MemberDescription& put = *member;
            const MemberDescription* const get = route.interface->find(put.id, DISPATCH_PROPERTYGET);
            auto face = route.follow(report);
            const auto putTo = [&](const std::vector<Variant>& arguments) {
                return succeeded(callSlot(face.get(), put, arguments).result);
            };
            for (const auto& arguments : argumentsFor(put)) {
                const std::vector<Variant> place(arguments.begin(), arguments.end() - 1);
                const Answer old = get ? callSlot(face.get(), *get, place) : Answer{E_FAIL, {}};
                keepAPage();
                if (!putTo(arguments)) {
                    // An invalid formula is refused, but stays in the report for the host to correct.
                    if (get && callSlot(face.get(), *get, place).shown() == old.shown()) continue;
                    start();
                    face = route.follow(report);
                    continue;
                }
                const Records changed = recordsOf(report);
                if (changed == before) continue;
                if (!documentOf(report).isModified() || documentOf(report).hasViewFormatInfos())
                    untold.insert(route.nameOf(put));
                if (onceOpened(report) != changed) lost.insert(route.nameOf(put));
                bool isBack = false;
                if (succeeded(old.result)) {
                    std::vector<Variant> former = place;
                    former.push_back(old.value);
                    // Setting an option may reset others for good, such as the user's own formats. So the
                    // change is made and undone twice, and only the second time must leave no trace.
                    const bool isTaken = putTo(former);
                    const Records back = recordsOf(report);
                    isBack = back == before;
                    if (isTaken && !isBack) {
                        putTo(arguments);
                        putTo(former);
                        if (recordsOf(report) != back) lasting.insert(route.nameOf(put));
                    }
                }
                if (!isBack) {
                    start();
                    face = route.follow(report);
                }
                break;
            }
        }
    }
    EXPECT_EQ(lost, expected) << "saved reports lack these changes";
    EXPECT_THAT(untold, testing::IsEmpty())
        << "these changes leave old pages, or a report that seems unchanged";
    EXPECT_THAT(lasting, testing::IsEmpty()) << "these changes can't be undone";
}

TEST_F(ReportLaws, ManyChangesTogetherSurviveSavingAndOpening) {
    struct Edit {
        const Route* route;
        const MemberDescription* put;
        std::vector<Variant> arguments;
    };
    std::vector<Edit> edits;
    for (const Route& route : routes) {
        for (const MemberDescription* const put : putsOf(route)) {
            if (lostByOpening.contains(route.nameOf(*put))) continue;
            for (auto& arguments : argumentsFor(*put)) edits.push_back({&route, put, std::move(arguments)});
        }
    }
    std::mt19937 random(1);
    for (int round = 0; round < 40; ++round) {
        start();
        std::string tried;
        for (int i = 0; i < 60; ++i) {
            const Edit& edit = edits[random() % edits.size()];
            const auto face = edit.route->follow(report);
            if (face && succeeded(callSlot(face.get(), *edit.put, edit.arguments).result))
                tried += edit.route->nameOf(*edit.put) + " ";
        }
        EXPECT_TRUE(onceOpened(report) == recordsOf(report)) << tried;
    }
}

TEST_F(ReportLaws, FormatEventsLeaveTheReportAsItWas) {
    Names lasting;
    for (const Route& route : withReport()) {
        for (const MemberDescription* const member : putsOf(route)) {
            const MemberDescription& put = *member;
            HostedReport& document = documentOf(report);
            const auto face = route.follow(report);
            document.suspendSections();
            for (RDSection* section : document.reportDefinition()->sections()) section->beginFormatEvent();
            for (const auto& arguments : argumentsFor(put)) callSlot(face.get(), put, arguments);
            for (RDSection* section : document.reportDefinition()->sections()) section->endFormatEvent();
            document.resumeSections();
            if (recordsOf(report) == before) continue;
            lasting.insert(route.nameOf(put));
            start();
        }
    }
    // Properties that keep a change made in a format event. Add none: this list may only become shorter.
    EXPECT_THAT(lasting, testing::ElementsAre(
                             // Replacing a field in a text counts as setting a new text.
                             "IFieldElement.FieldDefinition",
                             // Formulas for page breaks and for printing at the bottom of the page belong to
                             // the area, which has no events.
                             "ISection.ConditionFormula",
                             // The condition for the colour belongs to the subreport object itself, like
                             // those for its caption and tab.
                             "ISubreportObject.ConditionFormula"));
}

// A new title, for example, isn't part of the saved records, but must be printed with them.
TEST_F(ReportLaws, ChangesArePrintedAsAfterReadingTheDataAgain) {
    report = newReport({"Orders"});
    addFormula(report, "Named", "ReportTitle + ReportComments + FileAuthor + ToText(PrintDate)");
    report.RecordSelectionFormula("{Orders.Id} < 10004");
    show(report, "D", {"{Orders.Id}", "{@Named}"});
    LONG top = 0;
    for (const auto variable : {host::qvSVTPrintDate, host::qvSVTReportTitle, host::qvSVTReportComments,
                                host::qvSVTRecordSelection, host::qvSVTGroupSelection, host::qvSVTFileAuthor})
        sectionOf(report, "RH").AddSpecialVarFieldObject(variable, 0, top += 300).Width(6000);
    Names stale;
    const Route route{{}, &IReport::description};
    for (const MemberDescription* const put : putsOf(route)) {
        // Leaves out options that open dialogs and those that change which records are read.
        const Names others{"DisplayProgressDialog", "EnableParameterPrompting", "SQLQueryString",
                           "RecordSelectionFormula", "GroupSelectionFormula"};
        if (others.contains(toUtf8(put->name)) || put->parameters.size() != 1) continue;
        printedRows(report);
        const auto face = route.follow(report);
        if (failed(callSlot(face.get(), *put, {candidatesFor(put->parameters[0]).front()}).result)) continue;
        const auto now = printedRows(report);
        if (printedRows(report.DiscardSavedData()) != now) stale.insert(route.nameOf(*put));
    }
    EXPECT_THAT(stale, testing::IsEmpty());
}

}  // namespace
}  // namespace varnock
