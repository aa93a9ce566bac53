// Exchanges parameters with the data-access component, whose adapter implements ParameterObject.
#pragma once

#include "fields/definitions/parameter_settings.h"
#include "foundation/errors/error_number.h"

namespace varnock {

enum class QVDiscreteOrRangeKind : DWORD { range = 0, discrete = 1, discreteAndRange = 2 };

struct ParameterProperties {
    CString name;
    ValueType valueType = ValueType::string;
    CString shortName;
    CString browseFieldName;
    std::vector<ParameterValue> values;
    bool allowMultipleValues = false;
    QVParameterFieldType parameterType = QVParameterFieldType::report;
    bool allowNull = true;
    // For dates and times only: a day number, seconds after midnight, or a day number with the time as its
    // fraction; -1 for no limit.
    double minimum = -1;
    double maximum = -1;
    CString editMask;
    QVParameterPicklistSortMethod picklistSortMethod = QVParameterPicklistSortMethod::none;
    bool sortOnDescription = false;
    QVDiscreteOrRangeKind shape = QVDiscreteOrRangeKind::discrete;
};

class ParameterObject {
public:
    // Fails with notSupported if the object has values that a parameter can't have.
    virtual ErrorNumber read(ParameterProperties& properties) = 0;
    virtual ErrorNumber write(const ParameterProperties& properties) = 0;

protected:
    ~ParameterObject() = default;
};

}  // namespace varnock
