// The formulas that must be evaluated for each record of a grid, because their values are known only while
// printing.
#pragma once

#include <span>
#include <unordered_set>
#include <vector>

namespace varnock {

class DSSummaryInfoList;
class RDFieldDefinition;
class RDFormulaFieldDefinition;
class RDGroupOptions;

class PrintedFormulas {
public:
    // With the formulas that it uses; nothing for other fields and for a null pointer.
    void addField(RDFieldDefinition* field);
    void addGroup(const RDGroupOptions& options);
    void addSummaries(const DSSummaryInfoList& summaries);

    // Each once, after those that it uses.
    std::span<RDFormulaFieldDefinition* const> inOrder() const noexcept { return formulas_; }

private:
    std::vector<RDFormulaFieldDefinition*> formulas_;
    std::unordered_set<const RDFieldDefinition*> met_;
};

}  // namespace varnock
