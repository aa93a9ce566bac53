// The members of IReport, in groups. Each group has a file of its own, named in its comment.
#pragma once

#include "automation/frame/member_rows.h"
#include "automation/frame/parents.h"
#include "automation/report/hosted_report.h"
#include "automation/report/report_interfaces.h"
#include "foundation/automation/collection.h"

namespace varnock {

// --- report_paper.cpp. Subreports share the printer of their main report.

struct PaperSetting {
    LONG operator()(RDReportDefinition& report) const;
    void operator()(RDReportDefinition& report, LONG value) const;

    std::int16_t DEVMODEW::*member;
    DWORD bit;
    // None if any number is allowed.
    std::optional<LONG> highest;
    bool isReadInJobs = false;
};

struct PageMargin {
    LONG operator()(RDReportDefinition& report) const;
    void operator()(RDReportDefinition& report, LONG value) const;

    LONG RECT::*side;
    LONG SIZE::*extent;
};

struct ReportPaperMembers {
    static CString PrinterName(RDReportDefinition& report);
    static CString DriverName(RDReportDefinition& report);
    static CString PortName(RDReportDefinition& report);
    static void SelectPrinter(RDReportDefinition& report, TextView driver, TextView device, TextView port);
    static void PrinterSetup(RDReportDefinition& report, LONG window) { PrinterSetupEx(report, window); }
    // Returns 1 if the user cancels, otherwise 0.
    static LONG PrinterSetupEx(RDReportDefinition& report, LONG window);

    static constexpr PaperSetting PaperOrientation{&DEVMODEW::dmOrientation, pageField::orientation,
                                                   host::qvLandscape, true};
    static constexpr PaperSetting PaperSize{&DEVMODEW::dmPaperSize, pageField::paperSize, host::qvPaperUser};
    static constexpr PaperSetting PrinterDuplex{&DEVMODEW::dmDuplex, pageField::duplex, {}};
    static constexpr PaperSetting PaperSource{&DEVMODEW::dmDefaultSource, pageField::defaultSource, {}};
    static void SetUserPaperSize(RDReportDefinition& report, std::int16_t length, std::int16_t width);

    static constexpr PageMargin LeftMargin{&RECT::left, &SIZE::cx};
    static constexpr PageMargin RightMargin{&RECT::right, &SIZE::cx};
    static constexpr PageMargin TopMargin{&RECT::top, &SIZE::cy};
    static constexpr PageMargin BottomMargin{&RECT::bottom, &SIZE::cy};
};

// --- report_jobs.cpp

struct JobSwitch {
    bool operator()(HostedReport& report) const { return report.exportRequest().*member; }
    void operator()(HostedReport& report, bool on) const { report.idleRequest().*member = on; }

    bool ExportRequest::*member;
};

struct ReportJobMembers {
    static void Save(HostedReport& report, TextView path);
    static void SaveAs(HostedReport& report, TextView path, host::QVReportFileFormat format);
    static HRESULT PrintOut(HostedReport& report, Argument prompt, Argument copies, Argument collated,
                            Argument firstPage, Argument lastPage);
    static HRESULT PrintOutEx(HostedReport& report, Argument prompt, Argument copies, Argument collated,
                              Argument firstPage, Argument lastPage, TextView file);
    static HRESULT Export(HostedReport& report, Argument prompt);
    static void CancelPrinting(HostedReport& report);

    static bool HasSavedData(HostedReport& report) { return report.hasSavedData(); }
    static void DiscardSavedData(HostedReport& report) { report.idleRequest().discardSavedData(); }
    static HRESULT ReadRecords(HostedReport& report);
    static Variant GetNextRows(HostedReport& report, LONG startRow, LONG& rowCount);
    static CString SQLQueryString(HostedReport& report);
    static HRESULT SQLQueryString(HostedReport& report, TextView text);
    static bool NeedUpdatePages(HostedReport* report) { return !report->hasViewFormatInfos(); }

    static constexpr JobSwitch EnableParameterPrompting{&ExportRequest::enableParameterPrompting};
    static constexpr JobSwitch DisplayProgressDialog{&ExportRequest::displayProgressDialog};
    static HRESULT SetDialogParentWindow(HostedReport& report, LONG window);
};

// --- report_options.cpp

struct DatabaseSwitch {
    bool operator()(RDReportDefinition& report) const { return report.databaseSettings.*member; }
    void operator()(RDReportDefinition& report, bool on) const;

    bool ReportDatabaseSettings::*member;
    // The change of which the report is notified when the option is set. If empty, the saved records are
    // discarded instead.
    std::optional<ReportChange> announced;
};

struct SummaryText {
    CString operator()(HostedReport& report) const;
    void operator()(HostedReport& report, TextView text) const;

