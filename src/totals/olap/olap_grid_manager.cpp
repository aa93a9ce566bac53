#include "totals/olap/olap_grid_manager.h"

#include "foundation/archives/archive_fields.h"
#include "model/olap/member_names.h"
#include "model/report/report_definition.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

namespace {

constexpr TextView olapStreamName = u"OlapGridStream";
// Grids from earlier versions are computed again.
constexpr WORD oldestShownGrids = 0x0900;

// Returns the members, each followed by a semicolon, or a single semicolon if there are none.
CString olapKeyText(const RDOlapGridObject& object, const OlapSliceMembers& members) {
    const bool arePaths = object.hasPendingSelections() && object.getCubeInfo();
    CString text;
    for (CString member : members) {
        if (arePaths && !member.empty())
            member = olapPathToUniqueName(member, object.getCubeInfo()->isOleDbForOlap());
        member.replace(u";", u"\x1F");
        text += member + u';';
    }
    return text.empty() ? u";" : text;
}

OlapSliceMembers membersOfKeyText(const CString& text) {
    OlapSliceMembers members;
    for (LONG start = 0, end = text.find(u';'); end >= 0; end = text.find(u';', start)) {
        members.push_back(text.mid(start, end - start));
        start = end + 1;
    }
    return members;
}

// Reduces each member to its first key that isn't empty, because reports that other programs have saved
// contain only these keys. A member has several keys if several fields select it.
OlapSliceMembers firstKeysOf(OlapSliceMembers members) {
    for (CString& member : members) {
        const TextView keys = member;
        const std::size_t first = std::min(keys.find_first_not_of(olapKeySeparator), keys.size());
        member = CString(keys.substr(first, keys.find(olapKeySeparator, first) - first));
    }
    return members;
}

// Whether the grid can be read from its cube again. If another program has saved the report, this may be
// impossible, and only the saved grids can be shown.
bool canBeComputed(const RDOlapGridObject& object) {
    return object.getView() || object.hasPendingSelections();
}

}  // namespace

DSOlapGridManager::DSOlapGridManager(RDReportDocument& document)
    : document_(document), stream_(document, olapStreamName) {}

DSOlapGridManager::Entries& DSOlapGridManager::entriesOf(RDOlapGridObject& object) {
    const auto [grids, isNew] = grids_.try_emplace(&object);
    if (isNew) object.addDependant(this);
    return grids->second.present;
}

CountedPtr<DSOLAPGrid> DSOlapGridManager::gridOf(RDOlapGridObject& object, const Entry& entry) const {
    CountedPtr<DSOLAPGrid> grid = entry.grid;
    if (grid) return grid;
    SpillReader reader = stream_.readerAt(entry.offset);
    // Ignores the error, because a grid that can't be read is computed again.
    if (DSOLAPGrid::read(reader, stream_.loadedForm(), object, grid)) clearCurrentError();
    return grid;
}

ErrorNumber DSOlapGridManager::getGrid(RDOlapGridObject& object, const OlapSliceMembers& members,
                                       CountedPtr<DSValueGrid>& grid, DSStatusSink* sink) {
    grid.reset();
    followKeyRules();
    Entries& entries = entriesOf(object);
    auto kept = entries.find(olapKeyText(object, members));
    if (kept == entries.end()) kept = entries.find(olapKeyText(object, firstKeysOf(members)));
    if (kept != entries.end()) grid = kept->second.grid = gridOf(object, kept->second);
    if (grid) return errors::none;

    if (sink) sink->stageNotice(StatusStage::readingOlapCube);
    OlapCellSet cells;
    CountedPtr<DSOLAPGrid> made;
    if (ErrorNumber error = readOlapGridCells(object, members, cells)) return error;
    if (ErrorNumber error = DSOLAPGrid::build(object, cells, made)) return error;
    // Uses the names of fixed conditions, which reading the cube may have completed. It may also have deleted
    // `entries`, so `entriesOf` is called again.
    OlapSliceMembers named = members;
    for (std::size_t index = 0; index < object.qualifyDimConditions().size(); ++index) {
        if (object.qualifyDimConditions()[index].isFixed())
            named[index] = object.qualifyDimConditions()[index].memberName;
    }
    grid = entriesOf(object)[olapKeyText(object, named)].grid = made;
    const auto count = static_cast<DWORD>(cells.cells.size());
    if (sink) sink->gridCellProgress(count, count);
    return errors::none;
}

