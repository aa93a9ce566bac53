#include "ui/install_dialogs.h"

#include "database/tables/procedure_values.h"
#include "document/report_document/running_document.h"
#include "export/request/export_dialogs.h"
#include "export/request/export_request.h"
#include "foundation/printing/printer_setup.h"
#include "model/report/report_definition.h"
#include "platform/ui/dialog_view.h"
#include "records/parameters/run_parameters.h"
#include "ui/export/export_module_dialog.h"
#include "ui/logon/logon_sheet.h"
#include "ui/mapping/map_fields_dialog.h"
#include "ui/printing/print_dialog.h"
#include "ui/printing/print_setup_dialog.h"
#include "ui/progress/progress_sinks.h"
#include "ui/prompting/prompting_dialog.h"

namespace varnock {

namespace {

Handle hostWindowOf(RDReportDocument& document) {
    auto* running = objectCast<RunningDocument>(&document.rootReport());
    return running ? running->exportRequest().dialogParentWindow() : 0;
}

class UserDialogs final : public ExportDialogs, public ParameterPrompter {
public:
    bool chooseModules(PagedDocument&, Handle parentWindow, const ExportModuleLists& installed,
                       ExportModulePair& choice) override {
        return runExportModuleDialog(parentWindow, installed, {}, choice);
    }
    bool choosePrintOptions(PagedDocument& document, Handle parentWindow, PrintOptions& options) override {
        const Printer& printer = *document.reportDefinition()->page().printer();
        const std::unique_ptr<Printer> queue =
            options.fileName.empty() ? printer.queueInPlaceOfFiles() : nullptr;
        return runPrintDialog(parentWindow, queue ? *queue : printer, options);
    }
    CountedPtr<DSStatusSink> showExportProgress(ExportJobContext& job, Handle parentWindow) override {
        return showExportProgressDialog(parentWindow, [&job] { job.document().jobCancel().request(); });
    }
    CountedPtr<DSStatusSink> showPrintProgress(ExportJobContext& job, Handle parentWindow) override {
        return showPrintProgressDialog(parentWindow, [&job] { job.document().jobCancel().request(); });
    }

    bool canAsk() const override { return dialogView() != nullptr; }
    PromptAnswer collectValues(DataDocument& document, const DSDataSourceParameters::PromptList& values, bool,
                               const DSReportParameters* previous) override {
        return PromptingDialog::collectValues(hostWindowOf(document), values, previous);
    }
};

// Asks for the parameters of a stored procedure that is being added to a report. If dialogs can't be shown,
// returns true: the procedure is then checked with nulls and default values.
bool askForProcedureValues(RDReportDocument& document, std::span<DSPromptingVarValue* const> values) {
    return values.empty() || !dialogView() ||
           PromptingDialog::collectValues(hostWindowOf(document), values, nullptr) == PromptAnswer::given;
}

}  // namespace

void installDialogs() {
    static UserDialogs dialogs;
    setExportDialogs(&dialogs);
    setParameterPrompter(&dialogs);
    procedurePromptHook().exchange(askForProcedureValues);
    logonSheetHook().exchange(logOnWithDialog);
    mapFieldsDialogHook().exchange(runMapFieldsDialog);
    printerSetupHook().exchange(runPrintSetupDialog);
}

}  // namespace varnock
