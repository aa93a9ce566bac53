// The small codes by which the whole system names the types of values and the kinds of fields.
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
    string = 11,   // UTF-16 with its closing zero
    transientMemo = 12,
    persistentMemo = 13,
    blob = 14,
    dateTime = 15,  // day number, then seconds
    bitmap = 20,
    icon = 21,
    picture = 22,
    ole = 23,
    chart = 24,
    none = 255  // a custom function's body; its signature has the real type
};

constexpr bool isIntegerType(ValueType type) {
    return type < ValueType::number;
}
constexpr bool isNumericType(ValueType type) {
    return type <= ValueType::currency;
}
// Dates, times, and both in one.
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

// What a value counts as in formulas and formats, however it is stored: all whole numbers are numbers, and
// memos are strings.
constexpr ValueType plainType(ValueType type) {
    if (isIntegerType(type)) return ValueType::number;
    return isMemoType(type) ? ValueType::string : type;
}

// 65535 UTF-16 units, the closing zero among them.
inline constexpr DWORD longestStringLength = 131070;

// Bytes of a stored value; strings, memos and pictures have the length that their field tells.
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

// What begins the names that authors give to fields of the kind where formulas refer to them, as in
// {?Region}. Nothing for kinds whose names come from elsewhere.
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

// When a field's value can be known.
enum class EvaluationTime : LONG { unknown = -1, beforeReading = 0, whileReading = 1, whilePrinting = 2 };

enum class QVFormulaSyntax : DWORD { varnock = 0, basic = 1 };
// Hosts and files may give any other number, too.
constexpr QVFormulaSyntax knownSyntax(QVFormulaSyntax syntax) {
    return syntax == QVFormulaSyntax::basic ? syntax : QVFormulaSyntax::varnock;
}

}  // namespace varnock
