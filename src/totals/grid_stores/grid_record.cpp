/*
 * Turns a computed cross-tab into a flat run of values and back. `writeGrid` stores the counts,
 * the column headers, each row header with its cells, a block of zeros and finally the name
 * values. `GridRecordReader` takes them in the same order, so a change on one side needs the same
 * change on the other. Nothing marks the parts, and the version in the form decides whether the
 * last two blocks are expected.
 */
#include "totals/grid_stores/grid_record.h"

#include "fields/manager/stored_references.h"
#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"
#include "rows/values/data_values.h"
#include "totals/spill/totaller_errors.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

namespace {

constexpr WORD othersHeaderFlag = 1;
// Records from 0x0700 on have a spare WORD for each row and column, and those from 0x0800 on also
// the name values. A record of version 0x0700 thus ends after the spare words.
constexpr WORD firstWithSpareWords = 0x0700;
constexpr WORD firstWithNames = 0x0800;
constexpr GridAxis axesInGridRecord[] = {GridAxis::columns, GridAxis::rows};

// --- Writing

ErrorNumber writeHeaderValue(DSFieldDataValue* value, SpillWriter& writer) {
    // A null value and a value without data both leave `raw` null and are stored as a bare size of
    // 0, with no field after it. `readHeaderValue` relies on that when it returns early.
    const void* raw = nullptr;
    if (ErrorNumber error = value ? value->getValue(raw) : errors::none) return error;
    // Writes only the beginning of a long text, which is more than any heading shows.
    const DWORD size = raw ? std::min<DWORD>(sizeOfValue(value->valueType(), raw), 0xFFFE) : 0;
    // 0xFFFE fits the WORD and is even, so a cut text keeps whole two-byte characters.
    writer.value<WORD>(static_cast<WORD>(size));
    if (size == 0) return errors::none;
    writer.bytes(raw, size);
    // The format also includes the value's field. Loading a cross-tab ignores it, and uses the field of the
    // group.
    const auto* withField = dynamic_cast<DSDataValue*>(value);
    const StoredFieldReference field(withField ? withField->getFieldDefinition() : nullptr);
    const bool hasField = field.index != StoredFieldReference::noIndex;
    // 1 says that there is no field and ends the value. 0 is followed by the kind and index, the 4
    // bytes that `readHeaderValue` skips.
    writer.value<WORD>(!hasField);
    if (!hasField) return errors::none;
    writer.value<WORD>(static_cast<WORD>(field.kind));
    writer.value<WORD>(field.index);
    return errors::none;
}

ErrorNumber writeGridParts(const DSCrossTabGrid& grid, SpillWriter& writer) {
    const std::vector<RDGridObject*>& crossTabs =
        grid.gridObject()->getReportDefinition()->grids().crossTabs();
    writer.value<WORD>(
        static_cast<WORD>(std::ranges::find(crossTabs, grid.gridObject()) - crossTabs.begin()));
    writer.value<WORD>(grid.getRowCount());
    writer.value<WORD>(grid.getColumnCount());
    for (const GridAxis axis : axesInGridRecord) {
        for (WORD i = 0; i < grid.getCount(axis); ++i) {
            if (ErrorNumber error = writeGridHeader(grid.getHeader(axis, i, false), writer)) return error;
            if (axis == GridAxis::columns) continue;
            // Cells are sparse: each has its column index before its values, and a row without
            // cells stores just the count 0.
            writer.value<WORD>(static_cast<WORD>(grid.cellsOfRow(i).size()));
            for (const auto& [column, values] : grid.cellsOfRow(i)) {
                writer.value<WORD>(column);
                writeValueRecord(values, writer);
            }
        }
    }
    writer.zeros((std::size_t{grid.getRowCount()} + grid.getColumnCount()) * sizeof(WORD));
    for (const GridAxis axis : axesInGridRecord) {
        for (WORD i = 0; i < grid.getCount(axis); ++i) {
            if (ErrorNumber error = writeHeaderValue(grid.getHeader(axis, i, false).nameValue.get(), writer))
                return error;
        }
    }
    return errors::none;
}

// --- Reading

class GridRecordReader {
public:
    GridRecordReader(SpillReader& reader, const GridRecordForm& form, const DSCrossTabTotallerInfo& info)
        : reader_(reader), form_(form), info_(info) {}

