// The classes whose objects hosts can create themselves.
#pragma once

#include <span>

#include "platform/com/command_target.h"
#include "platform/com/interface_description.h"

namespace varnock {

struct CreatableClass {
    // The class's name for hosts, such as "VarnockRuntime.Report", and the same with the version,
    // "VarnockRuntime.Report.9".
    CString programId() const { return CString(u"VarnockRuntime.") + description.name; }
    CString versionedProgramId() const { return programId() + u".9"; }
    HRESULT create(const IID& id, void** out) const noexcept;

    const CoclassDescription& description;
    CountedPtr<CCmdTarget> (*make)();
};

std::span<const CreatableClass> creatableClasses() noexcept;

// Register a class in the machine's settings, where hosts find it by its name, or undo this. Return false if
// the settings can't be written.
bool registerCreatableClass(const CreatableClass& creatable, const GUID& typeLibrary);
bool unregisterCreatableClass(const CreatableClass& creatable);
// Tells OLE containers, such as forms, that a report object is invisible at run time.
bool registerReportAsInvisible();

}  // namespace varnock
