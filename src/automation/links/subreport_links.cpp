#include "automation/links/subreport_links.h"

#include "automation/frame/automation_objects.h"
#include "automation/frame/explained_refusal.h"
#include "automation/links/subreport_links_faces.h"
#include "automation/objects/report_object_proxy.h"
#include "automation/objects/subreport_object.h"
#include "document/report_document/link_selection.h"
#include "fields/definitions/parameter_field.h"
#include "model/objects/subreport_object.h"

namespace varnock {

namespace {

using OfSubreport = OfModel<RDSubreportObject>;

std::span<const std::unique_ptr<RDPromptingVarLinkItem>> linksOf(const RDSubreportObject& object) {
    if (!object.links()) return {};
    return object.links()->links();
}

RDPromptingVarLinkItem& linkAt(const RDSubreportObject& object, LONG position) {
    const auto links = linksOf(object);
    return *links[placeOf(position, links.size())];
}

class SubreportLinkPlace : public OfSubreport {
public:
    SubreportLinkPlace(const OfSubreport& object, RDPromptingVarLinkItem* link)
        : OfSubreport(object), link_(link) {}

    // Null once the link is deleted, so that every member returns E_POINTER.
    RDSubreportObject* subject() const { return link_ ? OfSubreport::subject() : nullptr; }
    const RDPromptingVarLinkItem& link() const { return existing(link_.get()); }

private:
    ObservedPtr<RDPromptingVarLinkItem> link_;
};

struct SubreportLinkMembers {
    static RDSubreportObject& Parent(RDSubreportObject& object) { return object; }
    static RDFieldDefinition& MainReportField(SubreportLinkPlace& place) {
        return existing(place.link().mainField(), E_INVALIDARG);
    }
    static RDFieldDefinition& SubreportField(SubreportLinkPlace& place) {
        return existing(place.link().subreportField(), E_INVALIDARG);
    }
};
using CMSubreportLink = Wrapper<SubreportLinkPlace, ISubreportLinkFace, SubreportLinkMembers>;

RDPromptingVarFieldDefinition& createLinkParameter(RDFieldManager& fields,
                                                   const RDFieldDefinition& mainField) {
    constexpr int maxSuffixes = 98;
    const CString base = u"Pm-" + mainField.getName();
    ParameterSettings settings;
    settings.name = base;
    for (int number = 1; fields.findParameterFieldByName(settings.name); ++number) {
        require(number <= maxSuffixes, E_OUTOFMEMORY);
        settings.name = base + u"??" + twoDigits(number);
    }
    settings.valueType = isNumericType(mainField.valueType()) ? ValueType::number : mainField.valueType();
    settings.madeForLink = 1;
    RDPromptingVarFieldDefinition* parameter = nullptr;
    fields.createParameterField(settings, parameter).ignore();
    return existing(parameter, E_OUTOFMEMORY);
}

struct SubreportLinksMembers : CollectionMembers {
    static RDSubreportObject& Parent(RDSubreportObject& object) { return object; }
    static std::size_t Count(RDSubreportObject& object) { return linksOf(object).size(); }
    static auto Item(RDSubreportObject& object, LONG position) {
        return makeObject<CMSubreportLink>(SubreportLinkPlace(object, &linkAt(object, position)));
    }

    static auto Add(RDSubreportObject& object, Argument givenMainField, Argument givenField) {
        constexpr auto alreadyLinked = static_cast<HRESULT>(0x800700B7);
        requireDesign(sectionOf(object));
        RDReportDefinition& report = reportOf(object);
        RDReportDefinition& subreport = existing(subreportOf(object).reportDefinition());
        const OfSubreport parent(object);
        // Keeps the fields in use until the link exists, because a notified host may delete unused fields.
        const FieldReference mainField(requireField(report, givenMainField).get());
        const FieldReference field(requireField(subreport, givenField).get());
        require(mainField && field);
        require(!isBlobOrGraphicType(mainField->valueType()) && !isBlobOrGraphicType(field->valueType()));
        auto* parameter = objectCast<RDPromptingVarFieldDefinition>(field.get());
        for (const auto& link : linksOf(existing(parent.subject()))) {
            require(
                link->mainField() != mainField.get() && (!parameter || link->parameterField() != parameter),
                alreadyLinked,
                u"A field of the report can have only one link to a subreport, and so can a parameter of the "
                u"subreport.");
        }

        dropPages(*report.document());
        RDFieldDefinition* const compared = parameter ? nullptr : field.get();
        if (compared) {
            parameter = &createLinkParameter(*subreport.getFieldManager(), *mainField.get());
            // Ignores an error in the subreport's selection, because the next run reports it.
            addLinkSelection(subreport, *compared, *parameter).ignore();
            subreport.document()->noteUnsavedChange();
        }
        const WORD number = parameter->parameterNumber();
        report.subreports().setLink(*parameter, mainField.get(), compared, object, -1);
        // A notified host may have deleted the link again, or the whole subreport.
        const RDSubreportObject* const present = parent.subject();
        return makeObject<CMSubreportLink>(
            SubreportLinkPlace(parent, present ? present->links()->findLink(number) : nullptr));
    }

    static void Delete(RDSubreportObject& object, LONG position) {
        requireDesign(sectionOf(object));
        RDReportDocument& subreport = subreportOf(object);
        RDReportDocument& document = documentOf(object);
        const RDPromptingVarLinkItem& link = linkAt(object, position);
        dropPages(document);
        // Discards the subreport's records, which were selected by the link's values.
        subreport.discardAllSavedData();
        // Keeps the fields in use until the link is deleted, because hosts are notified when a field is no
        // longer used.
        FieldReference parameter(link.parameterField());
        const FieldReference compared(link.subreportField());
        const FieldReference mainField(link.mainField());
        const bool madeParameter = parameter && link.parameterField()->options().madeForLink != 0;
        object.links()->removeLink(link);

        RDReportDefinition& inner = existing(subreport.reportDefinition());
        const CountedPtr<RDReportDocument> held(&subreport);
        if (madeParameter && compared) removeLinkSelection(inner, *compared.get(), *parameter.get());
        const ObservedPtr<RDFieldDefinition> made(madeParameter ? parameter.get() : nullptr);
        parameter.set(nullptr);
        // Keeps the link's parameter if the subreport uses it for something else, too.
        if (made && made->useCount() == 0) inner.getFieldManager()->deleteField(*made.get());
        // Marks the database's own parameters as used again, because the database needs their values even
        // without the link.
        inner.getFieldManager()->refreshParameters(false).ignore();
        markChanged(subreport);
    }
};
using CMSubreportLinks = Collection<OfSubreport, ISubreportLinksFace, SubreportLinksMembers>;

}  // namespace

CountedPtr<CZCollection> createSubreportLinks(RDSubreportObject& object) {
    return makeObject<CMSubreportLinks>(object);
}

}  // namespace varnock
