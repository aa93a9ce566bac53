/*
 * Keeps one instance of a report object for each place where it appears in the data, and finds it
 * again by its key. The list owns the instances, oldest first, while the hash index and the counts
 * by source refer to them and must change together with it, as happens on registering, moving and
 * ending. A request builds a key, searches for it and creates an instance if there is none;
 * registering may then release older pictures to stay within the budget. Objects announce changes
 * through update, which removes instances or releases their pictures. Saving writes a flag to the
 * document's stream and the filled instances to a stream of their own, and loading reads both in
 * the same order.
 */
#include "records/instances/instance_manager.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/cross_tab_object.h"
#include "records/document/data_document.h"
#include "records/source/data_source_base.h"
#include "records/stored/record_streams.h"

namespace varnock {

namespace {

constexpr std::size_t instanceMemoryBudget = 0x100000;

constexpr RecordKind hasInstancesRecord{.tag = 67, .version = 0x0701, .width = LengthWidth::one};
constexpr RecordKind hasInstancesEnd{.tag = 68, .version = 0x0701, .width = LengthWidth::none};
constexpr RecordKind instanceCountRecord{.tag = 78, .version = 0x0701, .width = LengthWidth::one};
constexpr RecordKind instancesEnd{.tag = 79, .version = 0x0701, .width = LengthWidth::none};
constexpr TextView instanceStreamName = u"ObjectInstancesStream";

constexpr ErrorNumber storingInstancesFailed{29841};
constexpr ErrorNumber loadingInstancesFailed{29842};

// Connects the tag at the start of a saved instance with the class that can read it. Cross-tabs
// have no entry, because makeInstanceFor creates their instances directly.
struct InstanceKind {
    WORD tag;
    const char* className;
};
constexpr InstanceKind mapInstances{70, "DSMapInstance"};
constexpr InstanceKind chartInstances{76, "DSChartInstance"};
constexpr InstanceKind olapGridInstances{120, "DSOlapGridInstance"};

// Creates an instance by the name of its class. Returns null if there is no such class.
std::unique_ptr<DSObjectInstance> makeInstanceOfKind(const InstanceKind& kind) {
    const CRuntimeClass* found = CRuntimeClass::find(kind.className);
    std::unique_ptr<CObject> made(found && found->create ? found->create() : nullptr);
    // Ownership passes on only if the cast succeeds. Otherwise `made` still has the object and
    // deletes it on return.
    return std::unique_ptr<DSObjectInstance>(
        objectCast<DSObjectInstance>(made.get()) ? static_cast<DSObjectInstance*>(made.release()) : nullptr);
}

// Returns null for an object that is neither a cross-tab, a grid nor an analysis object, and
// findOrCreateInstance then registers nothing. An analysis object that isn't a chart counts as a
// map.
std::unique_ptr<DSObjectInstance> makeInstanceFor(RDReportObject& object) {
    if (asCrossTab(&object)) return std::make_unique<DSGridInstance>();
    if (object.isGridObject()) return makeInstanceOfKind(olapGridInstances);
    if (!object.isAnalysisObject()) return nullptr;
    return makeInstanceOfKind(static_cast<RDAnalysisObject&>(object).isChart() ? chartInstances
                                                                               : mapInstances);
}

// Only peeks at the tag, so that the instance's own load still finds its record complete. A tag
// that isn't in the table leaves the instance null and gives notSupported.
ErrorNumber loadInstance(TslvStream& stream, std::unique_ptr<DSObjectInstance>& instance) {
    WORD tag = 0;
    if (ErrorNumber error = stream.peekNextTag(tag)) return error;
    for (const InstanceKind& kind : {mapInstances, chartInstances, olapGridInstances}) {
        if (kind.tag == tag) instance = makeInstanceOfKind(kind);
    }
    return instance ? instance->load(stream) : setError(errors::notSupported);
}

}  // namespace

// --- Finding and creating instances

DSObjectInstance* DSObjectInstanceManager::getInstance(RecordCursor& cursor, RDReportObject& object) {
    DSObjectInstanceKey key;
    DSObjectInstance* const instance = key.build(cursor, object) ? nullptr : findOrCreateInstance(key);
    // Sets the name at each request, even for an instance that already existed, because the name
    // comes from the cursor's current record and isn't part of the key.
    if (instance) instance->nameGroup(cursor);
    return instance;
}

DSObjectInstance* DSObjectInstanceManager::findOrCreateInstance(const DSObjectInstanceKey& key) {
    if (!key.object || !key.dataSource) return nullptr;
    // Must come before a new instance is registered, because trimMemory relies on the sum, which
    // doesn't yet include pictures created since the last request.
    if (lastHandedOut_) measure(*lastHandedOut_);
    // Different keys can have the same hash, so the whole key decides among the candidates.
    const auto [first, end] = byHash_.equal_range(key.hash());
    const auto found =
        std::find_if(first, end, [&](const auto& each) { return each.second->instance->key().isEqual(key); });
    if (found != end) {
        lastHandedOut_ = found->second;
    } else {
        std::unique_ptr<DSObjectInstance> made = makeInstanceFor(*key.object);
        if (!made) return nullptr;
        made->key_ = key;
        // If this fails, the instance is deleted here. No list contains it yet, so there is
        // nothing to undo.
        if (made->initialise()) return nullptr;
        registerInstance(std::move(made));
        // The new entry is the last one, because registerInstance appends it. It can't have
        // refused the instance, since a key without a source was turned away at the start.
        lastHandedOut_ = &instances_.back();
    }
    // Marks the instance as used in the source's current generation, so that dropDataSource with
    // `staleOnly` keeps it.
    lastHandedOut_->instance->updateStamp();
    return lastHandedOut_->instance.get();
}

void DSObjectInstanceManager::registerInstance(std::unique_ptr<DSObjectInstance> instance) {
    // This reference remains valid when the pointer is moved into the entry below, because the key
    // is inside the instance itself.
    const DSObjectInstanceKey& key = instance->key();
    if (!key.dataSource) return;
    // Allocates all memory first, so that the lists still match each other if it runs out.
    if (!watched_.contains(key.object)) {
        key.object->addDependant(this);
        watched_.insert(key.object);
    }
    auto& count = countBySource_[key.dataSource];
    const std::size_t hash = key.hash();
    // A list of one element allocates the node in advance. The splice then only relinks it, so it
    // can't run out of memory, and the address stored in the hash index stays correct.
    Entries made;
    Entry& entry = made.emplace_back(Entry{.instance = std::move(instance), .hash = hash});
    byHash_.emplace(hash, &entry);
    ++count;
    instances_.splice(instances_.end(), made);
    measure(entry);
    trimMemory();
}

void DSObjectInstanceManager::measure(Entry& entry) {
    const std::size_t now = entry.instance->getMemoryUse();
    // The difference may wrap around, but the unsigned sum still comes out right. If an entry
    // shrinks from 3000 to 1000 bytes, a sum of 5000 becomes 3000.
    memoryUse_ += now - std::exchange(entry.memoryUse, now);
}

// Releases pictures until the instances are within their budget, beginning with the oldest. Counts in whole
// kilobytes.
void DSObjectInstanceManager::trimMemory() {
    // Rounds down, so 1049599 bytes count as 1048576 and are still within the budget, while
    // 1049600 bytes exceed it.
    const auto used = [this] { return memoryUse_ & ~std::size_t{1023}; };
    if (used() <= instanceMemoryBudget) return;
    for (Entry& entry : instances_) {
        if (entry.memoryUse == 0) continue;
        releaseCache(entry);
        // This test is stricter than the one at the start. Once releasing has begun, it goes on
        // until the rounded sum is below the budget, not just equal to it.
        if (used() < instanceMemoryBudget) return;
    }
}

void DSObjectInstanceManager::releaseCache(Entry& entry) {
    entry.instance->releaseCache();
    // Measures again instead of assuming zero, so that the sum stays right if the instance keeps
    // some memory.
    measure(entry);
}

// --- Deleting instances

template <class Condition>
void DSObjectInstanceManager::endInstances(Condition&& condition) {
    // Deletes the instances only at the end, because their dependants are notified, and all lists must be
    // correct by then.
    Entries ending;
    for (auto next = instances_.begin(); next != instances_.end();) {
        // Advances first, because the splice below moves this node to the other list, and its
        // successor would then be found there.
        const auto entry = next++;
        if (!condition(*entry->instance)) continue;
        // Uses the hash under which the entry was filed. Entries with the same hash are told apart
        // by their address.
        const auto [first, end] = byHash_.equal_range(entry->hash);
        byHash_.erase(std::find_if(first, end, [&](const auto& each) { return each.second == &*entry; }));
        const DSDataSourceBase* source = entry->instance->key().dataSource;
        // Removes a count that reaches zero, so that a source in the map is one with instances.
        // The quick tests elsewhere depend on this.
        if (--countBySource_[source] == 0) countBySource_.erase(source);
        // Otherwise the next request would measure a deleted entry.
        if (lastHandedOut_ == &*entry) lastHandedOut_ = nullptr;
        memoryUse_ -= entry->memoryUse;
        ending.splice(ending.end(), instances_, entry);
    }
}

// Analysis objects can also ask for their instances to be removed or their pictures released; a
// nonzero `hint2` then spares instances with their own state. For other senders, only deletion has
// an effect.
void DSObjectInstanceManager::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    const auto* analysis = objectCast<RDAnalysisObject>(sender);
    if (analysis && hint1 == hint::instancesRemoved) removeInstancesOf(*analysis);
    if (analysis && (hint1 == hint::instancesInvalid || hint1 == hint::instancePicturesInvalid))
        releaseCachesOf(*analysis, hint2 != 0);
    if (hint1 != hint::deleted) return;
    // A new object may get the same address later. If the old one were still listed,
    // registerInstance wouldn't become a dependant of the new one.
    watched_.erase(sender);
    endInstances([&](const DSObjectInstance& instance) { return instance.key().object == sender; });
}

