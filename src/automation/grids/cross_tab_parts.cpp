#include "automation/grids/cross_tab_parts.h"

#include "automation/areas/group_conditions.h"
#include "automation/fields/summary_request.h"
#include "automation/frame/explained_refusal.h"
#include "automation/grids/cross_tabs_faces.h"
#include "automation/objects/report_object_proxy.h"
#include "fields/definitions/summary_field.h"
#include "model/grids/cross_tab_object.h"
#include "model/groups/group_options.h"

namespace varnock {

namespace {

using OfCrossTab = OfModel<RDCrossTabObject>;

struct CrossTabAxis : OfCrossTab {
    // Refuses positions that don't exist. A position, from 1, is also the index of the group's entry, because
    // entry 0 is the grand total.
    WORD checked(LONG position) const {
        return static_cast<WORD>(placeOf(position, existing(subject()).getGroupCount(axis)) + 1);
    }
    RDCrossTabGroup& group(LONG position) const {
        return existing(existing(subject()).getCrossTabGroup(axis, checked(position) - 1));
    }

    GridAxis axis;
};

class CrossTabGroupPlace : public OfCrossTab {
public:
    CrossTabGroupPlace(const OfCrossTab& crossTab, RDCrossTabGroup* group)
        : OfCrossTab(crossTab), group_(group) {}

    // Null once the group is deleted, so that every member returns E_POINTER.
    RDCrossTabObject* subject() const { return group_ ? OfCrossTab::subject() : nullptr; }
    RDCrossTabGroup& group() const { return existing(group_.get()); }
    const RDGroupOptions& options() const { return group().groupOptions(); }
    void admit() const { requireDesign(sectionOf(*subject())); }

    // Changes the options without the notification that `changeOptions` sends. Returns false if a host has
    // deleted the cross-tab meanwhile.
    bool changeOptionsQuietly(const std::function<void(RDGroupOptions&)>& change) const {
        admit();
        RDGroupOptions changed(options());
        change(changed);
        const RDValueRangeList* const named = changed.specifiedGroups();
        const bool hasOtherNames =
            named && !(options().specifiedGroups() && named->isEqual(*options().specifiedGroups()));
        const bool hasOtherLabels = changed.conditionField() != options().conditionField() ||
                                    changed.condition() != options().condition() || hasOtherNames;
        return reshapeCrossTab(existing(subject()), [&] {
            group().setGroupOptions(changed);
            if (hasOtherLabels) existing(subject()).makeRoomForLabels(group());
        });
    }
    void changeOptions(const std::function<void(RDGroupOptions&)>& change) const {
        if (changeOptionsQuietly(change) && subject()) announceCrossTab(*subject());
    }

private:
    ObservedPtr<RDCrossTabGroup> group_;
};

FieldReference fieldForGrid(RDCrossTabObject& crossTab, const Argument& given) {
    FieldReference field = requireField(reportOf(crossTab), given);
    require(field->canBeGroupField(), E_INVALIDARG, rulesForKeys);
    return field;
}

struct GroupSwitch {
    bool operator()(CrossTabGroupPlace& place) const { return place.options().*flag; }
    void operator()(CrossTabGroupPlace& place, bool on) const {
        place.admit();
        if (on != (*this)(place)) place.changeOptions([&](RDGroupOptions& options) { options.*flag = on; });
    }

    bool RDGroupOptions::*flag;
};

struct CrossTabGroupMembers {
    static RDCrossTabObject& Parent(RDCrossTabObject& crossTab) { return crossTab; }

    static RDFieldDefinition* Field(CrossTabGroupPlace& place) { return place.options().conditionField(); }
    static void Field(CrossTabGroupPlace& place, Argument given) {
        place.changeOptions([&](RDGroupOptions& options) {
            setGroupField(options, *fieldForGrid(*place.subject(), given).get());
        });
    }

    // Texts and numbers always form a group for each value: hosts read qvGCDaily, and any condition that they
    // set is ignored.
    static host::QVGroupCondition Condition(CrossTabGroupPlace& place) {
        return isGroupedByValue(place.options()) ? host::qvGCDaily : groupConditionOf(place.options());
    }
    static void Condition(CrossTabGroupPlace& place, host::QVGroupCondition condition) {
        place.changeOptions([&](RDGroupOptions& options) {
            options.setCondition(isGroupedByValue(options)
                                     ? 0
                                     : groupConditionFor(existing(options.conditionField()), condition));
        });
    }

    static QVSortDirection SortDirection(CrossTabGroupPlace& place) {
        return place.options().sortDirection();
    }
    static void SortDirection(CrossTabGroupPlace& place, host::QVSortDirection given) {
        place.admit();
        requireMember(given);
        require(given != host::qvOriginalOrder, E_INVALIDARG, u"A cross-tab has no original order.");
        const auto direction = static_cast<QVSortDirection>(given);
        if (direction == SortDirection(place)) return;
        place.changeOptions([&](RDGroupOptions& options) { options.setSortDirection(direction); });
    }

