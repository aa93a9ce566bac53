// Loading of data sources from the oldest files. Their archives alternate between sections of the source and
// sections of its analysis.
#include "formula/environment/formula_interface.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/source/drill_down_source.h"
#include "records/source/source_errors.h"
#include "records/stored/stored_source.h"

namespace varnock {

namespace {

constexpr WORD schemaWithLinkIndexes = 0x0501;
constexpr WORD schemaWithTotallerType = 0x0502;
constexpr WORD sideArchiveOfConstants = 0x0502;
constexpr WORD sideArchiveOfSection8 = 0x050B;

DSDataSourceBase* readArchivedSourceByParameters(ArchiveFields& fields, const DataDocument* document) {
    std::unique_ptr<DSDataSourceParameters> parameters;
    fields.custom(
        [&](CArchive& archive) { return DSDataSourceParameters::readFromArchive(archive, parameters); });
    return parameters && document ? document->dataSourceManager().findDataSourceByPath(*parameters) : nullptr;
}

std::vector<DSDataSourceBase*> readArchivedLinks(ArchiveFields& fields, WORD schema,
                                                 const DataDocument& document) {
    std::vector<DSDataSourceBase*> linked;
    WORD count = 0;
    fields.int16(count);
    for (; count > 0 && !fields.error(); --count) {
        DWORD number = 0;
        WORD index = 0;
        fields.int32(number);
        const auto* subreport = static_cast<DataDocument*>(document.findSubdocument(number));
        DSDataSourceBase* source = nullptr;
        if (schema < schemaWithLinkIndexes) {
            source = readArchivedSourceByParameters(fields, subreport);
        } else {
            fields.int16(index);
            source = subreport ? subreport->dataSourceManager().getDataSourceAt(index) : nullptr;
        }
        if (source) linked.push_back(source);
    }
    return linked;
}

ErrorNumber readArchivedReading(CArchive& archive, DSDataSource& source,
                                const SourceSurroundings& surroundings) {
    FirstPassAnalysisObject& analysis = surroundings.analysis;
    FLFormulaInterface* formulas = surroundings.document.getFormulaInterface();
    if (!formulas) return setError(errors::invalidRecord);
    const auto sections = [&analysis](ArchiveFields& from, std::initializer_list<WORD> numbers) {
        for (const WORD number : numbers) {
            from.custom([&](CArchive& part) { return analysis.loadFromArchive(part, number); });
        }
    };
    StoredRun run;
    run.isUnicode = false;
    RecordSizes& sizes = run.sizes;
    ArchiveFields fields(archive);
    const WORD schema = fields.version(schemaWithTotallerType, 0x0501);
    sections(fields, {1});
    fields.int16(sizes.otherDatabaseFields);
    fields.int16(sizes.memoFields);
    fields.int16(sizes.recurringSlots);
    fields.skip16();
    sections(fields, {2});
    fields.skip32();
    fields.int16(sizes.printTimeFormulas);
    fields.int16(sizes.specialFieldLength);
    fields.int16(sizes.databaseLength);
    fields.int16(sizes.recurringFormulaLength);
    fields.skip16();
    fields.int32(run.recordCount);
    fields.skip16();
    fields.int32(run.dataDate);
    fields.int32(run.dataTime);
    sections(fields, {3, 4, 5, 6});
    for (bool* flag : {&run.valid.savedRecords, &run.valid.formulas, &run.valid.totaller, &run.valid.sort}) {
        fields.int16(*flag);
    }
    sections(fields, {11});
    fields.int16(sizes.constantFormulas);
    fields.skip16();
    fields.int16(sizes.constantFormulaLength);
    fields.int32(run.constantsPlace.number);
    fields.skip16();

    if (run.valid.savedRecords) {
        fields.custom([&](CArchive& from) {
            return SRSavedRecords::loadFromArchive(from, surroundings.context, analysis.layout(),
                                                   run.records);
        });
    }
    if (run.valid.formulas) {
        fields.custom([&](CArchive& from) {
            return FLFormulaVariableSet::createFromArchive(from, formulas->variableManager(),
                                                           run.finalVariables);
        });
    }
    if (run.valid.totaller) {
        if (schema >= schemaWithTotallerType) fields.skip16();
        fields.int32(run.totallerPlace.number);
    }
    fields.side(sideArchiveOfSection8, [&](ArchiveFields& more) { sections(more, {8}); });
    bool hasConstantFields = false;
    fields.side(sideArchiveOfConstants, [&](ArchiveFields& more) {
        hasConstantFields = true;
        WORD count = 0;
        more.int16(count);
        for (; count > 0 && !more.error(); --count) sections(more, {9});
        more.int16(sizes.constantDatabaseFields);
        more.int16(sizes.constantDatabaseLength);
    });
    if (!hasConstantFields) sections(fields, {10});
    if (fields.error()) return fields.error();
    if (ErrorNumber error = analysis.finishArchive(sizes, true)) return error;

    // `totallerType` stays 0, so that `restoreRun` drops the old totals. They are computed again from the
    // converted records.
    run.valid.savedRecords = bool(run.records);
    run.constantDatabaseValues = sizes.constantDatabaseFields;
    run.formulaConstantsLength = sizes.constantFormulaLength;
    if (run.records) {
        run.records->setRecordLayout(analysis.layout());
        run.view->setSavedRecords(run.records.get());
    }
    return source.restoreRun(std::move(run), analysis);
}

}  // namespace

ErrorNumber loadArchivedDataSource(CArchive& archive, const SourceSurroundings& surroundings,
                                   std::unique_ptr<DSDataSourceBase>& source) {
    using Kind = DSDataSourceBase::Kind;
    source.reset();
    DataDocument& document = surroundings.document;
    ArchiveFields fields(archive);
    Kind kind{};
    std::unique_ptr<DSDataSourceParameters> parameters;
    fields.int16(kind);
    if (kind != Kind::reading && kind != Kind::drillDown) fields.fail(errors::invalidRecord);
    const WORD schema = fields.version(schemaWithLinkIndexes);
    fields.custom([&](CArchive& from) { return DSDataSourceParameters::readFromArchive(from, parameters); });
    const std::vector<DSDataSourceBase*> linked = readArchivedLinks(fields, schema, document);
    if (!parameters) parameters = std::make_unique<DSDataSourceParameters>(&document);
    if (parameters->document() != &document) fields.fail(errors::invalidRecord);
    if (fields.error()) return setError(sourceErrors::savedData, fields.error());

    if (kind == Kind::drillDown) {
        fields.version();
        const DSDataSourceBase* parent = readArchivedSourceByParameters(fields, &document);
        if (fields.error()) return setError(sourceErrors::savedDrillDown, fields.error());
        if (!parent) return errors::none;
        source = std::make_unique<DSDrillDownDataSource>(parent->recordHolder(), *parameters);
    } else {
        auto reading = std::make_unique<DSDataSource>(document, surroundings.context, *parameters);
        if (ErrorNumber error = readArchivedReading(archive, *reading, surroundings)) {
            return setError(sourceErrors::savedData, error);
        }
        source = std::move(reading);
    }
    for (DSDataSourceBase* each : linked) source->addLinkedDataSource(*each);
    return errors::none;
}

}  // namespace varnock
