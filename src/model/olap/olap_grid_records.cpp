// Saves and loads OLAP grids in report files.
#include "foundation/archives/archive_fields.h"
#include "model/grids/grid_field_object.h"
#include "model/olap/olap_grid_object.h"
#include "model/olap/section_heading.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// Used as it stands for saving. `loadBody` copies it and puts the tag found in the stream in place
// of this one, so the same field list also reads a grid record under another tag.
constexpr RecordKind olapGridRecord{.tag = static_cast<WORD>(ReportObjectRecord::olapGrid3),
                                    .width = LengthWidth::four};
// The tags that mark the end of an OLAP grid: the current one, then those of older files.
constexpr WORD endsOfOlapGrid[] = {354, 352, 188};
constexpr WORD olapColumnTag = 208;
constexpr GridAxis columnsThenRows[] = {GridAxis::columns, GridAxis::rows};

// The selections or level ranges of an axis, which all groups of a dimension share. Stores each one only
// once, and for each group the index of its own.
template <class Pointer>
struct SharedByGroups {
    std::vector<Pointer> shared;
    std::vector<WORD> indexes;
    // Kept apart from `shared.size()` because the grid record holds the count of selections, while
    // the selections themselves follow only after that record.
    WORD count = 0;

    // Collects nothing if `member` is null in any group.
    void collect(const RDOlapGridObject& grid, GridAxis axis, Pointer RDOlapGridGroup::*member) {
        // Compares each pointer only with the last one stored, so the groups of a dimension must
        // be adjacent and share one object. Entries with A, A, B, B give `shared` {A, B}, indexes
        // 0, 0, 1, 1 and a count of 2.
        for (WORD entry = 0; entry < grid.getEntryCount(axis); ++entry) {
            const Pointer& one = grid.getOlapGroup(axis, entry)->*member;
            if (!one) {
                *this = {};
                return;
            }
            if (shared.empty() || shared.back() != one) shared.push_back(one);
            count = static_cast<WORD>(shared.size());
            indexes.push_back(count - 1);
        }
    }
    void indexFields(RecordFields& record) {
        record.list16(indexes, [&](WORD& index) { record.int16(index); });
    }
    // An index from a file may be missing or too large; the entry then gets null instead of an
    // access beyond the vector. With indexes 0, 0, 1 and two shared objects, entry 2 gets the
    // second object and entry 3 gets null.
    Pointer of(std::size_t entry) const {
        return entry < indexes.size() && indexes[entry] < shared.size() ? shared[indexes[entry]] : nullptr;
    }
};

}  // namespace

// What the grid record says about the parts that come after it. On loading, `fields` fills it,
// `selectionFields` reads as many selections as were announced, and `loadElements` hands the
// shared objects to the groups.
struct RDOlapGridObject::StoredParts {
    StoredCounts counts;
    WORD conditionCount = 0;
    PerAxis<SharedByGroups<OlapSelectionPtr>> selections;
    bool hasLevelRanges = false;
    PerAxis<SharedByGroups<std::shared_ptr<RDIndexPair>>> levelRanges;

    void selectionFields(RecordFields& record) {
        for (const GridAxis axis : columnsThenRows) {
            record.elements(selections[axis].shared, selections[axis].count,
                            [&](OlapSelectionPtr& selection) { olapSelectionFields(record, selection); });
        }
    }
};

void RDOlapGridObject::viewFields(RecordFields& record) {
    if (!record.more()) return;
    std::vector<CString> texts = foreignViewTexts_;
    if (view_ && !record.loading()) texts = {view_->toXml()};
    record.list16(texts, [&](CString& text) { record.string(text); });
    if (!record.loading() || record.error()) return;
    if (texts.empty()) return record.fail(errors::notSupported);
    // Reads only the last view, which contains everything, because each view is derived from those before it.
    record.fail(OlapView::fromXml(texts.back(), view_));
    // Without a usable view the texts stay as they were read, and a later save writes them back.
    if (!view_) foreignViewTexts_ = std::move(texts);
}

