// Saves and loads cross-tabs in report files.
#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr RecordKind crossTabRecord{.tag = static_cast<WORD>(ReportObjectRecord::crossTab)};
constexpr WORD endOfCrossTab = 186;
// Ends the search for the record of lines, because the columns come right after it.
constexpr WORD crossTabColumnTag = 206;
// The order of the axes in the file. Saving and loading share it, so changing it would make
// existing files unreadable.
constexpr GridAxis storedAxes[] = {GridAxis::columns, GridAxis::rows};

}  // namespace

// Serves both reading and writing, so the order of the calls is the file format. Moving one breaks
// files already saved.
void RDCrossTabObject::fields(RecordFields& record, StoredCounts& counts) {
    gridFields(record, counts);
    record.int16(style_.suppressColumnGrandTotals);
    record.int16(style_.suppressRowGrandTotals);
    record.int32(style_.totalHeaderWidth.rows);
    record.whileBytesRemain();
    record.int32(style_.totalHeaderWidth.columns);
    // Reads or writes whether the lines beside grand totals are shown, because the list of lines in older
    // files doesn't contain these lines.
    for (WORD line = grid_line::firstOfGrandTotals; line < grid_line::count; ++line) {
        // Starts with the present state, which is what saving writes and what remains if loading
        // finds no value.
        bool shown = style_.lines.isShown(line);
        record.int16(shown);
        style_.lines.setShown(line, shown);
    }
    record.int16(style_.showSummaryLabels);
}

ErrorNumber RDCrossTabObject::save(TslvStream& stream) const {
    // The functions for fields also load, so they can't be const.
    auto& self = const_cast<RDCrossTabObject&>(*this);
    return saveFields(stream, [&](RecordFields& record) {
        StoredCounts counts;
        record.record(crossTabRecord, [&](RecordFields& inner) { self.fields(inner, counts); });
        // The formats go directly to the stream, between the main record and the lines, where
        // `loadBody` expects them.
        if (record.more()) record.fail(saveFormats(stream));
        self.style_.lines.fields(record);
        for (const GridAxis axis : storedAxes) {
            for (const auto& group : definition_.groups(axis))
                static_cast<RDCrossTabGroup&>(*group).fields(record);
        }
        for (const auto& cell : definition_.cells()) {
            // Each cell is stored with its place, from which loading can put it back into the
            // grid.
            PerAxis<WORD> place = definition_.getPlace(*cell);
            cell->fields(record, self, place);
        }
        record.mark(endOfCrossTab);
    });
}

// The main record comes first, because it supplies the counts that `loadParts` needs. The object
// registers only after everything has been read, so an error before that returns without
// registering it.
ErrorNumber RDCrossTabObject::loadBody(TslvStream& stream, RDSection& section) {
    const SizingElements sizing(*this);
    StoredCounts counts;
    if (ErrorNumber error =
            loadRecord(stream, crossTabRecord, [&](RecordFields& record) { fields(record, counts); })) {
        return error;
    }
    if (ErrorNumber error = loadFormats(stream, section)) return error;
    if (ErrorNumber error = loadParts(stream, counts)) return error;
    if (ErrorNumber error = registerWithReport(false)) return error;
    computeLayout();
    return errors::none;
}

ErrorNumber RDCrossTabObject::loadParts(TslvStream& stream, const StoredCounts& counts) {
    bool hasLines = false;
    // Looks for the lines no further than the first column. If there are none, the line set isn't
    // read and keeps its state.
    if (ErrorNumber error = stream.findRecord(GridLineSet::firstTag, hasLines, crossTabColumnTag))
        return error;
    // Collects the groups and cells outside the definition, so that a failed read doesn't leave it
    // half filled.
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
    // Hands over the parts only if all of them, up to the end mark, were read without error.
    return error ? error : assemble(std::move(groups), std::move(cells), RDCrossTabGroup::runtimeClass);
}

// Archives use the loader shared by grids; only the class of the groups is particular to
// cross-tabs.
ErrorNumber RDCrossTabObject::loadArchive(CArchive& archive) {
    return loadGridArchive(archive, RDCrossTabGroup::runtimeClass);
}

}  // namespace varnock
