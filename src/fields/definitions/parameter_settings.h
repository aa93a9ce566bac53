// The settings of a parameter, which the report's author chooses.
#pragma once

#include <vector>

#include "fields/values/value_copy.h"
#include "platform/text/string.h"

namespace varnock {

// Parameters of queries are stored as parameters of stored procedures.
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
    // True for a value that a host has set for the next run while nothing used the parameter. It isn't saved,
    // because the parameter may later be marked as a password.
    bool isOfRun = false;
};

// The limits of numbers or of the lengths of strings, then those of dates, of times and of both together.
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
    // Not 0 if the parameter was made for a subreport link. If it is 1, users aren't asked for the value.
    WORD madeForLink = 0;
    // The database field whose values are offered to users; empty if there is none.
    CString browseFieldName;
    bool disallowEditing = false;  // only the default values may be chosen

    bool allowMultipleValues = false;
    bool discreteValues = true;
    bool rangeValues = false;
    bool discreteAndRangeValues = false;

    // Boolean parameters can form groups. In an exclusive group, only one of them can be true.
    bool placeInGroup = false;
    WORD groupNumber = 0;
    bool exclusiveGroup = true;

    bool showDescriptionOnly = false;
    bool sortOnDescription = false;
    QVParameterPicklistSortMethod picklistSortMethod = QVParameterPicklistSortMethod::none;
};

// Whether the mask is "*" or the word "Password", in English or the user's language, in upper or lower case.
bool isPasswordMask(TextView mask);

// All settings of a new parameter.
struct ParameterSettings : ParameterOptions {
    CString name;
    ValueType valueType = ValueType::string;
    std::vector<ParameterValue> defaultValues;
};

}  // namespace varnock
