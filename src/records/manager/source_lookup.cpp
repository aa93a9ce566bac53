// Finding and creating the data source for a set of parameters. Each set of values has a tree of sources: the
// root reads the whole report, and the sources for drill-downs into groups are below it.
#include <algorithm>

#include "fields/definitions/parameter_field.h"
#include "foundation/errors/error_chain.h"
#include "model/groups/sort_field.h"
#include "records/document/data_document.h"
#include "records/manager/data_set.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/source/drill_down_source.h"
#include "records/source/source_errors.h"
#include "rows/parameters/drill_down_parameters.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

// Whether the parameters select records for a drill-down, but name no group's path. Such a source has no
// place in the tree of sources, and is found by comparing all parameters.
bool isStandalone(const DSDataSourceParameters& parameters) {
    return parameters.drillDown() && parameters.groupPath().count() == 0;
}

// Sets the drill-down parameters for the group of the path, unless they are already set.
ErrorNumber findGroup(DSDataSource& holder, DSDataSourceParameters& parameters) {
    if (holder.getSavedRecordCount() == 0) return setError(sourceErrors::noRecordsToDrillInto);
    if (parameters.drillDown()) return errors::none;
    std::unique_ptr<DSDrillDownParameters> group;
    if (ErrorNumber error = holder.getDrillDownParametersForPath(parameters.groupPath(), group)) return error;
    if (!group) return setError(sourceErrors::findingGroup);
    parameters.setDrillDown(std::move(group));
    return errors::none;
}

ErrorNumber explain(ErrorNumber error) {
    if (!error || error == sourceErrors::noRecordsToDrillInto) return error;
    const bool lacksGroup = error == sourceErrors::findingGroup || error == sourceErrors::noSuchLevel;
    return setError(sourceErrors::creatingSource, error,
                    lacksGroup ? u"The report has no such group." : CString());
}

}  // namespace

// Returns a key for `roots_`, made of the values that subreport links supply. Different values may have the
// same key, because it contains only the first values of each parameter: thousands of subreports may be
// linked to a parameter with thousands of values.
std::string DataSourceManager::makeRootKey(const DSDataSourceParameters& parameters) const {
    constexpr std::size_t maxValues = 8;
    std::vector<BYTE> key;
    for (const WORD parameter : rootLinks_) {
        const DSPromptingVarValue* set = parameters.findValue(parameter);
        if (!set) continue;
        const ValueType type = set->valueType();
        for (std::size_t index = 0; index < std::min(set->getValueCount(), maxValues); ++index) {
            appendSortKey(key, set->getValueDataAt(index), type, exactCondition(type), QVSortDirection{},
                          rootTexts_);
        }
    }
    return {key.begin(), key.end()};
}

void DataSourceManager::followParametersOf(const DSDataSourceBase& source) {
    const DSDataNode* node = nodeOf(source);
    if (node && node->isRoot && node->rootKey != makeRootKey(source.parameters())) rootsAreStale_ = true;
}

DataSourceManager::DSDataNode* DataSourceManager::findRoot(const DSDataSourceParameters& parameters) const {
    std::vector<WORD> linked;
    if (const RDPromptingVarLinkObject* links = parameters.subreportLinks()) {
        for (const auto& link : links->links()) linked.push_back(link->getParameterNumber());
    }
    if (linked != rootLinks_) rootsAreStale_ = true;
    if (rootsAreStale_) {
        rootLinks_ = std::move(linked);
        roots_.clear();
        for (auto& [handle, node] : nodes_) {
            if (node.isRoot) roots_.emplace(node.rootKey = makeRootKey(node.source->parameters()), &node);
        }
        rootsAreStale_ = false;
    }
    // Returns the oldest source if several match, because parameter values may have become equal.
    DSDataNode* root = nullptr;
    const auto [first, end] = roots_.equal_range(makeRootKey(parameters));
    for (auto candidate = first; candidate != end; ++candidate) {
        const DSDataSourceBase& source = *candidate->second->source;
        if ((!root || source.handle() < root->source->handle()) &&
            source.parameters().serves(parameters, true)) {
            root = candidate->second;
        }
    }
    return root;
}

// Returns the node for the parameters' group path. If there is none, returns null or, with `nearest`, the
// node of the innermost outer group that has one.
DataSourceManager::DSDataNode* DataSourceManager::findNode(const DSDataSourceParameters& parameters,
                                                           bool nearest) const {
    DSDataNode* node = findRoot(parameters);
    if (!node) return nullptr;
    node->source->copyMissingValues(parameters);
    for (const LONG number : parameters.groupPath().numbers()) {
        const auto child = node->children.find(number);
        if (child == node->children.end()) return nearest ? node : nullptr;
        node = child->second;
        node->source->copyMissingValues(parameters);
    }
    return node;
}

