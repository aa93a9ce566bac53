// The log that administrators switch on in the registry. It contains named events, whose fields have names
// and values.
#pragma once

#include "foundation/dates/stopwatch.h"
#include "platform/text/string.h"
#include "platform/threads/sync.h"

namespace varnock {

// A log file in the temporary folder, and its settings. Derived classes define the form of its lines.
class CZLogFile {
public:
    // Bits of the registry values "Destinations" and "Position".
    static constexpr DWORD toFile = 1;
    static constexpr DWORD toDebugger = 2;
    static constexpr DWORD writeStartTime = 1;
    static constexpr DWORD writeElapsedTime = 2;

    // A field of an event, which is written as a line of its own. If a derived class returns an empty line,
    // nothing is written.
    struct Entry {
        DWORD thread;
        TextView event;
        TextView field;
        TextView value;
    };

    CZLogFile(TextView moduleWord, TextView logName);
    virtual ~CZLogFile();
    CZLogFile(const CZLogFile&) = delete;
    CZLogFile& operator=(const CZLogFile&) = delete;

    // Reads the settings. Missing values, and values of another type, don't change the current setting.
    void readSettings(TextView keyPath);
    void writeEntry(const Entry& entry);
    void appendToFile(TextView line);

    DWORD destinations() const noexcept { return destinations_; }
    DWORD position() const noexcept { return position_; }
    bool logErrorsOnly() const noexcept { return logErrorsOnly_; }
    const CString& path() const noexcept { return path_; }

protected:
    virtual CString headerLine() const { return {}; }
    virtual CString fileLine(const Entry&) const { return {}; }
    virtual CString debuggerLine(const Entry&) const { return {}; }

private:
    void openFile();

    CString name_;
    CString path_;
    DWORD destinations_ = 0;
    DWORD position_ = writeElapsedTime;
    bool logErrorsOnly_ = false;
    bool opened_ = false;
    CCriticalSection lock_;
    int descriptor_ = -1;
};

class DiagnosticsLog : public CZLogFile {
public:
    DiagnosticsLog();
    // Returns the log of the process, to which every event writes.
    static DiagnosticsLog& instance();
    void loadSettings();

protected:
    CString headerLine() const override;
    CString fileLine(const Entry& entry) const override;
    CString debuggerLine(const Entry& entry) const override;
};

// Reads the settings of the process's log; the application does so once at its start.
void loadDiagnosticsSettings();

// Logs an operation and the time it takes: create this object on the stack for as long as the operation runs.
// It costs next to nothing while logging is off.
class DiagnosticsEvent {
public:
    explicit DiagnosticsEvent(TextView name, bool isError = false);
    ~DiagnosticsEvent();
    DiagnosticsEvent(const DiagnosticsEvent&) = delete;
    DiagnosticsEvent& operator=(const DiagnosticsEvent&) = delete;

    // Whether values are logged, so that callers needn't prepare them for nothing.
    bool isWritten() const noexcept;
    void logString(TextView field, TextView text) {
        if (isWritten()) write(field, text);
    }
    void logInt(TextView field, LONG value);
    void logUShort(TextView field, WORD value) { logInt(field, value); }
    void logBool(TextView field, bool value) { logString(field, value ? u"TRUE" : u"FALSE"); }
    // Logs why the operation ended early, and no elapsed time.
    void logStop(TextView text);

private:
    void write(TextView field, TextView value);

    DiagnosticsLog& log_;
    CZStopwatch stopwatch_;
    CString name_;
    bool isError_;
    bool started_ = false;
};

}  // namespace varnock
