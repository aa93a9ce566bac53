// Creates the table of plain functions by which a module calls the services of an export.
#include "export/job/export_sink.h"

namespace varnock {

namespace {

template <auto Operation>
struct Trampoline;

// Calls an operation for the module. Catches all exceptions: the module gets a status, and the job stores the
// cause.
template <class Owner, class... Arguments, ExportStatus (Owner::*Operation)(Arguments...)>
struct Trampoline<Operation> {
    static ExportStatus call(void* context, Arguments... arguments) {
        ExportSink& sink = *static_cast<ExportSink*>(context);
        try {
            if constexpr (std::is_same_v<Owner, ExportServices>) {
                (clearAnswer(arguments), ...);
                return sink.services().hasCursor() ? (sink.services().*Operation)(arguments...)
                                                   : exportInvalid;
            } else if constexpr (std::is_same_v<Owner, ExportJob>) {
                return (sink.job().*Operation)(arguments...);
            } else {
                return (sink.*Operation)(arguments...);
            }
        } catch (...) {
            const ErrorNumber error = errorCodeFromCurrentException();
            sink.job().noteFailure(error);
            return error == errors::userCancelled ? exportCancelled : exportOutOfMemory;
        }
    }
    static ExportStatus refuse(void*, Arguments... arguments) {
        (clearAnswer(arguments), ...);
        return exportFailed;
    }

private:
    // Clears the value behind an output parameter, which is a pointer to a non-const value.
    template <class Argument>
    static void clearAnswer(Argument argument) {
        using Target = std::remove_pointer_t<Argument>;
        if constexpr (std::is_pointer_v<Argument> && std::is_scalar_v<Target> && !std::is_const_v<Target>) {
            if (argument) *argument = {};
        }
    }
};

template <auto Operation>
auto tableEntry(bool isOffered = true) {
    return isOffered ? &Trampoline<Operation>::call : &Trampoline<Operation>::refuse;
}

}  // namespace

ExportCallbacks makeCallbackTable(ExportSink& sink, ExportHandle measuringContext, bool forPages) {
    using Services = ExportServices;
    const bool forRecords = !forPages;
    return {
        .size = sizeof(ExportCallbacks),
        .context = &sink,
        .measuringContext = measuringContext,
        .pushSections = tableEntry<&Services::pushSections>(forRecords),
        .popSections = tableEntry<&Services::popSections>(forRecords),
        .checkSections = tableEntry<&Services::checkSections>(forRecords),
        .getObjectText = tableEntry<&Services::getObjectText>(forRecords),
        .getObjectValue = tableEntry<&Services::getObjectValue>(forRecords),
        .formatObjectValue = tableEntry<&Services::formatObjectValue>(forRecords),
        .getGridRecord = tableEntry<&Services::getGridRecord>(forRecords),
        .write = tableEntry<&ExportJob::writeOutputFile>(),
        .seek = tableEntry<&ExportJob::seekOutputFile>(),
        .getObjectPicture = tableEntry<&Services::getObjectPicture>(forRecords),
        .pushSection = tableEntry<&Services::pushSection>(forRecords),
        .getElementText = tableEntry<&Services::getElementText>(forRecords),
        .getElementValue = tableEntry<&Services::getElementValue>(forRecords),
        .formatElementValue = tableEntry<&Services::formatElementValue>(forRecords),
        .getGridCells = tableEntry<&Services::getGridCells>(),
        .getBlobPicture = tableEntry<&Services::getObjectPicture>(forRecords),
        .getFontRecord = tableEntry<&Services::getFontRecord>(forRecords),
        .getBorderRecord = tableEntry<&Services::getBorderRecord>(forRecords),
        .getFormatRecord = tableEntry<&Services::getFormatRecord>(forRecords),
        .getObjectFormatRecord = tableEntry<&Services::getObjectFormatRecord>(forRecords),
        .getSectionRecord = tableEntry<&Services::getSectionRecord>(forRecords),
        .exportSubreport = tableEntry<&ExportSink::exportSubreport>(),
        .getRecordPosition = tableEntry<&ExportSink::getRecordPosition>(),
        .getGroupPath = tableEntry<&Services::getGroupPath>(forRecords),
        .getFontRecordAt = tableEntry<&Services::getFontRecordAt>(forRecords),
        .getBorderRecordAt = tableEntry<&Services::getBorderRecordAt>(forRecords),
        .getFormatRecordAt = tableEntry<&Services::getFormatRecordAt>(forRecords),
        .getObjectFormatRecordAt = tableEntry<&Services::getObjectFormatRecordAt>(forRecords),
        .getTextLayout = tableEntry<&Services::getTextLayout>(),
        .getTextObjectLayout = tableEntry<&Services::getTextObjectLayout>(),
        .getSubreportName = tableEntry<&Services::getSubreportName>(),
        .getGridCellsWithLabels = tableEntry<&Services::getGridCellsWithLabels>(),
        .printPage = tableEntry<&ExportSink::printPage>(),
    };
}

}  // namespace varnock
