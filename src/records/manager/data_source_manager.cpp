#include "records/manager/data_source_manager.h"

#include <algorithm>

#include "foundation/document/summary_info.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/changes/change_records.h"
#include "model/report/report_change.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/instances/grid_manager.h"
#include "records/instances/instance_manager.h"
#include "records/manager/data_set.h"
#include "records/parameters/shared_object_pool.h"
#include "records/source/data_source.h"
#include "totals/grid_stores/cross_tab_grid_manager.h"
#include "totals/olap/olap_grid_manager.h"

namespace varnock {

namespace {

// Tells the document's views that the saved data has been discarded.
constexpr DWORD savedDataDiscardedHint = 1038;
// Announces a change of the report, like a `ReportChange`, but is sent by a program that embeds the document.
constexpr DWORD reportChangingHint = 1005;

}  // namespace

DataSourceManager::DataSourceManager(DataDocument& document) : document_(document) {}

DataSourceManager::~DataSourceManager() = default;

RDReportDefinition& DataSourceManager::report() const {
    return *document_.reportDefinition();
}

std::vector<DataSourceManager*> DataSourceManager::subreportManagers() const {
    std::vector<DataSourceManager*> managers;
    for (const DataDocument* subreport : document_.subreportDocuments())
        managers.push_back(&subreport->dataSourceManager());
    return managers;
}

std::vector<DSDataSourceBase*> DataSourceManager::dataSources() const {
    std::vector<DSDataSourceBase*> sources;
    for (const auto& [handle, node] : nodes_) sources.push_back(node.source.get());
    return sources;
}

std::size_t DataSourceManager::dataSourceCount() const noexcept {
    return nodes_.size();
}

DataSourceManager::DSDataNode* DataSourceManager::nodeOf(const DSDataSourceBase& source) const {
    const auto found = nodes_.find(source.handle());
    return found == nodes_.end() ? nullptr : &found->second;
}

// --- Deleting sources

void DataSourceManager::removeDataSource(DSDataSourceBase& source) {
    if (source.getKind() == DSDataSourceBase::Kind::reading && source.recordHolder().isBusy())
        return source.invalidate();
    // Removes the source from all lists first, because the notifications below may call this function again.
    auto taken = nodes_.extract(source.handle());
    if (!taken) return;
    DSDataNode& node = taken.mapped();
    if (node.isRoot && !rootsAreStale_) {
        const auto [first, end] = roots_.equal_range(node.rootKey);
        const auto root = std::find_if(first, end, [&](const auto& entry) { return entry.second == &node; });
        if (root != end) roots_.erase(root);
    }
    if (node.parent)
        std::erase_if(node.parent->children, [&](const auto& child) { return child.second == &node; });
    for (const auto& [number, child] : node.children) child->parent = nullptr;

    source.notifyDependants(hint::deleted);
    // Keeps a drill-down's instances for its parent, unless the parent is being deleted too.
    source.getKind() == DSDataSourceBase::Kind::drillDown&& nodeOf(source.recordHolder())
        ? source.releaseObjectInstances(false)
        : dropObjectData(source, false);
    dropGridsOf(source);
    node.source.reset();
    if (--node.dataSet->nodeCount == 0)
        std::erase_if(dataSets_, [&](const auto& each) { return each.get() == node.dataSet; });
    if (nodes_.empty()) resetDataSetStates();
}

// Deletes all sources that meet the condition, beginning with the last, so that drill-downs are deleted
// before their parents. Deleting a source may delete others.
template <class Condition>
void DataSourceManager::removeDataSources(Condition&& condition) {
    for (DWORD before = ~DWORD{0};;) {
        auto found = nodes_.lower_bound(before);
        if (found == nodes_.begin()) return;
        before = (--found)->first;
        if (condition(*found->second.source)) removeDataSource(*found->second.source);
    }
}

void DataSourceManager::deleteDataSourcesFromLevel(WORD level) {
    removeDataSources(
        [level](const DSDataSourceBase& source) { return source.getDrillDownLevel() + 1 >= level; });
}

void DataSourceManager::resetFromGroupLevel(WORD level) {
    deleteDataSourcesFromLevel(std::max<WORD>(level, 1) + 1);
    resetDataSetStates();
}

void DataSourceManager::removeAllOwnSources() {
    removeDataSources([](const DSDataSourceBase&) { return true; });
    std::erase_if(dataSets_, [](const auto& dataSet) { return dataSet->nodeCount == 0; });
}

void DataSourceManager::deleteAllDataSources() {
    document_.discardViewFormatInfos();
    removeAllOwnSources();
    discardAllObjectData();
    for (CZDoc* subreport : document_.subdocuments()) {
        static_cast<DataDocument*>(subreport)->dataSourceManager().deleteAllDataSources();
    }
    forgetDatabase();
}

void DataSourceManager::discardAllSavedData(bool includeSubreports) {
    // Begins an operation, during which hosts that are notified can't delete the subreport.
    std::optional<RDReportDocument::Operation> ofSubreport;
    if (document_.isSubreport()) ofSubreport.emplace(document_);
    document_.dropPreviewPicture();
    document_.discardViewFormatInfos();
    removeDataSources([](const DSDataSourceBase& source) { return source.isIdle(); });
    for (const auto& source : observeAllSources()) {
        if (!source) continue;
        // Keeps the source alive, because hosts that are notified may discard all data too.
        source->hold();
        source->invalidate();
        // Releases the sources of subreports, because they were linked to records that no longer exist.
        source->releaseSubreportDataSources(false);
        source->unhold();
    }
    RDReportChangeData change(document_);
    document_.notifyChange(nullptr, savedDataDiscardedHint, &change);
    discardAllObjectData();
    if (includeSubreports) {
        for (DataSourceManager* subreport : subreportManagers()) subreport->discardAllSavedData(false);
    }
    for (const auto& dataSet : dataSets_) dataSet->clearAnalysis();
    forgetDatabase();
}

std::vector<ObservedPtr<DSDataSourceBase>> DataSourceManager::observeAllSources() const {
    std::vector<ObservedPtr<DSDataSourceBase>> sources;
    sources.reserve(nodes_.size());
    for (const auto& [handle, node] : nodes_) sources.emplace_back(node.source.get());
    return sources;
}

void DataSourceManager::releaseUnreachableDataSources() {
    removeDataSources(
        [this](const DSDataSourceBase& source) { return findDataSource(source.parameters()) != &source; });
    for (DataSourceManager* subreport : subreportManagers()) subreport->releaseUnreachableDataSources();
}

void DataSourceManager::releaseUnusedDataSources() {
    // Deletes sources without records, and those whose records are from before a refresh.
    removeDataSources([this](const DSDataSourceBase& source) {
        if (!source.hasSavedRecords()) return true;
        const DWORD origin = source.recordHolder().run().analysis->rowsOrigin();
        return origin != origins_.present() && !origins_.isElsewhere(origin);
    });
    for (DataSourceManager* subreport : subreportManagers()) subreport->releaseUnusedDataSources();
}

void DataSourceManager::releaseIdleDataSources() {
    removeDataSources([](DSDataSourceBase& source) {
        if (source.isIdle()) return true;
        source.releaseSubreportDataSources(true);
        source.releaseObjectInstances(true);
        return false;
    });
    for (DataSourceManager* subreport : subreportManagers()) subreport->releaseIdleDataSources();
}

// --- The state of the data

void DataSourceManager::markChanged(bool includeSubreports) {
    changed_ = true;
    if (!includeSubreports) return;
    for (DataSourceManager* subreport : subreportManagers()) subreport->markChanged(false);
}

bool DataSourceManager::allChanged(bool includeSubreports) const {
    return changed_ &&
           (!includeSubreports || std::ranges::all_of(subreportManagers(), &DataSourceManager::changed_));
}

bool DataSourceManager::canUseSavedData() const {
    if (!hasCurrentRows()) return false;
    if (!nodes_.empty()) {
        // Whether the run has a data source. It has none if its parameters have got other values.
        const auto isRead = [this](const auto& run) {
            const DSDataSourceParameters* values = run->parameters().findParameterSet(&document_);
            return !values || !run->isPlain() || run->getOwner() != &document_ || findDataSource(*values);
        };
        return std::ranges::all_of(document_.getSharedObjectPool().handles(), isRead) &&
               std::ranges::all_of(nodes_,
                                   [](const auto& entry) { return entry.second.source->hasSavedRecords(); });
    }
    // A subreport needs no data if no record of the main report shows it.
    const DataSourceManager& main = document_.rootData().dataSourceManager();
    if (main.nodes_.empty()) return false;
    const RDSubreportObject* object = main.report().subreports().find(&document_);
    return object && !object->isOnDemandSubreport() &&
           (changed_ || object->checkSectionAndLinks(main.nodes_.begin()->second.source.get()));
}

bool DataSourceManager::hasRecords() const {
    return std::ranges::any_of(nodes_,
                               [](const auto& entry) { return entry.second.source->hasSavedRecords(); });
}

ErrorNumber DataSourceManager::verifyNextDataSources() {
    for (auto next = nodes_.upper_bound(lastVerifiedHandle_); next != nodes_.end(); ++next) {
        if (ErrorNumber error = next->second.source->recordHolder().verifySavedRecords()) return error;
        lastVerifiedHandle_ = next->first;
    }
    return errors::none;
}

ErrorNumber DataSourceManager::expandOlderRecords() const {
    for (const auto& [handle, node] : nodes_) {
        if (ErrorNumber error = node.source->recordHolder().expandOlderRecords()) return error;
    }
    return errors::none;
}

// --- Notifying all sources

void DataSourceManager::markFormulasDirty() {
    for (const auto& [handle, node] : nodes_) node.source->recordHolder().noteChanges(otherFormulaValues);
}

void DataSourceManager::markRecordSelectionChanged() {
    for (const DSDataSource* source : readingSources()) {
        if (source->run().analysis) source->run().analysis->markRecordSelectionChanged();
        if (source->formerRun()) source->formerRun()->analysis->markRecordSelectionChanged();
    }
    resetDataSetStates();
}

void DataSourceManager::resetAllTotallers() {
    for (const auto& source : observeAllSources()) {
        if (source) source->recordHolder().resetTotaller();
    }
}

void DataSourceManager::onUpdate(DWORD hint) {
    using enum ReportChange;
    constexpr ReportChange halting[] = {objectPlaced, objectDeleted, objectChanged,
                                        formulaText,  areas,         groupDeleted};
    if (hint != reportChangingHint && std::ranges::find(halting, ReportChange{hint}) == std::end(halting))
        return;
    DiagnosticsEvent event(u"onUpdate for DSDataSource");
    event.logInt(u"LPARAM", static_cast<LONG>(hint));
    event.logString(u"Setting halt background processing", {});
    for (const auto& [handle, node] : nodes_) node.source->recordHolder().halt();
}

}  // namespace varnock
