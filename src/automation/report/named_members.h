// Gives hosts the sections and objects of a report as if they were its properties, by their names: "Text1",
// or "Subreport1_Text1" for an object in a subreport.
#pragma once

#include <optional>
#include <unordered_map>

#include "model/report/report_change.h"
#include "platform/com/persistence.h"

namespace varnock {

class CZNamedObjectWithProxy;
class RDReportDocument;

class NamedMembers {
public:
    explicit NamedMembers(RDReportDocument& document) noexcept : document_(document) {}

    // Returns the number by which hosts call the object from now on, even after a save. Returns nothing for
    // unknown names.
    std::optional<DISPID> findIdentity(TextView name);
    CZNamedObjectWithProxy* findObject(DISPID identity);

    // Describes the class of this report, with a property for each section and object. The description is
    // updated when the report changes, and keeps the report alive.
    CountedPtr<IClassInfo> describe();
    void noteChange(ReportChange change) noexcept;
    void noteOtherNames() noexcept;

private:
    class Description;

    // Returns the first object for which `visit` returns true, or null.
    template <class Visit>
    CZNamedObjectWithProxy* walk(Visit&& visit) const;
    CZNamedObjectWithProxy* findByName(TextView name) const;
    DISPID identityOf(CZNamedObjectWithProxy& object) const;

    RDReportDocument& document_;
    // The names by which hosts last looked up the objects.
    std::unordered_map<DISPID, CString> names_;
    bool isDescribed_ = false;
};

// Describes the class of all reports, without the properties of a single one.
CountedPtr<IClassInfo> describeReportClass();

}  // namespace varnock
