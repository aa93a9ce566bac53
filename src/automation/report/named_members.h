// Hosts reach the sections and objects of a report by their names, as if they were its properties: "Text1",
// and "Subreport1_Text1" for what stands in a subreport.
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

    // The number by which the object is called from now on, also after a save; none for other names.
    std::optional<DISPID> findIdentity(TextView name);
    CZNamedObjectWithProxy* findObject(DISPID identity);

    // The class of reports with this report's own properties. It follows the report, which it keeps open.
    CountedPtr<IClassInfo> describe();
    void noteChange(ReportChange change) noexcept;
    void noteOtherNames() noexcept;

private:
    class Description;

    // Stops at the first for which the visitor answers true, and answers that one.
    template <class Visit>
    CZNamedObjectWithProxy* walk(Visit&& visit) const;
    CZNamedObjectWithProxy* findByName(TextView name) const;
    DISPID identityOf(CZNamedObjectWithProxy& object) const;

    RDReportDocument& document_;
    // What the objects were called when they were last found.
    std::unordered_map<DISPID, CString> names_;
    bool isDescribed_ = false;
};

// The class of reports, without the properties of any one.
CountedPtr<IClassInfo> describeReportClass();

}  // namespace varnock
