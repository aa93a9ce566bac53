#include "model/analysis/group_value_grid.h"

#include "fields/definitions/summary_field.h"
#include "fields/manager/stored_references.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDGroupValueGridDefinition, RDStandardValueGridDefinition)

RDGroupValueGridDefinition::~RDGroupValueGridDefinition() {
    isFollowing_ = true;
    removeAllSummaryFields();
    removeAllGroupOptions();
}

// --- Groups

void RDGroupValueGridDefinition::forgetOwner(WORD index) {
    if (owners_[index]) owners_[index]->removeDependant(this);
    owners_[index] = nullptr;
}

void RDGroupValueGridDefinition::setGroupOptions(WORD index, const RDGroupOptions& options) {
    if (index >= conditions_.size()) return;
    auto copy = std::make_unique<RDGroupOptions>(options);
    forgetOwner(index);
    owners_[index] = copy->ownerGroup();
    if (owners_[index]) owners_[index]->addDependant(this);
    conditions_[index] = std::move(copy);
}

void RDGroupValueGridDefinition::addGroupOptions(const RDGroupOptions& options) {
    // Removes the group that is shown by default until groups are chosen.
    if (wantedGroups_ == 0) removeAllGroupOptions();
    // Extends `owners_` first, so that it has an element for each condition even if memory runs out.
    owners_.emplace_back();
    conditions_.emplace_back();
    setGroupOptions(getConditionCount() - 1, options);
    wantedGroups_ = getConditionCount();
}

void RDGroupValueGridDefinition::removeGroupOptions(WORD index) {
    if (index >= conditions_.size()) return;
    forgetOwner(index);
    owners_.erase(owners_.begin() + index);
    RDStandardValueGridDefinition::removeGroupOptions(index);
    wantedGroups_ = getConditionCount();
}

// --- Following the report

void RDGroupValueGridDefinition::attachAreaPair(const RDAreaPair* pair) {
    RDStandardValueGridDefinition::attachAreaPair(pair);
    if (pair) return followReport(nullptr);
    removeAllGroupOptions();
    removeAllSummaryFields();
}

void RDGroupValueGridDefinition::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 == hint::deleted) followReport(sender);
    if (hint1 == hint::groupOptionsChanged) followReport(nullptr);
}

void RDGroupValueGridDefinition::followReport(const CZObject* endingGroup) {
    // Prevents recursion: summaries released below notify this object of their deletion, which calls this
    // function again.
    if (std::exchange(isFollowing_, true)) return;
    const RDReportDocument* document = report().document();
    if ((document && document->isClosing()) || (endingGroup && report().isChangingStructure())) {
        removeAllSummaryFields();
        removeAllGroupOptions();
    } else if (!isPending_) {
        takeGroups(endingGroup);
        for (WORD i = getSummaryFieldCount(); i > 0; --i) rebuildSummaryField(i - 1, endingGroup);
    }
    isFollowing_ = false;
}

void RDGroupValueGridDefinition::takeGroups(const CZObject* endingGroup) {
    const DWORD wanted = wantedGroups_;
    // Shows the outermost group until groups are chosen.
    const DWORD shown = std::max<DWORD>(wanted, 1);
    removeAllGroupOptions();
    std::vector<RDGroupAreaPair*> groups = report().groups();
    std::erase(groups, endingGroup);
    for (std::size_t i = groupLevel_; i < groups.size() && getConditionCount() < shown; ++i) {
        addGroupOptions(groups[i]->groupOptions());
    }
    wantedGroups_ = wanted;
}

// Returns the area pair of the innermost group shown or, if none is shown, of the chart's section.
ReportAreaPair* RDGroupValueGridDefinition::pairOfSummaries(const CZObject* endingGroup) const {
    if (!conditions_.empty()) return conditions_.back()->ownerGroup();
    RDGroupAreaPair* around =
        groupLevel_ > 0 ? report().getGroupAreaPair(static_cast<WORD>(groupLevel_ - 1)) : nullptr;
    if (around && around != endingGroup) return around;
    return report().getReportAreaPair();
}

void RDGroupValueGridDefinition::rebuildSummaryField(WORD index, const CZObject* endingGroup) {
    const auto* old = objectCast<RDSummaryFieldDefinition>(getSummaryField(index));
    if (!old) return;
    SummarySettings settings = old->settings();
    settings.areaPair = pairOfSummaries(endingGroup);
    if (settings.whole == endingGroup) settings.whole = nullptr;
    // Keeps a summary that still fits, because hosts may refer to it.
    if (settings.areaPair == old->areaPair()) return;
    // A percentage of the summary's own group (`whole`) would always be 100%. Until the chart shows another
    // group, the total of the next outer group counts as 100% instead.
    settings.isOfGroupAround = settings.whole && settings.whole == settings.areaPair;
    RDFieldDefinition* summary = nullptr;
    if (settings.field && !report().getFieldManager()->getOrCreateSummaryField(settings, summary)) {
        setSummaryField(index, *summary);
    } else {
        removeSummaryField(index);
    }
}

// --- Records

void RDGroupValueGridDefinition::fields(RecordFields& record) {
    record.record({.tag = firstTag, .width = LengthWidth::four}, [this](RecordFields& inner) {
        std::vector<StoredFieldReference> summaries;
        for (WORD i = 0; i < getSummaryFieldCount(); ++i) summaries.emplace_back(getSummaryField(i));
        inner.int16(groupLevel_);
        inner.list32(summaries, [&](StoredFieldReference& summary) { summary.fields(inner); });
        inner.int32(wantedGroups_);
        inner.check(summaries.size() <= 0xFFFF);
        if (!inner.loading() || inner.error()) return;
        isPending_ = true;
        for (const StoredFieldReference& stored : summaries) {
            RDFieldDefinition* summary = nullptr;
            if (ErrorNumber error = stored.resolve(*report().getFieldManager(), summary))
                return inner.fail(error);
            addSummaryField(summary);
        }
    });
    record.mark(firstTag + 1);
}

ErrorNumber RDGroupValueGridDefinition::finishReading() {
    if (std::exchange(isPending_, false)) followReport(nullptr);
    return errors::none;
}

}  // namespace varnock
