// The areas of a report, as hosts see them.
#include "automation/areas/area_collections.h"
#include "automation/areas/areas_faces.h"
#include "automation/areas/group_members.h"
#include "automation/areas/print_options.h"
#include "automation/areas/section_references.h"
#include "automation/formats/condition_formulas.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/explained_refusal.h"
#include "model/changes/change_records.h"

namespace varnock {

namespace {

// Reads and changes the options of an area for the members of type `Option`.
struct AreaOptions {
    using Owner = RDArea;
    // Called for its refusal alone; the returned report isn't needed.
    void admit(RDArea& area) const { changeableReportOf(area); }
    const RDSectionOptions& read(RDArea& area) const { return area.options(); }
    // Applies the change first and announces it afterwards, so that listeners already see the new
    // options. A change of visibility is announced once per section, any other change once for the
    // area.
    void change(RDArea& area, auto&& apply) const {
        apply(area.options());
        RDReportDocument& document = documentOf(area);
        if (told == ReportChange::sectionSuppressed) {
            // Listeners may delete sections while the loop runs, so it walks a list of observers
            // and skips those whose section is gone.
            const std::vector<ObservedPtr<RDSection>> sections = observedSections(area);
            for (const ObservedPtr<RDSection>& section : sections) {
                if (!section) continue;
                RDSectionChangeData record(*section.get(), true);
                announce(document, told, &record);
            }
        } else {
            RDAreaChangeData record(area);
            // Only a drill-down change carries the record of the area; other changes are announced
            // without one.
            announce(document, told, told == ReportChange::drillDown ? &record : nullptr);
        }
    }
    static std::vector<ObservedPtr<RDSection>> observedSections(const RDArea& area) {
        std::vector<ObservedPtr<RDSection>> sections;
        for (const auto& section : area.sections()) sections.emplace_back(section.get());
        return sections;
    }

    // Options that don't name a kind of change are announced as ordinary section options.
    ReportChange told = ReportChange::sectionOptions;
};

// Refuses areas other than the details: the cast gives null for them, and the host gets message
// 31412.
RDDetailArea& detailsOf(const RDArea& area) {
    constexpr Outcome notDetailArea = Outcome::message(31412);
    return existing(objectCast<RDDetailArea>(area.areaPair()), notDetailArea);
}

// Reads one length of the detail columns, chosen by a pointer to the member, so that one type
// serves several properties.
struct ColumnLength {
    LONG operator()(RDArea& area) const {
        // The lengths belong to the report definition, not to the area. The area is needed only to
        // prove that it is the details.
        return detailsOf(area).reportDefinition()->detailColumnLayout.*length;
    }

    LONG DetailColumnLayout::*length;
};

// Joins the print options and group members with those below into what the proxy offers to hosts.
struct AreaMembers : PrintOptionMembers<AreaOptions>, GroupMembers {
    static CString Name(RDArea& area) { return area.getName(); }
    static void Name(RDArea& area, TextView name) {
        changeableReportOf(area);
        renameAreaOrSection(area, name);
    }
    static RDReportDocument& Parent(RDArea& area) { return documentOf(area); }
    static auto Sections(RDArea& area) { return createSections(area); }

    // The header flag decides between two kinds for page, report and group areas. It plays no part
    // for the details, which have only one kind.
    static host::QVAreaKind Kind(RDArea& area) {
        const bool isHeader = area.code().isHeader;
        switch (area.code().kind) {
            case AreaPairKind::page:
                return isHeader ? host::qvPageHeader : host::qvPageFooter;
            case AreaPairKind::report:
                return isHeader ? host::qvReportHeader : host::qvReportFooter;
            case AreaPairKind::group:
                return isHeader ? host::qvGroupHeader : host::qvGroupFooter;
            default:
                return host::qvDetail;
        }
    }

    // Stored the other way round: setting Suppress to true sets visible to false. This is the
    // option that is announced section by section.
    static constexpr Option Suppress{AreaOptions{ReportChange::sectionSuppressed}, Negated{&Options::visible},
                                     Id::sectionVisibility};
    // Also stored negated: true here means that showArea is false.
    static constexpr Option HideForDrillDown{AreaOptions{ReportChange::drillDown},
                                             Negated{&Options::showArea}, Id::showArea};

