/*
 * Holds just the class record, because the methods are inline.
 */
#include "foundation/objects/status_sink.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZStatusSink, CZObject)

}  // namespace varnock
