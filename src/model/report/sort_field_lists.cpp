// By which fields the records and the groups of a report are sorted, and its saved data is split.
#include "fields/definitions/summary_field.h"
#include "model/groups/sort_field.h"
#include "model/report/bursting_field.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

template <class Field>
Field* at(const std::vector<std::unique_ptr<Field>>& fields, WORD index) {
    return index < fields.size() ? fields[index].get() : nullptr;
}

// The level of the group that the field's totals order.
LONG groupLevelOf(const RDSortField& field) {
    const auto* summary = objectCast<RDSummaryFieldDefinition>(field.getField());
    return summary ? summary->getGroupLevel() : -1;
}

}  // namespace

RDSortField* RDReportDefinition::getRecordSortField(WORD index) const {
    return at(recordSortFields_, index);
}
RDSortField* RDReportDefinition::getGroupSortField(WORD index) const {
    return at(groupSortFields_, index);
}
RDBurstingField* RDReportDefinition::getBurstingField(WORD index) const {
    return at(burstingFields_, index);
}

bool RDReportDefinition::setSortField(SortFields& fields, WORD index, std::unique_ptr<RDSortField>&& field) {
    if (!field || index > fields.size()) return false;
    field->addDependant(this);
    if (index == fields.size()) {
        fields.push_back(std::move(field));
    } else {
        fields[index] = std::move(field);
    }
    setModified();
    return true;
}

bool RDReportDefinition::setRecordSortField(WORD index, std::unique_ptr<RDSortField>&& field) {
    return setSortField(recordSortFields_, index, std::move(field));
}
bool RDReportDefinition::setGroupSortField(WORD index, std::unique_ptr<RDSortField>&& field) {
    return setSortField(groupSortFields_, index, std::move(field));
}

bool RDReportDefinition::removeSortField(SortFields& fields, WORD index) {
    if (index >= fields.size()) return false;
    fields.erase(fields.begin() + index);
    setModified();
    return true;
}

bool RDReportDefinition::removeRecordSortField(WORD index) {
    return removeSortField(recordSortFields_, index);
}

bool RDReportDefinition::removeGroupSortField(WORD index, bool fixGroups) {
    const RDSortField* field = getGroupSortField(index);
    const LONG level = field && fixGroups ? groupLevelOf(*field) : -1;
    if (level > 0) {
        const auto sameGroup = std::ranges::count_if(
            groupSortFields_, [&](const auto& other) { return groupLevelOf(*other) == level; });
        RDGroupAreaPair* group = getGroupAreaPair(level - 1);
        if (group && sameGroup == 1) {
            RDGroupOptions options(group->groupOptions());
            options.setTopOrBottomN(0, false, 0);
            group->setGroupOptions(options);
        }
    }
    return removeSortField(groupSortFields_, index);
}

void RDReportDefinition::setGroupSortFields(const std::vector<RDSortField*>& fields) {
    SortFields copies;
    for (const RDSortField* field : fields) {
        copies.push_back(std::make_unique<RDSortField>(*field));
        copies.back()->addDependant(this);
    }
    groupSortFields_ = std::move(copies);
    setModified();
}

void RDReportDefinition::addBurstingField(std::unique_ptr<RDBurstingField> field) {
    field->addDependant(this);
    burstingFields_.push_back(std::move(field));
    setModified();
}

}  // namespace varnock
