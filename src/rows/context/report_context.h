// The part of a report that a range of its levels reads, and the streams of its saved data. Level 0 is the
// whole report, 1 to n are its groups, n + 1 the details.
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

// The lists hold until the report changes; then the context must be prepared again. The report outlives it.
class DSReportContext final : public Counted<DSReportContext> {
public:
    explicit DSReportContext(RDReportDefinition& report);
    DSReportContext(const DSReportContext&) = delete;
    DSReportContext& operator=(const DSReportContext&) = delete;
    ~DSReportContext();

    void prepare(WORD firstLevel, WORD lastLevel, bool includesDetails, bool includePageAreaPair);
    void reset();

    // --- The report. What isn't answered here is asked of it.
    RDReportDefinition& report() const noexcept { return report_; }
    RDReportDocument* getDocument() const noexcept;
    TextOrder getStringCompare() const;
    NullConversion getNullConversion() const noexcept;
    // The formulas that the report has now; none where it has none.
    RDFormulaFieldDefinition* getRecordSelectionFormula() const;
    RDFormulaFieldDefinition* getGroupSelectionFormula() const;
    RDFormulaFieldDefinition* getViewTimeSelectionFormula() const;
    RDFormulaFieldDefinition* getRecordSearchFormula() const;
    // Also those of the range's subreports.
    bool hasActiveAlerts() const;

    // --- The range.
    WORD firstLevel() const noexcept { return firstLevel_; }
    WORD lastLevel() const noexcept { return lastLevel_; }
    bool includesDetails() const noexcept { return includesDetails_; }
    // The outermost level whose records this range serves; those above have a range of their own.
    WORD rangeStart() const noexcept { return rangeStart_; }
    void setRangeStart(WORD level) noexcept { rangeStart_ = level; }
    // All fields that the range uses.
    DSFieldManagerInterface& fields() const noexcept { return *fields_; }

    // Page, report, groups from the outermost on, details.
    const std::vector<RDAreaPair*>& areaPairs() const noexcept { return areaPairs_; }
    const std::vector<RDGroupAreaPair*>& groups() const noexcept { return groups_; }
    // In the order of printing.
    const std::vector<RDSection*>& sections() const noexcept { return sections_; }
    // These three in the report's order.
    const std::vector<RDGridObject*>& crossTabs() const noexcept { return crossTabs_; }
    const std::vector<RDGridObject*>& olapGrids() const noexcept { return olapGrids_; }
    const std::vector<RDSubreportObject*>& subreports() const noexcept { return subreports_; }
    const std::vector<RDSortField*>& recordSortFields() const noexcept { return recordSortFields_; }
    const std::vector<RDSortField*>& groupSortFields() const noexcept { return groupSortFields_; }

    WORD getDetailsLevel() const noexcept { return static_cast<WORD>(groups_.size() + 1); }
    // These answer none where the range has none.
    RDAreaPair* getPageAreaPair() const noexcept { return pagePair_; }
    RDGroupAreaPair* getGroupState(std::size_t index) const noexcept;
    RDAreaPair* getLevelState(WORD level) const noexcept;
    RDSection* getLevelSection(AreaPairKind kind, WORD sectionIndex, WORD groupIndex, bool header) const;
    // -1 when it isn't there.
    LONG findSection(const RDSection& section) const noexcept;
    std::vector<RDGroupAreaPair*> groupsInRecordOrder() const;
    // The condition fields of those levels; none when `lastLevel` is that of the details.
    std::vector<RDFieldDefinition*> collectGroupFields(WORD firstLevel, WORD lastLevel) const;
    // Charts and maps.
    std::vector<RDReportObject*> collectAnalysisObjects() const;
    bool hasChartOrMap() const { return !collectAnalysisObjects().empty(); }

    // --- Summaries. A range without details gets its totals from grouped records, so each summary of its
    // outer levels needs one like it on the last level. The context adds those that the report lacks.
    using Summaries = std::vector<RDSummaryFieldDefinition*>;
    Summaries collectSummaries(bool withAdded) const;
    // The summaries in use of the level's area pair; for the details, those of the innermost group.
    Summaries collectGroupSummaries(WORD level, bool withAdded = true) const;
    // The index in `list` of the first summary that has an area pair and computes the same; -1 without one.
    static LONG findSummaryIndex(const RDSummaryFieldDefinition& summary, const Summaries& list);
    bool hasMissingLevelSummaries() const;
    void rebuildLevelSummaries();

    // --- Made when they are first asked for. The report must have a document.
    TempStreamCache& getTempStreamCache();
    SubStorageCache& getSubStorageCache();
    // The stores of saved data keep here what memory they share.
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
    // Destroyed before `fields_`, which they name as their owner.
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