    static COLORREF BackColor(CrossTabGroupPlace& place) { return place.group().backColor(); }
    static void BackColor(CrossTabGroupPlace& place, COLORREF given) {
        place.admit();
        const COLORREF colour = rgbOrNoneOf(given);
        if (colour == BackColor(place)) return;
        place.group().setBackColor(colour);
        announceCrossTab(*place.subject());
    }

    static constexpr GroupSwitch EnableSuppressSubtotal{&RDGroupOptions::suppressSubtotal};
    static constexpr GroupSwitch EnableSuppressLabel{&RDGroupOptions::suppressLabel};

    static Variant SpecifiedGroups(CrossTabGroupPlace& place) {
        return specifiedGroupsToVariant(place.options());
    }
    static void SpecifiedGroups(CrossTabGroupPlace& place, VARIANT& groups) {
        place.changeOptionsQuietly(
            [&](RDGroupOptions& options) { setSpecifiedGroupsFromVariant(options, groups); });
    }
};
using CMCrossTabGroup = Wrapper<CrossTabGroupPlace, ICrossTabGroupFace, CrossTabGroupMembers>;

struct CrossTabGroupsMembers : CollectionMembers {
    static RDCrossTabObject& Parent(RDCrossTabObject& crossTab) { return crossTab; }
    static WORD Count(CrossTabAxis& groups) { return groups.subject()->getGroupCount(groups.axis); }
    static auto Item(CrossTabAxis& groups, LONG position) {
        return makeObject<CMCrossTabGroup>(CrossTabGroupPlace(groups, &groups.group(position)));
    }

    static auto Add(CrossTabAxis& groups, Argument given) {
        requireDesign(sectionOf(*groups.subject()));
        const FieldReference field = fieldForGrid(*groups.subject(), given);
        RDCrossTabObject& crossTab = existing(groups.subject());
        // Observes the new group, because a notified host may delete it again.
        ObservedPtr<RDCrossTabGroup> added;
        reshapeCrossTab(crossTab, [&] {
            check(crossTab.addGroup(groups.axis, *field.get()));
            added = crossTab.getCrossTabGroup(groups.axis, Count(groups) - 1);
        });
        return makeObject<CMCrossTabGroup>(CrossTabGroupPlace(groups, added.get()));
    }

    static void Delete(CrossTabAxis& groups, LONG position) {
        requireDesign(sectionOf(*groups.subject()));
        groups.checked(position);
        announceCrossTab(*groups.subject());
        // Keeps the field in use until the grid is complete again, because hosts are notified when a field is
        // no longer used.
        const FieldReference field(groups.group(position).groupOptions().conditionField());
        reshapeCrossTab(*groups.subject(),
                        [&] { check(groups.subject()->removeEntry(groups.axis, groups.checked(position))); });
    }
};
using CMCrossTabGroups = Collection<CrossTabAxis, ICrossTabGroupsFace, CrossTabGroupsMembers>;

struct CrossTabSummariesMembers : CollectionMembers {
    static RDCrossTabObject& Parent(RDCrossTabObject& crossTab) { return crossTab; }
    // Returns 0 once the cross-tab is deleted.
    static WORD Count(OfCrossTab* parent) {
        return parent->subject() ? parent->subject()->getSummaryFieldCount() : 0;
    }
    static RDFieldDefinition* Item(RDCrossTabObject& crossTab, LONG position) {
        return crossTab.getSummaryField(
            static_cast<WORD>(placeOf(position, crossTab.getSummaryFieldCount())));
    }

    static void Add(OfCrossTab& parent, Argument given) {
        changeableReportOf(*parent.subject());
        const FieldReference field = requireField(reportOf(*parent.subject()), given);
        const SummarySettings settings = summaryOfRecords(*field.get());
        require(settings.field && settings.field->canBeGroupField(), refusal::invalidFieldName, rulesForKeys);
        RDCrossTabObject& crossTab = existing(parent.subject());
        if (reshapeCrossTab(crossTab, [&] { check(crossTab.addSummary(settings)); }))
            announceCrossTab(crossTab);
    }

    static void Delete(OfCrossTab& parent, LONG position) {
        changeableReportOf(*parent.subject());
        placeOf(position, Count(&parent));
        announceCrossTab(*parent.subject());
        RDCrossTabObject& crossTab = existing(parent.subject());
        // Keeps the summary in use until the grid is complete again, because hosts are notified when a field
        // is no longer used.
        const FieldReference summary(Item(crossTab, position));
        reshapeCrossTab(crossTab, [&] { crossTab.removeSummaryAt(static_cast<WORD>(position - 1)); });
    }
};
using CMObjectSummaryFieldDefinitions =
    Collection<OfCrossTab, IObjectSummaryFieldDefinitionsFace, CrossTabSummariesMembers>;

}  // namespace

CountedPtr<CZCollection> createCrossTabGroups(RDCrossTabObject& crossTab, GridAxis axis) {
    return makeObject<CMCrossTabGroups>(CrossTabAxis{crossTab, axis});
}

CountedPtr<CZCollection> createCrossTabSummaries(RDCrossTabObject& crossTab) {
    return makeObject<CMObjectSummaryFieldDefinitions>(crossTab);
}

}  // namespace varnock
