// Exports with the report's export options or with those that the user chooses.
#include "export/export_errors.h"
#include "export/job/export_job.h"
#include "export/options/module_choice.h"
#include "export/options/option_conflicts.h"
#include "export/request/export_dialogs.h"
#include "export/request/export_request.h"
#include "export/request/running_report.h"
#include "export/request/variant_arguments.h"
#include "format/jobs/paged_document.h"
#include "foundation/automation/com_errors.h"
#include "foundation/files/temp_file.h"
#include "foundation/text/message_texts.h"
#include "model/report/report_definition.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

namespace {

// Finds the modules of the choice. Returns false if a module is missing, too old, or can't convert its
// options.
bool bindModules(const ExportModuleChoice& choice, BoundModules& modules) {
    const auto& [format, destination] = choice;
    if (findModules(format.moduleName, format.index, destination.moduleName, destination.index, modules))
        return false;
    if (!modules.destinationModule) return false;
    modules.formatOptions = format.options;
    modules.destinationOptions = destination.options;
    return modules.destinationModule->isWide() ||
           convertDestinationOptions(modules.destinationModule, destination.index, false,
                                     modules.destinationOptions);
}

template <class Module>
CString describeMissing(const ExportModuleChoice::Side& wanted,
                        const std::vector<std::shared_ptr<Module>>& installed, TextView kind) {
    const CString name = exportModuleName(wanted.moduleName);
    const bool isThere = std::ranges::count(installed, name, &ExportModule::knownName) > 0;
    return u"This " + CString(kind) + u" belongs to the module \"" + name +
           (isThere ? u"\", which doesn't have it." : u"\", which isn't installed.");
}

// Names the missing module in the error message, because a format that no module supports would otherwise
// look like a broken installation.
CString describeMissingModule(const ExportModuleChoice& choice, const BoundModules& found) {
    CString text;
    loadMessageText(errors::exportModuleMissing.value(), text);
    ExportModuleLists installed;
    loadExportModuleLists(installed).ignore();
    // Leaves out the message's first line, which names a file.
    return CString(text.view().substr(text.view().find(u'\n') + 1)) + u"\n" +
           (found.format ? describeMissing(choice.destination, installed.destinations, u"destination")
                         : describeMissing(choice.format, installed.formats, u"format"));
}

// Removes the names of additional files, so that the format writes only the destination's file.
void leaveFileToDestination(ExportOptionValues& options) {
    options.htmlFileName = options.xmlFileName = {};
    options.htmlEnableSeparatedPages = options.xmlAllowMultipleFiles = false;
}

const CString& fileNamedIn(const ExportOptionValues& options) {
    using enum ExportFormatType;
    const bool isHtml = options.formatType == html32Standard || options.formatType == html40;
    if (isHtml && !options.htmlFileName.empty()) return options.htmlFileName;
    return options.formatType == xml && !options.xmlFileName.empty() ? options.xmlFileName
                                                                     : options.diskFileName;
}

// Starts the modules only to ask them for their options.
template <class Ask>
ErrorNumber askModules(const BoundModules& modules, RDReportDefinition& report, Handle parentWindow,
                       Ask ask) {
    ExportSession session(modules, 0);
    if (ErrorNumber error = session.start(report, parentWindow)) return error;
    if (ErrorNumber error = ask(session.format(), session.destination())) return error;
    session.markSucceeded();
    return errors::none;
}

}  // namespace

ErrorNumber ExportRequest::pickModules(BoundModules& modules) {
    return guarded([&]() -> ErrorNumber {
        if (!document_.reportDefinition()) return setError(errors::notSupported);
        ExportModuleLists installed;
        if (ErrorNumber error = loadExportModuleLists(installed)) return error;
        // Preselects the format and destination from the report's options, which don't change if the user
        // cancels.
        ExportOptionValues present = options_;
        leaveFileToDestination(present);
        if (ExportModuleChoice named; buildModuleChoice(present, named) && !bindModules(named, modules))
            clearCurrentError();
        const ExportFormat* const ownFormat = modules.format;
        const ExportOptionBlock ownOptions = std::exchange(modules.formatOptions, nullptr);
        modules.destinationOptions = nullptr;
        ExportDialogs* dialogs = exportDialogs();
        if (!dialogs || !dialogs->chooseModules(document_, parentWindow_, installed, modules) ||
            !modules.format || !modules.destinationModule) {
            return setError(errors::userCancelled);
        }
        // If the user keeps the report's format, uses its options and suggests its file.
        if (ownOptions && modules.format == ownFormat) {
            if (const CString conflict = conflictIn(options_); !conflict.empty())
                return setError(errors::invalidExportOptions, errors::none, conflict);
            modules.formatOptions = ownOptions;
            modules.suggestedFile = fileNamedIn(options_);
        }
        // Starts the modules. Those without options ask the user for them.
        const BoundModules bare = modules;
        return askModules(bare, *document_.reportDefinition(), parentWindow_,
                          [&](auto& format, auto& destination) {
                              if (ErrorNumber error = format.encodeOptions(modules.formatOptions))
                                  return error;
                              return destination.encodeOptions(modules.destinationOptions);
                          });
    });
}

