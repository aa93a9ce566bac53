// The summaries of a report context.
#include <algorithm>

#include "fields/definitions/summary_field.h"
#include "fields/manager/saved_data_fields.h"
#include "model/report/report_definition.h"
#include "rows/context/report_context.h"

namespace varnock {

// The manager's functions take the opposite flag, true to leave added summaries out, so
// `withAdded` is negated. Both calls must get the same flag, or the count wouldn't fit the
// indexes. Null entries are skipped, so a position in the result can differ from the manager's
// index.
DSReportContext::Summaries DSReportContext::collectSummaries(bool withAdded) const {
    Summaries summaries;
    for (LONG index = 0; index < fields_->getSummaryCountWithExtras(!withAdded); ++index) {
        RDFieldDefinition* field = fields_->getSummaryOrExtra(index, !withAdded);
        if (field) summaries.push_back(static_cast<RDSummaryFieldDefinition*>(field));
    }
    return summaries;
}

// The details have no summaries of their own, so their level is mapped to the one before. With two
// groups, level 3 becomes 2; without groups, level 1 becomes 0, the whole report.
DSReportContext::Summaries DSReportContext::collectGroupSummaries(WORD level, bool withAdded) const {
    const LONG wanted = level == getDetailsLevel() ? level - 1 : level;
    Summaries summaries = collectSummaries(withAdded);
    std::erase_if(summaries, [&](const RDSummaryFieldDefinition* summary) {
        return !summary->areaPair() || summary->useCount() == 0 || summary->getGroupLevel() != wanted;
    });
    return summaries;
}

// Compares only the computation, not the level, so a summary of an outer group matches one of the
// last level that computes the same.
LONG DSReportContext::findSummaryIndex(const RDSummaryFieldDefinition& summary, const Summaries& list) {
    const auto found = std::ranges::find_if(list, [&](const RDSummaryFieldDefinition* other) {
        return other->areaPair() && other->computation() == summary.computation();
    });
    return found == list.end() ? -1 : static_cast<LONG>(found - list.begin());
}

DSReportContext::Summaries DSReportContext::findMissingLevelSummaries(bool withAdded) const {
    Summaries missing;
    if (includesDetails_) return missing;
    const Summaries present = collectGroupSummaries(lastLevel_, withAdded);
    for (RDSummaryFieldDefinition* summary : collectSummaries(false)) {
        // With `rangeStart_` 1 and `lastLevel_` 3, summaries of levels 1 and 2 are examined, but
        // not those of level 0.
        if (!summary->areaPair() || summary->getGroupLevel() == lastLevel_ ||
            summary->getGroupLevel() < rangeStart_)
            continue;
        // The second search keeps out duplicates: if levels 1 and 2 both need the same
        // computation, one summary on the last level serves both.
        if (findSummaryIndex(*summary, present) < 0 && findSummaryIndex(*summary, missing) < 0)
            missing.push_back(summary);
    }
    return missing;
}

bool DSReportContext::hasMissingLevelSummaries() const {
    return !findMissingLevelSummaries(true).empty();
}

void DSReportContext::rebuildLevelSummaries() {
    RDAreaPair* const pair = report_.getAreaPairForLevel(lastLevel_);
    // Leaves out the summaries added earlier. Otherwise they would count as present, and the list
    // couldn't be compared with `addedSummaries_`.
    const Summaries needed = findMissingLevelSummaries(false);
    const auto isAdded = [pair](const auto& added, const RDSummaryFieldDefinition* model) {
        return added->areaPair() == pair && added->computation() == model->computation();
    };
    // Keeps summaries that are still right, because existing record layouts refer to them.
    if (std::ranges::equal(addedSummaries_, needed, isAdded)) return;
    // Must come before `clear`, which deletes the summaries that `fields_` still refers to.
    fields_->releaseExtraFields();
    addedSummaries_.clear();
    for (const RDSummaryFieldDefinition* model : needed) {
        const SummarySettings settings{.areaPair = pair,
                                       .field = model->getSummarizedField(),
                                       .operation = model->operation(),
                                       .secondField = model->getSecondaryField(),
                                       .operationParameter = model->operationParameter()};
        // The context owns the summary and deletes it, because `fields_` doesn't delete unused fields.
        auto summary = std::make_unique<RDSummaryFieldDefinition>(fields_.get(), settings);
        // The summary stays at the same address when the vector grows, because the vector holds
        // only pointers to summaries.
        fields_->addExtraField(*addedSummaries_.emplace_back(std::move(summary)));
    }
}

}  // namespace varnock
