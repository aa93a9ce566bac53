#include "database/connections/connection_ref.h"

#include <algorithm>

#include "database/definition/database_definition.h"
#include "database/engine/session_cache.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"
#include "platform/com/error_info.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

std::atomic<bool> matchesLogOnInfo = false;

// Drops the engine's error object, which could otherwise be taken for the cause of a later failure.
ErrorNumber toleratedFailure() {
    setErrorInfo(nullptr);
    return errors::none;
}

}  // namespace

void setMatchLogOnInfo(bool on) noexcept {
    matchesLogOnInfo = on;
}

QEMatchMode logOnMatchMode() noexcept {
    return matchesLogOnInfo ? QEMatchMode::sameLogon : QEMatchMode::anyUser;
}

Hook<LogonSheetAnswer(QEConnection&)>& logonSheetHook() {
    static Hook<LogonSheetAnswer(QEConnection&)> hook;
    return hook;
}

ErrorNumber QEObjectRef::create(const DBDatabaseDefinition* definition, QEObjectRef& made) {
    QEEnginePtr engine;
    if (ErrorNumber error = getQueryEngine(engine)) return error;
    made = QEObjectRef(engine->createConnection(), definition);
    made.passReport();
    return errors::none;
}

ErrorNumber QEObjectRef::copy(QEObjectRef& made) const {
    if (ErrorNumber error = create(definition_, made)) return error;
    made.setDllName(getDllName());
    for (const QEPropertyPtr& property : getProperties()->items)
        made.getProperties()->items.emplace_back(new QEProperty(*property));
    made.connection_->takeReadersOf(*connection_);
    return errors::none;
}

bool QEObjectRef::isWrittenAs(const QEObjectRef& other) const {
    return isEquivalentConnection(other) && getConnectionString() == other.getConnectionString() &&
           connection_->namesReader() == other.connection_->namesReader();
}

ErrorNumber QEObjectRef::setConnectionString(TextView text) {
    return reportQueryEngineError(connection_->setConnectionString(text));
}

void QEObjectRef::setProperty(TextView name, TextView value, bool secret) {
    QEProperty& property = connection_->properties().findOrAdd(name);
    property.valueType = ValueType::string;
    property.flags = secret ? QEProperty::secret : 0;
    property.setValue(Variant(value));
}

void QEObjectRef::clearSecretProperties() {
    for (const QEPropertyPtr& property : connection_->properties().items) {
        if (property->isSecret() && !(property->flags & QEProperty::readOnly)) property->setValue({});
    }
}

ErrorNumber QEObjectRef::getInfoProperty(TextView name, bool& value) const {
    value = false;
    return reportQueryEngineError(connection_->getInformation(name, value));
}

bool QEObjectRef::says(TextView name) const {
    bool value = false;
    if (failed(connection_->getInformation(name, value))) toleratedFailure().ignore();
    return value;
}

CString QEObjectRef::quoteName(TextView name) const {
    CString quoted;
    if (!failed(connection_->quoteName(name, quoted))) return quoted;
    toleratedFailure().ignore();
    const bool isWord =
        std::ranges::all_of(name, [](char16_t c) { return isAlphaOrDigitChar(c) || c == u'_'; });
    return isWord ? CString(name) : u"\"" + CString(name) + u'"';
}

void QEObjectRef::passReport() const {
    if (!definition_) return;
    connection_->setReport(definition_->document().rootReport().runningNumber());
    connection_->setReportFolder(definition_->reportPath());
}

void QEObjectRef::completePath(TextView folder) const {
    connection_->setReportFolder(folder);
    const CString whole = connection_->databaseText();
    for (const QEPropertyPtr& property : connection_->properties().items) {
        const CString path = property->text();
        if (path.empty() || path == whole || folder + path != whole) continue;
        if (property->isFromFile())
            property->setValueFromFile(Variant(whole.view()));
        else
            property->setValue(Variant(whole.view()));
    }
}

ErrorNumber QEObjectRef::connect(const LogOnOptions& options, bool* prompted) {
    bool unwanted = false;
    if (ErrorNumber error = logOn(options, prompted ? *prompted : unwanted)) return error;
    if (!options.keepInCache) return errors::none;
    DBSessionCache* cache = nullptr;
    if (ErrorNumber error = getSessionCache(cache)) return error;
    cache->registerConnection(connection_);
    return errors::none;
}

HRESULT QEObjectRef::open(QEEngine& engine) const {
    const HRESULT matched = engine.matchConnection(*connection_, logOnMatchMode());
    return matched == S_FALSE ? connection_->open() : matched;
}

ErrorNumber QEObjectRef::logOn(const LogOnOptions& options, bool& prompted) {
    prompted = false;
    passReport();
    if (definition_) definition_->lendLogonTo(*this);
    QEEnginePtr engine;
    if (ErrorNumber error = getQueryEngine(engine)) return error;
    const HRESULT result = open(*engine);
    if (result == engine_result::logonFailed && options.tolerateFailure) return toleratedFailure();
    const bool userCanHelp = result == engine_result::logonFailed || result == engine_result::cannotOpen;
    const CString driver = getDllName();
    const bool isOlderDriver =
        startsWith(driver, u"qvdb_pqs", ignoreCase) || startsWith(driver, u"qvdb_p7s", ignoreCase);
    if (!options.prompt || !userCanHelp || isOlderDriver) return reportQueryEngineError(result);
    return logOnWithSheet(*engine, result, options.tolerateFailure, prompted);
}

ErrorNumber QEObjectRef::logOnWithSheet(QEEngine& engine, HRESULT failure, bool tolerateFailure,
                                        bool& prompted) {
    const auto sheet = logonSheetHook().get();
    for (;;) {
        const ErrorNumber error = reportQueryEngineError(failure);
        if (!sheet) return error;
        const CZErrorInfoPtr reason = ensureCurrentError(error);
        clearCurrentError();
        const LogonSheetAnswer answer = (*sheet)(*connection_);
        if (answer == LogonSheetAnswer::nobodyThere) return setCurrentError(reason);
        if (answer == LogonSheetAnswer::cancelled) return setError(errors::userCancelled);
        if (answer == LogonSheetAnswer::notShown) return errors::notImplemented;
        prompted = true;
        failure = open(engine);
        if (succeeded(failure) || (tolerateFailure && failure != engine_result::cannotOpen))
            return toleratedFailure();
    }
}

ErrorNumber QEObjectRef::testConnectivity(bool closeAfter) {
    if (isOpen()) return errors::none;
    if (ErrorNumber error = connect()) return error;
    if (closeAfter) close();
    return errors::none;
}

void QEObjectRef::close(bool clearSecrets) {
    connection_->close();
    if (clearSecrets) clearSecretProperties();
}

ErrorNumber QEObjectRef::findTable(const CString& name, QETableKind wanted, QETablePtr& table) const {
    if (!connection_ || name.empty()) return setError(errors::notSupported);
    const HRESULT result = connection_->findTable(name, wanted, table);
    return result == DISP_E_BADINDEX ? setError(errors::tableNotFound, errors::none, name)
                                     : reportQueryEngineError(result);
}

}  // namespace varnock
