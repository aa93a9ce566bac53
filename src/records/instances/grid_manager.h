// The values of a report's charts and maps, for the groups in which they have been shown.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <ranges>
#include <set>
#include <tuple>

#include "foundation/objects/observed_ptr.h"
#include "records/instances/object_instance.h"

namespace varnock {

class DSGridValueBase;
class DataDocument;
class RDAnalysisObject;
struct DSGridKey;

// A grid lasts while a page shows it, whatever the manager has dropped meanwhile.
using ValueGridPtr = std::shared_ptr<DSGridValueBase>;

// An object's grids go with the object, and when it says that they don't hold any more.
class DSGridManager final : public CZObject {
public:
    // Of those that can be computed again at any time; the oldest ones make room.
    static constexpr std::size_t mostSpareGrids = 4096;

    explicit DSGridManager(DataDocument& document) : document_(document) {}

    // For the cursor's current record. None, and no error, without records and while the object lacks a
    // field.
    ErrorNumber getGridInstance(RecordCursor& cursor, RDAnalysisObject& object, ValueGridPtr& grid);
    // Where a group begins: an object that needs values of printing gets them as they stand now.
    ErrorNumber renewGrid(RecordCursor& cursor, RDAnalysisObject& object);
    std::size_t gridCount() const noexcept { return grids_.size(); }

    void removeGridsOf(const RDAnalysisObject& object);
    // With those of its drill-downs.
    void removeGridsOfDataSource(const DSDataSourceBase& source);
    // Those that are made of the records themselves, and may show their order.
    void removeDetailGrids();
    // `staleOnly`: only the grids that the source's latest run hasn't used.
    void dropDataSource(const DSDataSourceBase& source, bool staleOnly);
    void restampDataSource(const DSDataSourceBase& source);
    void clear();

    // The grids have a stream of their own, whose number goes into the document's stream.
    ErrorNumber store(TslvStream& stream);
    // Without that number there is nothing to load. After an error there are no grids.
    ErrorNumber load(TslvStream& stream);

private:
    // Source, object, level and group: those of one source stand together.
    using Place = std::tuple<DWORD, const CZObject*, WORD, DWORD>;
    struct Entry {
        ValueGridPtr grid;
        // The handle of the source that has the records.
        DWORD holder = 0;
    };
    using Entries = std::map<Place, Entry>;

    static Place placeOf(const RDAnalysisObject& object, const DSGridKey& key);
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber provideGrid(RecordCursor& cursor, RDAnalysisObject& object, bool anew, ValueGridPtr& grid);
    void addGrid(ValueGridPtr grid, DWORD holder);
    std::ranges::subrange<Entries::iterator> entriesOf(const DSDataSourceBase& source);
    ErrorNumber readGrids(TslvStream& own, bool hasUnicodeTexts);

    DataDocument& document_;
    Entries grids_;
    std::deque<Place> spare_;
    // The objects whose changes it hears of.
    std::set<const CZObject*> watched_;
    // That of the stream which the last save left in the document's file.
    DWORD streamNumber_ = 0;
};

// What a chart or map shows for one group.
struct BoundInstance {
    ObservedPtr<DSObjectInstance> instance;
    ValueGridPtr grid;

    explicit operator bool() const noexcept { return instance && grid; }
};

// The instance for the cursor's current record, with its grid set. An object whose values can't be had stays
// empty, which is no failure of the report around it: the only errors are userCancelled and those of a cube.
ErrorNumber bindInstance(RecordCursor& cursor, RDAnalysisObject& object, BoundInstance& bound);

}  // namespace varnock
