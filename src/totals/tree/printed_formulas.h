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
    // Adds a formula and the formulas that it uses. Ignores null and fields that aren't formulas evaluated
    // while printing.
    void addField(RDFieldDefinition* field);
    void addGroup(const RDGroupOptions& options);
    void addSummaries(const DSSummaryInfoList& summaries);

    // Returns each formula once, after the formulas that it uses.
    std::span<RDFormulaFieldDefinition* const> inOrder() const noexcept { return formulas_; }

private:
    std::vector<RDFormulaFieldDefinition*> formulas_;
    std::unordered_set<const RDFieldDefinition*> met_;
};

}  // namespace varnock
