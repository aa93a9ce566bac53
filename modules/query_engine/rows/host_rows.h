// The rows of a host: any object with Fields (Count, and Item with Name, Type and Value), EOF, MoveNext, and
// maybe MoveFirst and BOF. The rows are copied, so that sorts, joins and repeated runs don't need the object
// again until the host discards the report's records.
#pragma once

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

// Copies the rows, and sets the table's fields and rows.
void copyHostRows(IDispatch& rows, QETable& table);
// Returns the link to the copied rows. Fails if the table was loaded from a file and the host hasn't provided
// its rows yet.
LinkPtr linkOfHostRows(const QETable& table);
// Updates the types of the table's fields to those that the rows have now.
void followHostRows(QETable& table);

}  // namespace varnock::engine
