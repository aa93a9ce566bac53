// Makes specified groups for older reports that group by a level of a cube. A specified group has a name and
// a formula that selects its records; each selected member of the level gets one.
#include "foundation/text/quoted_text.h"
#include "model/areas/area_pair.h"
#include "model/olap/member_names.h"
#include "model/olap/olap_errors.h"
#include "model/olap/olap_grid_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

RDValueRange rangeOfMember(const CString& name, const RDFieldDefinition& field, const CString& uniqueName) {
    return {name, field.getFormulaForm() + u" = " + CZQuotedText().quote(uniqueName)};
}

RDValueRangeList specifiedGroupsOf(const RDGroupAreaPair& group) {
    const RDValueRangeList* groups = group.groupOptions().specifiedGroups();
    return groups ? *groups : RDValueRangeList();
}

void specifyGroups(RDGroupAreaPair& group, const RDValueRangeList& groups) {
    RDGroupOptions options = group.groupOptions();
    options.setSpecifiedGroups(&groups);
    group.setGroupOptions(options);
}

}  // namespace

ErrorNumber RDOlapGridObject::initGroups() {
    if (ErrorNumber error = RDGridObject::initGroups(); error || !hasPendingSelections() || !cube_)
        return error;
    const bool inBrackets = cube_->source().serverType.findNoCase(u"OLE DB for OLAP") >= 0;
    for (RDGroupAreaPair* group : getReportDefinition()->groups()) {
        const RDFieldDefinition* field = group->groupOptions().conditionField();
        for (const RDOlapGridQualifyDimCondition& condition : conditions_) {
            const CString dimension = condition.dimensionName();
            const std::optional<LONG> level = olapLevelOfField(field, dimension);
            if (!level || !condition.selection || std::ranges::count(condition.getFields(), field) == 0)
                continue;
            RDValueRangeList groups = specifiedGroupsOf(*group);
            groups.ranges.clear();
            for (const auto& member : condition.selection->members) {
                if (!olapPathHasLevel(member.path, *level)) continue;
                const CString name = olapPathToUniqueName(member.path, inBrackets);
                groups.ranges.push_back(
                    rangeOfMember(member.path, *field,
                                  inBrackets ? u"[" + dimension + u"]." + olapNormalizeMemberName(name)
                                             : dimension + name));
            }
            specifyGroups(*group, groups);
            break;
        }
    }
    return errors::none;
}

// Adds specified groups that select members by their unique names in the open cube, because the names that
// `initGroups` derives from the older file may differ. Each has the name of the group that it supplements.
// Only the first grid that is prepared does this, for all grids of the report.
ErrorNumber RDOlapGridObject::convertSpecifiedGroups() {
    const RDReportDefinition& report = *getReportDefinition();
    const auto isPending = [](RDGridObject* grid) {
        return !asOlapGrid(grid) || asOlapGrid(grid)->hasPendingSelections();
    };
    if (!std::ranges::all_of(report.grids().olapGrids(), isPending)) return errors::none;
    std::vector<std::pair<RDGroupAreaPair*, RDValueRangeList>> converted;
    for (RDGroupAreaPair* group : report.groups()) {
        const RDFieldDefinition* field = group->groupOptions().conditionField();
        for (const RDOlapGridQualifyDimCondition& condition : conditions_) {
            const OlapDimension* dimension = cube_->connection()->findDimension(condition.dimensionName());
            if (!dimension || !olapLevelOfField(field, dimension->name())) continue;
            const RDValueRangeList former = specifiedGroupsOf(*group);
            RDValueRangeList& groups = converted.emplace_back(group, former).second;
            for (const RDValueRange& range : former.ranges) {
                const LONG start = range.formula.find(u'[');
                if (start < 0) continue;
                const CString name = range.formula.mid(start, range.formula.length() - start - 1);
                const std::optional<OlapMemberIndex> member = dimension->findMember(name);
                if (!member)
                    return setError(olapErrors::cubeNotOpened,
                                    setError(olapErrors::notInCube, errors::none, name));
                groups.ranges.push_back(
                    rangeOfMember(range.name, *field, dimension->member(*member).uniqueName));
            }
        }
    }
    for (const auto& [group, groups] : converted) specifyGroups(*group, groups);
    return errors::none;
}

}  // namespace varnock
