// The nodes of parse trees, which parsers, type rules, constant folder and encoder share.
#pragma once

#include <memory>
#include <vector>

#include "fields/definitions/field_reference.h"
#include "fields/report/report_alert.h"
#include "formula/types.h"
#include "formula/value.h"
#include "foundation/objects/object_root.h"

namespace varnock {

// The kinds of tokens and nodes. Brackets and most keywords are only tokens.
enum class FLNodeKind : LONG {
    invalid = 0,
    endOfText = 1,
    number = 3,
    boolean = 4,
    dateTime = 5,
    string = 6,
    field = 7,
    functionName = 8,
    option = 9,
    loopLimit = 10,
    name = 11,
    customFunction = 12,
    optionalParameter = 13,
    variable = 14,
    sharedScope = 15,
    globalScope = 16,
    localScope = 17,
    dim = 18,
    as = 19,
    numberType = 20,
    currencyType = 21,
    booleanType = 22,
    dateType = 23,
    timeType = 24,
    dateTimeType = 25,
    stringType = 26,
    range = 27,
    array = 28,
    assignment = 29,
    sequence = 30,
    openParenthesis = 31,
    closeParenthesis = 32,
    openBracket = 33,
    closeBracket = 34,
    list = 35,
    percent = 36,
    logicalNot = 37,
    multiply = 38,
    divide = 39,
    power = 40,
    integerDivide = 41,
    modulo = 42,
    concatenate = 43,
    add = 44,
    subtract = 45,
    toCurrency = 46,
    rangeTo = 47,
    rangeToOpenLow = 48,
    rangeToOpenHigh = 49,
    rangeToOpen = 50,
    upTo = 51,
    upToOpen = 52,
    upFrom = 53,
    upFromOpen = 54,
    is = 55,
    in = 56,
    less = 57,
    greater = 58,
    greaterOrEqual = 59,
    lessOrEqual = 60,
    equal = 61,
    notEqual = 62,
    logicalAnd = 63,
    logicalOr = 64,
    logicalXor = 65,
    logicalEqv = 66,
    logicalImp = 67,
    ifThen = 68,
    then = 69,
    otherwise = 70,
    elseIf = 71,
    end = 72,
    doLoop = 73,
    forLoop = 74,
    whileLoop = 75,
    until = 76,
    loop = 77,
    exit = 78,
    wend = 79,
    loopNext = 80,
    step = 81,
    select = 82,
    caseLabel = 83,
    defaultLabel = 84,
    remark = 85,
    let = 86,
    callWord = 87,
    endOfLine = 88,
    colon = 89,
    like = 90,
    startsWith = 91,
    redim = 92,
    redimPreserve = 93,
    currency = 94,
    integer = 95,
    date = 96,
    time = 97,
    numberRange = 98,
    currencyRange = 99,
    integerRange = 100,
    dateRange = 101,
    timeRange = 102,
    dateTimeRange = 103,
    stringRange = 104,
    declarationValue = 105,
    evaluateAfter = 106,
    previous = 107,
    next = 108,
    previousIsNull = 109,
    isNull = 110,
    nextIsNull = 111,
    isAlertEnabled = 112,
    isAlertTriggered = 113,
    alertMessage = 114,
    alert = 115,
    arrayLiteral = 116,
    call = 117,
    subscript = 118,
    variableSubscript = 119,
    elementAssignment = 120,
    unaryPlus = 121,
    unaryMinus = 122,
    thenElse = 123,
    preTestedLoop = 124,
    whileWend = 125,
    postTestedLoop = 126,
    exitLoop = 127,
    exitFor = 128,
    exitFunction = 129,
    forCounter = 130,
    scalarToRange = 131,
    scalarToArray = 132,
    arrayToRangeArray = 133,
    numberRangeToCurrency = 134,
    numberArrayToCurrency = 135,
    numberRangeArrayToCurrency = 136,
    dateToDateTimeStart = 137,
    dateToDateTimeEnd = 138,
    dateRangeToDateTime = 139,
    dateArrayToDateTime = 140,
    dateRangeArrayToDateTime = 141
};

enum class FLScope : LONG { shared = 0, global = 1, local = 2 };

class FLParseNode : public CZObject {
public:
    using Ptr = std::unique_ptr<FLParseNode>;

    explicit FLParseNode(FLNodeKind nodeKind = FLNodeKind::invalid, FLType::Code nodeType = FLType::none)
        : kind(nodeKind), type(nodeType) {}
    // Deletes the tree without recursion, however deep it is.
    ~FLParseNode() override;

    // Makes a constant from a scalar or a range, which determines the node's kind and type.
    static Ptr constant(FLValue value, LONG start, LONG end);
    static Ptr fieldReference(RDFieldDefinition* field, LONG start, LONG end);
    static Ptr alertReference(ReportAlert* alert, LONG start, LONG end);
    static Ptr variableDeclaration(const CString& name, FLType::Code type, FLScope scope, LONG start,
                                   LONG end);
    static Ptr operation(FLNodeKind kind, Ptr left, Ptr right, LONG start, LONG end);
    // Copies this node without its operands.
    Ptr copy() const;
    static Ptr cloneTree(const FLParseNode* node);

    bool isConstant() const;
    bool isValueNode() const;
    bool isConstantExpression() const;
    // Turns a number constant into an integer constant. False if it isn't a whole number of 32 bits.
    bool toIntegerConstant();
    // Turns "to" between two constants that are whole numbers of 32 bits into an integer range constant.
    // False for any other node.
    bool toIntegerRange();
    void swapRangeBounds() { left.swap(right); }
    void updateHeight() noexcept;

    FLNodeKind kind;
    FLType::Code type;
    LONG size = 0;   // maximum size of a text in bytes, with its closing zero
    LONG start = 0;  // the range of the formula text that the node covers
    LONG end = 0;
    // The height of the tree from this node down. The parsers limit it, so that functions can walk trees by
    // recursion. The length of lists and sequences doesn't count, so functions must walk these in a loop.
    LONG height = 1;
    CString text;   // the name of a variable or function, or the text of a string constant
    FLValue value;  // only for constants
    Ptr left;       // only for operators, statements and lists
    Ptr right;

    FLScope scope = FLScope::shared;  // only for variables
    LONG functionId = 0;              // only for function names
    LONG libraryFunction = 0;         // the function's number in its user library; only for function names
    // For `FLTreeFolder`: the last bit tells whether the tree from this node down can be folded, and the
    // other bits are the number of the pass that found this out.
    DWORD foldMark = 0;
    FieldReference field;  // only for field references and custom functions
    CountedPtr<ReportAlert> alertObject;
};

// Converts an engine number (times 100) to an integer. False if it isn't a whole number of 32 bits.
bool numberToLong(double engineNumber, LONG& out);

// Returns the length of a list. Lists are chains of `list` nodes, the last of which has the last element in
// `right`.
LONG listLength(const FLParseNode* list);
std::vector<FLParseNode*> listElements(FLParseNode* list);
// Returns pointers to the elements of a list, through which they can be replaced.
std::vector<FLParseNode::Ptr*> listPlaces(FLParseNode::Ptr& list);
// Returns the statements of a sequence in order; some may be null. Sequences are chained the other way round
// than lists: ((a; b); c).
std::vector<FLParseNode*> sequenceElements(FLParseNode* sequence);
// Makes a list of the elements. A single element is returned as it is.
FLParseNode::Ptr makeList(std::vector<FLParseNode::Ptr> elements, FLNodeKind cell = FLNodeKind::list);

}  // namespace varnock
