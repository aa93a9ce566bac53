// Assembles grids from the groups and cells of a file.
#include <unordered_map>

#include "foundation/archives/archive_fields.h"
#include "model/grids/grid_object.h"

namespace varnock {

ErrorNumber RDGridObject::assemble(PerAxis<RDGridObjectDefinition::Groups> groups,
                                   std::vector<RDGridObjectDefinition::StoredCell> cells,
                                   const CRuntimeClass& groupClass) {
    constexpr std::size_t maxEntries = 256;
    for (const GridAxis axis : gridAxes) {
        const auto isSound = [&](const auto& group) {
            return group->isKindOf(groupClass) && group->axis() == axis && group->grid_ == this;
        };
        if (groups[axis].empty() || groups[axis].size() > maxEntries ||
            !std::ranges::all_of(groups[axis], isSound)) {
            return setError(errors::invalidRecord);
        }
    }
    return definition_.assemble(std::move(groups), std::move(cells));
}

ErrorNumber RDGridObject::loadGridArchive(CArchive& archive, const CRuntimeClass& groupClass) {
    constexpr WORD sideArchiveWithId = 1290;
    ArchiveFields fields(archive, RDReportObject::loadArchive(archive));
    PerAxis<RDGridObjectDefinition::Groups> groups;
    std::vector<std::unique_ptr<RDGridCell>> cells;
    fields.version();
    // Skips the grid's id, because the report assigns a new one later.
    fields.side(sideArchiveWithId, [](ArchiveFields& more) {
        BYTE id = 0;
        more.int8(id);
    });
    // In archives, `gridLinesTakeSpace` comes before `showGrid` for cross-tabs, but after it for OLAP grids.
    fields.int16(isOlapGrid() ? style_.showGrid : style_.gridLinesTakeSpace);
    fields.int16(isOlapGrid() ? style_.gridLinesTakeSpace : style_.showGrid);
    fields.int32(style_.keptValue);
    fields.pair(headerExtents_.cy, headerExtents_.cx);
    fields.pair(placedOrigin_.x, placedOrigin_.y);
    fields.objects(cells);
    for (const GridAxis axis : gridAxes) fields.objects(groups[axis]);
    if (fields.error()) return fields.error();

    // Finds the row and the column of each cell, because archives only list the cells of each group.
    constexpr WORD nowhere = 0xFFFF;
    std::unordered_map<const RDGridCell*, PerAxis<WORD>> places;
    for (const auto& cell : cells) places[cell.get()] = {nowhere, nowhere};
    if (places.contains(nullptr)) return setError(errors::invalidRecord);
    for (const GridAxis axis : gridAxes) {
        WORD index = 0;
        for (const auto& group : groups[axis]) {
            if (!group) return setError(errors::invalidRecord);
            for (const RDGridCell* cell : group->cells_) places[cell][axis] = index;
            index += group->takesCells();
        }
    }
    std::vector<RDGridObjectDefinition::StoredCell> stored;
    for (std::unique_ptr<RDGridCell>& cell : cells) {
        const PerAxis<WORD> place = places[cell.get()];
        stored.push_back({std::move(cell), place});
    }
    return assemble(std::move(groups), std::move(stored), groupClass);
}

}  // namespace varnock
