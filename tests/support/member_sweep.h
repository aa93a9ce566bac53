// Calls every member of the object model's interfaces with many arguments, found by the interfaces'
// descriptions. `sweptInterfaces` lists the interfaces.
#pragma once

#include <map>
#include <set>

#include "support/full_report.h"

namespace varnock {

template <class... Interface>
std::vector<const InterfaceDescription*> descriptionsOf() {
    return {&Interface::description...};
}

inline const auto sweptInterfaces = descriptionsOf<
    IAreas, IArea, ISections, ISection, ISortFields, ISortField, IReportObjects, IReportObject, IFieldObject,
    ITextObject, IFieldElements, IFieldElement, ILineObject, IBoxObject, IQVOleObject, IBlobFieldObject,
    ISubreportObject, ISubreportLinks, ISubreportLink, ICrossTabObject, ICrossTabGroups, ICrossTabGroup,
    IObjectSummaryFieldDefinitions, IFieldDefinition, IDatabaseFieldDefinition, IFormulaFieldDefinitions,
    IFormulaFieldDefinition, IGroupNameFieldDefinitions, IGroupNameFieldDefinition, ISummaryFieldDefinitions,
    ISummaryFieldDefinition, IRunningTotalFieldDefinitions, IRunningTotalFieldDefinition,
    ISQLExpressionFieldDefinitions, ISQLExpressionFieldDefinition, ISpecialVarFieldDefinition,
    IParameterFieldDefinition, ITableLinks, ITableLink, IGraphObject, IFieldDefinitions>();
// Interfaces whose own members aren't tried. They are needed only to reach objects of the other interfaces.
inline const auto passages = descriptionsOf<IDatabase, IParameterFieldDefinitions>();

inline CountedPtr<IUnknown> faceOf(IUnknown* object, const InterfaceDescription& interface) {
    void* face = nullptr;
    if (object) object->QueryInterface(*interface.id, &face);
    return CountedPtr<IUnknown>::adopt(static_cast<IUnknown*>(face));
}

inline bool isObjectType(VARTYPE type) {
    return type == VT_DISPATCH || type == VT_UNKNOWN;
}

struct Answer {
    HRESULT result;
    Variant value;

    // Returns the result as text. All objects give the same text.
    std::string shown() const {
        Variant text;
        if (failed(result)) return "failure " + std::to_string(result);
        if (isObjectType(value.vt) || failed(variantChangeType(text, value, 0, VT_BSTR))) return "other";
        return toUtf8(text.textView());
    }
};

// Calls the member through its slot in the virtual function table. `arguments` has one value for each
// parameter.
inline Answer callSlot(IUnknown* face, const MemberDescription& member, std::vector<Variant> arguments) {
    Answer answer{};
    const auto placeIn = [](Variant& value, VARTYPE type) {
        if (type != VT_VARIANT) value.vt = type;
        return Variant::byReference(type, type == VT_VARIANT ? static_cast<void*>(&value) : &value.ui8);
    };
    std::vector<VARIANT> passed;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const ParameterDescription& parameter = member.parameters[i];
        const bool isReference = parameter.passing >= ParameterPassing::inOut;
        passed.push_back(isReference ? placeIn(arguments[i], parameter.type.type)
                                     : static_cast<VARIANT>(arguments[i]));
    }
    answer.value.ui8 = 0;
    if (member.result.type != VT_EMPTY) passed.push_back(placeIn(answer.value, member.result.type));
    setErrorInfo(nullptr);
    answer.result = member.call(face, passed.data());
    return answer;
}

// Calls the member by its name, like a script.
inline Answer callByName(IDispatch& object, const MemberDescription& member, std::vector<Variant> arguments) {
    const CString name(member.name);
    const char16_t* const names[] = {name.c_str()};
    DISPID id = 0, valueOfPut = DISPID_PROPERTYPUT;
    Answer answer{object.GetIDsOfNames({}, names, 1, 0, &id), {}};
    if (failed(answer.result)) return answer;
    const bool isPut = member.kind & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF) && !arguments.empty();
    std::vector<VARIANT> passed(arguments.rbegin(), arguments.rend());
    DISPPARAMS given{passed.data(), &valueOfPut, static_cast<ULONG>(passed.size()), isPut};
    answer.result = object.Invoke(id, {}, 0, member.kind, &given, &answer.value, nullptr, nullptr);
    return answer;
}

inline bool isPlainGetter(const MemberDescription& member) {
    return member.kind == DISPATCH_PROPERTYGET && member.parameters.empty() && member.id >= -800 &&
           member.id != -4;
}

// The calls that lead from a report to an object.
struct Route {
    struct Step {
        const InterfaceDescription* interface;
        const MemberDescription* getter;
        std::vector<Variant> arguments;
    };

