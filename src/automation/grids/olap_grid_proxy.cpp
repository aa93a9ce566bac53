// An OLAP grid, as hosts see it: it has only the properties and methods that all report objects have.
#include "automation/formats/condition_types_interfaces.h"
#include "automation/grids/cross_tabs_faces.h"
#include "automation/objects/report_object_proxy.h"
#include "model/olap/olap_grid_object.h"

namespace varnock {

namespace {

struct OlapGridMembers : ReportObjectMembers {
    static constexpr ObjectConditions ConditionFormula{[](LONG type) {
        return (type >= host::qvLeftLineStyleConditionFormulaType &&
                type <= host::qvTightHorizontalConditionFormulaType) ||
               (type >= host::qvEnableSuppressConditionFormulaType &&
                type <= host::qvToolTipTextConditionFormulaType) ||
               type == host::qvHyperLinkConditionFormulaType;
    }};
};

using RDOlapGridObjectProxy =
    Proxy<RDOlapGridObject, IOlapGridObjectFace, OlapGridMembers, RDReportObjectProxy>;
const ProxyRegistration<RDOlapGridObject, RDOlapGridObjectProxy> olapGridRegistration;

}  // namespace

}  // namespace varnock
