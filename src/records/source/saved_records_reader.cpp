// The reader for saved records of an earlier run, which a first pass reads instead of the database.
#include <algorithm>

#include "platform/text/code_page.h"
#include "records/analysis/record_widening.h"
#include "records/source/row_reader.h"
#include "saved/view/data_view.h"

namespace varnock {

namespace {

class SavedRecordsReader final : public RowReader {
public:
    SavedRecordsReader(SRSavedRecords& records, const DSKeyList& keys, const ReportRecordLayout* widening)
        : records_(&records), widening_(widening), stored_(&records.layout()) {
        if (keys.empty()) return;
        sorted_ = new DSDataView;
        sorted_->setSavedRecords(&records);
        // Looks up the key fields again, because the saved records may have another layout than the report
        // has now.
        DSKeyList own(keys.textOrder());
        for (DSKeyEntry key : keys.entries()) {
            if (const FieldSlot* slot = records.layout().find(*key.field.get()))
                static_cast<ValueSlot&>(key) = *slot;
            own.add(std::move(key));
        }
        sorted_->setKeyList(own);
    }

    Origin origin() const noexcept override { return Origin::savedRecords; }
    DWORD expectedCount() const noexcept override { return records_->recordCount(); }

    ErrorNumber readNext(DSRecordValueBuffer& record, bool& got) override {
        stored_.beginRecord();
        if (ErrorNumber error = sorted_ ? readSorted(got) : readAsTheyCame(got); error || !got) return error;
        if (widening_) {
            widening_->convertRecord(stored_.image(RecordArea::database), {}, record);
            return errors::none;
        }
        if (!hasSameColumns_) hasSameColumns_ = stored_.layout().hasSameColumns(record.layout());
        if (!*hasSameColumns_) return readColumns(record);
        std::ranges::copy(stored_.image(RecordArea::database), record.image(RecordArea::database).begin());
        for (DSMemoBlobValue text : stored_.longTexts(RecordArea::database)) {
            if (ErrorNumber error = text.load()) return error;
            record.addLongText(RecordArea::database, std::move(text));
        }
        return errors::none;
    }

    ErrorNumber readMemos(DSRecordValueBuffer& record) override {
        if (widening_) return readNarrowMemos(record);
        if (ErrorNumber error = records_->loadMemoValues(stored_)) return error;
        for (const FieldSlot* slot : record.layout().memoSlots()) {
            const FieldSlot* old = slot->field ? stored_.layout().find(*slot->field.get()) : slot;
            if (!old || old->index >= stored_.memoValues().size()) continue;
            DSMemoBlobValue value = stored_.memoValues()[old->index];
            if (ErrorNumber error = value.load()) return error;
            record.storeMemo(*slot, std::move(value));
        }
        return errors::none;
    }

private:
    ErrorNumber readAsTheyCame(bool& got) {
        got = false;
        while (position_ == batch_.order.size()) {
            if (batchesBegun_ == records_->getBatchCount()) return errors::none;
            if (ErrorNumber error = records_->findArrivalOrder(batchesBegun_++, batch_)) return error;
            position_ = 0;
        }
        got = true;
        const RecordAddress address{static_cast<WORD>(batchesBegun_ - 1), batch_.order[position_++]};
        return records_->fetchRecordAt(address, stored_, {.formula = false});
    }

    ErrorNumber readSorted(bool& got) {
        for (; batchesBegun_ < records_->getBatchCount(); ++batchesBegun_) {
            if (ErrorNumber error = sorted_->loadBlockIndex(batchesBegun_)) return error;
        }
        got = position_ < sorted_->getRecordCount();
        return got ? sorted_->readRecord(static_cast<DWORD>(position_++), stored_, {.formula = false})
                   : errors::none;
    }

    ErrorNumber readColumns(DSRecordValueBuffer& record) {
        for (const FieldSlot& slot : record.layout().slots(RecordArea::database)) {
            const FieldSlot* old = slot.field ? stored_.layout().find(*slot.field.get()) : nullptr;
            if (!old || slot.isMemoOrBlob()) continue;
            const void* value = nullptr;
            if (ErrorNumber error = stored_.getValue(*old, value)) return error;
            record.storeValue(slot, value);
        }
        return errors::none;
    }

    // Reads memos of older files as bytes, because their texts have one byte per character.
    ErrorNumber readNarrowMemos(DSRecordValueBuffer& record) {
        for (const FieldSlot* slot : record.layout().memoSlots()) {
            DSMemoBlobValue value(slot->type, slot->offset);
            const FieldSlot* stored = slot->field ? records_->layout().find(*slot->field.get()) : nullptr;
            if (stored && stored->isMemoOrBlob()) {
                FieldSlot asBytes = *stored;
                asBytes.type = ValueType::blob;
                if (ErrorNumber error = records_->loadLongValue(stored_, asBytes)) return error;
                const DSMemoBlobValue& read = stored_.memoValues()[stored->index];
                if (isMemoType(slot->type)) {
                    const std::string text(read.bytes().begin(), std::ranges::find(read.bytes(), 0));
                    if (!text.empty()) value.setMemoData(toWideString(text));
                } else if (read.getBlobData()) {
                    value.setBlobData(read.getBlobData());
                }
            }
            record.storeMemo(*slot, std::move(value));
        }
        return errors::none;
    }

    CountedPtr<SRSavedRecords> records_;
    const ReportRecordLayout* widening_;
    DSRecordValueBuffer stored_;
    // Whether records can be copied whole; if false, each value is copied to its new slot.
    std::optional<bool> hasSameColumns_;
    // The records in sorted order; none if they are read in their order of arrival.
    CountedPtr<DSDataView> sorted_;
    BatchOrder batch_;
    WORD batchesBegun_ = 0;
    std::size_t position_ = 0;
};

}  // namespace

std::unique_ptr<RowReader> makeSavedRecordsReader(SRSavedRecords& records, const DSKeyList& keys,
                                                  const ReportRecordLayout* widening) {
    return std::make_unique<SavedRecordsReader>(records, keys, widening);
}

}  // namespace varnock
