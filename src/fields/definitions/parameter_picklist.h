// The order in which users choose among a parameter's default values.
#pragma once

#include "fields/definitions/parameter_settings.h"

namespace varnock {

struct PicklistOrder {
    QVParameterPicklistSortMethod method = QVParameterPicklistSortMethod::none;
    bool byDescription = false;
    bool ignoreCase = false;
    bool latestFirst = true;  // of values with equal texts, the last becomes the first
};

// Sorts the values. If several values have the same text, keeps only the last.
void sortPicklist(std::vector<ParameterValue>& values, ValueType type, const PicklistOrder& order);

}  // namespace varnock
