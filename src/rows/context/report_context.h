// The report context: the areas, objects and fields in a range of a report's levels, and the streams of its
// saved data. Level 0 is the whole report, 1 to n are its groups, n + 1 the details.
#pragma once

#include <memory>
#include <vector>

#include "foundation/objects/object_root.h"
#include "platform/base/counted.h"
#include "rows/values/field_values.h"

namespace varnock {

class DSFieldManagerInterface;
class RDAreaPair;
class RDFieldDefinition;
class RDFormulaFieldDefinition;
class RDGridObject;
class RDGroupAreaPair;
class RDReportDefinition;
class RDReportDocument;
class RDReportObject;
class RDSection;
class RDSortField;
class RDSubreportObject;
class RDSummaryFieldDefinition;
class SubStorageCache;
class TempStreamCache;
enum class AreaPairKind : LONG;

// The parts of a report in a range of its levels. The lists are valid until the report changes; then
// `prepare` must be called again. The report must outlive the context.
class DSReportContext final : public Counted<DSReportContext> {
public:
    explicit DSReportContext(RDReportDefinition& report);
    DSReportContext(const DSReportContext&) = delete;
    DSReportContext& operator=(const DSReportContext&) = delete;
    ~DSReportContext();

    void prepare(WORD firstLevel, WORD lastLevel, bool includesDetails, bool includePageAreaPair);
    void reset();

    // --- The report. Use `report()` for everything that has no function here.
    RDReportDefinition& report() const noexcept { return report_; }
    RDReportDocument* getDocument() const noexcept;
    TextOrder getStringCompare() const;
    NullConversion getNullConversion() const noexcept;
    // These return the report's current formulas; null if it has none.
    RDFormulaFieldDefinition* getRecordSelectionFormula() const;
    RDFormulaFieldDefinition* getGroupSelectionFormula() const;
    RDFormulaFieldDefinition* getViewTimeSelectionFormula() const;
    RDFormulaFieldDefinition* getRecordSearchFormula() const;
    // Whether the report, or a subreport in this range of levels, has an enabled alert.
    bool hasActiveAlerts() const;

    // --- The range of levels.
    WORD firstLevel() const noexcept { return firstLevel_; }
    WORD lastLevel() const noexcept { return lastLevel_; }
    bool includesDetails() const noexcept { return includesDetails_; }
    // The first level that uses the same records as `lastLevel`. Levels before it use records that the
    // database has grouped.
    WORD rangeStart() const noexcept { return rangeStart_; }
    void setRangeStart(WORD level) noexcept { rangeStart_ = level; }
    // All fields that the range uses.
    DSFieldManagerInterface& fields() const noexcept { return *fields_; }

    // Page, report, groups from the outermost on, details.
    const std::vector<RDAreaPair*>& areaPairs() const noexcept { return areaPairs_; }
    const std::vector<RDGroupAreaPair*>& groups() const noexcept { return groups_; }
    // The sections of the range, in the order of printing.
    const std::vector<RDSection*>& sections() const noexcept { return sections_; }
    // These three lists are in the report's order.
    const std::vector<RDGridObject*>& crossTabs() const noexcept { return crossTabs_; }
    const std::vector<RDGridObject*>& olapGrids() const noexcept { return olapGrids_; }
    const std::vector<RDSubreportObject*>& subreports() const noexcept { return subreports_; }
    const std::vector<RDSortField*>& recordSortFields() const noexcept { return recordSortFields_; }
    const std::vector<RDSortField*>& groupSortFields() const noexcept { return groupSortFields_; }

    WORD getDetailsLevel() const noexcept { return static_cast<WORD>(groups_.size() + 1); }
    // These return null if the context doesn't include the requested part of the report.
    RDAreaPair* getPageAreaPair() const noexcept { return pagePair_; }
    RDGroupAreaPair* getGroupState(std::size_t index) const noexcept;
    RDAreaPair* getLevelState(WORD level) const noexcept;
    RDSection* getLevelSection(AreaPairKind kind, WORD sectionIndex, WORD groupIndex, bool header) const;
    // Returns the section's index in `sections()`, or -1.
    LONG findSection(const RDSection& section) const noexcept;
    std::vector<RDGroupAreaPair*> groupsInRecordOrder() const;
    // Returns the condition fields of the groups on these levels; none if `lastLevel` is that of the details.
    std::vector<RDFieldDefinition*> collectGroupFields(WORD firstLevel, WORD lastLevel) const;
    // Returns charts and maps.
    std::vector<RDReportObject*> collectAnalysisObjects() const;
    bool hasChartOrMap() const { return !collectAnalysisObjects().empty(); }

    // --- Summaries.
    // If the database groups the records, it returns only the summaries of the last level, from which those
    // of outer levels are computed. `rebuildLevelSummaries` adds the missing ones to the last level.
    using Summaries = std::vector<RDSummaryFieldDefinition*>;
    Summaries collectSummaries(bool withAdded) const;
    // Returns the used summaries of a level; for the details, those of the innermost group. With `withAdded`,
    // includes those that `rebuildLevelSummaries` has added.
    Summaries collectGroupSummaries(WORD level, bool withAdded = true) const;
    // Returns the index in `list` of the first summary of an area pair that computes the same as `summary`,
    // or -1.
    static LONG findSummaryIndex(const RDSummaryFieldDefinition& summary, const Summaries& list);
    bool hasMissingLevelSummaries() const;
    void rebuildLevelSummaries();

    // --- Created on first use. The report must have a document.
    TempStreamCache& getTempStreamCache();
    SubStorageCache& getSubStorageCache();
    // The memory that the stores of saved data share.
    std::unique_ptr<CZObject>& batchCache() noexcept { return batchCache_; }

private:
    void addAreaPair(RDAreaPair& pair);
    void orderSections();
    void collectObjects();
    void registerFields();
    void dropIdleOrderFormulas();
    Summaries findMissingLevelSummaries(bool withAdded) const;

    RDReportDefinition& report_;
    WORD firstLevel_ = 0;
    WORD lastLevel_ = 0;
    WORD rangeStart_ = 0;
    bool includesDetails_ = false;
    std::unique_ptr<DSFieldManagerInterface> fields_;
    // Destroyed before `fields_`, because these summaries refer to it as their owner.
    std::vector<std::unique_ptr<RDSummaryFieldDefinition>> addedSummaries_;
    std::unique_ptr<TempStreamCache> tempStreams_;
    std::unique_ptr<SubStorageCache> subStorages_;
    std::unique_ptr<CZObject> batchCache_;

    std::vector<RDAreaPair*> areaPairs_;
    std::vector<RDGroupAreaPair*> groups_;
    RDAreaPair* pagePair_ = nullptr;
    RDAreaPair* reportPair_ = nullptr;
    RDAreaPair* detailsPair_ = nullptr;
    std::vector<RDSection*> sections_;
    std::vector<RDGridObject*> crossTabs_;
    std::vector<RDGridObject*> olapGrids_;
    std::vector<RDSubreportObject*> subreports_;
    std::vector<RDSortField*> recordSortFields_;
    std::vector<RDSortField*> groupSortFields_;
};

}  // namespace varnock
