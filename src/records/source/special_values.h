// The values of special fields that describe the report, such as its title: the same for all records of a
// run.
#pragma once

#include <vector>

#include "fields/definitions/special_variable_field.h"

namespace varnock {

class DataDocument;

struct SpecialValue {
    friend bool operator==(const SpecialValue&, const SpecialValue&) = default;

    QVSpecialVarType type;
    bool isText = false;
    LONG moment = -1;  // a day number or a time of day; -1 if it isn't known
    CString text{};
};

// Returns the current values, always of the same fields in the same order.
std::vector<SpecialValue> specialValuesOf(const DataDocument& document);

}  // namespace varnock
