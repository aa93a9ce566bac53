// The manager of a report's object instances. It creates them on demand, limits their memory, and saves them
// with the data.
#pragma once

#include <list>
#include <unordered_map>
#include <unordered_set>

#include "records/instances/object_instance.h"

namespace varnock {

class DataDocument;

class DSObjectInstanceManager final : public CZObject {
public:
    explicit DSObjectInstanceManager(DataDocument& document) : document_(document) {}
    ~DSObjectInstanceManager() override { clear(); }

    // Returns the instance for the cursor's current record; null for an object of a kind without instances,
    // and after an error.
    DSObjectInstance* getInstance(RecordCursor& cursor, RDReportObject& object);
    DSObjectInstance* findOrCreateInstance(const DSObjectInstanceKey& key);
    std::size_t instanceCount() const noexcept { return instances_.size(); }

    // Deletes the object's instances. This also happens when the object is deleted.
    void removeInstancesOf(const RDReportObject& object);
    // Releases the pictures of the object's instances. With `keepOwnState`, leaves out instances that differ
    // from the object's definition, for example in style.
    void releaseCachesOf(const RDReportObject& object, bool keepOwnState);
    // Applies the style to the object's instances that came from saved data, unless the object is a chart.
    void applyStyleTo(const RDReportObject& object, const CZObject& style);

    void releaseCachesOfDataSource(const DSDataSourceBase& source);
    // With `staleOnly`, deletes only the instances that the source's latest run hasn't used.
    void dropDataSource(const DSDataSourceBase& source, bool staleOnly);
    void moveDataSource(const DSDataSourceBase& from, DSDataSourceBase& to);
    void restampDataSource(const DSDataSourceBase& source);
    void clear();

    // Saves the instances in a separate stream. The document's stream contains only whether there are any.
    ErrorNumber store(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream);

private:
    struct Entry {
        std::unique_ptr<DSObjectInstance> instance;
        std::size_t hash = 0;
        // The size of the instance's pictures when they were last measured. `memoryUse_` is the sum for all
        // entries.
        std::size_t memoryUse = 0;
    };
    using Entries = std::list<Entry>;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    void registerInstance(std::unique_ptr<DSObjectInstance> instance);
    void measure(Entry& entry);
    void trimMemory();
    void releaseCache(Entry& entry);
    template <class Visit>
    void forEachOfSource(const DSDataSourceBase& source, Visit&& visit);
    template <class Condition>
    void endInstances(Condition&& condition);

    DataDocument& document_;
    Entries instances_;
    std::unordered_multimap<std::size_t, Entry*> byHash_;
    // The number of instances by data source. Most sources have none, and are deleted without a search for
    // instances.
    std::unordered_map<const DSDataSourceBase*, std::size_t> countBySource_;
    // The objects that notify the manager when they are deleted.
    std::unordered_set<const CZObject*> watched_;
    // The instance that was requested last. The next request measures it again, because its pictures are
    // created in between.
    Entry* lastHandedOut_ = nullptr;
    std::size_t memoryUse_ = 0;
};

}  // namespace varnock