    CZSummaryInfo::Id id;
    bool isSetInJobs;
};

// An option that is always off, because all texts are Unicode. Turning it on only makes the next run read the
// records again.
struct DosTranslation {
    bool operator()(RDReportDefinition&) const { return false; }
    void operator()(RDReportDefinition& report, bool on) const;
};

struct ReportOptionMembers {
    using Settings = ReportDatabaseSettings;
    static constexpr DatabaseSwitch UseIndexForSpeed{&Settings::useIndexForSpeed, {}};
    static constexpr DatabaseSwitch ConvertNullFieldToDefault{&Settings::convertNullFieldToDefault, {}};
    static constexpr DatabaseSwitch VerifyOnEveryPrint{&Settings::verifyOnEveryPrint,
                                                       ReportChange::reportOptions};
    static constexpr DatabaseSwitch EnableAsyncQuery{&Settings::enableAsyncQuery, ReportChange::database};
    static constexpr DatabaseSwitch EnablePerformQueriesAsynchronously = EnableAsyncQuery;
    static constexpr DatabaseSwitch EnableSelectDistinctRecords{&Settings::enableSelectDistinctRecords,
                                                                ReportChange::database};
    static constexpr DosTranslation TranslateDosStrings{};
    static constexpr DosTranslation TranslateDosMemos{};

    static bool CaseInsensitiveSQLData(RDReportDefinition& report) {
        return report.getCaseInsensitiveSQLData();
    }
    static void CaseInsensitiveSQLData(RDReportDefinition& report, bool on);
    static bool MorePrintEngineErrorMessages(RDReportDefinition& report);
    static void MorePrintEngineErrorMessages(RDReportDefinition& report, bool on);
    static LONG ConvertDateTimeType(RDReportDefinition& report);
    static void ConvertDateTimeType(RDReportDefinition& report, host::QVConvertDateTimeType type);
    static bool CanPerformGroupingOnServer(RDReportDefinition& report);
    static bool PerformGroupingOnServer(RDReportDefinition& report) { return report.groupingOnServer(); }
    static void PerformGroupingOnServer(RDReportDefinition& report, bool on);
    static WORD FieldMappingType(RDReportDefinition& report);
    static void FieldMappingType(RDReportDefinition& report, LONG type);

    static DATE PrintDate(HostedReport& report);
    static void PrintDate(HostedReport& report, DATE date);
    static bool EnableGeneratingDataForHiddenObject(HostedReport& report);
    static void EnableGeneratingDataForHiddenObject(HostedReport& report, bool on);
    static bool SavePreviewPicture(HostedReport& report);
    static void SavePreviewPicture(HostedReport& report, bool on);
    // The members for the formula syntax work even if the document has no report yet.
    static QVFormulaSyntax FormulaSyntax(HostedReport* report) { return report->getFormulaSyntax(); }
    static void FormulaSyntax(HostedReport* report, host::QVFormulaSyntax syntax);
    static QVFormulaSyntax LastGetFormulaSyntax(HostedReport* report) {
        return report->getLastGetFormulaSyntax();
    }

    using Id = CZSummaryInfo::Id;
    static constexpr SummaryText ReportTitle{Id::title, false};
    static constexpr SummaryText ReportAuthor{Id::author, false};
    static constexpr SummaryText ReportComments{Id::comments, false};
    static constexpr SummaryText ReportSubject{Id::subject, true};
    static constexpr SummaryText KeywordsInReport{Id::keywords, true};
    static constexpr SummaryText ReportTemplate{Id::documentTemplate, true};
    static constexpr SummaryText ApplicationName{Id::applicationName, true};
};

// --- report_groups.cpp

struct SelectionText {
    CString operator()(HostedReport& report) const;
    void operator()(HostedReport& report, TextView text) const;

    SpecialFormula which;
};

struct ReportGroupMembers {
    static constexpr SelectionText RecordSelectionFormula{SpecialFormula::recordSelection};
    static constexpr SelectionText GroupSelectionFormula{SpecialFormula::groupSelection};

    static LONG NumberOfGroup(RDReportDefinition& report) { return report.getGroupCount(); }
    // `number` counts from 0; -1 adds the innermost group.
    static void AddGroup(HostedReport& report, std::int16_t number, IDispatch* field,
                         host::QVGroupCondition condition, host::QVSortDirection direction);
    // `number`, `first` and `second` count from 1.
    static void DeleteGroup(HostedReport& report, std::int16_t number);
    static void SwapGroups(HostedReport& report, std::int16_t first, std::int16_t second);

    static LONG ReportFormatStyle(RDReportDefinition& report) { return changeable(report).reportFormatStyle; }
    static void ReportFormatStyle(RDReportDefinition& report, host::QVReportFormatStyle style);
};

// --- report_variables.cpp

struct ReportVariableMembers {
    static void AddReportVariable(RDReportDefinition& report, host::QVReportVariableValueType type,
                                  TextView name, LONG arraySize, Argument reserved);
    static Variant GetReportVariableValue(RDReportDefinition& report, TextView name);
    static void SetReportVariableValue(RDReportDefinition& report, TextView name, Argument value);
    static void AutoSetUnboundFieldSource(RDReportDefinition& report, host::QVBindingMatchType match,
                                          Argument bindSubreports);
};

}  // namespace varnock
