// A map, as hosts see it.
#include "charts/maps/map_object.h"

#include "automation/objects/map_object_faces.h"
#include "automation/objects/report_object_proxy.h"

namespace varnock {

namespace {

using RDMapObjectProxy = Proxy<RDMapObject, IMapObjectFace, ReportObjectMembers, RDReportObjectProxy>;
const ProxyRegistration<RDMapObject, RDMapObjectProxy> mapObjectRegistration;

}  // namespace

}  // namespace varnock
