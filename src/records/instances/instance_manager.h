// The object instances of one report: made on demand, kept within a budget, and saved with the data.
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

    // For the cursor's current record. None for an object of a kind without instances.
    DSObjectInstance* getInstance(RecordCursor& cursor, RDReportObject& object);
    DSObjectInstance* findOrCreateInstance(const DSObjectInstanceKey& key);
    std::size_t instanceCount() const noexcept { return instances_.size(); }

    // An object's instances also end with the object.
    void removeInstancesOf(const RDReportObject& object);
    // `keepOwnState`: except for instances that have a state of their own.
    void releaseCachesOf(const RDReportObject& object, bool keepOwnState);
    // To the filled instances of anything but a chart.
    void applyStyleTo(const RDReportObject& object, const CZObject& style);

    void releaseCachesOfDataSource(const DSDataSourceBase& source);
    // `staleOnly`: those that weren't handed out in the source's generation.
    void dropDataSource(const DSDataSourceBase& source, bool staleOnly);
    void moveDataSource(const DSDataSourceBase& from, DSDataSourceBase& to);
    void restampDataSource(const DSDataSourceBase& source);
    void clear();

    // The document's stream only tells whether there are instances, which have a stream of their own.
    ErrorNumber store(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream);

private:
    struct Entry {
        std::unique_ptr<DSObjectInstance> instance;
        std::size_t hash = 0;
        // As last seen; the sum of these is `memoryUse_`.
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
    // Sources without instances, which are most, cost nothing when they end.
    std::unordered_map<const DSDataSourceBase*, std::size_t> countBySource_;
    // The objects whose end it hears of.
    std::unordered_set<const CZObject*> watched_;
    // Measured again when the next instance is handed out, since its pictures are made in between.
    Entry* lastHandedOut_ = nullptr;
    std::size_t memoryUse_ = 0;
};

}  // namespace varnock
