// Codes for the types of values and the kinds of fields, used everywhere in the library.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// How a value of a field is stored: see `storedLength` for the widths.
enum class ValueType : DWORD {
    int8s = 0,
    int8u,
    int16s,
    int16u,
    int32s,
    int32u,
    number = 6,    // f64, times 100
    currency = 7,  // f64, times 100
    boolean = 8,   // 16 bits
    date = 9,      // day number
    time = 10,     // seconds after midnight
    string = 11,   // UTF-16 with a terminating null
    transientMemo = 12,
    persistentMemo = 13,
    blob = 14,
    dateTime = 15,  // day number, then seconds
    bitmap = 20,
    icon = 21,
    picture = 22,
    ole = 23,
    chart = 24,
    none = 255  // no value; also for custom functions, whose signature has the type of the result
};

constexpr bool isIntegerType(ValueType type) {
    return type < ValueType::number;
}
constexpr bool isNumericType(ValueType type) {
    return type <= ValueType::currency;
}
// Whether values of the type are dates, times or both.
constexpr bool isMomentType(ValueType type) {
    return type == ValueType::date || type == ValueType::time || type == ValueType::dateTime;
}
constexpr bool isMemoType(ValueType type) {
    return type == ValueType::transientMemo || type == ValueType::persistentMemo;
}
constexpr bool isBlobType(ValueType type) {
    return type == ValueType::blob;
}
constexpr bool isBlobOrGraphicType(ValueType type) {
    return isBlobType(type) || (type >= ValueType::bitmap && type <= ValueType::chart);
}

// Returns the type that formulas and formats use for a stored type: `number` for whole numbers, `string` for
// memos.
constexpr ValueType plainType(ValueType type) {
    if (isIntegerType(type)) return ValueType::number;
    return isMemoType(type) ? ValueType::string : type;
}

// In bytes: 65,535 UTF-16 units, including the terminating null.
inline constexpr DWORD maxStringLength = 131070;

// Returns the size of a stored value in bytes; 0 for strings, memos and pictures, whose length depends on the
// field.
constexpr DWORD storedLength(ValueType type) {
    switch (type) {
        case ValueType::int8s:
        case ValueType::int8u:
            return 1;
        case ValueType::int16s:
        case ValueType::int16u:
        case ValueType::boolean:
            return 2;
        case ValueType::int32s:
        case ValueType::int32u:
        case ValueType::date:
        case ValueType::time:
            return 4;
        case ValueType::number:
        case ValueType::currency:
        case ValueType::dateTime:
            return 8;
        default:
            return 0;
    }
}

enum class FieldKind : LONG {
    none = -1,
    database = 0,
    formula,
    summary,
    specialVariable,
    groupName,
    parameter,
    olapDimension,
    olapGeneration,
    olapGridSummary,
    runningTotal,
    sqlExpression,
    customFunction
};

// Returns the prefix that marks fields of the kind in formulas, such as "?" in {?Region}; 0 for kinds whose
// names aren't chosen by authors.
constexpr char16_t namePrefixOf(FieldKind kind) {
    switch (kind) {
        case FieldKind::formula:
            return u'@';
        case FieldKind::customFunction:
            return u'!';
        case FieldKind::parameter:
            return u'?';
        case FieldKind::runningTotal:
            return u'#';
        case FieldKind::sqlExpression:
            return u'%';
        default:
            return 0;
    }
}

// When the value of a field can be computed.
enum class EvaluationTime : LONG { unknown = -1, beforeReading = 0, whileReading = 1, whilePrinting = 2 };

enum class QVFormulaSyntax : DWORD { varnock = 0, basic = 1 };
// Returns a valid syntax for any number that hosts or files supply.
constexpr QVFormulaSyntax knownSyntax(QVFormulaSyntax syntax) {
    return syntax == QVFormulaSyntax::basic ? syntax : QVFormulaSyntax::varnock;
}

}  // namespace varnock
