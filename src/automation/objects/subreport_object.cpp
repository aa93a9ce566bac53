/*
 * Adds the members of a subreport to those that hosts see on other report objects, and finds
 * subreports by name. The name and the import source belong to the subreport's own document, which
 * `subreportOf` gets from the object. The main document holds the list in which names must be
 * unique, hears of a new name and carries out a reimport.
 */
#include "automation/objects/subreport_object.h"

#include "automation/formats/condition_types_interfaces.h"
#include "automation/frame/explained_refusal.h"
#include "automation/links/subreport_links.h"
#include "automation/objects/report_object_proxy.h"
#include "automation/objects/subreport_object_faces.h"
#include "document/report_document/running_document.h"
#include "model/changes/change_records.h"
#include "model/objects/subreport_object.h"

namespace varnock {

namespace {

struct SubreportObjectMembers : ReportObjectMembers {
    // Hides the inherited member, so that subreports accept their own set of condition types:
    // object conditions up to the tool tip, and the three named here.
    static constexpr ObjectConditions ConditionFormula{[](LONG type) {
        return (isObjectCondition(type) && type <= host::qvToolTipTextConditionFormulaType) ||
               type == host::qvColorConditionFormulaType || type == host::qvCaptionConditionFormulaType ||
               type == host::qvDrillDownTabTextConditionFormulaType;
    }};

    static CString SubreportName(RDSubreportObject& object) { return subreportOf(object).reportName; }
    static void SubreportName(RDSubreportObject& object, TextView name) {
        constexpr Outcome invalidSubreportName = Outcome::message(30464);
        requireDesign(sectionOf(object));
        RDReportDocument& subreport = subreportOf(object);
        const RDReportDocument* const holder = findSubreportByName(documentOf(object), name);
        // The second test lets a subreport be given the name it already has. As case matters,
        // changing "Sales" to "sales" finds no holder and is allowed too.
        require(!name.empty() && (!holder || subreport.reportName == name), invalidSubreportName,
                u"Give a name that no other subreport has.");
        subreport.reportName = name;
        subreport.noteUnsavedChange();
        // Made after the assignment, so the record carries the new name. The subreport is marked
        // as unsaved, but the main document makes the announcement.
        CZRenameChangeData record(object, subreport.reportName);
        announce(documentOf(object), ReportChange::subreportRenamed, &record);
    }

    static RDReportDocument& OpenSubreport(RDSubreportObject& object) { return subreportOf(object); }
    static bool EnableOnDemand(RDSubreportObject& object) { return object.isOnDemandSubreport(); }
    static auto Links(RDSubreportObject& object) { return createSubreportLinks(object); }

    static bool ReimportSubreport(RDSubreportObject& object) {
        constexpr Outcome notImported = Outcome::message(31440);
        requireDesign(sectionOf(object));
        const RDImportSource& source = subreportOf(object).importSource;
        require(source.hasPath(), notImported);
        // An up-to-date subreport is no error: the host gets false. One that has no import path is
        // refused above.
        if (!source.needsReimport(true)) return false;
        RunningDocument::Reimport outcome;
        // The main document must be a `RunningDocument` to reimport; with another kind, the call
        // is refused as not supported.
        check(existing(objectCast<RunningDocument>(&documentOf(object)), refusal::notSupported)
                  .reimportSubreport(object, true, outcome));
        return outcome.imported;
    }
};

using RDSubreportObjectProxy =
    Proxy<RDSubreportObject, ISubreportObjectFace, SubreportObjectMembers, RDReportObjectProxy>;
const ProxyRegistration<RDSubreportObject, RDSubreportObjectProxy> subreportObjectRegistration;

}  // namespace

RDReportDocument& subreportOf(const RDSubreportObject& object) {
    return existing(object.getSubreportDocument());
}

RDReportDocument* findSubreportByName(const RDReportDocument& main, TextView name) {
    for (CZDoc* child : main.subdocuments()) {
        auto* const subreport = objectCast<RDReportDocument>(child);
        // The cast gives null for subdocuments that aren't reports, and these are skipped.
        if (subreport && subreport->reportName == name) return subreport;
    }
    return nullptr;
}

CString twoDigits(int number) {
    // 7 gives "0" and "7", 42 gives "4" and "2". From 100 on, the first character would no longer
    // be a digit: 100 gives ":0".
    const char16_t digits[]{static_cast<char16_t>(u'0' + number / 10),
                            static_cast<char16_t>(u'0' + number % 10)};
    return CString(TextView(digits, std::size(digits)));
}

}  // namespace varnock
