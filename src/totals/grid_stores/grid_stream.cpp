/*
 * Keeps a set of grids in a compressed stream of their own within the report document. Saving
 * gathers the records in one spill file and their index in memory, joins them behind a header,
 * compresses the result into a newly numbered stream and writes that number into the report's own
 * record. Loading goes the other way: it finds the number, expands the stream into `loaded_` and
 * passes on the index entries, whose offsets later serve for `readerAt`. A `streamNumber_` of 0
 * means that there is no stream to load or delete.
 */
#include "totals/grid_stores/grid_stream.h"

#include "foundation/files/stream_file.h"
#include "foundation/records/record_fields.h"
#include "model/document/report_document.h"
#include "totals/spill/totaller_errors.h"

namespace varnock {

namespace {

constexpr ErrorNumber savedGridsFailed{29748};
constexpr RecordKind gridManagerRecord{.tag = 107, .width = LengthWidth::one};
constexpr WORD gridStreamVersion = 0x0900;
constexpr WORD implodedGridStream = 0x0600;
constexpr WORD gridStoreMark = 0x0600;
constexpr WORD gridStoreHeaderSize = 28;

}  // namespace

void GridStream::discard() {
    loaded_.reset();
    discardStream();
}

void GridStream::discardStream() {
    // A save still waiting to be adopted could otherwise set `streamNumber_` again afterwards.
    adoption_.cancel();
    if (streamNumber_ != 0) document_.destroyBinaryData(std::exchange(streamNumber_, 0), name_);
}

// --- Saving

ErrorNumber GridStream::save(TslvStream& stream,
                             const std::function<ErrorNumber(const AddGrid&)>& writeGrids) {
    DWORD number = 0;
    DWORD length = 0;
    if (writeGrids) {
        SpillFile store(&document_);
        ErrorNumber error =
            totallerErrors::because(totallerErrors::gridStoreNotWritten, writeStore(store, writeGrids));
        if (!error) error = writeGridStream(store, number, length);
        // Leaves before the old stream is touched, so a failed save keeps it.
        if (error) return setError(savedGridsFailed, error);
    }
    // Deletes the old stream, which is no longer needed, because `load` has copied it to `loaded_`.
    if (streamNumber_ != 0 && document_.homeStorage() == document_.rootStorage())
        document_.destroyBinaryData(streamNumber_, name_);
    // `save` itself leaves `streamNumber_` as it is; the new number takes effect when the callback
    // runs. It is captured by value because the local variable may be gone by then.
    adoption_.expect(document_, [this, number] { streamNumber_ = number; });
    return saveRecord(stream, gridManagerRecord, [&](RecordFields& record) {
        record.spare16(writeGrids ? gridStreamVersion : 0);
        if (!writeGrids) return;
        record.int32(number);
        record.int32(length);
    });
}

ErrorNumber GridStream::writeGridStream(SpillFile& store, DWORD& number, DWORD& length) {
    number = document_.nextBinaryDataNumber();
    auto file = document_.openBinaryData(number, stgm::create | stgm::write | stgm::shareExclusive, name_);
    if (!file) return setError(errors::fileFailed);
    ErrorNumber error = store.compressTo(*file, length, nullptr);
    if (!error) error = file->close();
    // The stream is open for exclusive use, so it must be released before it is deleted.
    file.reset();
    if (error) document_.destroyBinaryData(number, name_);
    return error;
}

ErrorNumber GridStream::writeStore(SpillFile& store,
                                   const std::function<ErrorNumber(const AddGrid&)>& writeGrids) const {
    SpillFile records(&document_);
    SpillWriter index;
    DWORD count = 0;
    if (ErrorNumber error = writeGrids([&](BYTE gridId, const CString& key, const SpillWriter& record) {
            const std::size_t keySize = key.view().size() * sizeof(char16_t);
            if (keySize > 0xFFFF) return setError(errors::notSupported);
            index.value<WORD>(gridId);
            // Taken before the append, so it is the start of this record, counted from the first
            // one. Records of 100 and 50 bytes get the offsets 0 and 100, and with the header of
            // 28 bytes the index begins at 178.
            index.value<DWORD>(records.size());
            index.value<WORD>(static_cast<WORD>(keySize));
            index.bytes(key.c_str(), keySize);
            ++count;
            return records.append(record.written());
        })) {
        return error;
    }
    // The header comes after the grids because it needs their count and final sizes. Its fields
    // add up to the 28 bytes of `gridStoreHeaderSize`, which must change with them.
    SpillWriter header;
    header.value<WORD>(gridStoreMark);
    header.value<WORD>(gridStoreHeaderSize);
    header.value<DWORD>(count);
    header.value<WORD>(gridStoreMark);
    header.value<DWORD>(gridStoreHeaderSize + records.size());
    header.value<DWORD>(static_cast<DWORD>(index.size()));
    header.value<DWORD>(gridStoreHeaderSize);
    header.value<DWORD>(records.size());
    header.value<WORD>(GridRecordForm::currentVersion);
    if (ErrorNumber error = store.append(header.written())) return error;
    if (ErrorNumber error = store.append(records, 0, records.size())) return error;
    return store.append(index.written());
}

// --- Loading

ErrorNumber GridStream::load(TslvStream& stream, const TakeEntry& takeEntry) {
    bool present = false;
    WORD formatVersion = 0;
    ErrorNumber error = loadFields(stream, [&](RecordFields& outer) {
        outer.optionalRecord(gridManagerRecord, present, [&](RecordFields& record) {
            record.int16(formatVersion);
            if (formatVersion != 0) record.int32(streamNumber_);
        });
    });
    if (error == errors::wrongVersion) return errors::none;
    // A stream in a newer format, such as 0x0901, isn't read. Deleting it sets `streamNumber_` to
    // 0, so the next line is skipped and loading succeeds without grids.
    if (!error && formatVersion > gridStreamVersion) discardStream();
    if (!error && streamNumber_ != 0) error = loadGridStream(formatVersion, takeEntry);
    return totallerErrors::because(savedGridsFailed, error);
}

ErrorNumber GridStream::loadGridStream(WORD formatVersion, const TakeEntry& takeEntry) {
    const auto file = document_.openBinaryData(streamNumber_, stgm::read | stgm::shareExclusive, name_);
    if (!file) return setError(errors::fileNotFound);
    loaded_ = std::make_unique<SpillFile>(&document_);
    ErrorNumber error = formatVersion == implodedGridStream
                            ? loaded_->explodeFrom(*file, 0)
                            : loaded_->expandFrom(*file, 0, file->getLength());
    if (!error) error = readIndex(formatVersion >= GridRecordForm::firstWithGridIds, takeEntry);
    return totallerErrors::because(totallerErrors::gridStoreUnreadable, error);
}

ErrorNumber GridStream::readIndex(bool hasUnicodeTexts, const TakeEntry& takeEntry) {
    SpillReader reader(*loaded_);
    const WORD firstMark = reader.value<WORD>();
    const WORD headerSize = reader.value<WORD>();
    const DWORD count = reader.value<DWORD>();
    if (firstMark != gridStoreMark || reader.value<WORD>() != gridStoreMark)
        return setError(totallerErrors::unknownVersion);
    const DWORD indexOffset = reader.value<DWORD>();
    reader.value<DWORD>();
    const DWORD dataOffset = reader.value<DWORD>();
    const DWORD dataLength = reader.value<DWORD>();
    // A header shorter than 28 bytes has no version, so its store counts as 0x0600, which the next
    // check refuses unless the index is empty.
    loadedForm_ = {headerSize >= gridStoreHeaderSize ? reader.value<WORD>() : gridStoreMark,
                   {hasUnicodeTexts}};
    // Refuses versions without grid IDs. They stored only OLAP grids here, in a form that is no longer shown.
    if (count != 0 && loadedForm_.version < GridRecordForm::firstWithGridIds)
        return setError(errors::notSupported);
    // Added in 64 bits, because a damaged offset such as 0xFFFFFFF0 plus a length of 0x20 would
    // otherwise wrap to 0x10 and pass.
    reader.check(std::uint64_t{dataOffset} + dataLength <= loaded_->size());

    if (count != 0) reader.skipTo(indexOffset);
    for (DWORD i = 0; i < count && !reader.error(); ++i) {
        const WORD gridId = reader.value<WORD>();
        const DWORD offset = reader.value<DWORD>();
        const CString key = storedText(reader.bytes(reader.value<WORD>()), hasUnicodeTexts);
        if (!reader.check(offset < dataLength)) break;
        // Entries count from the start of the data, while `readerAt` needs a position in
        // `loaded_`. With data at 28, an offset of 100 becomes 128.
        if (ErrorNumber error = takeEntry(gridId, key, dataOffset + offset)) return error;
    }
    return reader.error();
}

}  // namespace varnock
