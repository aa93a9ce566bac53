// The members that save, print and export a report, and those that read its records.
#include <cerrno>
#include <filesystem>

#include "automation/frame/explained_refusal.h"
#include "automation/report/report_members.h"
#include "database/definition/database_definition.h"
#include "document/report_document/link_selection.h"
#include "fields/definitions/formula_field.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/disk_file.h"
#include "platform/files/native_path.h"
#include "platform/files/replacement_file.h"

namespace varnock {

namespace {

// Tests whether the file can be written, without leaving a trace.
ErrorNumber testWritable(TextView path) {
    const std::string target = nativePath(path);
    std::error_code ignored;
    int failure = ReplacementFile().create(target);
    if (!failure && std::filesystem::exists(target, ignored) &&
        !std::filesystem::is_regular_file(target, ignored))
        failure = EACCES;
    return setFileError(CFileException::causeFromErrno(failure, path), path);
}

bool fitsIntoRow(ValueType type) {
    return type <= ValueType::string || type == ValueType::dateTime;
}

// Returns the columns that the report uses, in the order of the tables and their fields.
std::vector<RDFieldDefinition*> columnsOfRows(const RDReportDefinition& report) {
    std::vector<RDFieldDefinition*> columns;
    for (const auto& table : existing(DBDatabaseDefinition::of(report)).getTables()) {
        for (const ColumnRefPtr& column : table->listFields()) {
            RDFieldDefinition* field = nullptr;
            check(report.getFieldManager()->createDatabaseField(column, false, field));
            if (field && field->useCount() > 0 && fitsIntoRow(field->valueType())) columns.push_back(field);
        }
    }
    return columns;
}

}  // namespace

void ReportJobMembers::Save(HostedReport& report, TextView path) {
    requireNoJob(report);
    require(path.data(), E_POINTER);
    require(!path.empty(), E_INVALIDARG, u"Name the file in which the report is to be saved.");
    require(!report.isSubreport(), refusal::notSupported, u"A subreport is saved with its main report.");
    if (!report.isOwnFile(path)) {
        check(testWritable(path));
    } else if (isReadOnlyAccess(report.accessMode())) {
        check(setError(errors::sharingViolation, errors::none,
                       u"The report was opened only for reading. Save it under another name, or open it with "
                       u"qvOpenReportByTempCopy, for which the temporary folder needs room."));
    }
    check(report.saveToFile(path, false));
}

void ReportJobMembers::SaveAs(HostedReport& report, TextView path, host::QVReportFileFormat format) {
    requireNoJob(report);
    require(path.data(), E_POINTER);
    // Only checks the format, because all formats give the same file.
    requireMember(format);
    Save(report, path);
}

HRESULT ReportJobMembers::PrintOut(HostedReport& report, Argument prompt, Argument copies, Argument collated,
                                   Argument firstPage, Argument lastPage) {
    return PrintOutEx(report, prompt, copies, collated, firstPage, lastPage, {});
}

HRESULT ReportJobMembers::PrintOutEx(HostedReport& report, Argument prompt, Argument copies,
                                     Argument collated, Argument firstPage, Argument lastPage,
                                     TextView file) {
    return report.idleRequest().printOut(prompt.value(), copies.value(), collated.value(), firstPage.value(),
                                         lastPage.value(), IReport::iid, file);
}

HRESULT ReportJobMembers::Export(HostedReport& report, Argument prompt) {
    return report.idleRequest().exportReport(prompt.value(), IReport::iid);
}

void ReportJobMembers::CancelPrinting(HostedReport& report) {
    report.jobCancel().request();
}

HRESULT ReportJobMembers::ReadRecords(HostedReport& report) {
    return report.idleRequest().refreshData(IReport::iid, false);
}

Variant ReportJobMembers::GetNextRows(HostedReport& report, LONG startRow, LONG& rowCount) {
    Variant rows;
    check(report.idleRequest().getNextRows(startRow, rowCount, rows, columnsOfRows));
    return rows;
}

CString ReportJobMembers::SQLQueryString(HostedReport& report) {
    requireNoJob(report);
    CString text;
    check(report.exportRequest().sqlQueryString(IReport::iid, text));
    return text;
}

HRESULT ReportJobMembers::SQLQueryString(HostedReport& report, TextView text) {
    CString query = text;
    ExportRequest& request = report.idleRequest();
    const RDFormulaFieldDefinition& selection =
        *report.subject()->getSpecialFormula(SpecialFormula::recordSelection);
    const CString former = selection.text();
    const HRESULT result = request.sqlQueryString(IReport::iid, query);
    // The host's own WHERE has replaced the selection, so this adds the conditions of the subreport's links
    // again.
    if (selection.text() != former) {
        keepLinkSelection(*report.subject(), SpecialFormula::recordSelection);
        report.subject()->setModified();
    }
    return result;
}

HRESULT ReportJobMembers::SetDialogParentWindow(HostedReport& report, LONG window) {
    return report.idleRequest().setDialogParentWindow(IReport::iid, static_cast<Handle>(window));
}

}  // namespace varnock
