// The log of the calls of pages and their generators, which an administrator switches on in the registry.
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

// Stands on the stack of a member. It costs next to nothing while the log is off.
class CallLogEntry {
public:
    CallLogEntry(TextView function, const HostedReport& report, CallLog& log = CallLog::instance());
    ~CallLogEntry();
    CallLogEntry(const CallLogEntry&) = delete;
    CallLogEntry& operator=(const CallLogEntry&) = delete;

private:
    void writeRow(const CString& elapsed) const;

    CallLog* log_ = nullptr;  // none when nothing is written
    TextView function_;
    CString start_;
    CString reportFile_;
    DWORD reportNumber_ = 0;
    CZStopwatch stopwatch_;
};

}  // namespace varnock
