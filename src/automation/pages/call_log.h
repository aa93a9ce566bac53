// The log of calls to pages and their generators, which an administrator turns on in the registry.
#pragma once

#include "foundation/logs/diagnostics_log.h"

namespace varnock {

class HostedReport;

class CallLog final : public CZLogFile {
public:
    CallLog() : CZLogFile(u"qelvrun9", u"methods") {}
    static CallLog& instance();

protected:
    CString headerLine() const override;
};

// Logs a call from its start to its end, as a local variable of the called function. Costs almost nothing
// while the log is off.
class CallLogEntry {
public:
    CallLogEntry(TextView function, const HostedReport& report, CallLog& log = CallLog::instance());
    ~CallLogEntry();
    CallLogEntry(const CallLogEntry&) = delete;
    CallLogEntry& operator=(const CallLogEntry&) = delete;

private:
    void writeRow(const CString& elapsed) const;

    CallLog* log_ = nullptr;  // null if nothing is written
    TextView function_;
    CString start_;
    CString reportFile_;
    DWORD reportNumber_ = 0;
    CZStopwatch stopwatch_;
};

}  // namespace varnock
