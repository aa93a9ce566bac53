// The trace that an administrator switches on in the registry: named events with name and value pairs.
#pragma once

#include "foundation/dates/stopwatch.h"
#include "platform/text/string.h"
#include "platform/threads/sync.h"

namespace varnock {

// A trace file in the temporary folder with its settings. Kinds of logs give the form of its lines.
class CZLogFile {
public:
    // Bits of the registry values "Destinations" and "Position".
    static constexpr DWORD toFile = 1;
    static constexpr DWORD toDebugger = 2;
    static constexpr DWORD writeStartTime = 1;
    static constexpr DWORD writeElapsedTime = 2;

    // One field of an event. An empty line is not written.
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

    // Missing values and values of another type leave the present setting.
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
    // The process's log; every event writes to it.
    static DiagnosticsLog& instance();
    void loadSettings();

protected:
    CString headerLine() const override;
    CString fileLine(const Entry& entry) const override;
    CString debuggerLine(const Entry& entry) const override;
};

// Reads the settings of the process's log; the application does so once at its start.
void loadDiagnosticsSettings();

// Stands on the stack for the span of an operation. It costs next to nothing while logging is off.
class DiagnosticsEvent {
public:
    explicit DiagnosticsEvent(TextView name, bool isError = false);
    ~DiagnosticsEvent();
    DiagnosticsEvent(const DiagnosticsEvent&) = delete;
    DiagnosticsEvent& operator=(const DiagnosticsEvent&) = delete;

    // For callers that would have to prepare a value.
    bool isWritten() const noexcept;
    void logString(TextView field, TextView text) {
        if (isWritten()) write(field, text);
    }
    void logInt(TextView field, LONG value);
    void logUShort(TextView field, WORD value) { logInt(field, value); }
    void logBool(TextView field, bool value) { logString(field, value ? u"TRUE" : u"FALSE"); }
    // Why the operation ended early; its time is then not written.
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
