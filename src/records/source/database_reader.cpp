// Reads the rows of a report's query into records.
#include "database/definition/database_definition.h"
#include "database/queries/field_binding.h"
#include "database/queries/query_builder.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_definition.h"
#include "records/analysis/first_pass_analysis.h"
#include "records/source/row_reader.h"
#include "rows/buffers/constant_record.h"

namespace varnock {

namespace {

class DatabaseRowReader final : public RowReader, private LongTextSink {
public:
    DatabaseRowReader(DBDatabaseDefinition& database, RecordLayoutPtr layout)
        : layout_(std::move(layout)), binding_(database) {}

    ErrorNumber open(DBDatabaseDefinition& database, QEQueryBuilder& query, const PreparedQuery& prepared) {
        const RDReportDefinition& report = database.report();
        bool inBackground = report.databaseSettings.enableAsyncQuery;
        if (inBackground) {
            if (ErrorNumber error =
                    database.getCapability(DatabaseCapability::executeAsynchronously, inBackground)) {
                return error;
            }
        }
        // Makes the database ignore case if the report does, so that both sort and compare texts alike.
        if (ErrorNumber error = query.openRowset(binding_, TextOrder(report).ignoresCase(), inBackground)) {
            return error;
        }
        selectionIsDone_ =
            prepared.selectionIsDone || (prepared.selectionIsWhole && binding_.isSelectionDone());
        // Adds an entry for each database slot of the layout, even if its field has no column in the query,
        // so that `fields_` has the same indexes as the slots.
        for (const FieldSlot& slot : layout_->slots(RecordArea::database)) {
            RDFieldDefinition* field = slot.field.get();
            fields_.push_back({.field = field, .slot = slot.presenceBit, .offset = slot.offset});
        }
        const CZErrorInfoPtr before = getCurrentError();
        binding_.bind(fields_);
        setCurrentError(before).ignore();
        return errors::none;
    }

    Origin origin() const noexcept override { return Origin::database; }
    bool isSelectionDone() const noexcept override { return selectionIsDone_; }

    ErrorNumber readConstants(DSConstantRecordBuffer& constants, bool& stored) override {
        stored = false;
        if (binding_.isAtEnd()) return errors::none;
        for (const FieldSlot& slot : layout_->slots(RecordArea::constantDatabase)) {
            if (!slot.field || slot.field->getKind() == FieldKind::specialVariable) continue;
            // Reads the value into a small buffer: a presence bit, then the value, aligned for any type.
            BoundField bound{.field = slot.field.get(), .offset = sizeof(double)};
            binding_.bind({&bound, 1});
            std::vector<BYTE> image(bound.offset + std::max<DWORD>(slot.valueLength, sizeof(double)));
            if (ErrorNumber error = binding_.readRowValues({&bound, 1}, image.data(), nullptr)) return error;
            constants.storeValue(slot, isValuePresent(image.data(), 0) ? &image[bound.offset] : nullptr);
            stored = true;
        }
        return errors::none;
    }

    ErrorNumber readNext(DSRecordValueBuffer& record, bool& got) override {
        got = false;
        // Doesn't move on before the first record, because a new query is already at its first row.
        if (std::exchange(hasRead_, true) && !binding_.isAtEnd()) {
            if (ErrorNumber error = binding_.moveNext()) return error;
        }
        if (binding_.isAtEnd()) return errors::none;
        got = true;
        filling_ = &record;
        return binding_.readRowValues(fields_, record.image(RecordArea::database).data(), this);
    }

    ErrorNumber readMemos(DSRecordValueBuffer& record) override {
        for (const FieldSlot* slot : layout_->memoSlots()) {
            if (slot->area != RecordArea::database) continue;
            const BoundField& field = fields_[slot - layout_->slots(RecordArea::database).data()];
            DSMemoBlobValue value(slot->type, slot->offset);
            if (isBlobType(slot->type)) {
                GlobalBlockPtr blob;
                if (ErrorNumber error = binding_.readBlobValue(field, blob)) return error;
                if (blob) value.setBlobData(std::move(blob));
            } else if (const std::optional<TextView> text = binding_.readMemoValue(field)) {
                value.setMemoData(CString(*text));
            }
            record.storeMemo(*slot, std::move(value));
        }
        return errors::none;
    }

private:
    ErrorNumber receiveLongText(const BoundField& field, TextView text) override {
        filling_->storeText(layout_->slots(RecordArea::database)[&field - fields_.data()], text);
        return errors::none;
    }

    RecordLayoutPtr layout_;
    QEFieldBinding binding_;
    // The bound columns, in the order of the layout's database slots.
    BoundFields fields_;
    DSRecordValueBuffer* filling_ = nullptr;
    bool selectionIsDone_ = false;
    bool hasRead_ = false;
};

}  // namespace

ErrorNumber openDatabaseReader(DBDatabaseDefinition& database, const FirstPassAnalysisObject& analysis,
                               SelectionSource& source, std::unique_ptr<RowReader>& reader) {
    DiagnosticsEvent event(u"Begin reading from database");
    const TimingScope timing(database.document().timingStatistics(), TimingCategory::databaseReading);
    QEQueryBuilder query(database);
    PreparedQuery prepared;
    if (ErrorNumber error = analysis.prepareTablesForReading(source, query, prepared)) return error;
    auto opened = std::make_unique<DatabaseRowReader>(database, analysis.layout());
    if (!prepared.nothingToRead && !prepared.selectsNothing) {
        if (ErrorNumber error = opened->open(database, query, prepared)) return error;
    }
    event.logBool(u"Push record selection to server", opened->isSelectionDone());
    reader = std::move(opened);
    return errors::none;
}

}  // namespace varnock