void DSOlapGridManager::removeGrids(RDOlapGridObject& object) {
    if (grids_.erase(&object) != 0) object.removeDependant(this);
}

void DSOlapGridManager::followKeyRules() {
    const OlapKeyRules rules(*document_.reportDefinition());
    if (std::exchange(keyRules_, rules) == rules) return;
    for (auto& [object, grids] : grids_) {
        const bool isFixed =
            std::ranges::all_of(object->qualifyDimConditions(), &RDOlapGridQualifyDimCondition::isFixed);
        if (!isFixed && canBeComputed(*object)) grids = {};
    }
}

void DSOlapGridManager::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 == hint::deleted || hint1 == hint::gridValuesDiscarded || hint1 == hint::olapConditionsChanged)
        removeGrids(*static_cast<RDOlapGridObject*>(sender));
}

void DSOlapGridManager::discardAll() {
    while (!grids_.empty()) removeGrids(*grids_.begin()->first);
    stream_.discard();
}

void DSOlapGridManager::setGridsAside() {
    for (auto& [object, grids] : grids_) {
        if (canBeComputed(*object)) grids.former = std::exchange(grids.present, {});
    }
}

bool DSOlapGridManager::hasGridsAside(RDOlapGridObject& object) const {
    const auto found = grids_.find(&object);
    return found != grids_.end() && !found->second.former.empty();
}

void DSOlapGridManager::restoreGrids() {
    for (auto& [object, grids] : grids_) {
        if (canBeComputed(*object)) grids.present = std::exchange(grids.former, {});
    }
}

// --- In the file

ErrorNumber DSOlapGridManager::store(TslvStream& stream, bool hasFormerRecords) {
    followKeyRules();
    const auto isEmpty = [&](const auto& grids) { return grids.second.toStore(hasFormerRecords).empty(); };
    if (std::ranges::all_of(grids_, isEmpty)) return stream_.save(stream, {});
    const auto write = [&](const GridStream::AddGrid& add) { return writeGrids(add, hasFormerRecords); };
    return stream_.save(stream, write);
}

ErrorNumber DSOlapGridManager::writeGrids(const GridStream::AddGrid& add, bool hasFormerRecords) const {
    for (RDGridObject* object : document_.reportDefinition()->grids().olapGrids()) {
        const auto found = grids_.find(asOlapGrid(object));
        if (found == grids_.end()) continue;
        for (const auto& [key, entry] : found->second.toStore(hasFormerRecords)) {
            const CountedPtr<DSOLAPGrid> grid = gridOf(*found->first, entry);
            if (!grid) continue;
            SpillWriter record;
            if (ErrorNumber error = grid->write(record)) return error;
            if (ErrorNumber error = add(object->gridId(), key, record)) return error;
        }
    }
    return errors::none;
}

ErrorNumber DSOlapGridManager::load(TslvStream& stream) {
    followKeyRules();
    const ErrorNumber error = stream_.load(stream, [this](WORD gridId, const CString& key, DWORD offset) {
        RDOlapGridObject* object =
            gridId <= 0xFF
                ? asOlapGrid(document_.reportDefinition()->grids().findOlapGrid(static_cast<BYTE>(gridId)))
                : nullptr;
        if (!object || stream_.loadedForm().version < oldestShownGrids) return setError(errors::notSupported);
        entriesOf(*object)[olapKeyText(*object, membersOfKeyText(key))] = {nullptr, offset};
        return errors::none;
    });
    if (error) discardAll();
    return error;
}

ErrorNumber DSOlapGridManager::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    WORD formatVersion = 0;
    DWORD number = 0;
    fields.int16(formatVersion);
    if (formatVersion != 0) fields.int32(number);
    if (number != 0) document_.destroyBinaryData(number, olapStreamName);
    return fields.error();
}

}  // namespace varnock