    CountedPtr<IUnknown> follow(host::Report report) const {
        CountedPtr<IUnknown> object = report.as<IUnknown>();
        for (const Step& step : steps) {
            const auto parent = faceOf(object.get(), *step.interface);
            if (!parent) return nullptr;
            const Answer answer = callSlot(parent.get(), *step.getter, step.arguments);
            object = CountedPtr<IUnknown>(answer.value.unknown);
            if (!object) return nullptr;
        }
        return faceOf(object.get(), *interface);
    }
    std::string nameOf(const MemberDescription& member) const {
        return toUtf8(interface->name) + "." + toUtf8(member.name);
    }

    std::vector<Step> steps;
    const InterfaceDescription* interface;
};

// Returns the shortest route to an object of each of these interfaces. Kinds of objects with the same
// interface get a route each.
inline std::vector<Route> findRoutes(
    host::Report report, const std::vector<const InterfaceDescription*>& wanted = sweptInterfaces) {
    std::vector<Route> walked{{{}, &IReport::description}}, routes;
    std::set<std::pair<const InterfaceDescription*, std::string>> kinds;
    const auto visit = [&](Route route, Route::Step step) {
        const bool isItem = !step.arguments.empty();
        const auto parent = route.follow(report);
        const Answer answer = callSlot(parent.get(), *step.getter, step.arguments);
        // Treats the collections of each kind of chart as different, because they accept different fields.
        const MemberDescription* const source = route.interface->find(u"DataType");
        route.steps.push_back(std::move(step));
        for (const auto* list : {&wanted, &passages}) {
            for (const InterfaceDescription* interface : *list) {
                const auto face = faceOf(answer.value.unknown, *interface);
                if (!face) continue;
                route.interface = interface;
                const MemberDescription* const kind = interface->find(u"Kind");
                std::string variety = kind ? callSlot(face.get(), *kind, {}).shown() : "";
                if (source && interface->find(u"Count"))
                    variety = callSlot(parent.get(), *source, {}).shown();
                const bool isNew = kinds.emplace(interface, variety).second;
                if (isNew && list == &wanted) routes.push_back(route);
                // Goes on even from a further object of the same kind, because each section has objects of
                // its own.
                const bool mayHoldMore = isItem || interface == &IReportObjects::description;
                if (isNew || (mayHoldMore && route.steps.size() <= 4)) walked.push_back(route);
            }
        }
        return succeeded(answer.result);
    };
    for (std::size_t next = 0; next < walked.size(); ++next) {
        const Route route = walked[next];
        for (const MemberDescription& member : route.interface->members) {
            if (!isObjectType(member.result.type)) continue;
            if (isPlainGetter(member)) visit(route, {route.interface, &member, {}});
            for (LONG item = 1; member.id == 0 && visit(route, {route.interface, &member, {Variant(item)}});)
                ++item;
        }
    }
    return routes;
}

class MemberSweep : public ModelTest {
protected:
    MemberSweep() {
        report.Save(file);
        const auto section = sectionOf(foreign, "D");
        const auto doomed = addFormula(foreign, "Gone", "1");
        foreign.FormulaFields().Delete("Gone");
        for (const host::Object& object :
             std::initializer_list<host::Object>{section, doomed, columnOf(foreign, "Quantity")})
            strangers.push_back(object.as<IUnknown>());
        CountedPtr<IFontDisp> font;
        CountedPtr<IPictureDisp> dots;
        varnockCreateFont(u"Courier New", font.out());
        varnockLoadPicture(fromUtf8(picture).c_str(), dots.out());
        strangers.emplace_back(font.get());
        strangers.emplace_back(dots.get());
    }

