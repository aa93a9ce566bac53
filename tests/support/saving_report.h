// A report document that saves records and loads them again without a data source, for tests of `saved/`.
#pragma once

#include <optional>

#include "fields/manager/field_manager.h"
#include "model/groups/group_options.h"
#include "rows/buffers/record_value_buffer.h"
#include "rows/context/report_context.h"
#include "rows/context/stream_caches.h"
#include "saved/view/data_view.h"
#include "support/stored_report.h"

namespace varnock {

struct SavedRow {
    std::optional<CString> region;
    CString city;  // may be longer than its slot in the record
    std::optional<double> amount;
    std::optional<CString> notes;  // stored as a memo
    CString label;                 // of a formula; may be long too

    friend bool operator==(const SavedRow&, const SavedRow&) = default;
};

class SavingReport : public StoredReport {
public:
    enum Column { region, city, amount, notes, label };

    ~SavingReport() override { deleteContents(); }

    static CountedPtr<SavingReport> create(bool withMemo = true) {
        CountedPtr<SavingReport> document(new SavingReport);
        document->withMemo = withMemo;
        EXPECT_TRUE(document->newDocument());
        document->setSaveDataWithReport(true);
        document->addFormula(u"Label", u"{Orders.City}");
        document->start();
        return document;
    }
    static CountedPtr<SavingReport> open(TextView path, AccessMode mode = AccessMode::edit,
                                         bool withMemo = true) {
        CountedPtr<SavingReport> document(new SavingReport);
        document->withMemo = withMemo;
        EXPECT_EQ(document->openDocument(path, mode, false), errors::none);
        return document;
    }

    RDFieldDefinition& fieldOf(Column column) const {
        static constexpr TextView names[] = {u"Orders.Region", u"Orders.City", u"Orders.Amount",
                                             u"Orders.Notes", u"@Label"};
        return field(CString(names[column]));
    }
    const FieldSlot& slot(Column column) const { return *slots_[column]; }
    DSKeyList keysOf(std::initializer_list<std::pair<Column, QVSortDirection>> columns) const {
        DSKeyList keys(context->getStringCompare());
        for (const auto& [column, direction] : columns) keys.add(DSKeyEntry(slot(column), direction, 0));
        return keys;
    }
    void sortBy(const DSKeyList& keys) {
        records->setModeAndKeys(keys, true);
        view.setKeyList(keys);
    }

    void put(const SavedRow& row, DSRecordValueBuffer& record) const {
        record.beginRecord();
        if (row.region) record.storeText(slot(region), *row.region);
        record.storeText(slot(city), row.city);
        record.storeValue(slot(amount), row.amount ? &*row.amount : nullptr);
        record.storeText(slot(label), row.label);
        if (!withMemo) return;
        DSMemoBlobValue memo(slot(notes).type, slot(notes).offset);
        if (row.notes) memo.setMemoData(*row.notes);
        record.storeMemo(slot(notes), std::move(memo));
    }
    SavedRow take(DSRecordValueBuffer& record) const {
        const auto valueOf = [&](Column column) {
            const void* value = nullptr;
            EXPECT_EQ(record.getValue(slot(column), value), errors::none);
            return value;
        };
        const auto textOf = [&](Column column) {
            const void* value = valueOf(column);
            return value ? std::optional(CString(textOfValue(value))) : std::nullopt;
        };
        const void* number = valueOf(amount);
        return {
            textOf(region), textOf(city).value_or(CString()),
            number ? std::optional(std::bit_cast<double>(loadLittle<std::uint64_t>(number))) : std::nullopt,
            withMemo ? textOf(notes) : std::nullopt, textOf(label).value_or(CString())};
    }

