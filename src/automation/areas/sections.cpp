// The sections of a report, as hosts see them.
#include "automation/areas/adding_objects.h"
#include "automation/areas/area_collections.h"
#include "automation/areas/format_event.h"
#include "automation/areas/print_options.h"
#include "automation/areas/section_references.h"
#include "automation/areas/sections_faces.h"
#include "automation/formats/condition_formulas.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/objects/report_objects.h"
#include "model/changes/change_records.h"

namespace varnock {

namespace {

// Reads and changes the options of a section for the members of type `Option`.
struct SectionOptions {
    using Owner = RDSection;
    void admit(RDSection& section) const { requireEditable(section); }
    const RDSectionOptions& read(RDSection& section) const { return section.getOptions(); }
    void change(RDSection& section, auto&& apply) const {
        apply(section.optionsToChange());
        if (isInFormatEvent(section)) return;
        RDSectionChangeData record(section, changesVisibility);
        announce(documentOf(section), ReportChange::sectionOptions, &record);
    }

    bool changesVisibility = false;
};

struct SectionMembers : PrintOptionMembers<SectionOptions>, AddingMembers {
    static CString Name(RDSection& section) { return section.getName(); }
    static void Name(RDSection& section, TextView name) {
        requireDesign(section);
        renameAreaOrSection(section, name);
    }
    static RDArea* Parent(RDSection& section) { return section.area(); }
    static LONG Number(RDSection& section) { return reportOf(section).findSection(section); }
    static auto ReportObjects(RDSection& section) { return createReportObjects(section); }

    static LONG Width(RDSection& section) { return section.getWidth(); }
    static LONG MinimumHeight(RDSection& section) { return section.getRequiredHeight(true); }
    static LONG Height(RDSection& section) { return section.getHeight(); }
    static void Height(RDSection& section, LONG wanted) {
        requireEditable(section);
        reportOf(section).setSectionHeight(section, soundLength(std::max<LONG>(wanted, 0)), false);
    }

    static constexpr Option Suppress{SectionOptions{true}, Negated{&Options::visible}, Id::sectionVisibility};
    static constexpr Option SuppressIfBlank{SectionOptions{}, Plain{&Options::suppressIfBlank},
                                            Id::suppressBlankSection};
    static constexpr Option UnderlaySection{SectionOptions{}, Plain{&Options::underlaySection},
                                            Id::underlaySection};
    static constexpr Option BackColor{SectionOptions{}, Colour{&Options::backColor},
                                      Id::sectionBackgroundColour};

    static CString CssClass(RDSection& section) { return section.getOptions().cssClass; }
    static void CssClass(RDSection& section, TextView name) {
        requireEditable(section);
        SectionOptions{}.change(section, [&](RDSectionOptions& options) {
            options.cssClass = name;
            options.setCssClassFormula(nullptr);
        });
    }

    static CString ConditionFormula(RDSection& section, Argument name) {
        const PrintCondition& condition = sectionsCondition(name);
        const RDSectionOptions& options =
            condition.pageOption ? section.area()->options() : section.getOptions();
        return textOfFormula(options.getConditionFormula(condition.id));
    }
    static void ConditionFormula(RDSection& section, Argument name, TextView text) {
        const PrintCondition& condition = sectionsCondition(name);
        RDReportDocument& document = documentOf(section);
        if (condition.pageOption) {
            writePageCondition(document, *section.area(), condition, text);
        } else {
            writePrintCondition(document, section.optionsToChange(), condition, text);
            if (isInFormatEvent(section)) return;
        }
        markChanged(document);
    }

private:
    static const PrintCondition& sectionsCondition(const Argument& name) {
        const PrintCondition& condition = printConditionOf(name);
        require(condition.option != SectionOption::showArea, refusal::invalidFormulaName,
                sectionConditionTypes);
        return condition;
    }
};
using RDSectionProxy = Proxy<RDSection, ISectionFace, SectionMembers, SectionEventSource>;
const ProxyRegistration<RDSection, RDSectionProxy> sectionRegistration;

// --- The collections. `Owner` is the report or an area.

constexpr TextView unknownSection =
    u"There is no such section. Sections are numbered from 1, and their names are \"RH\", \"PH\", \"D\", "
    u"\"RF\" and \"PF\"; AddGroup adds \"GH1\" and \"GF1\". Subreports have no \"PH\" and no \"PF\".";

template <class Owner>
struct SectionsMembers : CollectionMembers {
    static std::size_t Count(Owner& owner) { return owner.sections().size(); }
    static RDSection& Item(Owner& owner, Argument index) {
        require(index.find<LONG>() || index.find<TextView>(), DISP_E_TYPEMISMATCH);
        RDSection* const section = find(owner, index);
        require(section, DISP_E_BADINDEX, unknownSection);
        return *section;
    }

    static void Delete(Owner& owner, Argument index) {
        RDReportDefinition& report = changeable(reportOf(*owner.sections().front()));
        RDSection* const section = find(owner, index);
        require(section, E_INVALIDARG, unknownSection);
        require(section->area()->sections().size() > 1, refusal::invalidSection,
                u"Each area needs at least one section: suppress it instead.");
        report.deleteSection(*section);
    }

    static RDSection* find(Owner& owner, const Argument& index) {
        if (const auto text = index.find<TextView>()) return findSectionByText(owner, *text);
        const LONG position = index.find<LONG>().value_or(0);
        return position >= 1 && position <= std::ssize(owner.sections()) ? &*owner.sections()[position - 1]
                                                                         : nullptr;
    }
};

struct ReportSectionsMembers : SectionsMembers<RDReportDefinition> {
    static RDReportDocument* Parent(RDReportDefinition& report) { return report.document(); }
    // Always refuses, because a section can be added only to an area.
    static frame::NoResult Add(RDReportDefinition& report, Argument) {
        changeable(report);
        refuse(E_INVALIDARG,
               u"Add the section to the Sections of its area, such as Areas.Item(\"D\").Sections.");
    }
};

struct AreaSectionsMembers : SectionsMembers<RDArea> {
    static RDArea& Parent(RDArea& area) { return area; }

    // `index` is the position of the new section, from 0, or the name of the section before it.
    static CountedPtr<CZProxy> Add(RDArea& area, Argument index) {
        RDReportDefinition& report = changeableReportOf(area);
        const auto count = static_cast<LONG>(Count(area));
        LONG position = count;
        if (const auto text = index.find<TextView>()) {
            if (const RDSection* before = findSectionByText(area, *text))
                position = area.findSection(*before) + 1;
        } else {
            position = index.valueOr(count);
        }
        requireBetween(position, 0, count);
        require(report.sections().size() < INT16_MAX);
        std::unique_ptr<RDSection> section =
            area.areaPair()->createSection(area.code().isHeader, static_cast<WORD>(position));
        const CountedPtr<CZProxy> proxy = heldProxyOf(existing(section.get(), E_OUTOFMEMORY));
        report.addSection(std::move(section));
        return proxy;
    }
};

}  // namespace

CountedPtr<CZCollection> createSections(RDReportDocument& document) {
    return makeObject<Collection<OfReport, ISectionsFace, ReportSectionsMembers>>(document);
}

CountedPtr<CZCollection> createSections(RDArea& area) {
    return makeObject<Collection<OfModel<RDArea>, ISectionsFace, AreaSectionsMembers>>(area);
}

}  // namespace varnock
