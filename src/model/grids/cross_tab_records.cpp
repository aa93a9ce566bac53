// How cross-tabs stand in report files.
#include <unordered_map>

#include "foundation/archives/archive_fields.h"
#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr RecordKind crossTabRecord{.tag = static_cast<WORD>(ReportObjectRecord::crossTab)};
constexpr WORD endOfCrossTab = 186;
constexpr WORD crossTabColumnTag = 206;
constexpr GridAxis storedAxes[] = {GridAxis::columns, GridAxis::rows};

}  // namespace

void RDCrossTabObject::fields(RecordFields& record, StoredCounts& counts) {
    gridFields(record, counts);
    record.int16(style_.suppressColumnGrandTotals);
    record.int16(style_.suppressRowGrandTotals);
    record.int32(style_.totalHeaderWidth.rows);
    record.whileBytesRemain();
    record.int32(style_.totalHeaderWidth.columns);
    // For files whose set of lines doesn't have these.
    for (WORD line = grid_line::firstOfGrandTotals; line < grid_line::count; ++line) {
        bool shown = style_.lines.isShown(line);
        record.int16(shown);
        style_.lines.setShown(line, shown);
    }
    record.int16(style_.showSummaryLabels);
}

ErrorNumber RDCrossTabObject::save(TslvStream& stream) const {
    auto& self = const_cast<RDCrossTabObject&>(*this);
    return saveFields(stream, [&](RecordFields& record) {
        StoredCounts counts;
        record.record(crossTabRecord, [&](RecordFields& inner) { self.fields(inner, counts); });
        if (record.more()) record.fail(saveFormats(stream));
        self.style_.lines.fields(record);
        for (const GridAxis axis : storedAxes) {
            for (const auto& group : definition_.groups(axis))
                static_cast<RDCrossTabGroup&>(*group).fields(record);
        }
        for (const auto& cell : definition_.cells()) {
            PerAxis<WORD> place = definition_.getPlace(*cell);
            cell->fields(record, self, place);
        }
        record.mark(endOfCrossTab);
    });
}

ErrorNumber RDCrossTabObject::loadBody(TslvStream& stream, RDSection& section) {
    const SizingElements sizing(*this);
    StoredCounts counts;
    if (ErrorNumber error =
            loadRecord(stream, crossTabRecord, [&](RecordFields& record) { fields(record, counts); })) {
        return error;
    }
    if (ErrorNumber error = loadFormats(stream, section)) return error;
    ownFormat().keepTogether = false;
    ownFormat().setConditionFormula(nullptr, ConditionId::keepObjectTogether);
    if (ErrorNumber error = loadParts(stream, counts)) return error;
    // Summaries and group names find their cross-tab by its number.
    if (getReportDefinition()->findCrossTabById(gridId())) return setError(errors::invalidRecord);
    if (ErrorNumber error = registerWithReport(false)) return error;
    computeLayout();
    return errors::none;
}

ErrorNumber RDCrossTabObject::loadParts(TslvStream& stream, const StoredCounts& counts) {
    bool hasLines = false;
    if (ErrorNumber error = stream.findRecord(GridLineSet::firstTag, hasLines, crossTabColumnTag))
        return error;
    PerAxis<RDGridObjectDefinition::Groups> groups;
    std::vector<RDGridObjectDefinition::StoredCell> cells;
    const ErrorNumber error = loadFields(stream, [&](RecordFields& record) {
        if (hasLines) style_.lines.fields(record);
        for (const GridAxis axis : storedAxes) {
            record.elements(groups[axis], counts.entries[axis], [&](std::unique_ptr<RDGridGroup>& group) {
                group = std::make_unique<RDCrossTabGroup>(axis, this);
                static_cast<RDCrossTabGroup&>(*group).fields(record);
            });
        }
        record.elements(cells, counts.cells, [&](RDGridObjectDefinition::StoredCell& stored) {
            stored.cell = std::make_unique<RDGridCell>();
            stored.cell->fields(record, *this, stored.place);
        });
        record.mark(endOfCrossTab);
    });
    return error ? error : assemble(std::move(groups), std::move(cells));
}

ErrorNumber RDCrossTabObject::assemble(PerAxis<RDGridObjectDefinition::Groups> groups,
                                       std::vector<RDGridObjectDefinition::StoredCell> cells) {
    constexpr std::size_t mostEntries = 256;
    for (const GridAxis axis : gridAxes) {
        const auto isSound = [&](const auto& group) {
            return objectCast<RDCrossTabGroup>(group.get()) && group->axis() == axis && group->grid_ == this;
        };
        if (groups[axis].empty() || groups[axis].size() > mostEntries ||
            !std::ranges::all_of(groups[axis], isSound)) {
            return setError(errors::invalidRecord);
        }
    }
    return definition_.assemble(std::move(groups), std::move(cells));
}

ErrorNumber RDCrossTabObject::loadArchive(CArchive& archive) {
    constexpr WORD sideArchiveWithId = 1290;
    ArchiveFields fields(archive, RDReportObject::loadArchive(archive));
    PerAxis<RDGridObjectDefinition::Groups> groups;
    std::vector<std::unique_ptr<RDGridCell>> cells;
    fields.version();
    // The report gives it a new number when all has been read.
    fields.side(sideArchiveWithId, [](ArchiveFields& more) {
        BYTE id = 0;
        more.int8(id);
    });
    fields.int16(style_.gridLinesTakeSpace);
    fields.int16(style_.showGrid);
    fields.int32(style_.keptValue);
    fields.pair(headerExtents_.cy, headerExtents_.cx);
    fields.pair(placedOrigin_.x, placedOrigin_.y);
    fields.objects(cells);
    for (const GridAxis axis : gridAxes) fields.objects(groups[axis]);
    if (fields.error()) return fields.error();

    // Here the groups say which cells are theirs.
    constexpr WORD nowhere = 0xFFFF;
    std::unordered_map<const RDGridCell*, PerAxis<WORD>> places;
    for (const auto& cell : cells) places[cell.get()] = {nowhere, nowhere};
    if (places.contains(nullptr)) return setError(errors::invalidRecord);
    for (const GridAxis axis : gridAxes) {
        for (std::size_t i = 0; i < groups[axis].size(); ++i) {
            if (!groups[axis][i]) return setError(errors::invalidRecord);
            for (const RDGridCell* cell : groups[axis][i]->cells_) places[cell][axis] = static_cast<WORD>(i);
        }
    }
    std::vector<RDGridObjectDefinition::StoredCell> stored;
    for (std::unique_ptr<RDGridCell>& cell : cells) {
        const PerAxis<WORD> place = places[cell.get()];
        stored.push_back({std::move(cell), place});
    }
    return assemble(std::move(groups), std::move(stored));
}

}  // namespace varnock
