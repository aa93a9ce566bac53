// What the author of a report decides about a parameter.
#pragma once

#include <vector>

#include "fields/values/value_copy.h"
#include "platform/text/string.h"

namespace varnock {

// Parameters of queries are kept as those of stored procedures.
enum class QVParameterFieldType : DWORD { report = 0, query = 1, storedProcedure = 2 };

enum class QVParameterPicklistSortMethod : DWORD {
    none = 0,
    alphanumericAscending,
    alphanumericDescending,
    numericAscending,
    numericDescending
};

// A day number and seconds after midnight, or no limit.
struct ParameterMoment {
    static constexpr DWORD noLimit = 0xFFFFFFFF;
    DWORD day = noLimit;
    DWORD seconds = noLimit;
    friend bool operator==(const ParameterMoment&, const ParameterMoment&) = default;
};

struct ParameterValue {
    ValueCopy value;
    CString description;
    // Given for a run, while nothing used the parameter. It isn't saved: it may yet become a password.
    bool isOfRun = false;
};

// Limits of numbers, and of the lengths of texts; then those of dates, times and both together.
struct ParameterLimits {
    bool rangeLimitEnabled = false;
    double minimum = 0;
    double maximum = 0;
    DWORD minimumDate = ParameterMoment::noLimit;
    DWORD maximumDate = ParameterMoment::noLimit;
    DWORD minimumTime = ParameterMoment::noLimit;
    DWORD maximumTime = ParameterMoment::noLimit;
    ParameterMoment minimumDateTime;
    ParameterMoment maximumDateTime;
    friend bool operator==(const ParameterLimits&, const ParameterLimits&) = default;
};

struct ParameterOptions : ParameterLimits {
    CString promptText;
    CString editMask;

    QVParameterFieldType parameterType = QVParameterFieldType::report;
    DWORD serverTypeCode = 0;
    bool allowNull = true;
    // 1 for a parameter that a link gives its value: nobody is asked for it. Files may have other numbers.
    WORD madeForLink = 0;
    // The database field whose values are offered; empty for none.
    CString browseFieldName;
    bool disallowEditing = false;  // only the default values may be chosen

    bool allowMultipleValues = false;
    bool discreteValues = true;
    bool rangeValues = false;
    bool discreteAndRangeValues = false;

    // Boolean parameters may form groups in which one excludes the others.
    bool placeInGroup = false;
    WORD groupNumber = 0;
    bool exclusiveGroup = true;

    bool showDescriptionOnly = false;
    bool sortOnDescription = false;
    QVParameterPicklistSortMethod picklistSortMethod = QVParameterPicklistSortMethod::none;
};

// "Password" in any letter case, also in the user's language, or "*".
bool isPasswordMask(TextView mask);

// A whole new parameter.
struct ParameterSettings : ParameterOptions {
    CString name;
    ValueType valueType = ValueType::string;
    std::vector<ParameterValue> defaultValues;
};

}  // namespace varnock
