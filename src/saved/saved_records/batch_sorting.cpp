#include "saved/saved_records/batch_sorting.h"

#include <algorithm>
#include <string_view>

#include "saved/batches/record_batch.h"

namespace varnock {

const char16_t* BatchTextReader::findLongText(const ValueSlot& slot) {
    const BYTE* image = slot.area == RecordArea::formula ? images_.formula : images_.database;
    const LongValuePart* part = nullptr;
    ErrorNumber error = parts_(slot.area, part);
    if (!error) error = part->read(readLongValueMarker(image + slot.offset), text_);
    if (!error_) error_ = error;
    return error ? u"" : text_.getMemoData().c_str();
}

FilledBatches::FilledBatches(const RecordBatch* database, const RecordBatch* formula)
    : batches_{database, formula}, texts_([this](RecordArea area, const LongValuePart*& part) {
          part = &batches_[static_cast<std::size_t>(area)]->longValues();
          return errors::none;
      }) {}

WORD FilledBatches::number() const noexcept {
    return (batches_[0] ? batches_[0] : batches_[1])->number();
}

DWORD FilledBatches::count() const noexcept {
    return (batches_[0] ? batches_[0] : batches_[1])->count();
}

const RecordImages& FilledBatches::record(DWORD index) {
    const auto imageIn = [&](std::size_t area) -> const BYTE* {
        const RecordBatch* const batch = batches_[area];
        if (!batch) return nullptr;
        const CompactionPlan& plan = batch->plan();
        images_[area].resize(plan.fullSize());
        plan.refillRecord(&batch->filledRecords()[std::size_t{index} * plan.storedSize()],
                          images_[area].data());
        return images_[area].data();
    };
    return texts_.imagesOf(imageIn(0), imageIn(1));
}

void BatchSorter::endRecord(DWORD rank) {
    const DWORD start = entries_.empty() ? 0 : entries_.back().start + entries_.back().size;
    entries_.push_back(
        {start, static_cast<DWORD>(bytes_.size() - start), rank, static_cast<WORD>(entries_.size())});
}

BatchOrder BatchSorter::sort(KeptVector<BYTE>* keys) {
    const auto keyOf = [bytes = reinterpret_cast<const char*>(bytes_.data())](const Entry& entry) {
        return std::string_view(bytes + entry.start, entry.size);
    };
    const auto comesFirst = [&](const Entry& first, const Entry& second) {
        const int order = keyOf(first).compare(keyOf(second));
        return order != 0 ? order < 0 : first.rank < second.rank;
    };
    if (!std::ranges::is_sorted(entries_, comesFirst)) std::ranges::sort(entries_, comesFirst);

    BatchOrder sorted{{}, BatchBits(bytesForBits(entries_.size()))};
    sorted.order.reserve(entries_.size());
    if (keys) keys->reserve(bytes_.size() + entries_.size() * sizeof(DWORD));
    for (std::size_t at = 0; at < entries_.size(); ++at) {
        const Entry& entry = entries_[at];
        sorted.order.push_back(entry.index);
        if (at > 0 && keyOf(entry) == keyOf(entries_[at - 1])) {
            setBatchBit(sorted.duplicates, entry.index);
        } else if (keys) {
            const auto* size = reinterpret_cast<const BYTE*>(&entry.size);
            keys->insert(keys->end(), size, size + sizeof entry.size);
            keys->insert(keys->end(), &bytes_[entry.start], &bytes_[entry.start] + entry.size);
        }
    }
    bytes_.clear();
    entries_.clear();
    return sorted;
}

ErrorNumber BatchSorter::sort(FilledBatches& batches, SortKeyMaker& maker, BatchOrder& order,
                              KeptVector<BYTE>* keys) {
    // Uses the index as the rank, because records with equal keys are already in order of arrival, even in a
    // batch that was sorted before.
    for (DWORD index = 0; index < batches.count(); ++index) {
        maker.append(batches.record(index), bytes_);
        endRecord(index);
    }
    order = sort(keys);
    return batches.takeError();
}

}  // namespace varnock
