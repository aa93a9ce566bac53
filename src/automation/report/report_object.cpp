// The report object that hosts use: the document with all its interfaces.
#include "automation/alerts/report_alerts.h"
#include "automation/areas/area_collections.h"
#include "automation/export/export_options.h"
#include "automation/fields/field_collections.h"
#include "automation/frame/explained_refusal.h"
#include "automation/pages/page_objects.h"
#include "automation/parameters/parameter_objects.h"
#include "automation/report/embedded_report.h"
#include "automation/report/report_faces.h"
#include "automation/report/report_members.h"
#include "automation/viewers/viewer_members.h"
#include "automation/viewers/viewers_faces.h"
#include "database/definition/database_definition.h"
#include "model/report/host_ids.h"

namespace varnock {

namespace {

constexpr Outcome invalidSubreportName = Outcome::message(30464);
constexpr Outcome noReportLoaded = Outcome::message(31446);

static_assert(std::bit_cast<std::array<BYTE, 16>>(IReport::iid) ==
              std::bit_cast<std::array<BYTE, 16>>(host_id::report));

struct ReportMembers : ReportPaperMembers,
                       ReportJobMembers,
                       ReportOptionMembers,
                       ReportGroupMembers,
                       ReportVariableMembers {
    static LONG Kind(RDReportDefinition& report) { return static_cast<LONG>(report.reportKind) + 1; }
    static CCmdTarget& Application(HostedReport& report) { return report.application(); }
    static RDReportDocument* Parent(HostedReport& report) {
        return report.isSubreport() ? &report.rootReport() : nullptr;
    }
    static DataDocument& OpenSubreport(HostedReport& report, TextView name) {
        for (DataDocument* subreport : report.subreportDocuments()) {
            if (subreport->reportName == name) return *subreport;
        }
        refuse(invalidSubreportName, u"The report has no subreport \"" + CString(name) + u"\".");
    }

    static DBDatabaseDefinition& Database(RDReportDefinition& report) {
        return existing(DBDatabaseDefinition::of(report));
    }
    static auto Areas(HostedReport& report) { return createAreas(report); }
    static auto Sections(HostedReport& report) { return createSections(report); }
    static auto RecordSortFields(HostedReport& report) { return createRecordSortFields(report); }
    static auto GroupSortFields(HostedReport& report) { return createGroupSortFields(report); }
    static auto FormulaFields(HostedReport& report) { return createFormulaFields(report); }
    static auto ParameterFields(HostedReport& report) { return createParameterFields(report); }
    static auto GroupNameFields(HostedReport& report) { return createGroupNameFields(report); }
    static auto SummaryFields(HostedReport& report) { return createSummaryFields(report); }
    static auto RunningTotalFields(HostedReport& report) { return createRunningTotalFields(report); }
    static auto SQLExpressionFields(HostedReport& report) { return createSQLExpressionFields(report); }
    static auto ReportAlerts(HostedReport& report) { return createReportAlerts(report); }
    static auto PageEngine(HostedReport& report) { return createPageEngine(report); }
    static auto PrintingStatus(HostedReport& report) { return createPrintingStatus(report); }
    static auto ExportOptions(HostedReport& report) { return createExportOptions(report); }
};

class ReportObjectForHosts final
    : public Automates<
          Implements<EmbeddedReport, IVarnockReportSourceFace<ReportObjectForHosts, SourceMembers>,
                     IVarnockReportSourceExFace<ReportObjectForHosts, ExtendedSourceMembers>,
                     IVarnockReportSourceEx2Face<ReportObjectForHosts, ExtendedSourceMembers>,
                     IVarnockReportPropertiesFace<ReportObjectForHosts, ViewerMembers>,
                     IVarnockReportPrinterPortFace<ReportObjectForHosts, ViewerMembers>,
                     IVarnockReportPrinterPortExFace<ReportObjectForHosts, ViewerMembers>,
                     IVarnockReportExportFace<ReportObjectForHosts, ViewerMembers>>,
          IReportFace<ReportObjectForHosts, ReportMembers>> {
public:
    explicit ReportObjectForHosts(CCmdTarget* owner) : Automates(owner) {}
    ReportObjectForHosts(HostedReport& parent, DWORD number) : Automates(parent, number) {}

    CZDoc* createSubdocumentObject(DWORD number) override { return new ReportObjectForHosts(*this, number); }

    HRESULT GetIDsOfNames(const IID& reserved, const char16_t* const* names, ULONG count, LCID locale,
                          DISPID* ids) override {
        std::optional<DISPID> identity;
        if (count == 1 && names && names[0] && ids) {
            if (guarded([&] { identity = namedMembers().findIdentity(names[0]); })) return E_OUTOFMEMORY;
        }
        if (!identity) return Automates::GetIDsOfNames(reserved, names, count, locale, ids);
        *ids = *identity;
        return S_OK;
    }

    HRESULT Invoke(DISPID id, const IID& reserved, LCID locale, WORD flags, DISPPARAMS* arguments,
                   VARIANT* result, EXCEPINFO* exception, ULONG* argumentError) override {
        CZNamedObjectWithProxy* named = nullptr;
        const HRESULT outcome = serve(IReport::iid, [&] {
            require(subject(), noReportLoaded,
                    u"The report no longer exists, because its subreport was deleted.");
            named = namedMembers().findObject(id);
            if (named && result) *result = Variant(&existing(named->getProxyDispatch(false))).detach();
        });
        if (named || failed(outcome)) return outcome;
        return Automates::Invoke(id, reserved, locale, flags, arguments, result, exception, argumentError);
    }
};

}  // namespace

CountedPtr<HostedReport> HostedReport::create(CCmdTarget* application) {
    return CountedPtr<HostedReport>(new ReportObjectForHosts(application));
}

}  // namespace varnock
