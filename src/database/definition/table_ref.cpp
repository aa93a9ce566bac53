#include "database/definition/table_ref.h"

#include "database/definition/database_definition.h"
#include "database/engine/engine_errors.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"
#include "model/settings/database_options.h"

namespace varnock {

namespace {

class ConnectionDriver final : public TableDriver {
public:
    ConnectionDriver(const QETableRef& table, DBDatabaseDefinition& definition)
        : table_(table), definition_(definition), connection_(table.getConnection()) {}

    CString moduleName() const override { return connection_.getDllName(); }
    bool takesConnectionProperties() const override { return connection_.connection()->isFileConnection(); }
    ErrorNumber getProperty(TextView name, CString& value) override {
        value = connection_.getProperty(name);
        return value.empty() ? errors::notSupported : errors::none;
    }
    ErrorNumber getConnectText(CString& text) override {
        text = connection_.getConnectionString();
        return errors::none;
    }
    ErrorNumber setDataFile(const CString& path, const CString& connectText) override {
        // Changes a copy of the connection, because other tables may share it.
        QEObjectRef moved;
        if (ErrorNumber error = connection_.copy(moved)) return error;
        if (ErrorNumber error = moved.setConnectionString(connectText)) return error;
        // Hosts often pass back the table's current location, which may be only its name and not a path.
        const bool isGiven = path != table_.table()->location();
        const auto setPath = [&](QEObjectRef& in) {
            in.changeProperty(property_name::dataFile,
                              [&] { in.setProperty(property_name::dataFile, path); });
        };
        if (isGiven) setPath(moved);
        connection_ = definition_.ownEquivalentOf(moved);
        // Sets the path again, because `ownEquivalentOf` may return a connection that names the same file by
        // another path, which the report would then save.
        if (isGiven) setPath(connection_);
        table_.table()->connection = connection_.connection();
        return errors::none;
    }
    ErrorNumber getDriverText(CString& text) override {
        text = connection_.getDatabaseText();
        return errors::none;
    }

private:
    const QETableRef table_;
    DBDatabaseDefinition& definition_;
    QEObjectRef connection_;
};

}  // namespace

ColumnRefPtr QETableRef::refer(const QEField& field) const {
    return new CZComObjectRef({table_, field}, definition_);
}

ErrorNumber QETableRef::findField(const CString& name, ColumnRefPtr& field) const {
    const QEField* found = table_->findField(name);
    if (!found) found = table_->findField(trimmed(name));
    field = found ? refer(*found) : nullptr;
    return found ? errors::none : setError(errors::databaseFieldNotFound, errors::none, trimmed(name));
}

std::vector<ColumnRefPtr> QETableRef::listFields() const {
    std::vector<ColumnRefPtr> fields;
    for (const QEField& field : table_->fields) fields.push_back(refer(field));
    if (getDatabaseOptions().sortFieldNames) {
        std::ranges::stable_sort(fields, [](const ColumnRefPtr& a, const ColumnRefPtr& b) {
            return compareStrings(a->getName(), b->getName()) < 0;
        });
    }
    return fields;
}

LONG QETableRef::indexOfField(TextView name) const {
    const std::vector<ColumnRefPtr> fields = listFields();
    const auto found =
        std::ranges::find_if(fields, [&](const ColumnRefPtr& field) { return field->getName() == name; });
    return found == fields.end() ? -1 : static_cast<LONG>(found - fields.begin());
}

CString QETableRef::location() const {
    const CString file = table_->connection->isFileConnection()
                             ? getConnection().getProperty(property_name::dataFile)
                             : CString();
    return file.empty() ? table_->location() : file;
}

ErrorNumber QETableRef::getDriver(std::unique_ptr<TableDriver>& driver) {
    driver = std::make_unique<ConnectionDriver>(*this, *definition_);
    return errors::none;
}

ErrorNumber QETableRef::setDataFile(const CString& path) {
    table_->dataFile = path;
    return errors::none;
}

}  // namespace varnock
