#include "automation/server/application_object.h"

#include "automation/frame/automation_objects.h"
#include "automation/report/hosted_report.h"
#include "automation/server/application_faces.h"
#include "automation/server/dll_application.h"
#include "database/connections/server_logon.h"
#include "database/engine/engine_errors.h"
#include "foundation/errors/machine_failures.h"
#include "foundation/files/disk_file.h"

namespace varnock {

namespace {

// Keeps the library running for as long as an application object exists.
class OfApplication : public OfNoReport {
public:
    explicit OfApplication(bool forHost) : thread_(forHost ? currentThreadId() : 0) {
        existing(getDllApplication(), E_FAIL).addApplicationObject(*thread_);
    }
    OfApplication(OfApplication&& other) noexcept : thread_(std::exchange(other.thread_, {})) {}
    ~OfApplication() {
        if (thread_) getDllApplication()->removeApplicationObject(*thread_);
    }

private:
    std::optional<DWORD> thread_;
    ModuleLock lock_;
};

// Returns errors of the file itself as they are, and a single error for all faults in its contents.
ErrorNumber openingErrorForHosts(ErrorNumber error, TextView path) {
    const CZErrorInfoPtr info = ensureCurrentError(error);
    const ErrorNumber cause = info->rootCode();
    // Treats fileFailed as a fault in the contents, because a damaged stream causes this error, too.
    const bool isOfFile = cause.value() < errors::endOfFile.value() && cause != errors::fileFailed;
    // Without the query engine, no report can be opened, whatever its file contains.
    if (isOfFile || isFailureOfMachine(cause) || info->hasCode(errors::engineNotCreated)) return error;
    return setError(
        cause == errors::endOfFile ? cause : errors::invalidRecord, errors::none,
        u"\"" + CString(path) + u"\" is not a report, is damaged, or is encrypted with another key.");
}

struct ApplicationMembers {
    static CountedPtr<HostedReport> OpenReport(CCmdTarget& application, TextView path, Argument method) {
        const auto how = static_cast<host::QVOpenReportMethod>(method.valueOr<LONG>(0));
        requireMember(how);
        check(Outcome::rootCause(
            setFileError(CFile().open(path, CFile::modeRead | CFile::shareDenyNone), path)));

        CountedPtr<HostedReport> report = HostedReport::create(&application);
        if (ErrorNumber error =
                report->openReport(path, AccessMode::readOnly, how == host::qvOpenReportByTempCopy)) {
            refuse(Outcome::rootCause(openingErrorForHosts(error, path)));
        }
        return report;
    }
    static CountedPtr<HostedReport> NewReport(CCmdTarget& application) {
        CountedPtr<HostedReport> report = HostedReport::create(&application);
        report->askBeforeClosing(false);
        check(report->createEmptyReport());
        return report;
    }
    static bool CanClose(CCmdTarget&) { return !RDReportDocument::isAnyProcessing(); }
    static std::int16_t GetVersion(CCmdTarget&) { return 0x0900; }
    // Does nothing, because each report has its own setting.
    static void SetMorePrintEngineErrorMessages(CCmdTarget&, bool) {}
    static void SetMatchLogOnInfo(CCmdTarget&, bool on) { setMatchLogOnInfo(on); }

    static void LogOnServer(CCmdTarget&, auto... given) { ServerLogons::logOn(given...); }
    static void LogOnServerEx(CCmdTarget&, auto... given) { ServerLogons::logOn(given...); }
    static void LogOffServer(CCmdTarget&, auto... given) { ServerLogons::logOff(given...); }
    static void LogOnServerWithPrivateInfo(CCmdTarget&, auto... given) {
        ServerLogons::logOnWithHandle(given...);
    }
};

using CMApplication = Wrapper<OfApplication, IApplicationFace, ApplicationMembers>;

// Refuses calls from events of a job. Jobs of other threads don't matter, because sessions belong to their
// thread.
void requireNoJobHere() {
    if (isInJob()) refuseDuringJob();
}

ServerLogon readServerLogon(TextView driver, TextView server, Argument database, Argument user,
                            Argument password) {
    requireNoJobHere();
    require(driver.data() && server.data());
    ServerLogon logon;
    logon.driverName = driver;
    logon.info = {server, database.valueOr<TextView>({}), user.valueOr<TextView>({}),
                  password.valueOr<TextView>({})};
    return logon;
}

}  // namespace

CountedPtr<CCmdTarget> createApplicationObject(bool forHost) {
    return makeObject<CMApplication>(OfApplication(forHost));
}

void ServerLogons::logOn(TextView driver, TextView server, Argument database, Argument user,
                         Argument password, Argument serverType, Argument connectionText) {
    ServerLogon logon = readServerLogon(driver, server, database, user, password);
    logon.serverType = serverType.valueOr<TextView>({});
    logon.connectionText = connectionText.valueOr<TextView>({});
    check(Outcome::rootCause(logOnServer(logon)));
}

void ServerLogons::logOn(TextView driver, TextView server, Argument database, Argument user,
                         Argument password) {
    const Argument leftOut(Variant::missing());
    logOn(driver, server, database, user, password, leftOut, leftOut);
}

void ServerLogons::logOff(TextView driver, TextView server, Argument database, Argument user,
                          Argument password) {
    ServerLogon logon = readServerLogon(driver, server, database, user, password);
    logon.info.password.clear();
    check(Outcome::rootCause(logOffServer(logon)));
}

void ServerLogons::logOnWithHandle(TextView driver, Argument handle) {
    requireNoJobHere();
    require(driver.data());
    const VARIANT& given = handle.value();
    require(given.vt == VT_I4 || given.vt == VT_I8, E_NOTIMPL);
    check(Outcome::rootCause(logOnServerWithPrivateInfo(driver, given.vt == VT_I4 ? given.i4 : given.i8)));
}

}  // namespace varnock