DSDataSourceBase* DataSourceManager::findDataSourceByPath(const DSDataSourceParameters& parameters) const {
    const DSDataNode* node = findNode(parameters, false);
    return node ? node->source.get() : nullptr;
}

DSDataSourceBase* DataSourceManager::findDataSource(const DSDataSourceParameters& parameters) const {
    if (!isStandalone(parameters)) return findDataSourceByPath(parameters);
    for (const auto& [handle, node] : nodes_) {
        if (node.source->serves(parameters)) return node.source.get();
    }
    return nullptr;
}

ErrorNumber DataSourceManager::findDataSourceForParameters(const DSDataSourceParameters& parameters,
                                                           DSDataSourceBase*& source) {
    source = nullptr;
    ErrorNumber unready = updateLevelRanges();
    if (unready && needsVerifying(nullptr))
        unready = verifyAndRetry(unready, parameters, nullptr, [this] { return updateLevelRanges(); });
    if (unready) return unready;
    source = findDataSource(parameters);
    if (source) return errors::none;
    const ErrorNumber error = guarded([&] { return createDataSources(parameters, source); });
    if (error) {
        source = nullptr;
        return explain(error);
    }
    document_.noteNewData();
    return errors::none;
}

ErrorNumber DataSourceManager::checkGroups(const DSDataSourceParameters& parameters) {
    const std::span<const LONG> path = parameters.groupPath().numbers();
    DSDataSourceParameters ofLevel = parameters;
    // Checks outer groups first, because the source of a group that no longer exists can't be read.
    for (std::size_t level = 0; level < path.size(); ++level) {
        ofLevel.setDrillDown(nullptr);
        ofLevel.setGroupPath(GroupPath(path.first(level)));
        DSDataSourceBase* outer = findDataSource(ofLevel);
        if (!outer) return errors::none;
        ofLevel.setGroupPath(GroupPath(path.first(level + 1)));
        const ErrorNumber error = guarded([&] {
            const ErrorNumber failed = completeFirstPass(outer);
            return failed ? failed : findGroup(outer->recordHolder(), ofLevel);
        });
        if (error) return explain(error);
    }
    return errors::none;
}

// --- Creating sources

ErrorNumber DataSourceManager::createDataSources(const DSDataSourceParameters& parameters,
                                                 DSDataSourceBase*& source) {
    const GroupPath& path = parameters.groupPath();
    if (!findLevelRange(path.count() + 1)) return setError(sourceErrors::noSuchLevel);
    if (const DSDataNode* nearest = findNode(parameters, true)) {
        source = nearest->source.get();
    } else if (ErrorNumber error = createRoot(parameters, source)) {
        return error;
    }
    if (isStandalone(parameters)) {
        DSDataSet& dataSet = *nodeOf(*source)->dataSet;
        source = &addDataSource(std::make_unique<DSDrillDownDataSource>(source->recordHolder(), parameters),
                                dataSet);
        source->dropUnusedValues();
    }
    for (WORD level = source->parameters().groupPath().count() + 1; level <= path.count(); ++level) {
        DSDataSourceParameters ofLevel = parameters;
        if (level < path.count()) ofLevel.setDrillDown(nullptr);
        ofLevel.setGroupPath(GroupPath(path.numbers().first(level)));
        if (ErrorNumber error = createChild(ofLevel, source)) return error;
    }
    return errors::none;
}

ErrorNumber DataSourceManager::createRoot(const DSDataSourceParameters& parameters,
                                          DSDataSourceBase*& source) {
    DSDataSourceParameters ofReport = parameters;
    ofReport.setDrillDown(nullptr);
    // First finds the source for the same parameters without alerts, because the alerts select from its
    // records.
    DataSourceUse unselected;
    if (parameters.hasSelection()) {
        DSDataSourceParameters plain = ofReport;
        plain.clearSelections();
        DSDataSourceBase* found = nullptr;
        if (ErrorNumber error = findDataSourceForParameters(plain, found)) return error;
        unselected.set(found);
    }
    ofReport.dropUnusedValues();
    DSDataSet& dataSet = findOrAddDataSet(levelRanges_.front());
    auto root = std::make_unique<DSDataSource>(document_, dataSet.context(), ofReport);
    if (unselected) root->showRecordsOf(unselected->recordHolder());
    source = &addDataSource(std::move(root), dataSet);
    return errors::none;
}

