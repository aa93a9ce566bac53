#include "model/olap/cube_access.h"

#include "foundation/files/path_text.h"
#include "foundation/text/text_compare.h"
#include "model/document/report_document.h"
#include "model/olap/olap_errors.h"
#include "model/settings/setting_readers.h"
#include "platform/settings/profile.h"
#include "platform/settings/registry.h"

namespace varnock {

namespace {

OlapLogon logonOfCube(const RDOlapCubeInfo& cube, const RDReportDocument& document) {
    return {.settings = splitOlapConnectionText(cube.source().connectionText, cube.source().cube),
            .document = &document,
            .reportFolder = folderOfPath(document.rootReport().path()),
            .namesInBrackets = cube.isOleDbForOlap()};
}

ErrorNumber connectToCube(OlapLogon& logon, std::shared_ptr<const OlapConnection>& connection) {
    const auto connect = olapConnectHook().get();
    return connect ? guarded([&] { return (*connect)(logon, connection); }) : setError(errors::notSupported);
}

}  // namespace

Hook<OlapConnect>& olapConnectHook() {
    static Hook<OlapConnect> hook;
    return hook;
}

bool alwaysAttemptOlapLogon() {
    constexpr TextView group = u"DatabaseOptions", name = u"AlwaysAttemptOlapLogon";
    // Prefers the product's setting, which all host programs share, to the setting of this program.
    const std::optional<CString> ofProduct =
        profile::text(registry::productKey + (u"\\" + CString(group)), name);
    return compareStringsNoCase(ofProduct ? *ofProduct : SettingReader(group).text(name), u"no") != 0;
}

ErrorNumber olapOpenConnection(RDOlapCubeInfo& cube, const RDReportDocument& document) {
    if (cube.connection()) return errors::none;
    OlapLogon logon = logonOfCube(cube, document);
    logon.triesSilently = alwaysAttemptOlapLogon();
    const auto stored = logon.settings.values;
    std::shared_ptr<const OlapConnection> connection;
    if (ErrorNumber error = connectToCube(logon, connection))
        return error == errors::userCancelled ? error : setError(olapErrors::cubeNotOpened, error);
    if (logon.settings.values != stored) cube.setConnectionText(joinOlapConnectionText(logon.settings));
    cube.setConnection(std::move(connection));
    return errors::none;
}

ErrorNumber olapLogOn(const RDOlapCubeInfo& cube, const RDReportDocument& document, const CString& password) {
    if (cube.connection()) return errors::none;
    if (password.empty() && !alwaysAttemptOlapLogon()) return setError(olapErrors::logonRefused);
    OlapLogon logon = logonOfCube(cube, document);
    logon.mayPrompt = false;
    // Sets the user's name and the password, because files contain neither.
    CString* user = logon.settings.find(u"USER");
    if (user && !cube.source().userName.empty()) *user = cube.source().userName;
    CString* known = logon.settings.find(u"PWD");
    if (!known) known = logon.settings.find(u"PASSWD");
    (known ? *known : logon.settings.values.emplace_back(u"PWD", u"").second) = password;
    std::shared_ptr<const OlapConnection> connection;
    const ErrorNumber error = connectToCube(logon, connection);
    return error ? setError(olapErrors::logonRefused, error) : error;
}

}  // namespace varnock
