#include "records/source/subreport_data.h"

#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "model/objects/subreport_links.h"
#include "model/report/report_definition.h"
#include "records/cursor/record_cursor.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/run_parameters.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

// Fails if a parameter made for a subreport link has lost the link: no user is asked for its value, and
// without one the subreport would find no records.
ErrorNumber checkLinkedParameters(const DSDataSourceParameters& parameters,
                                  const RDPromptingVarLinkObject* links) {
    for (const auto& value : parameters.values()) {
        const bool hasValue = value->isGiven() || value->getValueCount() > 0;
        if (hasValue || !value->isCurrent(false) || isPromptedFor(*value)) continue;
        const RDPromptingVarFieldDefinition* field = value->getParameterField();
        if (!links || !links->findLink(field->parameterNumber()))
            return setError(sourceErrors::subreportSource, refuseMissingValue(*value));
    }
    return errors::none;
}

void linkTo(RecordCursor& cursor, DSDataSourceBase* source) {
    if (source && cursor.dataSource()) cursor.dataSource()->addLinkedDataSource(*source);
}

// Finds the subreport's source. If there is none, makes it or, without `create`, sets `source` to null.
ErrorNumber findSource(const RDSubreportObject& subreport, const DSReportParameters& run,
                       RecordCursor& cursor, bool create, DSDataSourceBase*& source) {
    source = nullptr;
    DSDataSourceParameters parameters;
    if (ErrorNumber error = buildForSubreport(run, cursor, subreport, parameters)) return error;
    DataSourceManager& manager = parameters.document()->dataSourceManager();
    if (!create) {
        source = manager.findDataSource(parameters);
    } else if (ErrorNumber error = manager.findDataSourceForParameters(parameters, source)) {
        return setError(sourceErrors::subreportSource, error);
    }
    linkTo(cursor, source);
    return errors::none;
}

ErrorNumber checkSource(RecordCursor& cursor, DSDataSourceBase*& source, const RunPreparation& next) {
    if (source) {
        if (ErrorNumber error = source->getDataSourceManager().checkForDataSourceChanges(source, next))
            return error;
    }
    // Links the subreport's source to the cursor's source again, because `checkForDataSourceChanges` may have
    // replaced it.
    linkTo(cursor, source);
    return source ? errors::none : setError(sourceErrors::subreportSource);
}

}  // namespace

ErrorNumber buildForSubreport(const DSReportParameters& run, RecordCursor& cursor,
                              const RDSubreportObject& subreport, DSDataSourceParameters& parameters) {
    const DSDataSourceParameters* given = run.findParameterSet(subreport.getSubreportDocument());
    if (!given || !cursor.dataSource()) return setError(sourceErrors::subreportSource);
    parameters = *given;
    if (ErrorNumber error =
            subreport.links() ? cursor.bindSubreportLinks(*subreport.links(), parameters) : errors::none) {
        return error;
    }
    if (ErrorNumber error = checkLinkedParameters(parameters, subreport.links())) return error;
    // Only on-demand subreports get copies of the shared variables. Others use the variables directly, so
    // they need no new source when the values change.
    if (subreport.isOnDemandSubreport() &&
        subreport.getSubreportDefinition()->getFieldManager()->collectSharedVariables(nullptr)) {
        parameters.setFormulaVariables(cursor.getVariableSet());
    }
    return errors::none;
}

ErrorNumber openSubreportSource(const RDSubreportObject& subreport, const DSReportParameters& run,
                                RecordCursor& cursor, DSDataSourceBase*& source) {
    if (ErrorNumber error = source ? errors::none : findSource(subreport, run, cursor, true, source))
        return error;
    return checkSource(cursor, source, {});
}

SharedVariablesScope::SharedVariablesScope(DSDataSourceBase& subreport, const RecordCursor& around)
    : subreport_(&subreport.recordHolder()), former_(subreport_->sharedVariablesSource()) {
    if (around.dataSource()) subreport_->shareVariablesOf(&around.dataSource()->recordHolder());
}

SharedVariablesScope::~SharedVariablesScope() {
    if (subreport_) subreport_->shareVariablesOf(former_.get());
}

ErrorNumber prepareSubreportData(const RDSubreportObject& subreport, const DSReportParameters& run,
                                 RecordCursor& cursor, bool& done, bool continueAll) {
    const bool isLeftOut = subreport.checkSectionAndLinks(cursor.dataSource());
    DSDataSourceBase* source = nullptr;
    ErrorNumber error = findSource(subreport, run, cursor, continueAll && !isLeftOut, source);
    // Doesn't read a subreport again if it is hidden or shown only on demand: the file leaves out its records
    // if they are older than the report's.
    if (!error && isLeftOut && (!source || source->recordHolder().isOlderThanMainReport()))
        return errors::none;
    if (!error && (!source || !source->getDataSourceManager().isReadyForFile(*source))) {
        if (!continueAll) {
            done = false;
            return errors::none;
        }
        error = checkSource(cursor, source, {.forFile = true});
        if (!error) error = source->getDataSourceManager().readToEnd(*source);
    }
    if (error) return setError(sourceErrors::subreportData, error);
    source->releaseMemory();
    return errors::none;
}

}  // namespace varnock
