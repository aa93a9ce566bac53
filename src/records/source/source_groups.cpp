// Access to the groups of a data source, for pages, viewers and drill-downs.
#include "fields/values/formatted_parts.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/number_text.h"
#include "model/analysis/analysis_object.h"
#include "model/areas/area_pair.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"
#include "rows/parameters/drill_down_parameters.h"
#include "totals/chart_values/value_grid_builder.h"

namespace varnock {

namespace {

GroupPath shiftedGroupPath(const GroupPath& path, const GroupPath& base, LONG direction) {
    std::vector<LONG> numbers(path.numbers().begin(), path.numbers().end());
    for (WORD level = 0; level < std::min(path.count(), base.count()); ++level) {
        numbers[level] = static_cast<LONG>(numbers[level] + std::int64_t{direction} * base[level]);
    }
    return GroupPath(numbers);
}

}  // namespace

// Converts the path of a group in the whole report. A source that reads only one group gives that group and
// its outer groups the number 0, so their numbers are subtracted.
GroupPath DSDataSourceBase::toLocalGroupPath(const GroupPath& path) const {
    return shiftedGroupPath(path, recordHolder().parameters().groupPath(), -1);
}

GroupPath DSDataSourceBase::toReportGroupPath(const GroupPath& path) const {
    return shiftedGroupPath(path, recordHolder().parameters().groupPath(), 1);
}

ErrorNumber DSDataSourceBase::getGroupAt(WORD level, DWORD record, std::optional<TotallerGroup>& group) {
    group.reset();
    DSTotaller* totaller = recordHolder().getTotaller();
    if (!totaller) return errors::none;
    if (ErrorNumber error = totaller->getGroupAt(level, mapRecordNumber(record), group)) return error;
    if (group) group->setRecordOffset(getRecordOffset());
    return errors::none;
}

ErrorNumber DSDataSourceBase::getGroupForPath(const GroupPath& path, std::optional<TotallerGroup>& group) {
    group.reset();
    DSTotaller* totaller = recordHolder().getTotaller();
    if (!totaller) return setError(errors::notSupported);
    if (ErrorNumber error = totaller->getGroupByPath(toLocalGroupPath(path), group)) return error;
    if (group) group->setRecordOffset(getRecordOffset());
    return errors::none;
}

bool DSDataSourceBase::getGroupPath(WORD level, DWORD record, GroupPath& path, CString* name) {
    DSTotaller* totaller = recordHolder().getTotaller();
    if (!totaller || !totaller->groupExists(level, mapRecordNumber(record), &path, name)) return false;
    path = toReportGroupPath(path);
    return true;
}

ErrorNumber DSDataSourceBase::getGroupKeys(const GroupPath& path, std::vector<BYTE>& keys) {
    keys.clear();
    std::optional<TotallerGroup> group;
    if (ErrorNumber error = getGroupForPath(path, group)) return error;
    for (; group && group->level() > 0; group = group->getParent()) {
        if (ErrorNumber error = group->appendKey(keys)) return error;
    }
    return errors::none;
}

CString DSDataSourceBase::getGroupPathText(const GroupPath& path) {
    CString text;
    for (WORD level = 1; level <= path.count(); ++level) {
        CString value;
        std::optional<TotallerGroup> group;
        if (getGroupForPath(GroupPath(path.numbers().first(level)), group) || !group ||
            group->getGroupName(value)) {
            formatLong(value, path[static_cast<WORD>(level - 1)]);
        }
        text += getGroupPathPart(level, value);
    }
    return text;
}

CString DSDataSourceBase::getGroupPathPart(WORD level, TextView name) {
    const RDGroupAreaPair* pair = reportContext().getGroupState(level - 1u);
    const RDFieldDefinition* field = pair ? pair->groupOptions().conditionField() : nullptr;
    CString part;
    assignJoined(part, {u"/", field ? field->getName() : CString(u"ChildIndex"), u"[", name, u"]"});
    return part;
}

ErrorNumber DSDataSourceBase::exportSummaryValues(TslvStream& stream, GroupTreeRequest request) {
    DSTotaller* totaller = recordHolder().getTotaller();
    if (!totaller) return errors::none;
    GroupPath openPath;
    if (request.openPath) {
        openPath = toLocalGroupPath(*request.openPath);
        request.openPath = &openPath;
    }
    request.hasData = totaller->recordCount() > 0;
    request.hasFurtherRanges = !reportContext().includesDetails();
    DSDataSource& holder = recordHolder();
    if (!holder.plan().groupSelection.empty()) {
        request.showsGroup = [&holder](const TotallerGroup& group, bool& isShown) {
            const CountedPtr<DSRecordValueCache> record(new DSRecordValueCache);
            const DWORD first = group.firstRecord();
            const ErrorNumber error = holder.fetchRecord(
                {.record = first, .applyGroupSelection = true, .bound = first + group.recordCount() - 1},
                *record, nullptr);
            isShown = !record->isAtEnd();
            return error;
        };
    }
    request.adjustPath = [this](GroupPath& path) { path = toReportGroupPath(path); };
    const ErrorNumber error = totaller->writeGroupTree(stream, request);
    return error ? setError(sourceErrors::groupTree, error) : errors::none;
}

// --- Parameters of drill-downs

ErrorNumber DSDataSourceBase::describeGroup(const std::optional<TotallerGroup>& group,
                                            std::unique_ptr<DSDrillDownParameters>& parameters) const {
    parameters.reset();
    if (!group) return errors::none;
    if (ErrorNumber error = group->makeDrillDown(parameters)) return error;
    if (parameters) parameters->groupPath = toReportGroupPath(parameters->groupPath);
    return errors::none;
}

ErrorNumber DSDataSourceBase::getDrillDownParametersForPath(
    const GroupPath& path, std::unique_ptr<DSDrillDownParameters>& parameters) {
    std::optional<TotallerGroup> group;
    if (ErrorNumber error = getGroupForPath(path, group)) return setError(sourceErrors::findingGroup, error);
    return describeGroup(group, parameters);
}

ErrorNumber DSDataSourceBase::getDrillDownParametersForChild(
    RDAnalysisObject& object, DWORD record, DWORD childIndex, std::optional<DWORD> row,
    std::unique_ptr<DSDrillDownParameters>& parameters) {
    parameters.reset();
    std::optional<TotallerGroup> group;
    if (ErrorNumber error = getGroupAt(object.getValueGridDefinition()->groupLevel(), record, group))
        return setError(sourceErrors::findingGroup, error);
    if (!group) return errors::none;
    std::optional<TotallerGroup> child;
    if (!row) {
        child = group->getChild(childIndex);
    } else if (ErrorNumber error = findGroupOfCell(object, *group, *row, childIndex, child)) {
        return setError(sourceErrors::findingGroup, error);
    }
    return child ? describeGroup(child, parameters) : setError(sourceErrors::findingGroup);
}

}  // namespace varnock