void DSObjectInstanceManager::removeInstancesOf(const RDReportObject& object) {
    endInstances([&](const DSObjectInstance& instance) { return instance.key().object == &object; });
}

void DSObjectInstanceManager::dropDataSource(const DSDataSourceBase& source, bool staleOnly) {
    if (!countBySource_.contains(&source)) return;
    endInstances([&](const DSObjectInstance& instance) {
        // For example, if the source's generation is 5, an instance last stamped with 4 is
        // deleted, and one stamped with 5 stays.
        return instance.key().dataSource == &source && (!staleOnly || instance.stamp() < source.generation());
    });
}

void DSObjectInstanceManager::clear() {
    // Leaves `watched_` as it is, because the manager is still a dependant of those objects and
    // must not be added twice.
    endInstances([](const DSObjectInstance&) { return true; });
}

// --- Changing instances

void DSObjectInstanceManager::releaseCachesOf(const RDReportObject& object, bool keepOwnState) {
    for (Entry& entry : instances_) {
        if (entry.instance->key().object == &object && !(keepOwnState && entry.instance->hasOwnState()))
            releaseCache(entry);
    }
}

void DSObjectInstanceManager::applyStyleTo(const RDReportObject& object, const CZObject& style) {
    if (object.isAnalysisObject() && static_cast<const RDAnalysisObject&>(object).isChart()) return;
    for (const Entry& entry : instances_) {
        if (entry.instance->key().object == &object && entry.instance->isFilled())
            entry.instance->applyStyle(style);
    }
}

