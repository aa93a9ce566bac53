#include "records/instances/grid_manager.h"

#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/analysis/analysis_object.h"
#include "model/analysis/detail_value_grid.h"
#include "model/olap/olap_value_grid.h"
#include "records/cursor/record_cursor.h"
#include "records/document/data_document.h"
#include "records/instances/instance_manager.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/stored/record_streams.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

namespace {

constexpr RecordKind gridStreamRecord{.tag = 97, .version = 0x0701, .width = LengthWidth::one};
constexpr RecordKind gridStreamEnd{.tag = 98, .version = 0x0701, .width = LengthWidth::none};
constexpr RecordKind gridCountRecord{.tag = 106, .version = 0x0701, .width = LengthWidth::one};
constexpr RecordKind gridsEnd{.tag = 107, .version = 0x0701, .width = LengthWidth::none};
constexpr TextView analysisGridStreamName = u"AnalysisGridsStream";
// In earlier versions of the stream, labels have one byte per character.
constexpr DWORD gridFormWithUnicode = 2;

constexpr ErrorNumber storingGridsFailed{29843};
constexpr ErrorNumber loadingGridsFailed{29844};

// Returns the source under which the object's grids are stored. Drill-downs share their parent's grids,
// unless the object needs values from printing: a drill-down counts running totals from its own beginning.
DSDataSourceBase& sourceOfGrids(DSDataSourceBase& source, const RDAnalysisObject& object) {
    return object.needsValuesOfPrinting() ? source : source.recordHolder();
}

// Returns the key of the grid for the current group; none if there is no group. Reads more records until the
// group is complete.
ErrorNumber makeGridKey(RecordCursor& cursor, const RDAnalysisObject& object, std::optional<DSGridKey>& key) {
    if (!cursor.dataSource()) return errors::none;
    const WORD level = object.getValueGridDefinition()->groupLevel();
    // Creates a key for values from a cube even if there are no records. It contains the record only if a
    // condition of the OLAP grid reads a field.
    if (const auto* ofCube = objectCast<RDOlapValueGridDefinition>(object.getValueGridDefinition())) {
        const bool byRecord =
            ofCube->gridObject() && ofCube->gridObject()->isDataDependent() && !cursor.isAtEnd();
        key = {byRecord ? cursor.dataSource()->mapRecordNumber(cursor.getCurrentRecordNumber()) : 0, level,
               cursor.dataSource()->recordHolder().handle()};
    }
    if (key || !cursor.isInGroup(level)) return errors::none;
    const DWORD record = cursor.dataSource()->mapRecordNumber(cursor.getCurrentRecordNumber());
    ErrorNumber error = cursor.dataSource()->recordHolder().completeGroup(level, record, nullptr);
    // Gets the source again, because reading lets the host process messages, which may delete it.
    DSDataSourceBase* const source = cursor.dataSource();
    std::optional<TotallerGroup> group;
    if (!error && source) error = source->recordHolder().getGroupAt(level, record, group);
    if (group) key = {group->firstRecord(), level, sourceOfGrids(*source, object).handle()};
    return error;
}

// Whether the object's values can be computed from the records again. Values from printing are available only
// once, and a cube may be out of reach the next time.
bool comesAgainFromRecords(const RDAnalysisObject& object) {
    return !object.needsValuesOfPrinting() && !object.isOlapBased();
}

// Whether the error must stop the page. After other errors, the page is printed without the chart or map.
// Errors such as too little memory stop it, because a later attempt may succeed.
bool endsThePage(ErrorNumber error) {
    return error && (error == errors::userCancelled || ensureCurrentError(error)->isOfMachine());
}

}  // namespace

ErrorNumber bindInstance(RecordCursor& cursor, RDAnalysisObject& object, BoundInstance& bound) {
    bound = {};
    if (!cursor.dataSource()) return errors::none;
    DataSourceManager& manager = cursor.dataSource()->getDataSourceManager();
    const ErrorNumber error = manager.getGridManager().getGridInstance(cursor, object, bound.grid);
    // Returns errors of a cube instead of printing the page without the chart, because the OLAP grid that
    // could also report them is often suppressed.
    const bool isOfCube = error && error != errors::notSupported && object.isOlapBased();
    if (endsThePage(error) || isOfCube) return error;
    if (error) clearCurrentError();
    if (bound.grid) bound.instance = manager.getObjectInstanceManager().getInstance(cursor, object);
    if (bound.instance) bound.instance->setValueGrid(bound.grid.get());
    return errors::none;
}

