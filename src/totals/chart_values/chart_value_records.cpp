// The format of the numbers of charts and maps in saved data.
#include "foundation/records/record_fields.h"
#include "model/analysis/analysis_object.h"
#include "model/report/report_definition.h"
#include "totals/chart_values/chart_value_grid.h"
#include "totals/spill/value_record.h"

namespace varnock {

namespace {

constexpr RecordKind chartValueRecord(WORD tag, LengthWidth width) {
    return {.tag = tag, .version = 0x0701, .width = width};
}

void markChartValues(RecordFields& record, WORD tag) {
    record.mark(chartValueRecord(tag, LengthWidth::none));
}

// Loads or saves a value: its type, its length and its data. The length is the number of 16-bit words or, in
// files without Unicode texts, of bytes.
void gridValueFields(RecordFields& record, DSGridValueBase::GridValue& value, bool hasUnicodeTexts) {
    const CString* label = std::get_if<CString>(&value);
    ValueType type = label ? ValueType::string : ValueType::number;
    std::vector<WORD> words;
    if (label) {
        words.assign(label->view().begin(), label->view().end());
    } else if (const double* number = std::get_if<double>(&value)) {
        const auto parts = std::bit_cast<std::array<WORD, 4>>(*number);
        words.assign(parts.begin(), parts.end());
    }
    record.packed15(type);
    std::vector<BYTE> bytes;
    if (hasUnicodeTexts) {
        record.list16(words, [&](WORD& word) { record.int16(word); });
        const std::span<const std::byte> whole = std::as_bytes(std::span(words));
        if (record.loading()) std::ranges::transform(whole, std::back_inserter(bytes), std::to_integer<BYTE>);
    } else {
        record.list16(bytes, [&](BYTE& byte) { record.int8(byte); });
    }
    record.check(type == ValueType::string || bytes.size() == sizeof(double));
    if (!record.loading() || record.error()) return;
    if (type == ValueType::string) {
        value = storedText(bytes, hasUnicodeTexts);
    } else {
        value = std::bit_cast<double>(loadLittle<std::uint64_t>(bytes.data()));
    }
}

}  // namespace

void DSChartValueGrid::ownFields(RecordFields& record) {
    record.mark(chartValueRecord(firstTag, LengthWidth::four));
    markChartValues(record, firstTag + 1);
}

void DSMapValueGrid::ownFields(RecordFields& record) {
    record.record(chartValueRecord(firstTag, LengthWidth::four), [this](RecordFields& inner) {
        for (const GridAxis axis : {GridAxis::columns, GridAxis::rows}) {
            inner.list32(labels_[axis], [&](CString& label) { inner.string(label); });
            inner.check(labels_[axis].size() <= maxLines);
        }
    });
    markChartValues(record, firstTag + 1);
}

void DSGridValueBase::fields(RecordFields& record, RDReportDefinition& report,
                             const GridSourceIndexes& sources, bool hasUnicodeTexts) {
    ownFields(record);
    record.record(chartValueRecord(100, LengthWidth::one), [this](RecordFields& inner) {
        inner.int16(tableSize_.rows);
        inner.int16(tableSize_.columns);
        inner.whileBytesRemain();
        inner.int16(depth_);
        inner.check(tableSize_.rows > 0 && tableSize_.columns > 0);
        for (const GridAxis axis : {GridAxis::columns, GridAxis::rows}) {
            std::vector<std::pair<WORD, COLORREF>> colours(colours_[axis].begin(), colours_[axis].end());
            inner.list16(colours, [&](std::pair<WORD, COLORREF>& colour) {
                inner.int16(colour.first);
                inner.int32(colour.second);
            });
            if (inner.loading()) colours_[axis] = {colours.begin(), colours.end()};
        }
    });
    record.record(chartValueRecord(108, LengthWidth::four),
                  [&](RecordFields& inner) { cellFields(inner, hasUnicodeTexts); });
    record.record(chartValueRecord(99, LengthWidth::four),
                  [&](RecordFields& inner) { keyFields(inner, report, sources); });
    markChartValues(record, 101);
}

bool DSGridValueBase::isStorable() const noexcept {
    constexpr std::uint64_t maxCells = 1 << 22;
    return std::uint64_t{tableSize_.rows} * tableSize_.columns * depth_ <= maxCells;
}

void DSGridValueBase::cellFields(RecordFields& record, bool hasUnicodeTexts) {
    for (WORD series = 0; series < depth_ && !record.error(); ++series) {
        for (WORD row = 0; row < tableSize_.rows && !record.error(); ++row) {
            for (WORD column = 0; column < tableSize_.columns; ++column) {
                bool isThere = getCellValue(row, column, series) != nullptr;
                record.int16(isThere);
                if (isThere && !record.error())
                    gridValueFields(record, cellValue(row, column, series), hasUnicodeTexts);
            }
        }
    }
}

void DSGridValueBase::keyFields(RecordFields& record, RDReportDefinition& report,
                                const GridSourceIndexes& sources) {
    ObjectPosition position;
    if (!record.loading() && !report.getObjectPosition(*owner_.get(), position))
        return record.fail(errors::notSupported);
    WORD source = record.loading() ? 0 : sources.indexOf(key.dataSource);
    record.int16(position.section);
    record.int16(position.object);
    for (WORD& inside : position.sub) record.int16(inside);
    record.int16(source);
    record.int32(key.instanceNumber);
    record.int16(key.groupLevel);
    if (!record.loading() || record.error()) return;
    key.dataSource = sources.sourceAt(source);
    owner_ = objectCast<RDAnalysisObject>(report.getObjectAtPosition(position));
    if (!owner_ || owner_->isChart() == isTransposed()) record.fail(errors::notSupported);
}

ErrorNumber DSGridValueBase::store(TslvStream& stream, const GridSourceIndexes& sources) const {
    RDReportDefinition* report = owner_ ? owner_->getReportDefinition() : nullptr;
    if (!report) return setError(errors::notSupported);
    return saveFields(stream, [&](RecordFields& record) {
        const_cast<DSGridValueBase&>(*this).fields(record, *report, sources, true);
    });
}

ErrorNumber DSGridValueBase::loadValueGrid(TslvStream& stream, RDReportDefinition& report,
                                           const GridSourceIndexes& sources, bool hasUnicodeTexts,
                                           std::unique_ptr<DSGridValueBase>& grid) {
    grid.reset();
    WORD tag = 0;
    if (ErrorNumber error = stream.peekNextTag(tag)) return error;
    std::unique_ptr<DSGridValueBase> read;
    if (tag == DSChartValueGrid::firstTag) read = std::make_unique<DSChartValueGrid>();
    if (tag == DSMapValueGrid::firstTag) read = std::make_unique<DSMapValueGrid>();
    if (!read) return setError(errors::notSupported);
    const ErrorNumber error = loadFields(
        stream, [&](RecordFields& record) { read->fields(record, report, sources, hasUnicodeTexts); });
    if (!error) grid = std::move(read);
    return error;
}

}  // namespace varnock
