// The manager of the values that a report's charts and maps show. It has a grid of values for each group in
// which they were shown.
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

// Keeps a grid alive while a page shows it, even if the manager no longer has it.
using ValueGridPtr = std::shared_ptr<DSGridValueBase>;

// Deletes an object's grids with the object, and when the object announces that they are no longer valid.
class DSGridManager final : public CZObject {
public:
    // The maximum number of stored grids that could also be computed again. The oldest ones are deleted
    // first.
    static constexpr std::size_t maxSpareGrids = 4096;

    explicit DSGridManager(DataDocument& document) : document_(document) {}

    // Returns the grid for the cursor's current record. It is null, without an error, if there are no records
    // or the object lacks a field.
    ErrorNumber getGridInstance(RecordCursor& cursor, RDAnalysisObject& object, ValueGridPtr& grid);
    // Called where a group begins. If the object needs values from printing, computes its grid again from the
    // current values.
    ErrorNumber renewGrid(RecordCursor& cursor, RDAnalysisObject& object);
    std::size_t gridCount() const noexcept { return grids_.size(); }

    void removeGridsOf(const RDAnalysisObject& object);
    // Also removes the grids of the source's drill-downs.
    void removeGridsOfDataSource(const DSDataSourceBase& source);
    // Removes the grids whose values come from the details, because the order of the records may have
    // changed.
    void removeDetailGrids();
    // With `staleOnly`, removes only the grids that the source's latest run hasn't used.
    void dropDataSource(const DSDataSourceBase& source, bool staleOnly);
    void restampDataSource(const DSDataSourceBase& source);
    void clear();

    // Saves the grids in a separate stream, whose number is stored in the document's stream.
    ErrorNumber store(TslvStream& stream);
    // Loads nothing if the document's stream doesn't contain the number of the grids' stream. After an error,
    // there are no grids.
    ErrorNumber load(TslvStream& stream);

private:
    // Source, object, level and group. The source is first, so that its grids are next to each other.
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
    // The objects that notify the manager of changes.
    std::set<const CZObject*> watched_;
    // The number of the grids' stream that the last save left in the document's file; 0 before the first
    // save, even if the document was loaded with such a stream.
    DWORD streamNumber_ = 0;
};

// The instance of a chart or map for one group, with the values that it shows.
struct BoundInstance {
    ObservedPtr<DSObjectInstance> instance;
    ValueGridPtr grid;

    explicit operator bool() const noexcept { return instance && grid; }
};

// Finds the instance for the cursor's current record, and sets its grid. If the object's values can't be
// computed, leaves `bound` empty without an error, so that the report continues. Returns only userCancelled,
// errors such as too little memory, and those of a cube.
ErrorNumber bindInstance(RecordCursor& cursor, RDAnalysisObject& object, BoundInstance& bound);

}  // namespace varnock
