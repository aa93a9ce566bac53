#include "model/data/database_parameter.h"

namespace varnock {

void PhysDbParam::addValue(std::span<const BYTE> first, std::span<const BYTE> second, WORD setting,
                           BYTE flag) {
    values_.push_back({{first.begin(), first.end()}, {second.begin(), second.end()}, setting, flag});
}

void PhysDbParam::resetValues(bool force) {
    valuesEnabled_ |= force;
    if (!valuesEnabled_) return;
    values_.clear();
    valuesReset_ = true;
}

bool PhysDbParam::hasDefaultLimits() const noexcept {
    for (std::size_t group = 0; group < paramLimits.size(); group += 4) {
        const WORD* limits = &paramLimits[group];
        if (limits[0] != 0 || limits[1] == 0 || limits[2] != 0 || limits[3] != 0) return false;
    }
    return true;
}

void PhysDbParam::deriveValueType() {
    switch (sqlType) {
        case 1:   // char
        case 12:  // varchar
        case -1:  // long varchar
        case -5:  // big integer
        case -8:  // char, varchar and long varchar in UTF-16
        case -9:
        case -10:
            valueType = ValueType::string;
            break;
        case 2:  // numeric, decimal, integer, small integer, float, real, double
        case 3:
        case 4:
        case 5:
        case 6:
        case 7:
        case 8:
        case -6:  // tiny integer
            valueType = ValueType::number;
            break;
        case -7:
            valueType = ValueType::boolean;
            break;
        // Version 3 of ODBC has other numbers for these three.
        case 9:
        case 91:
            valueType = ValueType::date;
            break;
        case 10:
        case 92:
            valueType = ValueType::time;
            break;
        case 11:
        case 93:
            valueType = ValueType::dateTime;
            break;
        default:
            valueType = unknownValueType;
    }
}

}  // namespace varnock