void RDOlapGridObject::fields(RecordFields& record, StoredParts& parts) {
    const RDOLAPCubeManager& cubes = *getReportDefinition()->getOlapCubes();
    // The cube is stored as its index in the report's cube manager, so the cubes must be there
    // before a grid is loaded.
    WORD cubeIndex = cubes.getIndex(cube_.get());
    gridFields(record, parts.counts);
    record.int16(showCaptions_);
    record.int16(parts.conditionCount);
    record.int16(cubeIndex);
    if (record.loading()) cube_ = cubes.getCube(cubeIndex);
    for (const GridAxis axis : columnsThenRows) record.int16(parts.selections[axis].count);
    for (const GridAxis axis : columnsThenRows) parts.selections[axis].indexFields(record);
    record.whileBytesRemain();
    record.packedPair(bodySize_.cx, bodySize_.cy);
    viewFields(record);
    record.int16(parts.hasLevelRanges);
    if (!parts.hasLevelRanges) return;
    for (const GridAxis axis : gridAxes) {
        // Unlike the selections, the ranges lie inside the grid record, as lists with their own
        // length. On loading, each pointer is still null and needs an object before its fields can
        // be read.
        record.list16(parts.levelRanges[axis].shared, [&](std::shared_ptr<RDIndexPair>& range) {
            if (record.loading()) range = std::make_shared<RDIndexPair>();
            range->fields(record);
        });
    }
    for (const GridAxis axis : gridAxes) parts.levelRanges[axis].indexFields(record);
}

// Stores the place and a content flag in one record, then the content, then an end mark. On
// loading, `place` receives the stored position, which `assemble` needs later; on saving it is a
// copy taken from `definition_`.
void RDOlapGridObject::cellFields(RecordFields& record, RDGridCell& cell, PerAxis<WORD>& place) {
    constexpr WORD endOfCell = 218;
    bool hasContent = cell.getObjectCount() > 0;
    record.record({.tag = 217, .width = LengthWidth::one}, [&](RecordFields& inner) {
        cell.placeRecord(inner, place);
        inner.int16(hasContent);
    });
    const auto load = [&](TslvStream& stream) {
        std::unique_ptr<RDFieldObjectInCrossTab> content;
        const ErrorNumber error = RDFieldObjectInCrossTab::create(stream, *this, content);
        if (content) cell.objects_.addEntry(std::move(content));
        return error;
    };
    if (hasContent)
        record.custom(load, [&](TslvStream& stream) { return cell.getObjectAt(0)->save(stream); });
    record.mark(endOfCell);
}

ErrorNumber RDOlapGridObject::save(TslvStream& stream) const {
    auto& self = const_cast<RDOlapGridObject&>(*this);
    // Saves pending selections as they were loaded, so that a save doesn't need the cube.
    StoredParts parts;
    parts.conditionCount = static_cast<WORD>(conditions_.size());
    for (const GridAxis axis : gridAxes) {
        parts.selections[axis].collect(*this, axis, &RDOlapGridGroup::selection);
        parts.levelRanges[axis].collect(*this, axis, &RDOlapGridGroup::levelRange);
    }
    // Ranges are stored only if the number on each axis equals its number of dimensions. If one
    // group of an axis with two dimensions lacks its range, `collect` leaves a count of 0, not 2,
    // and the file gets no ranges for either axis.
    parts.hasLevelRanges = std::ranges::all_of(
        gridAxes, [&](GridAxis axis) { return parts.levelRanges[axis].count == getDimensionCount(axis); });
    // The order must stay that of `loadBody` and `loadElements`: grid record, selections, formats,
    // lines, groups, cells, conditions, heading, end mark.
    return saveFields(stream, [&](RecordFields& record) {
        record.record(olapGridRecord, [&](RecordFields& inner) { self.fields(inner, parts); });
        parts.selectionFields(record);
        if (record.more()) record.fail(saveFormats(stream));
        self.style_.lines.fields(record);
        for (const GridAxis axis : columnsThenRows) {
            for (WORD entry = 0; entry < getEntryCount(axis); ++entry)
                getOlapGroup(axis, entry)->fields(record);
        }
        for (const auto& cell : definition_.cells()) {
            PerAxis<WORD> place = definition_.getPlace(*cell);
            self.cellFields(record, *cell, place);
        }
        for (RDOlapGridQualifyDimCondition& condition : self.conditions_)
            condition.fields(record, *getReportDefinition()->getFieldManager());
        if (record.more()) record.fail(heading_->save(stream));
        record.mark(endsOfOlapGrid[0]);
    });
}

