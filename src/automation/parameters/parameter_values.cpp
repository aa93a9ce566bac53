#include "automation/frame/automation_objects.h"
#include "automation/frame/member_rows.h"
#include "automation/parameters/parameter_objects.h"
#include "automation/parameters/parameters_faces.h"
#include "automation/server/dll_application.h"

namespace varnock {

namespace {

struct HostMadeObject : OfNoReport {
    ModuleLock lock;
};

struct HostMadeValue : HostMadeObject {
    Variant start;
    Variant end;
    bool isRange = false;
    LONG rangeFlags = 0;
};

struct HostMadeValueMembers {
    static Variant StartValue(HostMadeValue& value) { return value.start; }
    static void StartValue(HostMadeValue& value, Argument given) { value.start = given.value(); }
    static Variant EndValue(HostMadeValue& value) { return value.end; }
    static void EndValue(HostMadeValue& value, Argument given) { value.end = given.value(); }
    static constexpr Stored RangeValue{&HostMadeValue::isRange};
    static LONG rangeInfo(HostMadeValue& value) { return value.rangeFlags; }
    static void rangeInfo(HostMadeValue& value, LONG flags) { value.rangeFlags = flags; }
};

struct HostMadeInfo : HostMadeObject {
    CString name;
    CountedPtr<IParameterValues> values;
};

struct HostMadeInfoMembers {
    static constexpr Stored parameterName{&HostMadeInfo::name};
    static IParameterValues* ParameterValues(HostMadeInfo& info) { return info.values.get(); }
    static void ParameterValues(HostMadeInfo& info, IParameterValues* values) { info.values = values; }
};

// A list that a host fills. Enumerators copy it, so later changes don't affect them.
template <class Interface>
struct HostMadeList : HostMadeObject {
    std::vector<CountedPtr<Interface>> items;
};

template <class Interface>
struct HostMadeListMembers : CollectionMembers {
    using List = HostMadeList<Interface>;

    static std::size_t Count(List& list) { return list.items.size(); }
    static Interface& Item(List& list, LONG index) { return *list.items[placeOf(index, Count(list))]; }
    static void Add(List& list, Interface* item) { list.items.emplace_back(&existing(item, E_INVALIDARG)); }
    static void Delete(List& list, LONG index) {
        list.items.erase(list.items.begin() + static_cast<std::ptrdiff_t>(placeOf(index, Count(list))));
    }
};

using CMParameterValue = Wrapper<HostMadeValue, IParameterValueFace, HostMadeValueMembers>;
using CMParameterValueInfo = Wrapper<HostMadeInfo, IParameterValueInfoFace, HostMadeInfoMembers>;
using CMParameterValues =
    Collection<HostMadeList<IParameterValue>, IParameterValuesFace, HostMadeListMembers<IParameterValue>>;
using CMParameterValueInfos = Collection<HostMadeList<IParameterValueInfo>, IParameterValueInfosFace,
                                         HostMadeListMembers<IParameterValueInfo>>;

template <class Item, class List, class Read>
auto readEachItem(List& list, Read read) {
    LONG count = 0;
    check(list.get_Count(&count));
    std::vector<std::invoke_result_t<Read, Item&>> items;
    for (LONG index = 1; index <= count; ++index) {
        CountedPtr<Item> item;
        check(list.get_Item(index, item.out()));
        items.push_back(read(existing(item.get())));
    }
    return items;
}

DBParameterValueItem readParameterValue(IParameterValue& value) {
    DBParameterValueItem item;
    VARIANT_BOOL isRange = VARIANT_FALSE;
    host::QVRangeInfo flags{};
    check(value.get_StartValue(item.start.out()));
    check(value.get_RangeValue(&isRange));
    check(value.get_rangeInfo(&flags));
    check(value.get_EndValue(item.end.out()));
    item.isRange = isRange;
    item.rangeInfo = static_cast<BYTE>(flags);
    return item;
}

SuppliedParameter readParameterValues(IParameterValueInfo& info) {
    Bstr name;
    CountedPtr<IParameterValues> values;
    check(info.get_parameterName(name.out()));
    check(info.get_ParameterValues(values.out()));
    if (!values) return {name.string(), {}};
    return {name.string(), readEachItem<IParameterValue>(*values, readParameterValue)};
}

}  // namespace

CountedPtr<CCmdTarget> createParameterValue() {
    return makeObject<CMParameterValue>(HostMadeValue());
}

CountedPtr<CCmdTarget> createParameterValues() {
    return makeObject<CMParameterValues>(HostMadeList<IParameterValue>());
}

CountedPtr<CCmdTarget> createParameterValueInfo() {
    return makeObject<CMParameterValueInfo>(HostMadeInfo());
}

CountedPtr<CCmdTarget> createParameterValueInfos() {
    return makeObject<CMParameterValueInfos>(HostMadeList<IParameterValueInfo>());
}

SuppliedParameters readParameterValueInfos(IParameterValueInfos& infos) {
    return readEachItem<IParameterValueInfo>(infos, readParameterValues);
}

}  // namespace varnock
