// The alerts of a report and of its subreports.
#include <algorithm>

#include "fields/definitions/special_variable_field.h"
#include "foundation/text/text_compare.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_alert.h"
#include "model/report/report_definition.h"

namespace varnock {

template <class Visit>
void RDReportDefinition::forEachSubreport(Visit&& visit) const {
    for (const RDSubreportObject* object : subreports_) {
        const RDReportDocument* document = object->getSubreportDocument();
        if (document && document->reportDefinition()) visit(*document->reportDefinition());
    }
}

ReportAlert* RDReportDefinition::findAlertByName(const CString& name) const {
    const auto found = std::ranges::find_if(
        alerts_, [&](const auto& alert) { return compareStringsNoCase(alert->alertName(), name) == 0; });
    return found == alerts_.end() ? nullptr : found->get();
}

ReportAlert* RDReportDefinition::findAlertOfFormula(const RDFormulaFieldDefinitionBase& formula) const {
    const auto found = std::ranges::find_if(alerts_, [&](const auto& alert) {
        return alert->conditionFormula() == &formula || alert->messageFormula() == &formula;
    });
    return found == alerts_.end() ? nullptr : found->get();
}

bool RDReportDefinition::addAlert(RDReportAlert* alert) {
    if (!alert || findAlertByName(alert->alertName())) return false;
    alerts_.emplace_back(alert);
    alert->setOwner(this);
    alert->addDependant(this);
    return true;
}

bool RDReportDefinition::removeAlert(RDReportAlert* alert) {
    const auto found = std::ranges::find(alerts_, alert, &CountedPtr<RDReportAlert>::get);
    if (!alert || found == alerts_.end()) return false;
    alert->removeDependant(this);
    // Whoever still lists the alert may outlive the report.
    alert->setOwner(nullptr);
    alerts_.erase(found);
    return true;
}

LONG RDReportDefinition::getAlertCount(bool withSubreports) const {
    LONG count = static_cast<LONG>(alerts_.size());
    if (withSubreports) {
        forEachSubreport([&](const RDReportDefinition& report) { count += report.getAlertCount(true); });
    }
    return count;
}

RDReportAlert* RDReportDefinition::getAlertAt(WORD& index, bool withSubreports) const {
    if (index < alerts_.size()) return alerts_[index].get();
    index = static_cast<WORD>(index - alerts_.size());
    RDReportAlert* found = nullptr;
    if (withSubreports) {
        forEachSubreport([&](const RDReportDefinition& report) {
            if (!found) found = report.getAlertAt(index, true);
        });
    }
    return found;
}

void RDReportDefinition::sortAlerts() {
    for (std::size_t i = 1; i < alerts_.size(); ++i) {
        const auto levelOf = [](const auto& alert) { return static_cast<std::int16_t>(alert->level()); };
        const std::int16_t level = levelOf(alerts_[i]);
        if (levelOf(alerts_[i - 1]) >= level) continue;
        // In front of its equals: the last one to come is asked first.
        const auto end = alerts_.begin() + static_cast<std::ptrdiff_t>(i);
        const auto place =
            std::find_if(alerts_.begin(), end, [&](const auto& other) { return levelOf(other) <= level; });
        std::rotate(place, end, end + 1);
    }
    forEachSubreport([](RDReportDefinition& report) { report.sortAlerts(); });
}

bool RDReportDefinition::usesTotalPageCountOrAlerts() const {
    const RDFieldDefinition* pages = fieldManager_->findSpecialVarField(QVSpecialVarType::totalPageCount);
    if (pages && pages->useCount() > 0) return true;
    if (getMainReport() &&
        std::ranges::any_of(alerts_, [](const auto& alert) { return alert->isEnabled(); })) {
        return true;
    }
    bool found = false;
    forEachSubreport(
        [&](const RDReportDefinition& report) { found = found || report.usesTotalPageCountOrAlerts(); });
    return found;
}

}  // namespace varnock
