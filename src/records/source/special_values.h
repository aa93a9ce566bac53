// What special fields say of the report itself: the same for all records of a run.
#pragma once

#include <vector>

#include "fields/definitions/special_variable_field.h"

namespace varnock {

class DataDocument;

struct SpecialValue {
    friend bool operator==(const SpecialValue&, const SpecialValue&) = default;

    QVSpecialVarType type;
    bool isText = false;
    LONG moment = -1;  // a day or a time of day; -1 when it isn't known
    CString text{};
};

// Always the same fields in the same order.
std::vector<SpecialValue> specialValuesOf(const DataDocument& document);

}  // namespace varnock
