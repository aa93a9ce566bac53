/*
 * Creates, copies, inspects and destroys parse trees, whose nodes own their children through
 * unique pointers. Leaves are made by the factories for constants, fields, alerts and variables,
 * and operation() joins finished subtrees and derives the height from them. Sequences grow to the
 * left and lists to the right, so the helpers for each walk a different child. Destruction,
 * cloning and these walks use loops, so that long chains can't exhaust the stack. Number constants
 * hold their value times 100, which the integer conversions have to undo.
 */
#include "formula/tree/parse_node.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "fields/definitions/field_definition.h"

namespace varnock {

namespace {

struct ConstantKind {
    FLNodeKind node;
    FLType::Code type;
};

// Integer ranges have their own node kind but share the type `numberRange`, just as single
// integers share `number` in constantKind(). Booleans have no ranges and end up as `invalid`.
ConstantKind rangeKind(FLValueKind element) {
    switch (element) {
        case FLValueKind::number:
            return {FLNodeKind::numberRange, FLType::numberRange};
        case FLValueKind::currency:
            return {FLNodeKind::currencyRange, FLType::currencyRange};
        case FLValueKind::integer:
            return {FLNodeKind::integerRange, FLType::numberRange};
        case FLValueKind::date:
            return {FLNodeKind::dateRange, FLType::dateRange};
        case FLValueKind::time:
            return {FLNodeKind::timeRange, FLType::timeRange};
        case FLValueKind::dateTime:
            return {FLNodeKind::dateTimeRange, FLType::dateTimeRange};
        case FLValueKind::string:
            return {FLNodeKind::stringRange, FLType::stringRange};
        default:
            return {FLNodeKind::invalid, FLType::none};
    }
}

ConstantKind constantKind(const FLValue& value) {
    switch (value.kind()) {
        case FLValueKind::number:
            return {FLNodeKind::number, FLType::number};
        case FLValueKind::currency:
            return {FLNodeKind::currency, FLType::currency};
        case FLValueKind::integer:
            return {FLNodeKind::integer, FLType::number};
        case FLValueKind::boolean:
            return {FLNodeKind::boolean, FLType::boolean};
        case FLValueKind::date:
            return {FLNodeKind::date, FLType::date};
        case FLValueKind::time:
            return {FLNodeKind::time, FLType::time};
        case FLValueKind::dateTime:
            return {FLNodeKind::dateTime, FLType::dateTime};
        case FLValueKind::string:
            return {FLNodeKind::string, FLType::string};
        case FLValueKind::range:
            return rangeKind(value.asRange().elementKind);
        default:
            return {FLNodeKind::invalid, FLType::none};
    }
}

// Checks each left element and then the last one, which ends the chain without a cell of its own.
// An empty list isn't constant, and neither is a list with a nested array literal.
bool isConstantList(const FLParseNode* node) {
    while (node && node->kind == FLNodeKind::list) {
        if (!node->left || !node->left->isConstant()) return false;
        node = node->right.get();
    }
    return node && node->isConstant();
}

}  // namespace

FLParseNode::~FLParseNode() {
    // Deletes the tree without recursion or extra memory, because it may be deep: moves left children into
    // the places of their parents until there are none.
    for (Ptr* child : {&left, &right}) {
        Ptr node = std::move(*child);
        while (node) {
            // Rotates the left child up: its right subtree becomes the left subtree of `node`, and
            // `node` becomes its right child. Every rotation puts one more node on the right
            // spine, so the loop ends.
            if (Ptr first = std::move(node->left)) {
                node->left = std::move(first->right);
                first->right = std::move(node);
                node = std::move(first);
            } else {
                // The right child is detached before the old node is deleted. That node then has
                // no children, so its own destructor finds nothing to do and the calls don't nest.
                node = std::move(node->right);
            }
        }
    }
}

// A value that constantKind() doesn't know gives a node of kind `invalid`, not a null pointer.
FLParseNode::Ptr FLParseNode::constant(FLValue value, LONG start, LONG end) {
    const ConstantKind kind = constantKind(value);
    auto node = std::make_unique<FLParseNode>(kind.node, kind.type);
    if (value.kind() == FLValueKind::string) {
        node->text = value.text();
        // Two bytes for each character and two for the closing zero: "abc" takes 3 * 2 + 2 = 8
        // bytes.
        node->size = value.text().length() * 2 + 2;
    }
    // The move must come last, since the kind, text and size are all read from `value` above.
    node->value = std::move(value);
    node->start = start;
    node->end = end;
    return node;
}

FLParseNode::Ptr FLParseNode::fieldReference(RDFieldDefinition* field, LONG start, LONG end) {
    auto node = std::make_unique<FLParseNode>(FLNodeKind::field);
    node->field.set(field);
    node->start = start;
    node->end = end;
    return node;
}

FLParseNode::Ptr FLParseNode::alertReference(ReportAlert* alert, LONG start, LONG end) {
    auto node = std::make_unique<FLParseNode>(FLNodeKind::alert);
    node->alertObject = CountedPtr<ReportAlert>(alert);
    node->start = start;
    node->end = end;
    return node;
}

FLParseNode::Ptr FLParseNode::variableDeclaration(const CString& name, FLType::Code type, FLScope scope,
                                                  LONG start, LONG end) {
    auto node = std::make_unique<FLParseNode>(FLNodeKind::variable, type);
    node->text = name;
    node->scope = scope;
    node->start = start;
    node->end = end;
    return node;
}

// Takes ownership of both operands, either of which may be null. The type stays `none`. The height
// is computed once from the children, so they must have their final heights by now.
FLParseNode::Ptr FLParseNode::operation(FLNodeKind kind, Ptr left, Ptr right, LONG start, LONG end) {
    auto node = std::make_unique<FLParseNode>(kind);
    node->left = std::move(left);
    node->right = std::move(right);
    node->start = start;
    node->end = end;
    node->updateHeight();
    return node;
}

// Looks only at the direct children and doesn't update parents. For the sequence ((a; b); c) of
// leaves with height 1, the inner node gets max(1, 1 + 1) = 2 and the outer one max(2, 1 + 1) = 2,
// so more statements don't raise it.
void FLParseNode::updateHeight() noexcept {
    const LONG leftHeight = left ? left->height : 0;
    const LONG rightHeight = right ? right->height : 0;
    // The left child of a sequence and the right child of a list continue the chain. They add no height,
    // because chains are walked in loops instead of by recursion.
    height = std::max(kind == FLNodeKind::sequence ? leftHeight : leftHeight + 1,
                      kind == FLNodeKind::list ? rightHeight : rightHeight + 1);
}

// The copy starts with height 1 and a `foldMark` of 0, whatever the original has. cloneTree()
// restores the height when it adds the operands.
FLParseNode::Ptr FLParseNode::copy() const {
    auto node = std::make_unique<FLParseNode>(kind, type);
    node->size = size;
    node->start = start;
    node->end = end;
    // The copy of a function name is identified by `functionId` and `libraryFunction`, and its
    // text is empty.
    if (kind != FLNodeKind::functionName) node->text = text;
    node->value = value;
    node->scope = scope;
    node->functionId = functionId;
    node->libraryFunction = libraryFunction;
    node->field = field;
    node->alertObject = alertObject;
    return node;
}

// Keeps its own stack of source nodes and the places for their copies. These places are `clone`
// and the child pointers of nodes on the heap, so they stay valid when the vector grows. A null
// tree gives a null clone.
FLParseNode::Ptr FLParseNode::cloneTree(const FLParseNode* node) {
    Ptr clone;
    std::vector<std::pair<const FLParseNode*, Ptr*>> pending{{node, &clone}};
    while (!pending.empty()) {
        const auto [source, target] = pending.back();
        pending.pop_back();
        if (!source) continue;
        *target = source->copy();
        // Value nodes are leaves, so their children aren't visited and the height of 1 from copy()
        // stands.
        if (source->isValueNode()) continue;
        (*target)->height = source->height;
        pending.emplace_back(source->left.get(), &(*target)->left);
        pending.emplace_back(source->right.get(), &(*target)->right);
    }
    return clone;
}

// Depends on the numbering of `FLNodeKind`: constants are the kinds 3 to 6 and 94 to 104. A kind
// inserted into either block would count as a constant.
bool FLParseNode::isConstant() const {
    return (kind >= FLNodeKind::number && kind <= FLNodeKind::string) ||
           (kind >= FLNodeKind::currency && kind <= FLNodeKind::stringRange);
}

bool FLParseNode::isValueNode() const {
    return isConstant() || kind == FLNodeKind::field || kind == FLNodeKind::functionName ||
           kind == FLNodeKind::name || kind == FLNodeKind::variable || kind == FLNodeKind::alert;
}

bool FLParseNode::isConstantExpression() const {
    return isConstant() || (kind == FLNodeKind::arrayLiteral && isConstantList(left.get()));
}

// On failure the node is unchanged. The type needs no update, because integer constants have the
// type `number` too.
bool FLParseNode::toIntegerConstant() {
    LONG whole = 0;
    if (kind != FLNodeKind::number || !numberToLong(value.engineNumber(), whole)) return false;
    kind = FLNodeKind::integer;
    value = FLValue::integer(whole);
    return true;
}

// Both bounds are converted before anything is changed, so a failure leaves the node as it was. A
// `rangeTo` node must have both operands, since they are accessed without a check.
bool FLParseNode::toIntegerRange() {
    LONG low = 0;
    LONG high = 0;
    if (kind != FLNodeKind::rangeTo || left->kind != FLNodeKind::number ||
        right->kind != FLNodeKind::number || !numberToLong(left->value.engineNumber(), low) ||
        !numberToLong(right->value.engineNumber(), high)) {
        return false;
    }
    kind = FLNodeKind::integerRange;
    value = FLValue::range(FLValue::integer(low), FLValue::integer(high), rangeFlag::closed);
    // The bounds now live in `value`. Without operands the node is a leaf, hence the height of 1.
    left.reset();
    right.reset();
    height = 1;
    return true;
}

// For example, 4200 gives 42, but 1250 stands for 12.5 and is refused. `out` is written only on
// success.
bool numberToLong(double engineNumber, LONG& out) {
    const double plain = engineNumber / 100.0;
    // NaN fails both comparisons.
    if (!(plain >= std::numeric_limits<LONG>::min() && plain <= std::numeric_limits<LONG>::max()))
        return false;
    // The range has to be checked before the cast below, because converting a double that doesn't
    // fit is undefined behaviour.
    if (plain != std::floor(plain)) return false;
    out = static_cast<LONG>(plain);
    return true;
}

// Counts the cells plus the last element: (a, (b, c)) has two cells and three elements. Anything
// that isn't a `list` node counts as a list of one.
LONG listLength(const FLParseNode* list) {
    if (!list) return 0;
    LONG length = 1;
    for (; list && list->kind == FLNodeKind::list; list = list->right.get()) ++length;
    return length;
}

// Going down the left side meets the statements from last to first: ((a; b); c) yields c, b, a,
// which is then reversed. A null sequence gives one null element, whereas listElements() gives
// none for a null list.
std::vector<FLParseNode*> sequenceElements(FLParseNode* sequence) {
    std::vector<FLParseNode*> elements;
    for (; sequence && sequence->kind == FLNodeKind::sequence; sequence = sequence->left.get()) {
        elements.push_back(sequence->right.get());
    }
    elements.push_back(sequence);
    std::ranges::reverse(elements);
    return elements;
}

std::vector<FLParseNode*> listElements(FLParseNode* list) {
    std::vector<FLParseNode*> elements;
    for (; list && list->kind == FLNodeKind::list; list = list->right.get())
        elements.push_back(list->left.get());
    if (list) elements.push_back(list);
    return elements;
}

// The pointers refer to the child slots of the cells, or to `list` itself for a single element.
// They are valid only while those cells exist.
std::vector<FLParseNode::Ptr*> listPlaces(FLParseNode::Ptr& list) {
    std::vector<FLParseNode::Ptr*> places;
    FLParseNode::Ptr* rest = &list;
    for (; *rest && (*rest)->kind == FLNodeKind::list; rest = &(*rest)->right)
        places.push_back(&(*rest)->left);
    if (*rest) places.push_back(rest);
    return places;
}

// Builds from the back, so that a, b, c becomes cell(a, cell(b, c)). Each cell starts at its own
// element and ends at the end of the last one. The elements must not be null, because their
// positions are read. With a `cell` other than `list`, each further element adds to the height.
FLParseNode::Ptr makeList(std::vector<FLParseNode::Ptr> elements, FLNodeKind cell) {
    if (elements.empty()) return nullptr;
    FLParseNode::Ptr list = std::move(elements.back());
    const LONG end = list->end;
    for (std::size_t i = elements.size() - 1; i-- > 0;) {
        const LONG start = elements[i]->start;
        list = FLParseNode::operation(cell, std::move(elements[i]), std::move(list), start, end);
    }
    return list;
}

}  // namespace varnock