    ErrorNumber fill(const std::vector<SavedRow>& rows) {
        DSRecordValueBuffer record(layout);
        for (const SavedRow& row : rows) {
            put(row, record);
            if (ErrorNumber error = records->addRecord(record)) return error;
        }
        const ErrorNumber error = records->finishWriting();
        view.buildBlocks();
        return error;
    }
    ErrorNumber readAll(std::vector<SavedRow>& rows) {
        DSRecordValueBuffer record(layout);
        for (DWORD position = 0; position < view.getRecordCount(); ++position) {
            record.forgetRecord();
            if (ErrorNumber error = view.readRecord(position, record, {.memos = true})) return error;
            rows.push_back(take(record));
        }
        return errors::none;
    }
    testing::AssertionResult shows(const std::vector<SavedRow>& expected) {
        std::vector<SavedRow> rows;
        if (!records) return testing::AssertionFailure() << "no saved data";
        if (ErrorNumber error = readAll(rows))
            return testing::AssertionFailure() << "error " << error.value();
        if (rows == expected) return testing::AssertionSuccess();
        return testing::AssertionFailure()
               << rows.size() << " rows for " << expected.size() << ", the first difference at "
               << std::ranges::mismatch(rows, expected).in1 - rows.begin();
    }

    bool withMemo = true;
    // Makes the next saves fail after all data has been written.
    bool failsToSave = false;
    CountedPtr<DSReportContext> context;
    RecordLayoutPtr layout;
    CountedPtr<SRSavedRecords> records;
    DSDataView view;

protected:
    std::unique_ptr<ReportDatabase> createDatabase() override {
        auto database = std::make_unique<StoredDatabase>();
        database->addColumn(u"Orders", u"Notes", ValueType::persistentMemo);
        return database;
    }
    void reportEnding() override {
        view.setSavedRecords(nullptr);
        records.reset();
        context.reset();
        uses_.clear();
    }

    bool keepsSavedData() const override { return true; }
    ErrorNumber storeSavedData(TslvStream&, DWORD number) override {
        TslvStream stream(openBinaryData(number, stgm::create | stgm::readWrite | stgm::shareExclusive,
                                         u"DataSourceManager"),
                          TslvStream::reportVersion);
        ErrorNumber error = records->store(stream);
        if (!error) error = view.store(stream);
        if (!error) error = stream.flush();
        const ErrorNumber closed = context->getSubStorageCache().closeAll();
        return error ? error : failsToSave ? errors::diskFull : closed;
    }
    ErrorNumber loadSavedData(TslvStream&, DWORD number, WORD format, bool& usable) override {
        start();
        TslvStream stream(openBinaryData(number, stgm::read | stgm::shareExclusive, u"DataSourceManager"),
                          TslvStream::reportVersion);
        bool formulasInvalid = false;
        usable = !records->load(stream, format) && !view.load(stream) &&
                 !records->loadSavedData(formulasInvalid) && !formulasInvalid && !view.openStoredParts();
        if (!usable) reportEnding();
        return errors::none;
    }
    ErrorNumber leaveOutSavedData() override {
        if (!isRemember()) return errors::none;
        ErrorNumber error = records->discardAllStreams(true);
        if (!error) error = view.refresh(true);
        return error ? error : context->getSubStorageCache().closeAll();
    }

private:
    void start() {
        context = new DSReportContext(report());
        RecordLayout::Contents contents;
        ImageSlots slots[] = {ImageSlots(4), ImageSlots(1)};
        for (const Column column : {region, city, amount, notes, label}) {
            if (column == notes && !withMemo) continue;
            uses_.emplace_back(&fieldOf(column));
            const RecordArea area = column == label ? RecordArea::formula : RecordArea::database;
            FieldSlot& slot = contents.slots.emplace_back(fieldOf(column), area, NullConversion());
            if (column == city || column == label) {
                slot.type = ValueType::string;
                slot.length = maxSlotLength;
                slot.valueLength = 100000;
            }
            slots[static_cast<std::size_t>(area)].assign(slot);
        }
        contents.databaseLength = slots[0].length() + sequenceNumberLength;
        contents.formulaLength = slots[1].length();
        layout = new RecordLayout(std::move(contents));
        for (const Column column : {region, city, amount, notes, label})
            slots_[column] = layout->find(fieldOf(column));
        records = new SRSavedRecords(*context, layout, StoreMode::arrivalOrder);
        view.setSavedRecords(records.get());
    }

    std::vector<FieldReference> uses_;
    const FieldSlot* slots_[label + 1] = {};
};

}  // namespace varnock
