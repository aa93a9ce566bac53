// The order in which users choose among a parameter's default values.
#pragma once

#include "fields/definitions/parameter_settings.h"

namespace varnock {

struct PicklistOrder {
    QVParameterPicklistSortMethod method = QVParameterPicklistSortMethod::none;
    bool byDescription = false;
    bool ignoreCase = false;
    bool latestFirst = true;  // of equal texts
};

// Of values that look the same, only the last one stays.
void sortPicklist(std::vector<ParameterValue>& values, ValueType type, const PicklistOrder& order);

}  // namespace varnock
