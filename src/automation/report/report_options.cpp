// The options of a report, and the texts that describe it.
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "automation/report/report_members.h"
#include "database/definition/database_definition.h"
#include "database/engine/value_conversions.h"
#include "foundation/dates/day_numbers.h"
#include "model/styles/report_style.h"

namespace varnock {

namespace {

void announceDocumentOption(HostedReport& report) {
    announce(report, ReportChange::documentOptions);
}

void readRecordsAgain(RDReportDefinition& report) {
    report.setModified();
    report.document()->discardAllSavedData();
}

}  // namespace

void DatabaseSwitch::operator()(RDReportDefinition& report, bool on) const {
    if (std::exchange(changeable(report).databaseSettings.*member, on) == on) return;
    if (announced) return report.changed(*announced);
    readRecordsAgain(report);
}

void DosTranslation::operator()(RDReportDefinition& report, bool on) const {
    changeable(report);
    if (on) readRecordsAgain(report);
}

CString SummaryText::operator()(HostedReport& report) const {
    const CZSummaryInfo* summary = report.rootReport().summaryInfo();
    return summary ? summary->getStringProperty(id) : CString();
}

void SummaryText::operator()(HostedReport& report, TextView text) const {
    if (isSetInJobs)
        requireNoOperation(report);
    else
        requireNoJob(report);
    CZSummaryInfo& summary = existing(report.rootReport().summaryInfo());
    const CString before = summary.getStringProperty(id);
    require(summary.setProperty(id, text), E_OUTOFMEMORY);
    if (id == CZSummaryInfo::Id::title && report.subject()) followTitle(*report.subject(), before);
    announceDocumentOption(report);
}

void ReportOptionMembers::CaseInsensitiveSQLData(RDReportDefinition& report, bool on) {
    if (std::exchange(changeable(report).databaseSettings.caseSensitiveSQLData, !on) == !on) return;
    report.setCaseInsensitiveCompare(on ? StringComparison::ignoreCase : StringComparison::exact);
    report.document()->markDataSourcesChanged();
}

bool ReportOptionMembers::MorePrintEngineErrorMessages(RDReportDefinition& report) {
    return report.databaseSettings.morePrintEngineErrorMessages;
}

void ReportOptionMembers::MorePrintEngineErrorMessages(RDReportDefinition& report, bool on) {
    // Ignores subreports, which use the setting of their main report.
    if (MorePrintEngineErrorMessages(changeable(report)) == on || report.getMainReport()) return;
    report.setMorePrintEngineErrorMessages(on);
    report.changed(ReportChange::reportOptions);
}

LONG ReportOptionMembers::ConvertDateTimeType(RDReportDefinition& report) {
    return report.databaseSettings.convertDateTimeType;
}

void ReportOptionMembers::ConvertDateTimeType(RDReportDefinition& report, host::QVConvertDateTimeType type) {
    LONG& setting = changeable(report).databaseSettings.convertDateTimeType;
    requireMember(type);
    if (std::exchange(setting, type) == type) return;
    // Gives columns their new types now. If this fails, the next verification does so.
    if (report.resyncParameterSets(true, false, nullptr, false)) return;
    report.changed(ReportChange::database);
}

bool ReportOptionMembers::CanPerformGroupingOnServer(RDReportDefinition& report) {
    bool can = false;
    if (report.databaseSettings.useIndexForSpeed) {
        check(existing(DBDatabaseDefinition::of(report))
                  .getCapability(DatabaseCapability::pushDownGrouping, can));
    }
    return can;
}

void ReportOptionMembers::PerformGroupingOnServer(RDReportDefinition& report, bool on) {
    changeable(report).setGroupingOnServer(on);
}

WORD ReportOptionMembers::FieldMappingType(RDReportDefinition& report) {
    return static_cast<WORD>(existing(DBDatabaseDefinition::of(changeable(report))).fieldMappingType);
}

void ReportOptionMembers::FieldMappingType(RDReportDefinition& report, LONG type) {
    existing(DBDatabaseDefinition::of(changeable(report))).fieldMappingType =
        static_cast<varnock::FieldMappingType>(type);
    report.changed(ReportChange::documentOptions);
}

DATE ReportOptionMembers::PrintDate(HostedReport& report) {
    const LONG day = report.getPrintDate();
    return dayNumberToVariant(day == noDay ? getTodayDayNumber() : day).date;
}

void ReportOptionMembers::PrintDate(HostedReport& report, DATE date) {
    requireNoJob(report);
    dayAndTimeOf(date);
    RDReportDocument& main = report.rootReport();
    main.setPrintDate(static_cast<LONG>(date) + dayOfOleZero, true);
    if (main.getPrintTime() == noTime) main.setPrintTime(getNowSeconds(), true);
    report.subject()->changed(ReportChange::sectionOptions);
}

bool ReportOptionMembers::EnableGeneratingDataForHiddenObject(HostedReport& report) {
    return report.rootReport().generatesDataForHiddenObjects;
}

void ReportOptionMembers::EnableGeneratingDataForHiddenObject(HostedReport& report, bool on) {
    if (std::exchange(report.rootReport().generatesDataForHiddenObjects, on) != on)
        announceDocumentOption(report);
}

bool ReportOptionMembers::SavePreviewPicture(HostedReport& report) {
    requireNoJob(report);
    return report.rootDocument().getSavePreviewPicture();
}

void ReportOptionMembers::SavePreviewPicture(HostedReport& report, bool on) {
    requireNoJob(report);
    report.rootDocument().setSavePreviewPicture(on);
    announceDocumentOption(report);
}

void ReportOptionMembers::FormulaSyntax(HostedReport* report, host::QVFormulaSyntax syntax) {
    requireNoOperation(*report);
    report->setFormulaSyntax(static_cast<QVFormulaSyntax>(syntax));
    if (report->subject()) announceDocumentOption(*report);
}

}  // namespace varnock
