#include "query_engine/drivers/odbc_driver.h"

namespace varnock::engine {

OdbcDriver::Fault OdbcDriver::faultOf(TextView state) const {
    if (state == u"42S22") return Fault::column;
    if (state == u"42S02") return Fault::table;
    return state.starts_with(u"08") ? Fault::link : Fault::statement;
}

std::shared_ptr<const Dialect> OdbcDriver::dialect(char16_t quote, const CString&, const Ask&) const {
    return std::make_shared<Dialect>(quote);
}

void OdbcDriver::correct(QEField& field, std::uint64_t) const {
    const CString& native = field.nativeType;
    if (native != u"money" && native != u"smallmoney" && native != u"currency") return;
    field.type = ValueType::currency;
    field.length = storedLength(field.type);
}

const OdbcDriver& odbcDriverNamed(const CString& name) {
    static const OdbcDriver unknown;
    if (name == u"PostgreSQL" || name.findNoCase(u"psqlodbc") >= 0) return postgresOdbcDriver();
    if (name.findNoCase(u"maodbc") >= 0) return mariaDbOdbcDriver();
    if (name.findNoCase(u"sqlite") >= 0) return sqliteOdbcDriver();
    const bool isMySql = name == u"MySQL" || name == u"MariaDB" || name.findNoCase(u"myodbc") >= 0;
    return isMySql ? mySqlOdbcDriver() : unknown;
}

}  // namespace varnock::engine