    static CString ConditionFormula(RDArea& area, Argument name) {
        return textOfFormula(area.getConditionFormula(printConditionOf(name).id));
    }
    static void ConditionFormula(RDArea& area, Argument name, TextView text) {
        // Refuses an unchangeable report before the name of the condition is even looked up.
        RDReportDocument& document = *changeableReportOf(area).document();
        const PrintCondition& condition = printConditionOf(name);
        // Conditions for a page option are written through the area itself, the others into its
        // options.
        if (condition.pageOption)
            writePageCondition(document, area, condition, text);
        else
            writePrintCondition(document, area.options(), condition, text);
        markChanged(document);
    }

    // --- Only for the details.
    static constexpr ColumnLength DetailWidth{&DetailColumnLayout::detailWidth};
    static constexpr ColumnLength DetailHeight{&DetailColumnLayout::detailHeight};
    static constexpr ColumnLength HorizontalGap{&DetailColumnLayout::horizontalGap};

    // Raises the message of detailsOf for other areas, as the lengths above do.
    static WORD CopiesToPrint(RDArea& area) { return detailsOf(area).copiesToPrint; }
    static void CopiesToPrint(RDArea& area, std::int16_t copies) {
        changeableReportOf(area);
        RDDetailArea& details = detailsOf(area);
        // Accepts 1 to 32767 and refuses 0 and negative numbers before anything is stored.
        requireBetween(copies, 1, INT16_MAX);
        // The exchange returns the old number, so setting the same number again announces nothing.
        if (std::exchange(details.copiesToPrint, copies) == copies) return;
        RDAreaChangeData record(area);
        announce(documentOf(area), ReportChange::drillDown, &record);
    }
};
using RDAreaProxy = Proxy<RDArea, IAreaFace, AreaMembers, AreaState>;
// Registers the proxy class for areas when the program starts. Nothing else needs to refer to this
// constant.
const ProxyRegistration<RDArea, RDAreaProxy> areaRegistration;

// Returns the areas in the order in which hosts count them.
std::vector<RDArea*> areasOf(const RDReportDefinition& report) {
    // The page areas are optional, so both are left out if there is no pair. With page areas and
    // two groups the order is report header, page header, group headers 1 and 2, details, group
    // footers 2 and 1, report footer, page footer: nine areas.
    RDAreaPair* const page = report.getPageAreaPair();
    const std::vector<RDGroupAreaPair*> groups = report.groups();
    std::vector<RDArea*> areas{&report.getReportAreaPair()->headerArea()};
    if (page) areas.push_back(&page->headerArea());
    for (RDGroupAreaPair* group : groups) areas.push_back(&group->headerArea());
    areas.push_back(&report.getDetailArea()->headerArea());
    // Runs backwards because groups are nested: the innermost group ends first.
    for (auto group = groups.rbegin(); group != groups.rend(); ++group)
        areas.push_back(&(*group)->footerArea());
    areas.push_back(&report.getReportAreaPair()->footerArea());
    if (page) areas.push_back(&page->footerArea());
    return areas;
}

// Builds the list anew for each call, so the count and the positions follow groups that are added
// or removed while a host holds the collection.
struct AreasMembers : ReportCollectionMembers {
    static std::size_t Count(RDReportDefinition& report) { return areasOf(report).size(); }
    static RDArea& Item(RDReportDefinition& report, Argument index) {
        // Text is taken as the code of an area; anything else must convert to a number, which
        // placeOf checks against the number of areas.
        if (const auto code = index.find<TextView>()) {
            RDArea* const area = findAreaByCode(report, *code);
            require(area, DISP_E_BADINDEX,
                    u"There is no such area. An area has the name of its first section, such as \"GH1\".");
            return *area;
        }
        const std::vector<RDArea*> areas = areasOf(report);
        return *areas[placeOf(index.as<LONG>(), areas.size())];
    }
};
using CMAreas = Collection<OfReport, IAreasFace, AreasMembers>;

}  // namespace

CountedPtr<CZCollection> createAreas(RDReportDocument& document) {
    return makeObject<CMAreas>(document);
}

}  // namespace varnock
