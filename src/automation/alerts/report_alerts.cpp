#include "automation/alerts/report_alerts.h"

#include "automation/alerts/alerts_faces.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "model/report/report_alert.h"
#include "records/document/data_document.h"
#include "records/parameters/shared_object_pool.h"
#include "records/source/data_source_base.h"

namespace varnock {

namespace {

struct AlertRenameChange : CZChangeData {
    AlertRenameChange(RDReportAlert& renamed, TextView name)
        : CZChangeData(0), alert(renamed), newName(name) {}

    RDReportAlert& alert;
    CString newName;
};

// Counts the alert's instances in the report's records. Prepares a run of the report if there is none yet.
DWORD countAlertInstances(const RDReportAlert& alert) {
    auto& document = static_cast<DataDocument&>(*reportOf(alert).document()).rootData();
    DSReportParametersRef* run = document.getSharedObjectPool().findParametersRef(document, false, true);
    if (!run) {
        std::unique_ptr<DSReportParametersRef> made;
        check(DSReportParametersRef::create(document, {}, made));
        run = &document.internSharedObject(std::move(made));
    }
    DSDataSourceBase* source = nullptr;
    check(run->findDataSource(source));
    return source && source->containsAlertInstance(alert, true) ? source->getAlertInstanceCount(alert, true)
                                                                : 0;
}

// An instance has no data of its own, because all instances of an alert have the same message.
struct AlertInstanceMembers {
    static RDReportAlert& Parent(RDReportAlert& alert) { return alert; }
    static const CString& AlertMessage(RDReportAlert& alert) { return alert.alertMessage(); }
};
using CMReportAlertInstance = Wrapper<OfModel<RDReportAlert>, IReportAlertInstanceFace, AlertInstanceMembers>;

struct AlertInstancesMembers : CollectionMembers {
    static RDReportAlert& Parent(RDReportAlert& alert) { return alert; }
    static DWORD Count(RDReportAlert& alert) { return countAlertInstances(alert); }
    static CountedPtr<CCmdTarget> Item(RDReportAlert& alert, LONG index) {
        placeOf(index, Count(alert));
        return makeObject<CMReportAlertInstance>(alert);
    }
};
using CMReportAlertInstances =
    Collection<OfModel<RDReportAlert>, IReportAlertInstancesFace, AlertInstancesMembers>;

struct AlertFormula {
    CString operator()(RDReportAlert& alert) const {
        const RDFormulaFieldDefinition* formula = (alert.*get)();
        return formula ? formula->text() : CString();
    }
    void operator()(RDReportAlert& alert, TextView text) const {
        RDReportDefinition& report = changeableReportOf(alert);
        RDFormulaFieldDefinition* formula = (alert.*get)();
        if (!formula) {
            check(report.getFieldManager()->createFormulaField({}, formula, kind));
            (alert.*set)(formula);
        }
        formula->setFormulaText(text, report.document()->getFormulaSyntax());
        // Keeps a text that doesn't compile. The run that needs it reports the error.
        formula->compile().ignore();
        markChanged(*report.document());
    }

    FormulaKind kind;
    RDFormulaFieldDefinition* (RDReportAlert::*get)() const;
    void (RDReportAlert::*set)(RDFormulaFieldDefinition*);
};

struct AlertMembers {
    static RDReportDocument* Parent(RDReportAlert& alert) { return reportOf(alert).document(); }

    static CString Name(RDReportAlert& alert) { return alert.alertName(); }
    static void Name(RDReportAlert& alert, TextView name) {
        RDReportDefinition& report = changeableReportOf(alert);
        RDReportDocument& document = *report.document();
        require(!report.alerts().find(name), refusal::invalidName);
        const CountedPtr<RDReportAlert> kept(&alert);
        AlertRenameChange change(alert, name);
        report.getFieldManager()->renameAlertInFormulas(name, alert);
        alert.setName(name);
        announce(document, ReportChange::alertRenamed, &change);
    }

    static CString DefaultMessage(RDReportAlert& alert) { return alert.defaultMessage(); }
    static void DefaultMessage(RDReportAlert& alert, TextView text) {
        RDReportDefinition& report = changeableReportOf(alert);
        alert.setDefaultMessage(text);
        markChanged(*report.document());
    }
    static bool IsEnabled(RDReportAlert& alert) { return alert.isEnabled(); }
    static void IsEnabled(RDReportAlert& alert, bool enabled) {
        RDReportDefinition& report = changeableReportOf(alert);
        if (alert.isEnabled() == enabled) return;
        alert.setEnabled(enabled);
        markChanged(*report.document());
    }

    static constexpr AlertFormula ConditionFormula{
        FormulaKind::alertCondition, &RDReportAlert::conditionFormula, &RDReportAlert::setConditionFormula};
    static constexpr AlertFormula MessageFormula{FormulaKind::alertMessage, &RDReportAlert::messageFormula,
                                                 &RDReportAlert::setMessageFormula};

    static CountedPtr<CZCollection> AlertInstances(RDReportAlert& alert) {
        return makeObject<CMReportAlertInstances>(alert);
    }
};
using RDReportAlertProxy = Proxy<RDReportAlert, IReportAlertFace, AlertMembers>;
const ProxyRegistration<RDReportAlert, RDReportAlertProxy> alertRegistration;

struct AlertsMembers : CollectionMembers {
    // Finds an alert by its number or name. The numbers include the alerts of subreports, but only the
    // report's own alerts are found by name.
    static RDReportAlert& find(RDReportDefinition& report, Argument index, Outcome unknownName) {
        if (const auto position = index.find<LONG>()) {
            auto place = static_cast<WORD>(placeOf(*position, static_cast<std::size_t>(Count(report))));
            return existing(report.alerts().at(place, true));
        }
        const auto name = index.as<TextView>(E_POINTER);
        require(!name.empty(), DISP_E_BADINDEX);
        return existing(report.alerts().find(name), unknownName);
    }

    static LONG Count(RDReportDefinition& report) { return report.alerts().count(true); }
    static RDReportAlert& Item(RDReportDefinition& report, Argument index) {
        return find(report, index, refusal::invalidName);
    }
    static RDReportDocument* Parent(RDReportDefinition& report) { return report.document(); }

    static CountedPtr<RDReportAlert> Add(RDReportDefinition& report, TextView name, TextView defaultMessage,
                                         bool enabled, TextView condition, TextView message) {
        require(!changeable(report).alerts().find(name), refusal::invalidName,
                u"There is already an alert of this name.");
        CountedPtr<RDReportAlert> alert(new RDReportAlert(&report.alerts()));
        alert->setName(name);
        alert->setDefaultMessage(defaultMessage);
        alert->setEnabled(enabled);
        AlertMembers::ConditionFormula(*alert, condition);
        if (!message.empty()) AlertMembers::MessageFormula(*alert, message);
        require(report.alerts().add(alert.get()), E_OUTOFMEMORY);
        report.setModified();
        return alert;
    }
    static void Delete(RDReportDefinition& report, Argument index) {
        RDReportAlert& alert = find(changeable(report), index, DISP_E_BADINDEX);
        reportOf(alert).alerts().remove(&alert);
        report.setModified();
    }
};
using CMReportAlerts = Collection<OfReport, IReportAlertsFace, AlertsMembers>;

}  // namespace

CountedPtr<CZCollection> createReportAlerts(RDReportDocument& document) {
    return makeObject<CMReportAlerts>(document);
}

}  // namespace varnock
