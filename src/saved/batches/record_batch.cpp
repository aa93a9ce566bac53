#include "saved/batches/record_batch.h"

#include <algorithm>
#include <cassert>

#include "foundation/errors/error_chain.h"
#include "platform/base/byte_order.h"
#include "saved/batches/stored_stream.h"

namespace varnock {

namespace {

constexpr std::size_t maxResidentBatchSize = 128 << 10;
// Larger batches in a file are refused as damaged, because programs write much smaller ones.
constexpr std::uint64_t maxBatchImageSize = 128 << 20;

}  // namespace

BatchImageHeader BatchImageHeader::read(const BYTE* bytes) noexcept {
    return {static_cast<StoreKind>(loadLittle<WORD>(bytes)), loadLittle<DWORD>(bytes + 2),
            loadLittle<DWORD>(bytes + 6), loadLittle<DWORD>(bytes + 10), loadLittle<DWORD>(bytes + 14) != 0};
}

void BatchImageHeader::write(BYTE* bytes) const noexcept {
    storeLittle(bytes, static_cast<WORD>(kind));
    storeLittle(bytes + 2, count);
    storeLittle(bytes + 6, recordSize);
    storeLittle(bytes + 10, capacity);
    storeLittle(bytes + 14, hasSortIndex ? count : 0);
}

CipherBlock makeIdentityBlock(DWORD first, DWORD second, DWORD third, DWORD fourth) noexcept {
    CipherBlock block;
    BYTE* at = block.data();
    for (const DWORD number : {first, second, third, fourth})
        storeLittle(std::exchange(at, at + sizeof number), number);
    return block;
}

ErrorNumber PackedRecords::spillTo(SpillStream stream) {
    DWORD offset = 0;
    if (ErrorNumber error = stream.append(bytes, offset)) return error;
    spilled = {stream, offset, plan.storedSize(), static_cast<DWORD>(bytes.size() / plan.storedSize())};
    bytes = std::vector<BYTE>();
    return errors::none;
}

RecordBatch::RecordBatch(const BatchShape& shape, KindEntryTable& streams, WORD number)
    : shape_(shape), streams_(streams), number_(number), longValues_(streams, shape.longValueKind) {
    packed_.plan = CompactionPlan(shape.recordSize);
}

RecordBatch::~RecordBatch() {
    streams_.batchCache().releaseResidentBytes(residentBytes_);
}

std::size_t RecordBatch::memoryInUse() const noexcept {
    return filled_.capacity() + packed_.bytes.capacity() + longValues_.memoryInUse();
}

// --- Filling

void RecordBatch::reuseBuffer(std::vector<BYTE> buffer) noexcept {
    filled_ = std::move(buffer);
    filled_.clear();
}

BYTE* RecordBatch::append(std::span<const BYTE> record, std::span<const ValueSlot> textSlots) {
    if (count_ == 0) packed_.plan = CompactionPlan(shape_.recordSize, textSlots);
    if (std::optional<CompactionPlan> wider = plan().planCompaction(record.data())) widen(std::move(*wider));
    filled_.resize(filled_.size() + plan().storedSize());
    BYTE* const copy = &filled_[std::size_t{count_++} * plan().storedSize()];
    plan().compactRecord(record.data(), copy);
    return copy;
}

void RecordBatch::widen(CompactionPlan wider) {
    std::vector<BYTE> record(shape_.recordSize);
    filled_.resize(std::size_t{count_} * wider.storedSize());
    for (std::size_t index = count_; index-- > 0;) {
        plan().refillRecord(&filled_[index * plan().storedSize()], record.data());
        wider.compactRecord(record.data(), &filled_[index * wider.storedSize()]);
    }
    packed_.plan = std::move(wider);
}

void RecordBatch::reorder(std::span<const WORD> order) {
    filled_ = pack(order).bytes;
}

PackedRecords RecordBatch::pack(std::span<const WORD> order) const {
    PackedRecords packed{plan(), {}, {}};
    packed.bytes.reserve(filled_.size());
    if (order.empty()) packed.bytes = filled_;
    for (const std::size_t index : order) {
        const auto record = filled_.begin() + static_cast<std::ptrdiff_t>(index * plan().storedSize());
        packed.bytes.insert(packed.bytes.end(), record, record + plan().storedSize());
    }
    return packed;
}

std::vector<BYTE> RecordBatch::replaceRecords(PackedRecords packed) noexcept {
    packed_ = std::move(packed);
    return std::exchange(filled_, {});
}

ErrorNumber RecordBatch::putAway(bool mayStay) {
    if (residentBytes_ != 0) return errors::none;
    const std::size_t size = memoryInUse();
    if (mayStay && size <= maxResidentBatchSize && streams_.batchCache().reserveResidentBytes(size)) {
        residentBytes_ = size;
        return errors::none;
    }
    if (ErrorNumber error = longValues_.spill()) return error;
    if (packed_.bytes.empty()) return errors::none;
    SpillStream stream;
    if (ErrorNumber error = streams_.getEntryStream(shape_.kind, stream)) return error;
    return packed_.spillTo(stream);
}

// --- In files

BatchImageHeader RecordBatch::header() const noexcept {
    return {shape_.kind, count_, shape_.recordSize, shape_.capacity, !sortIndex_.empty()};
}

CipherBlock RecordBatch::getIdentityBlock() const noexcept {
    return makeIdentityBlock(shape_.capacity, count_, shape_.recordSize, number_);
}

std::uint64_t RecordBatch::imageSize() const noexcept {
    return header().recordsOffset() + std::uint64_t{count_} * plan().storedSize();
}

bool RecordBatch::bindToState(const RecordIndexState& state) {
    count_ = state.recordCount;
    state_ = state;
    loaded_ = false;
    longValuesLoaded_ = !state.hasLongValues;
    return count_ > 0 && count_ <= shape_.maxRecords() && packed_.plan.assignMoves(state.compactionPlan) &&
           plan().storedSize() == (state.storedRecordSize ? state.storedRecordSize : shape_.recordSize) &&
           imageSize() <= maxBatchImageSize;
}

bool RecordBatch::bindToSpilled(const SpilledRecords& records, std::vector<WORD> sortIndex) {
    count_ = records.count;
    packed_.spilled = records;
    sortIndex_ = std::move(sortIndex);
    return count_ > 0 && count_ <= shape_.maxRecords() && isPermutation(sortIndex_) &&
           imageSize() <= maxBatchImageSize;
}

ErrorNumber RecordBatch::ensureLoaded(const StoredStream& images, bool mayStay) {
    if (loaded_) return errors::none;
    std::vector<BYTE> image;
    const ErrorNumber error =
        images.expand(state_->image, getIdentityBlock(), [&](std::span<const BYTE> bytes) {
            if (image.size() + bytes.size() > imageSize()) return setError(errors::invalidRecord);
            image.insert(image.end(), bytes.begin(), bytes.end());
            return errors::none;
        });
    if (error) return error;
    if (image.size() != imageSize()) return setError(errors::invalidRecord);

    std::vector<WORD> sortIndex(BatchImageHeader::read(image.data()).hasSortIndex ? count_ : 0);
    for (std::size_t index = 0; index < sortIndex.size(); ++index)
        sortIndex[index] = loadLittle<WORD>(&image[BatchImageHeader::size + index * sizeof(WORD)]);
    if (!isPermutation(sortIndex)) return setError(errors::invalidRecord);
    packed_.bytes.assign(image.begin() + static_cast<std::ptrdiff_t>(header().recordsOffset()), image.end());
    sortIndex_ = std::move(sortIndex);
    loaded_ = true;
    return putAway(mayStay);
}

ErrorNumber RecordBatch::loadLongValues(const StoredStream& longValues) {
    if (longValuesLoaded_) return errors::none;
    ErrorNumber error =
        longValues.expand(state_->longValues, longValueVector(),
                          [this](std::span<const BYTE> bytes) { return longValues_.append(bytes); });
    if (!error) error = longValues_.spill();
    if (error) longValues_.clear();
    longValuesLoaded_ = !error;
    return error;
}

ErrorNumber RecordBatch::writeImage(StoredStreamWriter& writer, RecordIndexState& state) const {
    assert(loaded_);
    std::vector<BYTE> image(imageSize());
    header().write(image.data());
    for (std::size_t index = 0; index < sortIndex_.size(); ++index)
        storeLittle(&image[BatchImageHeader::size + index * sizeof(WORD)], sortIndex_[index]);
    const std::span<BYTE> records = std::span(image).subspan(header().recordsOffset());
    if (!packed_.spilled.stream) {
        std::ranges::copy(filled_.empty() ? packed_.bytes : filled_, records.begin());
    } else if (ErrorNumber error = packed_.spilled.stream.read(packed_.spilled.offset, records)) {
        return error;
    }

    state.recordCount = count_;
    state.storedRecordSize = plan().storedSize();
    state.compactionPlan = plan().moves();
    return writer.compress(static_cast<DWORD>(image.size()), CZBatchStreamCodec::sourceOf(image),
                           getIdentityBlock(), state.image);
}

ErrorNumber RecordBatch::writeLongValues(StoredStreamWriter& writer, RecordIndexState& state) const {
    assert(longValuesLoaded_);
    const auto source = [this](DWORD offset, std::span<BYTE> buffer) {
        return longValues_.read(offset, buffer);
    };
    return writer.compress(longValues_.size(), source, longValueVector(), state.longValues);
}

}  // namespace varnock
