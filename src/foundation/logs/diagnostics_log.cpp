/*
 * Writes diagnostic events as lines to the debugger, to a log file or to both, as the settings
 * choose. A DiagnosticsEvent passes each field with its name and thread to the single
 * DiagnosticsLog, where writeEntry has the line formatted separately for each destination. The
 * file is opened, emptied and given its header when the first line goes to it. Settings must be
 * loaded before an event is made, because an event that starts while there is no destination gets
 * no name and no times.
 */
#include "foundation/logs/diagnostics_log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <ctime>
#include <filesystem>

#include "foundation/modules/application.h"
#include "platform/files/native_path.h"
#include "platform/files/share_locks.h"
#include "platform/modules/loader.h"
#include "platform/settings/registry.h"
#include "platform/text/code_page.h"
#include "platform/ui/debug_output.h"

namespace varnock {

namespace {

// Eight digits are enough for the largest DWORD, ffffffff, so to_chars can't run out of room. It
// adds no leading zeros: 255 becomes "ff".
CString hexadecimal(DWORD number) {
    char digits[8];
    return fromUtf8({digits, std::to_chars(digits, std::end(digits), number, 16).ptr});
}

// Text longer than the width stays whole, so nothing is lost, but the column shifts.
CString padded(TextView text, std::size_t width) {
    CString result(text);
    if (text.size() < width) result += CString(width - text.size(), u' ');
    return result;
}

CString localTime() {
    const std::time_t now = std::time(nullptr);
    std::tm fields;
    char text[16];
    const std::size_t length =
        ::localtime_r(&now, &fields) ? std::strftime(text, sizeof text, "%H:%M:%S", &fields) : 0;
    return fromUtf8({text, length});
}

// Whether the log is a plain file of this user. All users share the folder, so another user may have put a
// link or a file there under the log's name.
bool isOwnPlainFile(int descriptor) {
    // Asks about the open descriptor, not the path, so the answer holds even if the name is given
    // to another file meanwhile. A link count of 1 rules out a second name for some other file of
    // this user, which the log would empty.
    struct stat status;
    return ::fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) && status.st_nlink == 1 &&
           status.st_uid == ::geteuid();
}

bool belongsToAnotherUser(const std::string& path) {
    struct stat status;
    // lstat looks at a link itself, not at its target. A missing file belongs to nobody, so the
    // result is false.
    return ::lstat(path.c_str(), &status) == 0 && status.st_uid != ::geteuid();
}

// Returns -1 if the log can't be opened.
int openLog(const std::string& path) {
    // Leaves out O_TRUNC, because the file may be emptied only after the checks below. O_NOFOLLOW
    // makes opening a link fail, and O_NONBLOCK keeps the call from waiting if the name is a pipe.
    const int descriptor = openLeased(path, O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_NONBLOCK, 0600);
    if (descriptor < 0) return -1;
    const ShareMode mode{.reads = false, .writes = true, .deniesWriting = true};
    // The order matters: ftruncate comes last, so a file that isn't the user's own or can't be
    // held in this share mode keeps its content.
    if (isOwnPlainFile(descriptor) && holdShareMode(descriptor, mode) == 0 && ::ftruncate(descriptor, 0) == 0)
        return descriptor;
    ::close(descriptor);
    return -1;
}

}  // namespace

// Only builds the names; the file is opened later. For the program "draw", the word "qelvrun" and
// the log "Diagnostics", the path is draw.qelvrun.Diagnostics.log in the temporary folder, and
// name_ is "qelvrun.Diagnostics".
CZLogFile::CZLogFile(TextView moduleWord, TextView logName) {
    name_ = CString(moduleWord) + u"." + logName;
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::temp_directory_path(error);
    const std::filesystem::path program = nativePath(hostProgramPath());
    // Joining with "" adds the separator at the end, so the parts can be appended as plain text.
    path_ = textFromNative(((error ? "/tmp" : folder) / "").native());
    for (const CString& part :
         {textFromNative(program.stem().native()),
          moduleWord.empty() ? CString(u"unknown") : CString(moduleWord), CString(logName)}) {
        if (!part.empty()) path_ += part + u".";
    }
    path_ += u"log";
}

CZLogFile::~CZLogFile() {
    if (descriptor_ >= 0) ::close(descriptor_);
}

// A value missing from the registry leaves the present setting as it is, and so does a Position of
// 0.
void CZLogFile::readSettings(TextView keyPath) {
    const CString key = CString(keyPath) + u"\\" + name_;
    if (const auto value = registry::number(key, u"Destinations")) destinations_ = *value;
    if (const auto value = registry::number(key, u"Position"); value && *value != 0) position_ = *value;
    if (const auto value = registry::number(key, u"LogErrorsOnly")) logErrorsOnly_ = *value != 0;
}

