#include "automation/server/creatable_classes.h"

#include "automation/parameters/parameter_objects.h"
#include "automation/parameters/parameters_interfaces.h"
#include "automation/report/hosted_report.h"
#include "automation/report/report_interfaces.h"
#include "automation/server/application_interfaces.h"
#include "foundation/threads/thread_context.h"
#include "platform/com/guid.h"
#include "platform/modules/loader.h"
#include "platform/settings/registry.h"

namespace varnock {

namespace {

constexpr CreatableClass allCreatableClasses[] = {
    {describeReport, []() -> CountedPtr<CCmdTarget> { return HostedReport::create(nullptr); }},
    {describeApplication, [] { return createApplicationObject(true); }},
    {describeParameterValue, createParameterValue},
    {describeParameterValues, createParameterValues},
    {describeParameterValueInfo, createParameterValueInfo},
    {describeParameterValueInfos, createParameterValueInfos},
};

CString keyOfProgramId(const CString& programId) {
    return CString(registry::classesKey) + programId;
}

CString keyOfClass(const CLSID& id) {
    return keyOfProgramId(u"CLSID\\" + guidText(id));
}

bool setDefaultValue(const CString& key, const CString& text) {
    return registry::setValue(key, {}, text);
}

// Removes the class from the registry. If another server is registered for the class under `InprocServer`,
// removes only the key of this library.
bool unregisterClsid(const CLSID& id, bool& allRemoved) {
    const CString key = keyOfClass(id);
    allRemoved = !registry::text(key + u"\\InprocServer", {});
    return registry::removeKey(allRemoved ? key : key + u"\\InprocServer32");
}

}  // namespace

HRESULT CreatableClass::create(const IID& id, void** out) const noexcept {
    if (!out) return E_POINTER;
    *out = nullptr;
    HRESULT result = E_OUTOFMEMORY;
    guarded([&] {
        if (!getAppThreadContext()) initPerThread();
        result = make()->externalQueryInterface(id, out);
    }).ignore();
    return result;
}

std::span<const CreatableClass> creatableClasses() noexcept {
    return allCreatableClasses;
}

bool registerCreatableClass(const CreatableClass& creatable, const GUID& typeLibrary) {
    const CString title = CString(creatable.description.name) + u" Object";
    const CString id = guidText(creatable.description.id);
    const CString ofClass = keyOfClass(creatable.description.id);
    const CString plain = keyOfProgramId(creatable.programId());
    const CString versioned = keyOfProgramId(creatable.versionedProgramId());
    const std::pair<CString, CString> entries[] = {
        {ofClass, title},
        {ofClass + u"\\InprocServer32", currentInstanceFolder() + u"libqelvrun.so"},
        {ofClass + u"\\VersionIndependentProgID", creatable.programId()},
        {ofClass + u"\\ProgID", creatable.versionedProgramId()},
        {ofClass + u"\\TypeLib", guidText(typeLibrary)},
        {plain, title},
        {plain + u"\\CLSID", id},
        {plain + u"\\CurVer", creatable.versionedProgramId()},
        {versioned, title},
        {versioned + u"\\CLSID", id},
    };
    bool allRemoved = false;
    return unregisterClsid(creatable.description.id, allRemoved) &&
           std::ranges::all_of(entries,
                               [](auto& entry) { return setDefaultValue(entry.first, entry.second); }) &&
           registry::setValue(ofClass + u"\\InprocServer32", u"ThreadingModel", CString(u"Apartment"));
}

bool unregisterCreatableClass(const CreatableClass& creatable) {
    bool allRemoved = false;
    if (!unregisterClsid(creatable.description.id, allRemoved)) return false;
    return !allRemoved || (registry::removeKey(keyOfProgramId(creatable.programId())) &&
                           registry::removeKey(keyOfProgramId(creatable.versionedProgramId())));
}

bool registerReportAsInvisible() {
    return setDefaultValue(keyOfClass(describeReport.id) + u"\\MiscStatus\\1", u"1024");
}

}  // namespace varnock