// --- Finding and creating grids

DSGridManager::Place DSGridManager::placeOf(const RDAnalysisObject& object, const DSGridKey& key) {
    return {key.dataSource, &object, key.groupLevel, key.instanceNumber};
}

ErrorNumber DSGridManager::getGridInstance(RecordCursor& cursor, RDAnalysisObject& object,
                                           ValueGridPtr& grid) {
    return provideGrid(cursor, object, false, grid);
}

ErrorNumber DSGridManager::renewGrid(RecordCursor& cursor, RDAnalysisObject& object) {
    ValueGridPtr grid;
    const ErrorNumber error =
        object.needsValuesOfPrinting() ? provideGrid(cursor, object, true, grid) : errors::none;
    if (endsThePage(error)) return error;
    if (error) clearCurrentError();
    return errors::none;
}

ErrorNumber DSGridManager::provideGrid(RecordCursor& cursor, RDAnalysisObject& object, bool anew,
                                       ValueGridPtr& grid) {
    grid.reset();
    const RDValueGridDefinitionBase* values = object.getValueGridDefinition();
    if (!values || !values->isComplete()) return errors::none;
    std::optional<DSGridKey> key;
    if (ErrorNumber error = makeGridKey(cursor, object, key); error || !key) return error;

    if (anew) grids_.erase(placeOf(object, *key));
    if (const auto kept = grids_.find(placeOf(object, *key)); kept != grids_.end()) {
        grid = kept->second.grid;
    } else {
        ValueGridPtr made = DSGridValueBase::create(object);
        if (ErrorNumber error = cursor.fillValueGrid(*made); error || !cursor.dataSource()) return error;
        made->key = *key;
        addGrid(grid = std::move(made), cursor.dataSource()->recordHolder().handle());
    }
    grid->stamp = sourceOfGrids(*cursor.dataSource(), object).generation();
    return errors::none;
}

void DSGridManager::addGrid(ValueGridPtr grid, DWORD holder) {
    RDAnalysisObject& object = *grid->getOwner();
    if (!watched_.contains(&object)) {
        object.addDependant(this);
        watched_.insert(&object);
    }
    const Place place = placeOf(object, grid->key);
    grids_[place] = {std::move(grid), holder};
    if (!comesAgainFromRecords(object)) return;
    spare_.push_back(place);
    if (spare_.size() <= maxSpareGrids) return;
    grids_.erase(spare_.front());
    spare_.pop_front();
}

// --- Deleting grids

void DSGridManager::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 != hint::deleted && hint1 != hint::instancesRemoved && hint1 != hint::instancesInvalid) return;
    if (hint1 == hint::deleted) watched_.erase(sender);
    std::erase_if(grids_, [&](const auto& each) { return std::get<const CZObject*>(each.first) == sender; });
}

void DSGridManager::removeGridsOf(const RDAnalysisObject& object) {
    std::erase_if(grids_, [&](const auto& each) { return each.second.grid->getOwner() == &object; });
}

void DSGridManager::removeGridsOfDataSource(const DSDataSourceBase& source) {
    dropDataSource(source, false);
    std::erase_if(grids_, [&](const auto& each) { return each.second.holder == source.handle(); });
}

void DSGridManager::removeDetailGrids() {
    std::erase_if(grids_, [](const auto& each) {
        const auto* details =
            objectCast<RDDetailValueGridDefinition>(each.second.grid->getOwner()->getValueGridDefinition());
        return details != nullptr;
    });
}

std::ranges::subrange<DSGridManager::Entries::iterator> DSGridManager::entriesOf(
    const DSDataSourceBase& source) {
    return {grids_.lower_bound({source.handle(), nullptr, 0, 0}),
            grids_.lower_bound({source.handle() + 1, nullptr, 0, 0})};
}

void DSGridManager::dropDataSource(const DSDataSourceBase& source, bool staleOnly) {
    const auto entries = entriesOf(source);
    for (auto entry = entries.begin(); entry != entries.end();) {
        const bool ends = !staleOnly || entry->second.grid->stamp < source.generation();
        entry = ends ? grids_.erase(entry) : std::next(entry);
    }
}