ErrorNumber RDOlapGridObject::loadBody(TslvStream& stream, RDSection& section) {
    // The report provides the cubes and the field manager, which the steps below use without a
    // check.
    if (!getReportDefinition()) return setError(errors::notSupported);
    const SizingElements sizing(*this);
    RecordKind ownRecord = olapGridRecord;
    if (ErrorNumber error = stream.peekNextTag(ownRecord.tag)) return error;
    StoredParts parts;
    if (ErrorNumber error = loadFields(stream, [&](RecordFields& record) {
            record.record(ownRecord, [&](RecordFields& inner) { fields(inner, parts); });
            parts.selectionFields(record);
        })) {
        return error;
    }
    if (ErrorNumber error = loadFormats(stream, section)) return error;
    if (ErrorNumber error = loadElements(stream, parts)) return error;
    heading_ = std::make_unique<RDOlapGridSectionHeadingObject>(*this);
    if (ErrorNumber error = heading_->loadBody(stream, section)) return error;

    WORD end = 0;
    if (ErrorNumber error = stream.peekNextTag(end)) return error;
    // Accepts each of the known end tags. For another one, such as 400, it asks `loadMark` for
    // 354, the current tag.
    if (ErrorNumber error =
            loadMark(stream, std::ranges::count(endsOfOlapGrid, end) ? end : endsOfOlapGrid[0]))
        return error;
    // Registers the grid only after its whole content has been read, so an error above leaves
    // before this step.
    if (ErrorNumber error = registerWithReport(false)) return error;
    computeLayout();
    return errors::none;
}

ErrorNumber RDOlapGridObject::loadElements(TslvStream& stream, StoredParts& parts) {
    bool hasLines = false;
    // Line formats may be absent; `style_.lines` then keeps its values and the groups are read
    // next.
    if (ErrorNumber error = stream.findRecord(GridLineSet::firstTag, hasLines, olapColumnTag)) return error;
    PerAxis<RDGridObjectDefinition::Groups> groups;
    std::vector<RDGridObjectDefinition::StoredCell> cells;
    const ErrorNumber error = loadFields(stream, [&](RecordFields& record) {
        if (hasLines) style_.lines.fields(record);
        for (const GridAxis axis : columnsThenRows) {
            record.elements(groups[axis], parts.counts.entries[axis],
                            [&](std::unique_ptr<RDGridGroup>& place) {
                                auto group = std::make_unique<RDOlapGridGroup>(axis, this);
                                group->fields(record);
                                // Relies on `elements` adding the new element to the list before
                                // this runs: the index of the current entry is then the size minus
                                // 1.
                                group->selection = parts.selections[axis].of(groups[axis].size() - 1);
                                group->levelRange = parts.levelRanges[axis].of(groups[axis].size() - 1);
                                place = std::move(group);
                            });
        }
        record.elements(cells, parts.counts.cells, [&](RDGridObjectDefinition::StoredCell& stored) {
            stored.cell = std::make_unique<RDGridCell>();
            cellFields(record, *stored.cell, stored.place);
        });
        record.elements(conditions_, parts.conditionCount, [&](RDOlapGridQualifyDimCondition& condition) {
            condition.fields(record, *getReportDefinition()->getFieldManager());
        });
    });
    // Groups and cells are held in local lists until here, and are joined to a grid only if all
    // fields were read without an error.
    return error ? error : assemble(std::move(groups), std::move(cells), RDOlapGridGroup::runtimeClass);
}

// --- The oldest form

ErrorNumber RDOlapGridObject::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, loadGridArchive(archive, RDOlapGridGroup::runtimeClass));
    fields.version();
    fields.object(cube_);
    RDOlapGridQualifyDimCondition::readArchivedList(fields, conditions_);
    fields.int16(showCaptions_);
    return fields.error();
}

ErrorNumber RDOlapGridObject::finishReadingArchive() {
    // `loadArchive` creates no heading, unlike `loadBody`, so a new one is made here before the
    // base class finishes.
    heading_ = std::make_unique<RDOlapGridSectionHeadingObject>(*this);
    return RDGridObject::finishReadingArchive();
}

}  // namespace varnock