    ErrorNumber read(CountedPtr<DSCrossTabGrid>& grid) {
        reader_.value<WORD>();
        // Braces evaluate their values from left to right, so the row count is read first, as it
        // was written.
        const PerAxis<WORD> counts{reader_.value<WORD>(), reader_.value<WORD>()};
        for (const GridAxis axis : axesInGridRecord) {
            for (WORD i = 0; i < counts[axis] && !reader_.error(); ++i) {
                readHeader(axis);
                if (axis == GridAxis::columns) continue;
                if (ErrorNumber error = readCells(counts.columns)) return error;
            }
            reader_.check(isInStoredOrder(headers_[axis]));
        }
        if (form_.version >= firstWithSpareWords) {
            reader_.skipTo(reader_.position() + (std::uint64_t{counts.rows} + counts.columns) * sizeof(WORD));
        }
        for (const GridAxis axis : axesInGridRecord) {
            for (std::size_t i = 0; i < headers_[axis].size() && form_.version >= firstWithNames; ++i) {
                DSGridHeaderNode& header = headers_[axis][i];
                const DSGroupSubtotalInfo* group = groupOf(axis, header.level);
                header.nameValue = readHeaderValue(
                    reader_, form_, group ? group->options.groupNameField() : nullptr, ValueType::string);
            }
        }
        // Failed header checks don't return at once, so this is where their errors stop a
        // misshapen grid from being built.
        if (reader_.error()) return reader_.error();
        // Moves the collected headers and rows out, so a reader object serves for a single grid.
        grid = new DSCrossTabGrid(*info_.crossTabObject(), *info_.summaries, std::move(headers_),
                                  std::move(rows_));
        return errors::none;
    }

private:
    // Whether each total comes directly after what it sums up: only the last header has level 0, the grand
    // total, and the level never decreases by more than 1.
    static bool isInStoredOrder(const std::vector<DSGridHeaderNode>& headers) {
        // Levels 2, 2, 1, 2, 1, 0 pass. Levels 2, 0 fail, because 0 + 1 < 2: the total of level 1
        // is missing. An empty list fails too, so each axis needs at least its grand total.
        for (std::size_t i = 0; i + 1 < headers.size(); ++i) {
            if (headers[i].level == 0 || headers[i + 1].level + 1 < headers[i].level) return false;
        }
        return !headers.empty() && headers.back().level == 0;
    }

    const DSGroupSubtotalInfo* groupOf(GridAxis axis, WORD level) const {
        // Level 1 is the first group of the axis. Level 0, the grand total, and a level beyond the
        // groups give null, so `readHeader` can go on after a failed check.
        return level > 0 && level <= info_.groups[axis].size() ? &info_.groups[axis][level - 1u] : nullptr;
    }

    void readHeader(GridAxis axis) {
        DSGridHeaderNode& header = headers_[axis].emplace_back();
        header.level = reader_.value<WORD>();
        reader_.check(header.level <= info_.groups[axis].size());
        const DSGroupSubtotalInfo* group = groupOf(axis, header.level);
        const auto readOf = [this](const RDFieldDefinition* field) {
            return readHeaderValue(reader_, form_, field, field ? field->recordValueType() : ValueType::none);
        };
        header.groupValue = readOf(group ? group->groupField() : nullptr);
        header.secondValue = readOf(group ? group->options.conditionField() : nullptr);
        const WORD flags = reader_.value<WORD>();
        header.isOthersGroup = (flags & othersHeaderFlag) != 0;
        header.isNonLeaf = (flags & nonLeafHeaderFlag) != 0;
    }

    ErrorNumber readCells(WORD columnCount) {
        DSCrossTabGrid::Row& row = rows_.emplace_back();
        for (WORD count = reader_.value<WORD>(); count > 0; --count) {
            const WORD column = reader_.value<WORD>();
            // Columns must rise strictly and stay below the count: with 3 columns, 0 and 2 pass,
            // while a repeated 2 or a 3 ends the loop. The failure stays in the reader, where
            // `read` finds it.
            if (!reader_.check(column < columnCount && (row.empty() || column > row.back().column))) break;
            row.push_back({column, DSSummaryValues(info_.summaries.get())});
            if (ErrorNumber error = readValueRecord(reader_, form_.values, row.back().values)) return error;
        }
        return errors::none;
    }

    SpillReader& reader_;
    const GridRecordForm& form_;
    const DSCrossTabTotallerInfo& info_;
    PerAxis<std::vector<DSGridHeaderNode>> headers_;
    std::vector<DSCrossTabGrid::Row> rows_;
};

}  // namespace

ErrorNumber writeGridHeader(const DSGridHeaderNode& header, SpillWriter& writer) {
    writer.value<WORD>(header.level);
    if (ErrorNumber error = writeHeaderValue(header.groupValue.get(), writer)) return error;
    if (ErrorNumber error = writeHeaderValue(header.secondValue.get(), writer)) return error;
    writer.value<WORD>((header.isOthersGroup ? othersHeaderFlag : 0) |
                       (header.isNonLeaf ? nonLeafHeaderFlag : 0));
    return errors::none;
}

CountedPtr<DSFieldDataValue> readHeaderValue(SpillReader& reader, const GridRecordForm& form,
                                             const RDFieldDefinition* field, ValueType type) {
    const std::span<const BYTE> bytes = reader.bytes(reader.value<WORD>());
    if (bytes.empty()) return nullptr;
    CountedPtr<DSFieldDataValue> value;
    if (isStringOrMemoValueType(type)) {
        value =
            DSCachedDataValue::create(field, type, storedText(bytes, form.values.hasUnicodeTexts).c_str());
    } else if (reader.check(bytes.size() == storedLength(type))) {
        // `create` gets just a pointer here, so the check of the length must come first. Texts may
        // have any length.
        value = DSCachedDataValue::create(field, type, bytes.data());
    }
    if (reader.value<WORD>() == 0) reader.bytes(2 * sizeof(WORD));
    return value;
}

ErrorNumber writeGrid(const DSCrossTabGrid& grid, SpillWriter& writer) {
    return totallerErrors::because(totallerErrors::gridNotWritten, writeGridParts(grid, writer));
}

ErrorNumber readGrid(SpillReader& reader, const GridRecordForm& form, const DSCrossTabTotallerInfo& info,
                     CountedPtr<DSCrossTabGrid>& grid) {
    // Cleared first, so that the caller doesn't keep an earlier grid after a failure.
    grid.reset();
    return totallerErrors::because(totallerErrors::gridUnreadable,
                                   GridRecordReader(reader, form, info).read(grid));
}

}  // namespace varnock