template <class Visit>
void DSObjectInstanceManager::forEachOfSource(const DSDataSourceBase& source, Visit&& visit) {
    if (!countBySource_.contains(&source)) return;
    // Goes through the list and not the hash index, so a visitor may change an entry's source and
    // hash, as moveDataSource does.
    for (Entry& entry : instances_) {
        if (entry.instance->key().dataSource == &source) visit(entry);
    }
}

void DSObjectInstanceManager::releaseCachesOfDataSource(const DSDataSourceBase& source) {
    forEachOfSource(source, [this](Entry& entry) { releaseCache(entry); });
}

void DSObjectInstanceManager::moveDataSource(const DSDataSourceBase& from, DSDataSourceBase& to) {
    // A move to the same source must end here, because the last step would erase the count of
    // instances that still exist.
    if (&from == &to || !countBySource_.contains(&from)) return;
    auto& count = countBySource_[&to];
    forEachOfSource(from, [&](Entry& entry) {
        const auto [first, end] = byHash_.equal_range(entry.hash);
        // The node must be taken out under the old hash before the key changes, since the hash
        // depends on the source. Reusing the node also avoids an allocation.
        auto place = byHash_.extract(
            std::find_if(first, end, [&](const auto& each) { return each.second == &entry; }));
        entry.instance->key_.dataSource = &to;
        entry.instance->updateStamp();
        place.key() = entry.hash = entry.instance->key().hash();
        byHash_.insert(std::move(place));
        ++count;
    });
    countBySource_.erase(&from);
}

