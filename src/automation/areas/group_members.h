// The members of an area that only the header and the footer of a group have.
#pragma once

#include "automation/areas/area_enumerations_interfaces.h"
#include "automation/frame/arguments.h"
#include "automation/frame/changes.h"
#include "automation/frame/parents.h"
#include "model/groups/group_options.h"

namespace varnock {

class ISummaryFieldDefinition;

// Return the group of the area, and refuse areas that have none. `groupToChange` refuses while a job runs,
// too.
RDGroupAreaPair& groupOf(const RDArea& area);
RDGroupAreaPair& groupToChange(const RDArea& area);

// The number and the summary for top or bottom groups, if a host sets them before the order.
struct LimitToCome {
    LONG count = 0;
    FieldReference summary{FieldClaim::observe};
};

// The base class of an area's proxy. For both areas of a group, the header's proxy stores `limitToCome`.
class AreaState : public CZProxy {
public:
    using CZProxy::CZProxy;

    LimitToCome limitToCome;
};

template <class Value>
struct GroupSetting {
    Value operator()(RDArea& area) const { return groupOf(area).*setting; }
    void operator()(RDArea& area, Value value) const {
        RDGroupAreaPair& group = groupToChange(area);
        soundLength(value);
        if (std::exchange(group.*setting, value) != value) announce(documentOf(area), ReportChange::areas);
    }

    Value RDGroupAreaPair::*setting;
};

struct GroupMembers {
    static LONG GroupNumber(RDArea& area) { return groupOf(area).getLevel(); }
    static constexpr GroupSetting RepeatGroupHeader{&RDGroupAreaPair::repeatGroupHeader};
    static constexpr GroupSetting KeepGroupTogether{&RDGroupAreaPair::keepGroupTogether};
    static constexpr GroupSetting GroupIndent{&RDGroupAreaPair::groupIndent};

    static QVSortDirection SortDirection(RDArea& area);
    static void SortDirection(RDArea& area, host::QVSortDirection direction);
    static host::QVGroupCondition GroupCondition(RDArea& area);
    static void GroupCondition(RDArea& area, host::QVGroupCondition condition);
    static RDFieldDefinition* GroupConditionField(RDArea& area);
    static void GroupConditionField(RDArea& area, IDispatch* field);
    static Variant SpecifiedGroups(RDArea& area);
    static void SpecifiedGroups(RDArea& area, VARIANT& groups);

    // --- Groups sorted by a summary. Setters return S_FALSE if the groups are then sorted by it.
    static host::QVTopBottomNGroupSortOrder TopOrBottomNGroupSortOrder(RDArea& area);
    static HRESULT TopOrBottomNGroupSortOrder(RDArea& area, host::QVTopBottomNGroupSortOrder order);
    static LONG NumberOfTopOrBottomNGroups(RDArea& area);
    static HRESULT NumberOfTopOrBottomNGroups(RDArea& area, std::int16_t count);
    static bool DiscardOtherGroups(RDArea& area);
    static HRESULT DiscardOtherGroups(RDArea& area, bool discard);
    static RDFieldDefinition* TopOrBottomNSortField(RDArea& area);
    static HRESULT TopOrBottomNSortField(RDArea& area, ISummaryFieldDefinition* summary);

    // --- Hierarchies of groups.
    static bool EnableHierarchicalGroupSorting(RDArea& area);
    static void EnableHierarchicalGroupSorting(RDArea& area, bool on);
    static RDFieldDefinition& InstanceIDField(RDArea& area);
    static void SetInstanceIDField(RDArea& area, Argument field);
    static RDFieldDefinition& ParentIDField(RDArea& area);
    static void SetParentIDField(RDArea& area, Argument field);
};

}  // namespace varnock
