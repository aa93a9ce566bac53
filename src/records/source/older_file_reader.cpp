// The reader for saved records in files of the oldest format.
#include "model/data/saved_record_file.h"
#include "records/analysis/record_widening.h"
#include "records/source/row_reader.h"

namespace varnock {

namespace {

class OlderFileReader final : public RowReader {
public:
    OlderFileReader(SavedRecordFile& records, const ReportRecordLayout& widening)
        : records_(records), widening_(widening) {
        records.rewind();
    }

    Origin origin() const noexcept override { return Origin::savedRecords; }
    DWORD expectedCount() const noexcept override { return records_.recordCount; }

    ErrorNumber readNext(DSRecordValueBuffer& record, bool& got) override {
        // Reads the records in their former print order, if the file has it, so that records with equal keys
        // stay in that order.
        const bool isOrdered = records_.readerFlag;
        if (ErrorNumber error = records_.readRecord(data_, nullptr, got, isOrdered); error || !got)
            return error;
        // Makes room for the sequence number, which these older records lack.
        data_.resize(widening_.narrowLayout().databaseLength());
        widening_.convertRecord(data_, {}, record);
        return errors::none;
    }

    ErrorNumber readMemos(DSRecordValueBuffer& record) override {
        for (const FieldSlot* slot : record.layout().memoSlots()) {
            const FieldSlot* stored =
                slot->field ? widening_.narrowLayout().find(*slot->field.get()) : nullptr;
            SavedMemoValue read;
            if (stored) {
                if (ErrorNumber error = records_.readMemoValue(*slot->field.get(), data_, stored->offset,
                                                               stored->presenceBit, read)) {
                    return error;
                }
            }
            DSMemoBlobValue value(slot->type, slot->offset);
            if (read.blob) {
                value.setBlobData(std::move(read.blob));
            } else if (read.size > 0) {
                value.setMemoData(std::move(read.text));
            }
            record.storeMemo(*slot, std::move(value));
        }
        return errors::none;
    }

private:
    SavedRecordFile& records_;
    const ReportRecordLayout& widening_;
    std::vector<BYTE> data_;
};

}  // namespace

std::unique_ptr<RowReader> makeOlderFileReader(SavedRecordFile& records, const ReportRecordLayout& widening) {
    return std::make_unique<OlderFileReader>(records, widening);
}

}  // namespace varnock
