// The rows of a host: any object with Fields (Count, and Item with Name, Type and Value), EOF, MoveNext, and
// maybe MoveFirst and BOF. They are copied, so that sorts, joins and repeated runs need nothing more of the
// host until it discards the records of the report.
#pragma once

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

// Gives the table its fields and rows.
void copyHostRows(IDispatch& rows, QETable& table);
// Fails for a table that was loaded and has got no rows since.
LinkPtr linkOfHostRows(const QETable& table);
// Gives the table's fields the types that the rows have by now.
void followHostRows(QETable& table);

}  // namespace varnock::engine
