// Calls of every member of a report's parts, with all kinds of arguments that a host might pass.
#include <list>
#include <random>

#include "support/member_sweep.h"

namespace varnock {
namespace {

using Sweep = MemberSweep;

TEST_F(Sweep, ReachesEveryInterface) {
    for (const InterfaceDescription* interface : sweptInterfaces)
        EXPECT_NE(std::ranges::find(routes, interface, &Route::interface), routes.end())
            << toUtf8(interface->name);
}

TEST_F(Sweep, ReportsCanBeSavedAfterCallsWithAnyArguments) {
    for (const Route& route : routes) {
        const auto renew = [&] {
            EXPECT_EQ(failureOf([&] { reopened(report), report = opened(file); }).text, "");
        };
        for (const MemberDescription& member : route.interface->members) {
            SCOPED_TRACE(route.nameOf(member));
            const auto face = route.follow(report);
            ASSERT_TRUE(face);
            tryMember(route, face.get(), member);
            if (member.kind == DISPATCH_METHOD || !route.follow(report)) renew();
        }
        SCOPED_TRACE(toUtf8(route.interface->name));
        renew();
    }
}

TEST_F(Sweep, ScriptsReachEveryMemberByItsName) {
    for (const Route& route : routes) {
        // Skips the common interfaces, because scripts always get the one of the object's kind.
        if (route.interface == &IFieldDefinition::description ||
            route.interface == &IReportObject::description)
            continue;
        const auto face = route.follow(report);
        const auto object = queryInterface<IDispatch>(face.get());
        for (const MemberDescription& member : route.interface->members) {
            SCOPED_TRACE(route.nameOf(member));
            // A getter passes surplus arguments on to the object that it returns, so only other members must
            // refuse them.
            if (!isObjectType(member.result.type)) {
                const std::vector<Variant> tooMany(member.parameters.size() + 1, Variant(1));
                EXPECT_EQ(callByName(*object, member, tooMany).result, DISP_E_BADPARAMCOUNT);
            }
            if (!isPlainGetter(member)) continue;
            const Answer early = callSlot(face.get(), member, {}), late = callByName(*object, member, {});
            EXPECT_EQ(failed(late.result), failed(early.result));
            if (failed(early.result)) continue;
            EXPECT_EQ(late.shown(), early.shown());
        }
    }
}

// The sanitizers report a report that is closed twice or never.
TEST_F(Sweep, AReportStaysOpenUntilItsLastObjectIsReleased) {
    for (unsigned seed = 0; seed < 8; ++seed) {
        std::vector<std::pair<const Route*, CountedPtr<IUnknown>>> held;
        {
            const auto own = opened(file);
            for (const Route& route : routes) held.emplace_back(&route, route.follow(own));
        }
        std::ranges::shuffle(held, std::mt19937(seed));
        for (; !held.empty(); held.pop_back()) {
            const auto& [route, face] = held.back();
            const MemberDescription& parent = *route->interface->find(u"Parent");
            EXPECT_EQ(callSlot(face.get(), parent, {}).result, S_OK) << route->nameOf(parent);
        }
    }
}

TEST_F(Sweep, PropertiesKeepTheirValuesEvenInTheFile) {
    std::set<std::string> unchanged, changed, lost;
    for (const Route& route : routes) {
        report = opened(file);
        const auto face = route.follow(report);
        for (const MemberDescription& put : route.interface->members) {
            if (put.kind != DISPATCH_PROPERTYPUT || put.parameters.size() != 1) continue;
            const VARTYPE type = put.parameters[0].type.type;
            if (isObjectType(type) || type == VT_VARIANT) continue;
            const MemberDescription& get = *route.interface->find(put.id, DISPATCH_PROPERTYGET);
            const std::string old = callSlot(face.get(), get, {}).shown();
            unchanged.insert(route.nameOf(put));
            for (const Variant& value : candidatesFor(put.parameters[0])) {
                const std::string wanted = Answer{S_OK, value}.shown();
                if (wanted == old || failed(callSlot(face.get(), put, {value}).result)) continue;
                if (callSlot(face.get(), get, {}).shown() != wanted) continue;
                changed.insert(route.nameOf(put));
                break;
            }
        }
        auto stored = stateOf(route, route.follow(reopened(report)).get());
        for (const auto& [name, value] : stateOf(route, route.follow(report).get())) {
            if (stored[name] != value) lost.insert(toUtf8(route.interface->name) + "." + name);
        }
    }
    std::erase_if(unchanged, [&](const std::string& name) { return changed.contains(name); });
    // These can't be changed, because the locale has only one calendar, and only text parameters have edit
    // masks.
    EXPECT_THAT(unchanged,
                testing::ElementsAre("IFieldElement.DateCalendarType", "IFieldObject.DateCalendarType",
                                     "IParameterFieldDefinition.EditMask"));
    // Opening a report ends a hierarchy without fields, allows page breaks in cross-tabs, and lets parameters
    // be null. Files of bar charts have no place for the options of pies and 3D charts.
    EXPECT_THAT(lost, testing::ElementsAre(
                          "IArea.EnableHierarchicalGroupSorting", "ICrossTabObject.KeepTogether",
                          "IGraphObject.SliceDetachment", "IGraphObject.ViewingAngle",
                          "IParameterFieldDefinition.EnableNullValue",
                          "IParameterFieldDefinition.NeedsCurrentValue", "IReportObject.KeepTogether"));
}

// Reads each property and sets it to the same value, as a host does that copies all settings.
TEST_F(Sweep, PropertiesAcceptTheValuesThatTheyReturn) {
    std::set<std::string> refused;
    routes.push_back({{}, &IReport::description});
    for (const Route& route : routes) {
        const auto face = route.follow(report);
        for (const MemberDescription& put : route.interface->members) {
            if (put.kind != DISPATCH_PROPERTYPUT || put.parameters.size() != 1) continue;
            const Answer present =
                callSlot(face.get(), *route.interface->find(put.id, DISPATCH_PROPERTYGET), {});
            if (succeeded(present.result) && failed(callSlot(face.get(), put, {present.value}).result))
                refused.insert(route.nameOf(put));
        }
    }
    // Setting these properties to their present values fails: no total sorts the groups yet, and the picture
    // is smaller than hosts may make it.
    EXPECT_THAT(refused,
                testing::ElementsAre("IArea.TopOrBottomNSortField", "IQVOleObject.Height",
                                     "IQVOleObject.Width", "IReportObject.Height", "IReportObject.Width"));
}

// An option must be kept even if the object doesn't have the part yet that the option is for.
TEST_F(Sweep, NewObjectsKeepTheOptionsThatTheyAccept) {
    report = newReport({"Orders"});
    report.RunningTotalFields().Add("Total");
    report.ParameterFields().Add("Number", host::qvNumberField);
    report.AddGroup(0, columnOf(report, "Product"), host::qvGCAnyValue, host::qvAscendingOrder);
    const auto header = sectionOf(report, "RH");
    header.AddGraphObject(host::qvDetailGraph, 0, 300);
    header.AddCrossTabObject(0, 300);
    header.AddTextObject("", 0, 0);
    std::set<std::string> unheard;
    routes = findRoutes(report);
    routes.push_back({{}, &IReport::description});
    for (const Route& route : routes) {
        const auto face = route.follow(report);
        for (const MemberDescription& put : route.interface->members) {
            if (put.kind != DISPATCH_PROPERTYPUT || put.parameters.size() != 1) continue;
            const TypeDescription& type = put.parameters[0].type;
            const MemberDescription& get = *route.interface->find(put.id, DISPATCH_PROPERTYGET);
            std::vector<Variant> values;
            if (type.type == VT_BOOL) values = {Variant(true), Variant(false)};
            if (type.enumeration) {
                for (const auto& member : type.enumeration->members) values.emplace_back(member.value);
            }
            for (const Variant& value : values) {
                if (succeeded(callSlot(face.get(), put, {value}).result) &&
                    callSlot(face.get(), get, {}).shown() != Answer{S_OK, value}.shown())
                    unheard.insert(route.nameOf(put));
            }
        }
    }
    // These properties may ignore a value: groups without a total can't be sorted by one, only designers can
    // place a legend freely, all texts are Unicode, and the default alignment of texts is read as left.
    EXPECT_THAT(unheard, testing::ElementsAre("IArea.TopOrBottomNGroupSortOrder",
                                              "IGraphObject.LegendPosition", "IReport.TranslateDosMemos",
                                              "IReport.TranslateDosStrings", "ITextObject.HorAlignment"));
}

TEST_F(Sweep, ObjectsOfARemovedSubreportAnswerThatTheyAreGone) {
    const auto main = newReport({"Orders"});
    sectionOf(report, "GF1").DeleteObject(2);
    routes = findRoutes(report);
    report.Save(file);
    const auto section = sectionOf(main, "RF");
    std::vector<CountedPtr<IUnknown>> faces;
    const auto inner = section.ImportSubreport(file, 0, 0).OpenSubreport();
    routes = findRoutes(inner);
    const std::vector<Route> innerRoutes = std::exchange(routes, {});
    for (const Route& route : innerRoutes) faces.push_back(route.follow(inner));
    section.DeleteObject(1);

    std::set<std::string> answering;
    for (std::size_t i = 0; i < faces.size(); ++i) {
        for (const MemberDescription& member : innerRoutes[i].interface->members) {
            const HRESULT result = callSlot(faces[i].get(), member, argumentsFor(member).front()).result;
            if (result != E_POINTER && member.name != u"_NewEnum")
                answering.insert(innerRoutes[i].nameOf(member));
        }
    }
    EXPECT_GT(faces.size(), 40u);
    EXPECT_THAT(answering, testing::ElementsAre("IFieldDefinitions.Count", "IGroupNameFieldDefinition.Kind",
                                                "IObjectSummaryFieldDefinitions.Count"));
}

TEST_F(Sweep, ARunEndsWellWhateverItsFormatEventsCall) {
    std::vector<CountedPtr<IUnknown>> faces;
    std::vector<decltype(stateOf(routes[0], nullptr))> before;
    for (const Route& route : routes) faces.push_back(route.follow(report));
    for (std::size_t i = 0; i < faces.size(); ++i) before.push_back(stateOf(routes[i], faces[i].get()));

    std::vector<host::Listening> listeners;
    std::set<std::string> heard;
    for (const char* name : {"GH1", "D", "GF1", "RF"}) {
        listeners.push_back(sectionOf(report, name).format([&, name] {
            if (!heard.insert(name).second) return;
            for (std::size_t i = 0; i < faces.size(); ++i) {
                for (const MemberDescription& member : routes[i].interface->members) {
                    auto lists = argumentsFor(member);
                    // Leaves out the extreme values, because enormous lengths would make pages without end.
                    lists.resize(std::min<std::size_t>(lists.size(), 5));
                    for (const auto& arguments : lists) callSlot(faces[i].get(), member, arguments);
                }
            }
        }));
    }
    printedRows(report);
    EXPECT_EQ(heard.size(), listeners.size());
    std::set<std::string> lasting;
    for (std::size_t i = 0; i < faces.size(); ++i) {
        for (const auto& [name, value] : stateOf(routes[i], faces[i].get())) {
            if (before[i][name] != value) lasting.insert(toUtf8(routes[i].interface->name) + "." + name);
        }
    }
    // Events may make lasting changes only to fields in texts, to prompts, and to the use counts and types of
    // fields, which change if a new condition uses them.
    EXPECT_THAT(lasting, testing::Each(testing::MatchesRegex(
                             "IFieldElement\\..*|.*\\.(Prompt|UseCount|ValueType|NumberOfBytes)")))
        << "what an event changes must apply to one record only";
    reopened(report);
}

}  // namespace
}  // namespace varnock
