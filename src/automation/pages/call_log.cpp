/*
 * Turns one call into up to two rows of a log: one at its start and one, with the elapsed
 * milliseconds, when the entry goes out of scope. The constructor decides once whether the entry
 * is active and captures the values that both rows share. The destructor relies on that decision
 * through `log_`. Both rows pass through `writeRow`, which sends them to the debugger, the file or
 * both.
 */
#include "automation/pages/call_log.h"

#include <cstdio>

#include "automation/report/hosted_report.h"
#include "foundation/dates/day_numbers.h"
#include "platform/text/code_page.h"
#include "platform/ui/debug_output.h"

namespace varnock {

namespace {

CString printed(const char* format, auto... numbers) {
    char text[32];
    std::snprintf(text, sizeof text, format, numbers...);
    return fromUtf8(text);
}

}  // namespace

CallLog& CallLog::instance() {
    // Never deleted, because threads of the host may still make calls while the process ends.
    static auto* log = new CallLog;
    return *log;
}

CString CallLog::headerLine() const {
    return u"Thread\tStart\tTime\tPrintJob\tFunction\tReport\tDesc\tErrCode\n";
}

CallLogEntry::CallLogEntry(TextView function, const HostedReport& report, CallLog& log) {
    // Writes nothing if the log is limited to errors, because these entries always report success.
    if (log.destinations() == 0 || log.logErrorsOnly()) return;
    log_ = &log;
    function_ = function;
    reportNumber_ = report.runningNumber();
    reportFile_ = report.path().mid(report.path().findLast(u'/') + 1);
    const auto [hour, minute, second] = getLocalTimeOfDay();
    start_ = printed("%02d:%02d:%02d", hour, minute, second);
    if (log.position() & CZLogFile::writeStartTime) writeRow({});
    // Starts after the first row is written, so the time for writing it isn't counted.
    stopwatch_.start();
}

CallLogEntry::~CallLogEntry() {
    if (!log_ || !(log_->position() & CZLogFile::writeElapsedTime)) return;
    // An exception must not leave a destructor, so a failure to write the last row is dropped.
    guarded([&] { writeRow(printed("%u", stopwatch_.elapsedMilliseconds())); }).ignore();
}

void CallLogEntry::writeRow(const CString& elapsed) const {
    const std::pair<TextView, CString> columns[] = {
        {u"Thread: ", printed("0x%x", currentThreadId())},
        {u" Start: ", start_},
        {u" Time: ", elapsed},
        {u" JobId: ", printed("%u", reportNumber_)},
        {u" Fn: ", function_},
        {u" Report: ", reportFile_},
        {u"Desc: ", {}},
        {u" ErrCode: ", u"0"},
    };
    // Every value gets a tab, then the last tab becomes the line end. The eight columns must stay
    // in the order of `headerLine`.
    const auto row = [&](bool withLabels) {
        CString text;
        for (const auto& [label, value] : columns)
            text += (withLabels ? CString(label) + value : value) + u'\t';
        text.setAt(text.length() - 1, u'\n');
        return text;
    };
    if (log_->destinations() & CZLogFile::toDebugger) writeDebugOutput(row(true));
    if (log_->destinations() & CZLogFile::toFile) log_->appendToFile(row(false));
}

}  // namespace varnock
