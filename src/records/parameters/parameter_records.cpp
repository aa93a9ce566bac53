// Saving and loading of run parameters: as records, and from the archives of the oldest files.
#include "database/definition/database_definition.h"
#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "formula/environment/formula_interface.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/parameters/run_parameters.h"
#include "rows/parameters/drill_down_parameters.h"
#include "rows/parameters/prompting_value.h"
#include "rows/values/archived_fields.h"

namespace varnock {

namespace {

constexpr WORD parameterVersion = 0x0701;
constexpr RecordKind setRecord{.tag = 48, .version = parameterVersion, .width = LengthWidth::four};
constexpr RecordKind setEndRecord{.tag = 51, .version = parameterVersion, .width = LengthWidth::none};
// The stop tag is the set's end mark, 51, which comes next in a set stored without this record.
constexpr RecordKind selectedAlertsRecord{
    .tag = 119, .version = parameterVersion, .width = LengthWidth::four, .stopTag = setEndRecord.tag};
// One length byte is enough, because the body holds just a few numbers of fixed size. The sets
// follow after it as records of their own.
constexpr RecordKind runRecord{.tag = 59, .version = parameterVersion, .width = LengthWidth::one};
constexpr RecordKind runEndRecord{.tag = 60, .version = parameterVersion, .width = LengthWidth::none};

constexpr ErrorNumber storedSetFailed{29754};
constexpr ErrorNumber storedRunFailed{29756};

// Returns `current` if `isCurrent`, or else its subreport `number`; null if that is missing or has no report.
DataDocument* findStoredDocument(DataDocument* current, bool isCurrent, DWORD number) {
    auto* found =
        !current || isCurrent ? current : static_cast<DataDocument*>(current->findSubdocument(number));
    // The report definition is required because the loading code goes on to use its fields and
    // alerts without another check.
    return found && found->reportDefinition() ? found : nullptr;
}

// Stores or restores which document a record belongs to. The document that the stream is set to
// takes just the flag, while another one adds its number. In a stream set to the main report, the
// main report's set thus stores 1, and that of subreport 3 stores 0 and then 3. When loading, the
// flag and number computed here are start values that the stream overwrites.
void documentFields(RecordFields& record, std::weak_ptr<DataDocument*>& reference) {
    auto* current = dynamic_cast<DataDocument*>(record.stream().document());
    const auto own = reference.lock();
    if (!record.loading() && !own) return record.fail(errors::notSupported);
    bool isCurrent = own && *own == current;
    DWORD number = own ? (*own)->subdocumentNumber() : 0;
    record.int16(isCurrent);
    if (!isCurrent) record.int32(number);
    if (!record.loading()) return;
    const DataDocument* found = findStoredDocument(current, isCurrent, number);
    record.check(found != nullptr);
    if (found) reference = found->weakSelf();
}

// Reads the same flag and number as `documentFields`, but from an archive, whose `m_pDocument`
// takes the place of the stream's document. A document of another type casts to null there and
// ends in `invalidRecord`.
void readArchivedDocument(ArchiveFields& fields, const CArchive& archive,
                          std::weak_ptr<DataDocument*>& reference) {
    bool isCurrent = false;
    DWORD number = 0;
    fields.int16(isCurrent);
    if (!isCurrent) fields.int32(number);
    const DataDocument* found =
        findStoredDocument(dynamic_cast<DataDocument*>(archive.m_pDocument), isCurrent, number);
    if (!found) return fields.fail(errors::invalidRecord);
    reference = found->weakSelf();
}

}  // namespace

// --- One parameter set

void DSDataSourceParameters::fields(RecordFields& record) {
    const auto hasField = [](const auto& value) { return value->getParameterField() != nullptr; };
    // Uses the same test as the saving loop below, so that the count matches the records that
    // follow: of three values, one of them without a field, 2 is stored and two are written.
    auto valueCount = static_cast<WORD>(std::ranges::count_if(values_, hasField));
    bool hasDrillDown = drillDown_ != nullptr;
    bool hasVariables = bool(variables_);
    record.record(setRecord, [&](RecordFields& inner) {
        documentFields(inner, document_);
        inner.int16(valueCount);
        inner.int16(hasDrillDown);
        groupPath_.fields(inner);
        inner.whileBytesRemain();
        // Older files don't store shared variables, so these aren't compared when the source for the
        // parameters is searched for.
        if (!inner.more()) ignoreVariables_ = true;
        inner.int16(hasVariables);
        inner.int16(ignoreVariables_);
    });
    // After a failed header there may be no document, and the lines below dereference it.
    if (record.error()) return;

    // Sets the parameters' own document, because the following records refer to its fields.
    TslvStream& stream = record.stream();
    RecordDocument* outer = stream.document();
    DataDocument& own = *document();
    const RDFieldManager& manager = *own.reportDefinition()->getFieldManager();
    stream.setDocument(&own);
    if (record.loading()) {
        // Expects `values_` to be empty at first, because its growing size is compared with the
        // stored count. The first error ends the loop.
        while (values_.size() < valueCount && !record.error()) {
            record.fail(values_.emplace_back(std::make_unique<DSPromptingVarValue>())->load(stream, manager));
        }
    } else {
        for (const auto& value : values_) {
            if (hasField(value) && !record.error()) record.fail(value->save(stream));
        }
    }
    if (hasDrillDown) {
        if (record.loading()) drillDown_ = std::make_unique<DSDrillDownParameters>();
        record.custom([&](TslvStream&) { return drillDown_->load(stream, manager); },
                      [&](TslvStream&) { return drillDown_->save(stream); });
    }
    if (hasVariables) {
        // Shared variables belong to the main report.
        RDReportDocument& main = own.rootReport();
        // The stream stays on the main report for the alerts record too. That record doesn't
        // depend on it, because alerts are looked up through the set's own document.
        stream.setDocument(&main);
        record.custom(
            [&](TslvStream&) -> ErrorNumber {
                if (!main.getFormulaInterface()) return errors::invalidRecord;
                bool mustRecompute = false;
                variables_ = new FLFormulaVariableSet(FLFormulaVariableSet::Mode::sharedOnly);
                return variables_->load(stream, main.getFormulaInterface()->variableManager(), mustRecompute);
            },
            [&](TslvStream&) { return variables_->save(stream); });
    }
    bool hasAlerts = true;
    record.optionalRecord(selectedAlertsRecord, hasAlerts,
                          [this](RecordFields& inner) { alertFields(inner); });
    record.mark(setEndRecord);
    // Reached after errors too, because they are kept in `record` rather than returned. The next
    // set of a run depends on this, since its document number is looked up from the outer
    // document.
    stream.setDocument(outer);
}

void DSDataSourceParameters::alertFields(RecordFields& record) {
    std::vector<CString> names;
    for (const auto& alert : selectedAlerts_) names.push_back(alert->alertName());
    record.list16(names, [&](CString& name) { record.string(name); });
    if (record.loading()) {
        for (const CString& name : names) {
            // A name without an alert in the report is skipped, so a deleted alert loses its
            // selection but doesn't fail the load.
            if (RDReportAlert* alert = document()->reportDefinition()->alerts().find(name)) {
                addSelectedAlert(*alert);
            }
        }
    }
    record.whileBytesRemain();
    record.int16(filtersByAlerts_);
}

ErrorNumber DSDataSourceParameters::save(TslvStream& stream) const {
    // The cast is needed because `fields` handles both directions and so can't be const.
    return saveFields(
        stream, [this](RecordFields& record) { const_cast<DSDataSourceParameters*>(this)->fields(record); });
}

ErrorNumber DSDataSourceParameters::load(TslvStream& stream) {
    return loadFields(stream, [this](RecordFields& record) { fields(record); });
}

ErrorNumber DSDataSourceParameters::loadArchive(CArchive& archive) {
    constexpr WORD versionWithPath = 0x0650;
    ArchiveFields fields(archive);
    const WORD version = fields.version(versionWithPath);
    readArchivedDocument(fields, archive, document_);
    if (fields.error()) return setError(storedSetFailed, fields.error());

    // The group and the values are read with the set's own document as context. The outer one is
    // put back before the error check below, so that a failed read restores it too.
    COleDocument* outer = std::exchange(archive.m_pDocument, document());
    fields.custom(
        [this](CArchive& from) { return DSDrillDownParameters::readFromArchive(from, drillDown_); });
    WORD count = 0;
    fields.int16(count);
    for (; count > 0 && !fields.error(); --count) {
        std::unique_ptr<DSPromptingVarValue> value;
        fields.custom([&](CArchive& from) { return DSPromptingVarValue::readFromArchive(from, value); });
        if (value) values_.push_back(std::move(value));
    }
    // Archives of version 0x0650 or later hold the path here. In one of 0x0640, reading it would
    // consume the data of whatever follows the set.
    if (version >= versionWithPath) groupPath_.fields(fields);
    archive.m_pDocument = outer;
    if (fields.error()) return setError(storedSetFailed, fields.error());
    // Runs after the error checks, because it dereferences the document and its report definition,
    // which `readArchivedDocument` has made sure of.
    takeOlderProcedureValues();
    return errors::none;
}

// Takes the values of stored procedure parameters from the database definition, where the oldest files store
// them by name.
void DSDataSourceParameters::takeOlderProcedureValues() {
    const RDReportDefinition& report = *document()->reportDefinition();
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(report);
    if (!database) return;
    for (RDFieldDefinition* field : report.getFieldManager()->getFields(FieldKind::parameter)) {
        auto* parameter = static_cast<RDPromptingVarFieldDefinition*>(field);
        // Parameters of the type `report` are passed over, and one without a stored value keeps
        // what it has.
        if (parameter->options().parameterType == QVParameterFieldType::report) continue;
        if (const ValueCopy* value = database->findLegacyParameterValue(parameter->storedName())) {
            setValue(std::make_unique<DSPromptingVarValue>(parameter, value->get()));
        }
    }
}

ErrorNumber DSDataSourceParameters::readFromArchive(CArchive& archive,
                                                    std::unique_ptr<DSDataSourceParameters>& set) {
    return readArchivedObject(archive, set);
}

// --- The parameter sets of a run

void DSReportParameters::fields(RecordFields& record) {
    // Sets without a document can't be stored, since `documentFields` would fail for them. They
    // are removed from the run itself, although `save` is const, and before the count is taken, so
    // that it matches the sets written.
    if (!record.loading()) std::erase_if(sets_, [](const auto& set) { return !set->document(); });
    auto count = static_cast<WORD>(sets_.size());
    record.record(runRecord, [&](RecordFields& inner) {
        // A loaded number goes through `takeSerialNumber`, which also raises the shared counter
        // above it.
        WORD serialNumber = serialNumber_;
        inner.int16(serialNumber);
        if (inner.loading()) takeSerialNumber(serialNumber);
        documentFields(inner, document_);
        inner.int16(count);
        inner.whileBytesRemain();
        inner.int16(option);
        // Written only if true. When loading, a record that ends after `option` leaves the flag at
        // its initial value.
        if (inner.loading() || isOfOneRecord) inner.int16(isOfOneRecord);
    });
    record.elements(sets_, count, [&](std::unique_ptr<DSDataSourceParameters>& set) { record.object(set); });
    record.mark(runEndRecord);
}

ErrorNumber DSReportParameters::save(TslvStream& stream) const {
    const ErrorNumber error = saveFields(
        stream, [this](RecordFields& record) { const_cast<DSReportParameters*>(this)->fields(record); });
    return error ? setError(storedRunFailed, error) : errors::none;
}

ErrorNumber DSReportParameters::createFromStream(TslvStream& stream,
                                                 std::unique_ptr<DSReportParameters>& parameters) {
    parameters.reset();
    // Loads into a separate object, so that `parameters` stays null unless everything was read.
    auto loaded = std::make_unique<DSReportParameters>();
    if (ErrorNumber error = loadFields(stream, [&](RecordFields& record) { loaded->fields(record); }))
        return error;
    // Makes selected alerts of a subreport filter the main report's records too.
    DSDataSourceParameters* own = loaded->ownSet();
    if (own && loaded->hasAnySelection() && !loaded->document()->isSubreport()) own->filtersByAlerts_ = true;
    parameters = std::move(loaded);
    return errors::none;
}

ErrorNumber DSReportParameters::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    WORD serialNumber = 0;
    fields.version();
    fields.int16(serialNumber);
    readArchivedDocument(fields, archive, document_);
    if (fields.error()) return setError(storedRunFailed, fields.error());
    // Taken after the document was found, so that a failed header doesn't move the shared counter.
    takeSerialNumber(serialNumber);
    WORD count = 0;
    fields.int16(count);
    for (; count > 0 && !fields.error(); --count) {
        std::unique_ptr<DSDataSourceParameters> set;
        fields.custom([&](CArchive& from) { return DSDataSourceParameters::readFromArchive(from, set); });
        if (set) sets_.push_back(std::move(set));
    }
    return fields.error() ? setError(storedSetFailed, fields.error()) : errors::none;
}

ErrorNumber DSReportParameters::readFromArchive(CArchive& archive,
                                                std::unique_ptr<DSReportParameters>& parameters) {
    return readArchivedObject(archive, parameters);
}

}  // namespace varnock
