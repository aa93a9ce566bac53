// Connects to the database of a cube. In the cube's connection text, "Driver" names the driver; all other
// settings are ordinary connection properties.
#include "cubes/facts/cube_logon.h"

#include "cubes/facts/cube_reader.h"
#include "database/definition/database_definition.h"
#include "database/engine/engine_errors.h"
#include "foundation/errors/error_chain.h"
#include "model/olap/cube_access.h"

namespace varnock {

namespace {

constexpr TextView driverSetting = u"Driver";

void passCubeSettings(const OlapLogon& logon, QEConnection& connection) {
    if (!logon.reportFolder.empty()) connection.setReportFolder(logon.reportFolder);
    for (const auto& [name, value] : logon.settings.values) {
        if (isSameEngineName(name, driverSetting)) {
            connection.setDriverName(value);
        } else {
            const TextView known = isSameEngineName(name, u"PASSWD") ? property_name::password : name.view();
            connection.properties().findOrAdd(known).setValueFromFile(Variant(value.view()));
        }
    }
}

void takeCubeSettings(QEConnection& connection, OlapLogon& logon) {
    logon.settings.values = {{driverSetting, connection.driverName()}};
    for (const QEPropertyPtr& property : connection.properties().items) {
        // Leaves out secrets, because reports save these settings. The password is an exception, because it
        // is never saved.
        const bool isPassword = isSameEngineName(property->name, property_name::password) ||
                                isSameEngineName(property->name, u"PWD");
        if (isPassword || !property->isSecret())
            logon.settings.values.emplace_back(property->name, property->text());
    }
}

ErrorNumber logOnToCubeDatabase(OlapLogon& logon, QEObjectRef& database) {
    const ErrorNumber refused = logon.triesSilently ? database.connect() : setError(errors::logonFailed);
    const auto sheet = refused && logon.mayPrompt ? logonSheetHook().get() : nullptr;
    if (!sheet) return refused;
    const CZErrorInfoPtr reason = ensureCurrentError(refused);
    const LogonSheetAnswer answer = (*sheet)(*database.connection());
    if (answer == LogonSheetAnswer::cancelled) return setError(errors::userCancelled);
    if (answer == LogonSheetAnswer::notShown) return setCurrentError(reason);
    if (ErrorNumber error = database.connect()) return error;
    takeCubeSettings(*database.connection(), logon);
    return errors::none;
}

ErrorNumber openFactCube(OlapLogon& logon, std::shared_ptr<const OlapConnection>& connection) {
    const RDReportDefinition* report = logon.document ? logon.document->reportDefinition() : nullptr;
    QEObjectRef database;
    if (ErrorNumber error =
            QEObjectRef::create(report ? DBDatabaseDefinition::of(*report) : nullptr, database))
        return error;
    passCubeSettings(logon, *database.connection());
    if (ErrorNumber error = logOnToCubeDatabase(logon, database)) return error;
    const ErrorNumber error = readFactCube(database, logon.settings.cube, logon.namesInBrackets, connection);
    database.close(true);
    return error;
}

[[maybe_unused]] const auto formerCubeClient = olapConnectHook().exchange(openFactCube);

}  // namespace

bool moveCubeAlong(RDOlapCubeInfo& cube, const QEObjectRef& from, const QEObjectRef& to) {
    OlapLogon logon;
    logon.settings = splitOlapConnectionText(cube.source().connectionText, cube.source().cube);
    QEObjectRef database;
    if (from.copy(database)) return false;
    database.setDllName({});
    database.getProperties()->items.clear();
    passCubeSettings(logon, *database.connection());
    if (!database.hasSamePlace(from)) return false;
    takeCubeSettings(*to.connection(), logon);
    cube.setConnectionText(joinOlapConnectionText(logon.settings));
    return true;
}

ErrorNumber completeCubePath(RDOlapCubeInfo& cube, TextView folder) {
    OlapLogon logon{
        .settings = splitOlapConnectionText(cube.source().connectionText, cube.source().cube),
        .reportFolder = folder,
    };
    QEObjectRef database;
    if (ErrorNumber error = QEObjectRef::create(nullptr, database)) return error;
    passCubeSettings(logon, *database.connection());
    database.completePath(folder);
    const auto stored = logon.settings.values;
    for (auto& [name, value] : logon.settings.values) {
        if (CString present = database.getProperty(name); !present.empty()) value = std::move(present);
    }
    if (logon.settings.values != stored) cube.setConnectionText(joinOlapConnectionText(logon.settings));
    return errors::none;
}

}  // namespace varnock
