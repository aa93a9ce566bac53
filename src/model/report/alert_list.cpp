/*
 * Keeps the alerts of one report and answers questions about them, on request together with the
 * alerts of its subreports, which it reaches through the subreport registry. The list shares
 * ownership of its alerts through counted pointers, while an alert points back to the list with a
 * plain pointer that must be reset when the two part. A change to an alert leads to a new sort,
 * here and in the subreports, and then to one announcement for hosts.
 */
#include "model/report/alert_list.h"

#include <algorithm>

#include "foundation/text/text_compare.h"
#include "model/report/report_alert.h"
#include "model/report/report_definition.h"

namespace varnock {

AlertList::AlertList(ReportInterface& report, const SubreportRegistry& subreports)
    : report_(report), subreports_(subreports) {}

AlertList::~AlertList() {
    clear();
}

bool AlertList::add(RDReportAlert* alert) {
    // Null is tested first because the name is read from the alert. Names are compared without
    // regard to case, so "Total" is refused if the list has "TOTAL".
    if (!alert || find(alert->alertName())) return false;
    alerts_.emplace_back(alert);
    alert->setList(this);
    return true;
}

bool AlertList::remove(RDReportAlert* alert) {
    const auto found = std::ranges::find(alerts_, alert, &CountedPtr<RDReportAlert>::get);
    if (!alert || found == alerts_.end()) return false;
    // Keeps a reference until the function returns. Without it, erasing the entry could destroy
    // the alert before the two calls on it below.
    const CountedPtr<RDReportAlert> removed = std::move(*found);
    alerts_.erase(found);
    // Clears the pointer to this list, because other owners of the alert may outlive the report.
    removed->setList(nullptr);
    // Makes the formulas that use the alert look it up again.
    removed->notifyDependants(hint::alertNameChanged);
    return true;
}

void AlertList::clear() {
    // Resets the back pointers while the list's own references still keep the alerts alive. Unlike
    // removal of a single alert, this doesn't notify dependants.
    for (const auto& alert : alerts_) alert->setList(nullptr);
    alerts_.clear();
}

RDReportAlert* AlertList::find(const CString& name) const {
    const auto found = std::ranges::find_if(
        alerts_, [&](const auto& alert) { return compareStringsNoCase(alert->alertName(), name) == 0; });
    return found == alerts_.end() ? nullptr : found->get();
}

RDReportAlert* AlertList::find(const RDFormulaFieldDefinitionBase& formula) const {
    const auto found = std::ranges::find_if(alerts_, [&](const auto& alert) {
        return alert->conditionFormula() == &formula || alert->messageFormula() == &formula;
    });
    return found == alerts_.end() ? nullptr : found->get();
}

LONG AlertList::count(bool withSubreports) const {
    LONG count = static_cast<LONG>(alerts_.size());
    if (!withSubreports) return count;
    // Each subreport counts its own subreports too. A report with 2 alerts and two subreports with
    // 3 and 1 gives 6.
    for (const RDReportDefinition* subreport : subreports_.definitions())
        count += subreport->alerts().count(true);
    return count;
}

RDReportAlert* AlertList::at(WORD& index, bool withSubreports) const {
    if (index < alerts_.size()) return alerts_[index].get();
    // Changes the caller's variable, which carries the remaining distance from list to list. With
    // 2 alerts here and 3 in a first subreport without subreports of its own, index 4 becomes 2
    // and finds that subreport's last alert. Index 6 becomes 4, then 1, and the search goes on in
    // the next subreport.
    index = static_cast<WORD>(index - alerts_.size());
    if (!withSubreports) return nullptr;
    for (const RDReportDefinition* subreport : subreports_.definitions()) {
        if (RDReportAlert* found = subreport->alerts().at(index, true)) return found;
    }
    return nullptr;
}

bool AlertList::anyEnabled() const {
    return std::ranges::any_of(alerts_, [](const auto& alert) { return alert->isEnabled(); });
}

void AlertList::sort() {
    // The levels are read once and then moved in step with the alerts, so both vectors must get
    // the same rotations.
    std::vector<WORD> levels;
    for (const auto& alert : alerts_) levels.push_back(alert->level());
    for (std::size_t i = 1; i < alerts_.size(); ++i) {
        const WORD level = levels[i];
        // The part before `i` is already in descending order, so an alert that isn't above its
        // predecessor stays. Levels 1, 3, 2 become 3, 1, 2 and then 3, 2, 1. The search below
        // finds a place before `i`, because the predecessor has a lower level.
        if (levels[i - 1] >= level) continue;
        // Moves the alert before the first one with the same or a lower level.
        const auto place =
            std::ranges::find_if(levels, [&](WORD other) { return other <= level; }) - levels.begin();
        const auto end = static_cast<std::ptrdiff_t>(i);
        std::rotate(levels.begin() + place, levels.begin() + end, levels.begin() + end + 1);
        std::rotate(alerts_.begin() + place, alerts_.begin() + end, alerts_.begin() + end + 1);
    }
    for (RDReportDefinition* subreport : subreports_.definitions()) subreport->alerts().sort();
}

void AlertList::alertChanged() {
    sort();
    // Notifies through the main report, because its views also list the alerts of subreports.
    ReportInterface* const main = report_.getMainReport();
    (main ? *main : report_).announceChange(static_cast<DWORD>(ReportChange::alerts), nullptr);
}

ErrorNumber AlertList::load(TslvStream& stream, WORD count) {
    for (; count > 0; --count) {
        CountedPtr<RDReportAlert> alert;
        // The alert gets this list while it is read, and its name isn't compared with the others
        // as it is when an alert is added. After an error, the alerts read so far stay in the
        // list.
        if (ErrorNumber error = RDReportAlert::createFromStream(stream, alert, *this)) return error;
        alerts_.push_back(std::move(alert));
    }
    return errors::none;
}

}  // namespace varnock