    // Returns arguments for the parameter: values that suit its type, and extreme ones. The first is accepted
    // by many members.
    std::vector<Variant> candidatesFor(const ParameterDescription& parameter) const {
        const TypeDescription& type = parameter.type;
        std::vector<Variant> all;
        const auto add = [&](auto... values) { (all.emplace_back(values), ...); };
        if (parameter.passing == ParameterPassing::out) {
            all.emplace_back().ui8 = 0;
        } else if (type.enumeration) {
            for (const auto& member : type.enumeration->members) add(member.value);
            add(-1, all.back().i4 + 1, INT32_MAX);
        } else if (type.type == VT_BOOL) {
            add(true, false);
        } else if (type.type == VT_I2) {
            for (const int number : {1, 0, 3, -1, INT16_MAX, INT16_MIN})
                add(static_cast<std::int16_t>(number));
        } else if (type.type == VT_R8) {
            add(1.5, 0.0, -1.0, 1e300, std::nan(""));
        } else if (type.type == VT_BSTR) {
            add(u"x", u"SELECT * FROM Orders", u"", u"{Orders.Quantity} > 9", u"{Orders.Price}",
                fromUtf8(picture), CString(std::u16string(70000, u'(')));
            all.emplace_back().vt = VT_BSTR;
            all.back().text = nullptr;
        } else if (isObjectType(type.type)) {
            addObjects(all, type.interface ? *type.interface : IFieldDefinition::description);
        } else if (type.type == VT_VARIANT) {
            add(u"{Orders.Price}", 1, 0, 2, 40, 60, 180, 65537, -1, 1e300, true, u"", u"Suppress",
                u"{Customers.Logo}", u"{#SoFar}", u"Sum({@Amount}, {Orders.Ordered}, \"annually\")",
                Variant(), Variant::missing(), Variant::fromDate(45000.5), Variant::fromDate(1e9), CY{1},
                host::arrayOf().variant(), host::arrayOf(1, "a").variant());
            addObjects(all, IFieldDefinition::description);
            add(strangers.front().get(), sectionOf(report, "RH").as<IUnknown>().get());
        } else {
            add(120, 0, 3000, 1, 2, -1, 65537, INT32_MAX, INT32_MIN);
        }
        return all;
    }

    void addObjects(std::vector<Variant>& all, const InterfaceDescription& interface) const {
        std::vector<CountedPtr<IUnknown>> objects;
        objects.push_back(columnOf(report, "Region").as<IUnknown>());
        for (const int table : {1, 2}) objects.push_back(tablesOf(report).Item(table).as<IUnknown>());
        for (const Route& route : routes) {
            if (route.interface == &IFieldDefinition::description) objects.push_back(route.follow(report));
        }
        objects.insert(objects.end(), strangers.begin(), strangers.end());
        for (const auto& object : objects) {
            if (const auto face = faceOf(object.get(), interface)) all.emplace_back(face.get());
        }
        all.emplace_back(static_cast<IUnknown*>(nullptr));
    }

    // Returns lists of arguments that differ from the first list in only one argument.
    std::vector<std::vector<Variant>> argumentsFor(const MemberDescription& member) const {
        std::vector<std::vector<Variant>> candidates, lists(1);
        for (const ParameterDescription& parameter : member.parameters) {
            candidates.push_back(candidatesFor(parameter));
            const bool isOmitted =
                parameter.passing == ParameterPassing::optional && parameter.type.type == VT_VARIANT;
            lists[0].push_back(isOmitted ? Variant::missing() : candidates.back().front());
        }
        for (std::size_t i = 0; i < candidates.size(); ++i) {
            for (const Variant& candidate : candidates[i]) lists.emplace_back(lists[0])[i] = candidate;
        }
        return lists;
    }

    static std::map<std::string, std::string> stateOf(const Route& route, IUnknown* face) {
        std::map<std::string, std::string> state;
        for (const MemberDescription& member : route.interface->members) {
            if (isPlainGetter(member)) state[toUtf8(member.name)] = callSlot(face, member, {}).shown();
        }
        return state;
    }

    // Calls the member with all candidate arguments. A call that fails must return no result, name the
    // interface in the error, and change nothing that the object's properties show.
    void tryMember(const Route& route, IUnknown* face, const MemberDescription& member) const {
        SCOPED_TRACE(route.nameOf(member));
        const bool onlyReads = member.kind == DISPATCH_PROPERTYGET;
        auto state = onlyReads ? decltype(stateOf(route, face))() : stateOf(route, face);
        for (auto& arguments : argumentsFor(member)) {
            const Answer answer = callSlot(face, member, std::move(arguments));
            const CountedPtr<IErrorInfo> error = getErrorInfo();
            const auto before = onlyReads ? state : std::exchange(state, stateOf(route, face));
            if (succeeded(answer.result)) continue;
            EXPECT_NE(answer.result, E_UNEXPECTED);
            EXPECT_EQ(answer.value.vt == VT_EMPTY ? 0 : answer.value.ui8, 0u);
            EXPECT_EQ(state, before);
            if (!error) continue;
            GUID named{};
            Bstr text;
            error->GetGUID(&named);
            error->GetDescription(text.out());
            EXPECT_TRUE(named == *route.interface->id && !text.view().empty()) << answer.result;
        }
    }

    host::Report foreign = newReport({"Orders"});
    // Objects that members must refuse: of another report, deleted, or not part of any report.
    std::vector<CountedPtr<IUnknown>> strangers;
    host::Report report = fullReport();
    std::string file = folder.path("full.rpt");
    std::vector<Route> routes = findRoutes(report);
};

}  // namespace varnock