// Creates the source for an inner group. `source` is the source of the outer group, and is set to the new
// one.
ErrorNumber DataSourceManager::createChild(const DSDataSourceParameters& parameters,
                                           DSDataSourceBase*& source) {
    // Keeps the outer source in use, so that it is deleted after a failure if it was created only for this
    // call.
    DataSourceUse outer(source);
    if (ErrorNumber error = completeFirstPass(source)) return error;
    outer.set(source);
    DSDataSource& holder = source->recordHolder();
    DSDataSourceParameters ofGroup = parameters;
    if (ErrorNumber error = findGroup(holder, ofGroup)) return error;
    // If `holder` already has the records of the levels inside the group, the new source shows a part of
    // them. Otherwise, it reads its own records.
    const LevelRange* range = findLevelRange(parameters.groupPath().count() + 1);
    if (!range) return setError(sourceErrors::noSuchLevel);
    DSDataSet& dataSet = findOrAddDataSet(*range);
    if (&dataSet == nodeOf(holder)->dataSet) {
        source = &addDataSource(std::make_unique<DSDrillDownDataSource>(holder, ofGroup), dataSet);
    } else {
        source =
            &addDataSource(std::make_unique<DSDataSource>(document_, dataSet.context(), ofGroup), dataSet);
    }
    source->dropUnusedValues();
    return errors::none;
}

ErrorNumber DataSourceManager::completeFirstPass(DSDataSourceBase*& source) {
    if (ErrorNumber error = checkForDataSourceChanges(source)) return error;
    if (source->isDataComplete()) return errors::none;
    if (ErrorNumber error = source->startBackgroundProcessing()) return error;
    return source->isDataComplete() ? errors::none : setError(errors::userCancelled);
}

// Adds the source to a tree. If it is for a group whose outer group has no source, it stays outside the
// trees, and can't be found.
DSDataSourceBase& DataSourceManager::addDataSource(std::unique_ptr<DSDataSourceBase> source,
                                                   DSDataSet& dataSet) {
    const DSDataSourceParameters& parameters = source->parameters();
    const GroupPath& path = parameters.groupPath();
    DSDataNode* parent = path.count() > 0 ? findNode(parameters, true) : nullptr;

    DSDataNode& node = nodes_[source->handle()];
    node.source = std::move(source);
    node.dataSet = &dataSet;
    ++dataSet.nodeCount;
    node.isRoot = path.count() == 0 && !isStandalone(parameters);
    // Marks the roots as stale first, so that `findRoot` builds them again if memory runs out here.
    if (node.isRoot && !std::exchange(rootsAreStale_, true)) {
        roots_.emplace(node.rootKey = makeRootKey(parameters), &node);
        rootsAreStale_ = false;
    }
    if (parent && parent->source->parameters().groupPath().count() + 1 == path.count()) {
        parent->children.emplace(path.numbers().back(), &node);
        node.parent = parent;
        node.parentUse.set(parent->source.get());
    }
    return *node.source;
}

ErrorNumber DataSourceManager::takeSummariesFromParent(const DSDataSourceBase& source,
                                                       std::vector<ExternalSummaries>& totals) {
    DSDataSourceBase* parent = nullptr;
    if (ErrorNumber error = findCompleteParent(source, parent)) return error;
    DSTotaller* totaller = parent->recordHolder().getTotaller();
    if (!totaller) return setError(errors::notSupported);
    return totaller->getPathSummaryValues(parent->toLocalGroupPath(source.parameters().groupPath()), totals);
}

ErrorNumber DataSourceManager::findCompleteParent(const DSDataSourceBase& source, DSDataSourceBase*& parent) {
    const DSDataNode* node = nodeOf(source);
    if (!node || !node->parent) return setError(errors::notSupported);
    parent = node->parent->source.get();
    return completeFirstPass(parent);
}

const DSDataSource& DataSourceManager::outermostSource(const DSDataSource& source) const {
    const DSDataNode* node = nodeOf(source);
    while (node && node->parent) node = node->parent;
    return node ? node->source->recordHolder() : source;
}

DWORD DataSourceManager::readingOf(DWORD handle) const {
    const auto readingOfNode = [](const DSDataNode& node) {
        return node.source->recordHolder().run().reading;
    };
    const auto found = nodes_.find(handle);
    if (found != nodes_.end()) return readingOfNode(found->second);
    DWORD latest = 0;
    for (const auto& [other, node] : nodes_) {
        if (node.isRoot) latest = std::max(latest, readingOfNode(node));
    }
    return latest;
}

}  // namespace varnock
