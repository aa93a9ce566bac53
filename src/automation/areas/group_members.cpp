#include "automation/areas/group_members.h"

#include "automation/areas/group_conditions.h"
#include "automation/fields/summary_fields_interfaces.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "model/groups/sort_field.h"

namespace varnock {

namespace {

constexpr Outcome noHierarchyField = Outcome::message(31438);

const RDGroupOptions& groupOptionsOf(const RDArea& area) {
    return groupOf(area).groupOptions();
}

template <class Change>
void changeGroupOptions(RDArea& area, Change&& change, ReportChange told = ReportChange::areas) {
    RDReportDocument& document = documentOf(area);
    RDGroupAreaPair& group = groupToChange(area);
    {
        RDGroupOptions options(group.groupOptions());
        change(options);
        dropPages(document);
        group.setGroupOptions(options);
    }
    announce(document, told);
}

// The settings that limit or sort the groups by one of their summaries.
struct TopOrBottomN {
    host::QVTopBottomNGroupSortOrder order = host::qvAllGroupsUnsorted;
    LONG count = 0;
    bool discardsOthers = false;
    RDFieldDefinition* summary = nullptr;
};

LimitToCome& limitToComeOf(RDGroupAreaPair& group) {
    return static_cast<AreaState&>(existing(group.headerArea().getProxy(), E_OUTOFMEMORY)).limitToCome;
}

TopOrBottomN readTopOrBottomN(const RDArea& area) {
    RDGroupAreaPair& group = groupOf(area);
    const RDGroupOptions& options = group.groupOptions();
    const RDSortField* const sort = reportOf(area).sortByTotalOf(group);
    TopOrBottomN state{.discardsOthers = options.discardOtherGroups()};
    if (options.hasLimit()) {
        // Checks `sort`, because the total that chose the groups may have been deleted with its column.
        const bool isTop = sort && sort->getSortDirection() == QVSortDirection::descending;
        state.order = options.topN() == 0 || !sort ? host::qvUnknownGroupsSortOrder
                      : isTop                      ? host::qvTopNGroups
                                                   : host::qvBottomNGroups;
        state.count = options.topN();
        if (sort) state.summary = sort->getField();
    } else {
        const LimitToCome& kept = limitToComeOf(group);
        if (sort) state.order = host::qvAllGroupsSorted;
        state.count = kept.count;
        state.summary = kept.summary.get();
    }
    return state;
}

// Sorts the group by `sort` instead of its first sort field. Its other sort fields still decide between equal
// groups. Moves all of them to the end of the list. Without `sort`, removes them all.
void replaceGroupSortField(RDReportDefinition& report, const RDGroupAreaPair& group,
                           std::unique_ptr<RDSortField> sort) {
    KeyFields<RDSortField>& sorts = report.groupSort();
    const RDFieldDefinition* const chosen = sort ? sort->getField() : nullptr;
    WORD position = 0;
    for (auto left = sorts.all().size(); left > 0; --left) {
        const RDFieldDefinition* const old = sorts.at(position)->getField();
        if (!group.isSummedUpBy(old)) {
            ++position;
        } else if (sort || !chosen || old == chosen) {
            sorts.remove(position);
            if (sort) sorts.add(std::move(sort));
        } else {
            sorts.moveToEnd(position);
        }
    }
    if (sort) sorts.add(std::move(sort));
}

HRESULT applyTopOrBottomN(RDArea& area, TopOrBottomN wanted) {
    RDGroupAreaPair& group = groupToChange(area);
    require(wanted.order != host::qvUnknownGroupsSortOrder, E_NOTIMPL);
    requireMember(wanted.order, refusal::invalidSortDirection);
    const bool isLimited = wanted.order == host::qvTopNGroups || wanted.order == host::qvBottomNGroups;
    const bool isSorted = isLimited || (wanted.order == host::qvAllGroupsSorted && wanted.summary);

    std::unique_ptr<RDSortField> sort;
    if (isSorted) {
        std::vector<RDFieldDefinition*> summaries;
        group.collectSummaryFields(summaries, false);
        require(!summaries.empty(), refusal::invalidSummaryField,
                u"Groups are sorted by a summary: add one to the group's header or footer first.");
        // If the host hasn't set a summary, uses the one that already sorts the groups, or else the group's
        // first.
        const RDSortField* const present = reportOf(area).sortByTotalOf(group);
        if (!wanted.summary) wanted.summary = present ? present->getField() : summaries.front();
        const bool descends = isLimited ? wanted.order == host::qvTopNGroups
                                        : group.groupOptions().sortDirection() == QVSortDirection::descending;
        sort = std::make_unique<RDSortField>(
            wanted.summary, descends ? QVSortDirection::descending : QVSortDirection::ascending);
    }
    LimitToCome& kept = limitToComeOf(group);
    kept.count = isLimited ? 0 : wanted.count;
    kept.summary.set(isSorted ? nullptr : wanted.summary);
    const auto count = static_cast<WORD>(isLimited ? std::max(wanted.count, 1) : 0);
    const auto change = [&](RDGroupOptions& options) {
        options.setTopOrBottomN(count, wanted.discardsOthers, 0);
        // Leaves the sort fields alone if all groups are to be sorted, but no summary is set.
        if (isSorted || wanted.order == host::qvAllGroupsUnsorted)
            replaceGroupSortField(reportOf(area), group, std::move(sort));
    };
    changeGroupOptions(area, change, ReportChange::sortFields);
    return isSorted ? S_FALSE : S_OK;
}

template <class Value>
HRESULT changeTopOrBottomN(RDArea& area, Value TopOrBottomN::*part, std::type_identity_t<Value> value) {
    groupToChange(area);
    TopOrBottomN state = readTopOrBottomN(area);
    if (std::exchange(state.*part, value) == value) return S_OK;
    return applyTopOrBottomN(area, state);
}

}  // namespace

RDGroupAreaPair& groupOf(const RDArea& area) {
    constexpr Outcome notGroupArea = Outcome::message(31411);
    return existing(objectCast<RDGroupAreaPair>(area.areaPair()), notGroupArea);
}

RDGroupAreaPair& groupToChange(const RDArea& area) {
    changeableReportOf(area);
    return groupOf(area);
}

QVSortDirection GroupMembers::SortDirection(RDArea& area) {
    return groupOptionsOf(area).sortDirection();
}

void GroupMembers::SortDirection(RDArea& area, host::QVSortDirection given) {
    groupToChange(area);
    requireMember(given, refusal::invalidSortDirection);
    const auto direction = static_cast<QVSortDirection>(given);
    if (direction == SortDirection(area)) return;
    changeGroupOptions(area, [&](RDGroupOptions& options) { options.setSortDirection(direction); });
}

host::QVGroupCondition GroupMembers::GroupCondition(RDArea& area) {
    return groupConditionOf(groupOptionsOf(area));
}

void GroupMembers::GroupCondition(RDArea& area, host::QVGroupCondition condition) {
    changeGroupOptions(area, [&](RDGroupOptions& options) {
        options.setCondition(groupConditionFor(existing(options.conditionField()), condition));
    });
}

RDFieldDefinition* GroupMembers::GroupConditionField(RDArea& area) {
    return groupOptionsOf(area).conditionField();
}

void GroupMembers::GroupConditionField(RDArea& area, IDispatch* given) {
    changeGroupOptions(area, [&](RDGroupOptions& options) {
        const FieldReference field = requireField(reportOf(area), given);
        require(field->canBeGroupField(), E_INVALIDARG, rulesForKeys);
        setGroupField(options, *field.get());
        if (field->valueType() == ValueType::boolean &&
            options.sortDirection() == QVSortDirection::specifiedOrder)
            options.setSortDirection(QVSortDirection::ascending);
    });
}

Variant GroupMembers::SpecifiedGroups(RDArea& area) {
    return specifiedGroupsToVariant(groupToChange(area).groupOptions());
}

void GroupMembers::SpecifiedGroups(RDArea& area, VARIANT& groups) {
    changeGroupOptions(area,
                       [&](RDGroupOptions& options) { setSpecifiedGroupsFromVariant(options, groups); });
}

host::QVTopBottomNGroupSortOrder GroupMembers::TopOrBottomNGroupSortOrder(RDArea& area) {
    return readTopOrBottomN(area).order;
}

HRESULT GroupMembers::TopOrBottomNGroupSortOrder(RDArea& area, host::QVTopBottomNGroupSortOrder order) {
    // Turning off the order clears the number and the summary, too.
    if (order == host::qvAllGroupsUnsorted && order != TopOrBottomNGroupSortOrder(area))
        return applyTopOrBottomN(area, {});
    return changeTopOrBottomN(area, &TopOrBottomN::order, order);
}

LONG GroupMembers::NumberOfTopOrBottomNGroups(RDArea& area) {
    return readTopOrBottomN(area).count;
}

HRESULT GroupMembers::NumberOfTopOrBottomNGroups(RDArea& area, std::int16_t count) {
    return changeTopOrBottomN(area, &TopOrBottomN::count, count);
}

bool GroupMembers::DiscardOtherGroups(RDArea& area) {
    return readTopOrBottomN(area).discardsOthers;
}

HRESULT GroupMembers::DiscardOtherGroups(RDArea& area, bool discard) {
    return changeTopOrBottomN(area, &TopOrBottomN::discardsOthers, discard);
}

RDFieldDefinition* GroupMembers::TopOrBottomNSortField(RDArea& area) {
    return readTopOrBottomN(area).summary;
}

HRESULT GroupMembers::TopOrBottomNSortField(RDArea& area, ISummaryFieldDefinition* given) {
    const RDGroupAreaPair& group = groupOf(area);
    const FieldReference summary = requireField(reportOf(area), given, refusal::invalidSummaryField);
    require(group.isSummedUpBy(summary.get()), refusal::invalidSummaryField,
            u"Groups are sorted by one of their own summaries, not by another group's.");
    return changeTopOrBottomN(area, &TopOrBottomN::summary, summary.get());
}

bool GroupMembers::EnableHierarchicalGroupSorting(RDArea& area) {
    return groupOptionsOf(area).enableHierarchicalGroupSorting;
}

void GroupMembers::EnableHierarchicalGroupSorting(RDArea& area, bool on) {
    if (groupToChange(area).groupOptions().enableHierarchicalGroupSorting == on) return;
    changeGroupOptions(area, [&](RDGroupOptions& options) { options.enableHierarchicalGroupSorting = on; });
}

RDFieldDefinition& GroupMembers::InstanceIDField(RDArea& area) {
    return existing(groupOptionsOf(area).instanceIdField(), noHierarchyField);
}

void GroupMembers::SetInstanceIDField(RDArea& area, Argument given) {
    const RDGroupOptions& present = groupToChange(area).groupOptions();
    const FieldReference field = requireField(reportOf(area), given);
    require(field->getKind() == FieldKind::database, E_INVALIDARG,
            u"The instance ID must be a column of the database. If it has to be computed, add a command that "
            u"returns it.");
    if (field.get() == present.instanceIdField()) return;
    changeGroupOptions(area, [&](RDGroupOptions& options) { options.setInstanceIdField(field.get()); });
}

RDFieldDefinition& GroupMembers::ParentIDField(RDArea& area) {
    return existing(groupOptionsOf(area).parentIdField(), noHierarchyField);
}

void GroupMembers::SetParentIDField(RDArea& area, Argument given) {
    constexpr Outcome instanceFieldFirst = Outcome::message(31436);
    constexpr Outcome fieldsDiffer = Outcome::message(31437);
    const RDGroupOptions& present = groupToChange(area).groupOptions();
    const ValueType type = existing(present.instanceIdField(), instanceFieldFirst).valueType();
    const FieldReference field = requireField(reportOf(area), given);
    require(field->getKind() == FieldKind::database && field->valueType() == type, fieldsDiffer);
    if (field.get() == present.parentIdField()) return;
    changeGroupOptions(area, [&](RDGroupOptions& options) { options.setParentIdField(field.get()); });
}

}  // namespace varnock
