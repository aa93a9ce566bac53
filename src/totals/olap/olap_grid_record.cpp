// The stored form of one computed OLAP grid.
#include <bit>

#include "model/olap/olap_grid_object.h"
#include "totals/grid_stores/grid_record.h"
#include "totals/olap/olap_grid.h"
#include "totals/spill/totaller_errors.h"

namespace varnock {

namespace {

constexpr GridAxis axesInOlapRecord[] = {GridAxis::columns, GridAxis::rows};

ErrorNumber writeMemberText(const CString& text, SpillWriter& writer) {
    const std::size_t size = (text.view().size() + 1) * sizeof(char16_t);
    if (size > 0xFFFF) return setError(errors::notSupported);
    writer.value<WORD>(static_cast<WORD>(size));
    writer.bytes(text.c_str(), size);
    return errors::none;
}

CString readMemberText(SpillReader& reader, const GridRecordForm& form) {
    return storedText(reader.bytes(reader.value<WORD>()), form.values.hasUnicodeTexts).c_str();
}

CString readShownMember(SpillReader& reader, const GridRecordForm& form) {
    const CountedPtr<DSFieldDataValue> value = readHeaderValue(reader, form, nullptr, ValueType::string);
    const void* text = nullptr;
    return value && !value->getValue(text) && text ? static_cast<const char16_t*>(text) : u"";
}

}  // namespace

ErrorNumber DSOLAPGrid::write(SpillWriter& writer) const {
    writer.value<WORD>(gridObject()->gridId());
    writer.value<WORD>(getRowCount());
    writer.value<WORD>(getColumnCount());
    for (const GridAxis axis : axesInOlapRecord) {
        for (const DSGridHeaderNode& header : headers_[axis]) {
            ErrorNumber error = writeGridHeader(header, writer);
            for (const CString& text : texts_[axis][header.position]) {
                if (!error) error = writeMemberText(text, writer);
            }
            if (error) return setError(totallerErrors::gridNotWritten, error);
            if (axis == GridAxis::columns) continue;
            writer.value<WORD>(static_cast<WORD>(rows_[header.position].size()));
            for (const auto& [column, value] : rows_[header.position]) {
                writer.value<WORD>(column);
                writer.value<std::uint64_t>(std::bit_cast<std::uint64_t>(value));
            }
        }
    }
    // Ends the record with two words for each header, an unused one and a 0 for "no third value", and with a
    // 1, which means that all headers are included.
    writer.zeros((std::size_t{getRowCount()} + getColumnCount()) * 2 * sizeof(WORD));
    writer.value<WORD>(1);
    return errors::none;
}

ErrorNumber DSOLAPGrid::read(SpillReader& reader, const GridRecordForm& form, RDOlapGridObject& object,
                             CountedPtr<DSOLAPGrid>& grid) {
    CountedPtr<DSOLAPGrid> made(new DSOLAPGrid(object));
    reader.value<WORD>();
    const PerAxis<WORD> counts{reader.value<WORD>(), reader.value<WORD>()};
    for (const GridAxis axis : axesInOlapRecord) {
        for (WORD index = 0; index < counts[axis]; ++index) {
            const WORD level = reader.value<WORD>();
            const CString shown = readShownMember(reader, form);
            readShownMember(reader, form);
            const bool isNonLeaf = (reader.value<WORD>() & nonLeafHeaderFlag) != 0;
            MemberTexts texts;
            for (CString& text : texts) text = readMemberText(reader, form);
            const RDGridGroup* group = object.getEntry(axis, level);
            if (!reader.check(group && (isNonLeaf || group->takesCells())) || reader.error()) break;
            made->addHeader(axis, level, isNonLeaf, shown, std::move(texts));
            for (WORD count = axis == GridAxis::rows ? reader.value<WORD>() : WORD{0}; count > 0; --count) {
                std::vector<Cell>& row = made->rows_.back();
                const WORD column = reader.value<WORD>();
                if (!reader.check(column < counts.columns && (row.empty() || column > row.back().column)))
                    break;
                row.push_back({column, std::bit_cast<double>(reader.value<std::uint64_t>())});
            }
        }
    }
    if (reader.error()) return setError(totallerErrors::gridUnreadable, reader.error());
    made->linkHeaders(!object.hasPendingSelections());
    grid = std::move(made);
    return errors::none;
}

}  // namespace varnock