void DSObjectInstanceManager::restampDataSource(const DSDataSourceBase& source) {
    // Makes all of the source's instances count as used in its current generation, even those that
    // weren't requested.
    forEachOfSource(source, [](Entry& entry) { entry.instance->updateStamp(); });
}

// --- Saving and loading

ErrorNumber DSObjectInstanceManager::store(TslvStream& stream) const {
    std::vector<const DSObjectInstance*> filled;
    for (const Entry& entry : instances_) {
        // The count is saved in 16 bits, so at most 65535 instances are saved, beginning with the
        // oldest.
        if (entry.instance->isFilled() && filled.size() < 0xFFFF) filled.push_back(entry.instance.get());
    }
    bool any = !filled.empty();
    if (ErrorNumber error =
            saveRecord(stream, hasInstancesRecord, [&](RecordFields& record) { record.int16(any); }))
        return error;
    const auto write = [&](TslvStream& own) {
        return saveFields(own, [&](RecordFields& record) {
            auto count = static_cast<WORD>(filled.size());
            record.record(instanceCountRecord, [&](RecordFields& inner) { inner.int16(count); });
            for (const DSObjectInstance* instance : filled) {
                // Instances write directly to the stream, so an earlier error must be checked
                // here, and their own errors passed to the record.
                if (!record.error()) record.fail(instance->save(own));
            }
            record.mark(instancesEnd);
        });
    };
    const RecordStreamName name{.name = instanceStreamName, .number = 1, .format = stream.creatorFlags()};
    // Without filled instances no separate stream is written. The flag saved above tells load not
    // to look for one.
    if (ErrorNumber error = any ? writeRecordStream(document_, name, write) : errors::none) {
        return setError(storingInstancesFailed, error);
    }
    return saveMark(stream, hasInstancesEnd);
}

ErrorNumber DSObjectInstanceManager::load(TslvStream& stream) {
    bool any = false;
    if (ErrorNumber error =
            loadRecord(stream, hasInstancesRecord, [&](RecordFields& record) { record.int16(any); }))
        return error;
    const auto read = [&](TslvStream& own) -> ErrorNumber {
        WORD count = 0;
        if (ErrorNumber error =
                loadRecord(own, instanceCountRecord, [&](RecordFields& record) { record.int16(count); }))
            return error;
        for (; count > 0; --count) {
            std::unique_ptr<DSObjectInstance> instance;
            if (ErrorNumber error = loadInstance(own, instance)) return error;
            // Takes over the instance and files it like a new one. It deletes an instance whose
            // source wasn't found.
            registerInstance(std::move(instance));
        }
        return loadMark(own, instancesEnd);
    };
    bool found = false;
    if (ErrorNumber error =
            any ? readRecordStream(document_, {.name = instanceStreamName, .number = 1}, read, found)
                : errors::none) {
        return setError(loadingInstancesFailed, error);
    }
    return loadMark(stream, hasInstancesEnd);
}

}  // namespace varnock
