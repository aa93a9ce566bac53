// The alerts of a report, in the order in which they are asked.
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
    // False when another alert has the name.
    bool add(RDReportAlert* alert);
    bool remove(RDReportAlert* alert);
    void clear();
    ErrorNumber load(TslvStream& stream, WORD count);

    RDReportAlert* find(const CString& name) const;
    // The one whose condition or message the formula is.
    RDReportAlert* find(const RDFormulaFieldDefinitionBase& formula) const;
    LONG count(bool withSubreports) const;
    // None past the end. `index` is lowered by the length of each list that was passed.
    RDReportAlert* at(WORD& index, bool withSubreports) const;
    bool anyEnabled() const;

    // The innermost groups' first, also in subreports.
    void sort();
    // An alert has another level or formula: the order follows, and hosts hear of it.
    void alertChanged();

private:
    ReportInterface& report_;
    const SubreportRegistry& subreports_;
    std::vector<CountedPtr<RDReportAlert>> alerts_;
};

}  // namespace varnock