void CZLogFile::writeEntry(const Entry& entry) {
    if (destinations_ & toDebugger) {
        if (const CString line = debuggerLine(entry); !line.empty()) writeDebugOutput(line);
    }
    if (destinations_ & toFile) {
        if (const CString line = fileLine(entry); !line.empty()) appendToFile(line);
    }
}

void CZLogFile::appendToFile(TextView line) {
    const std::lock_guard hold(lock_);
    // openFile calls this method again for the header while the lock is held, so the lock must let
    // one thread take it twice.
    if (!opened_) openFile();
    if (descriptor_ < 0) return;
    const std::string bytes = toUtf8(line);
    // Ignores failures, because logging must never disturb the work that it reports.
    [[maybe_unused]] const ssize_t written = ::write(descriptor_, bytes.data(), bytes.size());
}

void CZLogFile::openFile() {
    // Set first, so the header's call to appendToFile doesn't open the file again. After a failure
    // it stays set, and later lines are dropped without another attempt.
    opened_ = true;
    if (belongsToAnotherUser(nativePath(path_))) {
        // Cuts off "log" but keeps the point before it: for user 1000,
        // draw.qelvrun.Diagnostics.log becomes draw.qelvrun.Diagnostics.1000.log.
        path_ = path_.left(path_.length() - 3) + fromUtf8(std::to_string(::geteuid())) + u".log";
    }
    descriptor_ = openLog(nativePath(path_));
    if (descriptor_ >= 0) appendToFile(headerLine());
}

DiagnosticsLog::DiagnosticsLog() : CZLogFile(u"qelvrun", u"Diagnostics") {}

DiagnosticsLog& DiagnosticsLog::instance() {
    // Never deletes the log, because other objects still use it while the process ends.
    static auto* log = new DiagnosticsLog;
    return *log;
}

void DiagnosticsLog::loadSettings() {
    const CZWinApp* application = CZWinApp::current();
    readSettings(u"SOFTWARE\\" + (application ? application->registryKey() : CString()) + u"\\" +
                 (application ? application->profileName() : CString()) + u"\\Logging");
}

CString DiagnosticsLog::headerLine() const {
    return u"Thread,Event,Data,Value\n";
}

// The fields follow the columns of headerLine, as in 0x1a2b,Open,Path,"a.txt".
CString DiagnosticsLog::fileLine(const Entry& entry) const {
    return u"0x" + hexadecimal(entry.thread) + u"," + entry.event + u"," + entry.field + u",\"" +
           entry.value + u"\"\n";
}

CString DiagnosticsLog::debuggerLine(const Entry& entry) const {
    return u"Thread: 0x" + hexadecimal(entry.thread) + u"\t Event: " + padded(entry.event, 35) + u" " +
           padded(entry.field, 30) + u": " + entry.value + u"\n";
}

void loadDiagnosticsSettings() {
    DiagnosticsLog::instance().loadSettings();
}

DiagnosticsEvent::DiagnosticsEvent(TextView name, bool isError)
    : log_(DiagnosticsLog::instance()), isError_(isError) {
    // Without a destination, started_ stays false, so the destructor writes nothing either.
    if (log_.destinations() == 0) return;
    name_ = name;
    if (log_.position() & CZLogFile::writeStartTime) logString(u"Start Time", localTime());
    started_ = true;
}

DiagnosticsEvent::~DiagnosticsEvent() {
    if (!started_ || !(log_.position() & CZLogFile::writeElapsedTime)) return;
    // An exception that leaves a destructor ends the process, so running out of memory is caught
    // here.
    try {
        logString(u"Elapsed Time", fromUtf8(std::to_string(stopwatch_.elapsedMilliseconds())));
    } catch (const std::bad_alloc&) {
        // Ignores the lack of memory, like any failure to log.
    }
}

bool DiagnosticsEvent::isWritten() const noexcept {
    return log_.destinations() != 0 && (isError_ || !log_.logErrorsOnly());
}

// Checks first, so no text is made from the number when nothing is to be written.
void DiagnosticsEvent::logInt(TextView field, LONG value) {
    if (isWritten()) write(field, fromUtf8(std::to_string(value)));
}

void DiagnosticsEvent::logStop(TextView text) {
    logString(u"STOP", text);
    // Keeps the destructor from adding an elapsed time after the stop line.
    started_ = false;
}

void DiagnosticsEvent::write(TextView field, TextView value) {
    log_.writeEntry({currentThreadId(), name_, field, value});
}

}  // namespace varnock