HRESULT ExportRequest::promptForExportOptions(const IID& caller) {
    BoundModules modules;
    ErrorNumber error = pickModules(modules);
    if (!error) {
        error = guarded([&] {
            ExportModuleChoice choice{{modules.formatModule->knownName(), modules.format->index, {}},
                                      {modules.destinationModule->knownName(), modules.destinationIndex, {}}};
            const ErrorNumber failure = askModules(
                modules, *document_.reportDefinition(), parentWindow_, [&](auto& format, auto& destination) {
                    if (ErrorNumber refused = format.decodeOptions(choice.format.options)) return refused;
                    return destination.decodeOptions(choice.destination.options);
                });
            if (failure) return failure;
            ExportOptionValues chosen = optionValuesOf(choice);
            // If the user has kept the format, restores the options for several files, which were turned off
            // for the dialog.
            if (chosen.formatType == options_.formatType) {
                chosen.htmlEnableSeparatedPages = options_.htmlEnableSeparatedPages;
                chosen.xmlAllowMultipleFiles = options_.xmlAllowMultipleFiles;
            }
            options_ = std::move(chosen);
            return ErrorNumber();
        });
    }
    if (!error) return S_OK;
    return ensureCurrentError(error)->hasCode(errors::userCancelled)
               ? fail(caller, error)
               : setComErrorFromEngineError(caller, error);
}

HRESULT ExportRequest::exportReport(const VARIANT& promptUser, const IID& caller) {
    const std::optional<bool> prompts = flagArgument(promptUser, true);
    if (!prompts) return returnHResult(DISP_E_TYPEMISMATCH);
    return *prompts ? exportWithDialog(nullptr, caller) : exportByOptions(options_, nullptr, caller);
}

HRESULT ExportRequest::exportWithDialog(const PageRequestContext* view, const IID& caller) {
    BoundModules modules;
    if (ErrorNumber error = pickModules(modules)) return fail(caller, error);
    return runExport(view, modules, caller);
}

HRESULT ExportRequest::exportByOptions(ExportOptionValues& options, const PageRequestContext* view,
                                       const IID& caller) {
    ExportModuleChoice choice;
    if (!buildModuleChoice(options, choice)) return failWithMessage(caller, errors::invalidExportOptions);
    const bool hasDestination = options.destinationType != ExportDestinationType::noDestination;
    if (options.formatType == ExportFormatType::noFormat || !hasDestination) {
        setStatus(PrintingProgress::failed);
        return raiseAutomationError(
            caller, errors::exportModuleMissing,
            hasDestination
                ? u"The export has no format: set FormatType."
                : u"The export has no format or no destination: set both FormatType and DestinationType.");
    }
    BoundModules modules;
    clearCurrentError();
    if (!bindModules(choice, modules)) {
        // Returns the machine's failure, such as too little memory, instead of reporting the module as
        // missing.
        if (const CZErrorInfoPtr failure = getCurrentError(); failure && failure->isOfMachine())
            return fail(caller, failure->code());
        setStatus(PrintingProgress::failed);
        return raiseAutomationError(caller, errors::exportModuleMissing,
                                    describeMissingModule(choice, modules));
    }
    if (const CString conflict = conflictIn(options); !conflict.empty()) {
        setStatus(PrintingProgress::failed);
        return raiseAutomationError(caller, errors::invalidExportOptions,
                                    messageText(errors::invalidExportOptions.value()) + u"\n" + conflict);
    }
    return runExport(view, modules, caller);
}

HRESULT ExportRequest::runExport(const PageRequestContext* view, const BoundModules& modules,
                                 const IID& caller) {
    return run(view, caller, [&] {
        const bool isPart = (view && (!view->groupPath.empty() || view->isOfSubreport())) ||
                            document_.reportDefinition()->viewerSelection().isOn();
        if (isPart && modules.format->kind == exportKindReportFile)
            return setError(errors::notSupported, errors::none,
                            u"A report file always contains the records of all groups: export a part of them "
                            u"in another format.");
        // Doesn't read the records yet: the job reads them once it is certain that the files can be written.
        if (ErrorNumber error = report_->setUpView(view, enableParameterPrompting, false)) return error;
        ExportJob job(report_->source(), report_->parameters(), modules);
        const RunningReport::ActiveJob active(*report_, job, [&job] { return job.recordsExported(); });
        if (ErrorNumber error = job.start(parentWindow_)) return error;
        ExportDialogs* dialogs = exportDialogs();
        if (dialogs && displayProgressDialog) job.progress = dialogs->showExportProgress(job, parentWindow_);
        return job.runToEnd();
    });
}

HRESULT ExportRequest::exportToArray(const PageRequestContext* view, VARIANT& bytes, const IID& caller) {
    CZTempFile file;
    if (ErrorNumber error = file.createTemporary()) return fail(caller, error);
    // Changes a copy, because the host's own file names are for its next export.
    ExportOptionValues options = options_;
    options.destinationType = ExportDestinationType::diskFile;
    options.diskFileName = file.name();
    leaveFileToDestination(options);
    const HRESULT result = requireAnswer(caller, exportByOptions(options, view, caller));
    if (options_.destinationType == ExportDestinationType::noDestination)
        options_.destinationType = ExportDestinationType::diskFile;
    return finishRender(result, file, bytes);
}

}  // namespace varnock