void DSGridManager::restampDataSource(const DSDataSourceBase& source) {
    for (auto& [place, entry] : entriesOf(source)) entry.grid->stamp = source.generation();
}

void DSGridManager::clear() {
    grids_.clear();
    spare_.clear();
}

// --- Saving and loading

ErrorNumber DSGridManager::store(TslvStream& stream) {
    constexpr WORD noIndex = 0xFFFF;
    const DataSourceManager& manager = document_.dataSourceManager();
    std::map<DWORD, WORD> indexes;
    for (const DSDataSourceBase* source : manager.dataSources()) {
        if (const WORD index = manager.getStoredIndex(*source); index != noIndex)
            indexes[source->handle()] = index;
    }
    std::vector<const DSGridValueBase*> stored;
    for (const auto& [place, entry] : grids_) {
        if (indexes.contains(entry.grid->key.dataSource) && entry.grid->isStorable() &&
            stored.size() < 0xFFFF)
            stored.push_back(entry.grid.get());
    }
    const GridSourceIndexes sources{.indexOf = [&](DWORD handle) { return indexes[handle]; }, .sourceAt = {}};
    const auto write = [&](TslvStream& own) {
        return saveFields(own, [&](RecordFields& record) {
            auto count = static_cast<WORD>(stored.size());
            record.record(gridCountRecord, [&](RecordFields& inner) { inner.int16(count); });
            for (const DSGridValueBase* grid : stored) {
                if (!record.error()) record.fail(grid->store(own, sources));
            }
            record.mark(gridsEnd);
        });
    };

    DWORD number = document_.nextBinaryDataNumber();
    if (streamNumber_ != 0) document_.destroyBinaryData(streamNumber_, analysisGridStreamName);
    const RecordStreamName name{
        .name = analysisGridStreamName, .number = number, .format = stream.creatorFlags()};
    if (ErrorNumber error = writeRecordStream(document_, name, write))
        return setError(storingGridsFailed, error);
    document_.whenSaveIsKept([this, number] { streamNumber_ = number; });
    return saveFields(stream, [&](RecordFields& record) {
        record.record(gridStreamRecord, [&](RecordFields& inner) {
            inner.spare32(gridFormWithUnicode);
            inner.int32(number);
        });
        record.mark(gridStreamEnd);
    });
}

ErrorNumber DSGridManager::load(TslvStream& stream) {
    bool present = false;
    DWORD form = 0;
    DWORD number = 0;
    ErrorNumber error = loadFields(stream, [&](RecordFields& record) {
        record.optionalRecord(gridStreamRecord, present, [&](RecordFields& inner) {
            inner.int32(form);
            inner.int32(number);
        });
        if (present) record.mark(gridStreamEnd);
    });
    const auto read = [&](TslvStream& own) { return readGrids(own, form >= gridFormWithUnicode); };
    bool found = false;
    if (!error && present)
        error = readRecordStream(document_, {.name = analysisGridStreamName, .number = number}, read, found);
    if (!error) return errors::none;
    clear();
    return setError(loadingGridsFailed, error);
}

ErrorNumber DSGridManager::readGrids(TslvStream& own, bool hasUnicodeTexts) {
    const auto handleAt = [this](WORD index) {
        const DSDataSourceBase* source = document_.dataSourceManager().getDataSourceAt(index);
        return source ? source->handle() : DSGridKey::noDataSource;
    };
    WORD count = 0;
    if (ErrorNumber error =
            loadRecord(own, gridCountRecord, [&](RecordFields& record) { record.int16(count); }))
        return error;
    for (; count > 0; --count) {
        std::unique_ptr<DSGridValueBase> grid;
        if (ErrorNumber error =
                DSGridValueBase::loadValueGrid(own, *document_.reportDefinition(),
                                               {.indexOf = {}, .sourceAt = handleAt}, hasUnicodeTexts, grid))
            return error;
        const DWORD source = grid->key.dataSource;
        const RDAnalysisObject& object = *grid->getOwner();
        // Ignores stored grids that can be computed again. They may be out of date, because the order of
        // records, which decides the order of a chart's series, may have changed since the save.
        if (source != DSGridKey::noDataSource && !comesAgainFromRecords(object) && !object.usesXYData())
            addGrid(std::move(grid), source);
    }
    return loadMark(own, gridsEnd);
}

}  // namespace varnock
