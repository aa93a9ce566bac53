// The alerts of a report, in the order in which their conditions are checked.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/base/counted_ptr.h"
#include "platform/text/string.h"

namespace varnock {

class RDFormulaFieldDefinitionBase;
class RDReportAlert;
class ReportInterface;
class SubreportRegistry;
class TslvStream;

class AlertList {
public:
    AlertList(ReportInterface& report, const SubreportRegistry& subreports);
    ~AlertList();
    AlertList(const AlertList&) = delete;
    AlertList& operator=(const AlertList&) = delete;

    ReportInterface& report() const noexcept { return report_; }
    const std::vector<CountedPtr<RDReportAlert>>& all() const noexcept { return alerts_; }
    // Returns false if another alert has the same name.
    bool add(RDReportAlert* alert);
    bool remove(RDReportAlert* alert);
    void clear();
    ErrorNumber load(TslvStream& stream, WORD count);

    RDReportAlert* find(const CString& name) const;
    // Returns the alert whose condition or message is this formula, or null.
    RDReportAlert* find(const RDFormulaFieldDefinitionBase& formula) const;
    LONG count(bool withSubreports) const;
    // Returns the alert at `index`, or null. With `withSubreports`, the alerts of subreports follow those of
    // the report. Subtracts the length of each list that it passes from `index`.
    RDReportAlert* at(WORD& index, bool withSubreports) const;
    bool anyEnabled() const;

    // Puts the alerts of the innermost groups first, also in subreports.
    void sort();
    // Called when an alert's level or formula has changed: sorts the list again and notifies hosts.
    void alertChanged();

private:
    ReportInterface& report_;
    const SubreportRegistry& subreports_;
    std::vector<CountedPtr<RDReportAlert>> alerts_;
};

}  // namespace varnock
