#include "cubes/facts/member_tree.h"

#include "foundation/text/text_compare.h"
#include "model/olap/member_names.h"
#include "platform/text/characters.h"
#include "platform/text/code_page.h"
#include "rows/values/text_order.h"

namespace varnock {

namespace {

// Whether key `a` sorts before `b`: nulls come first, then numbers, then all other keys by their texts.
bool isKeyBefore(const QEValue& a, const CString& textOfA, const QEValue& b, const CString& textOfB) {
    const auto rankOf = [](const QEValue& key) {
        using enum QEValue::Kind;
        const bool isWhole = key.kind == integer || key.kind == boolean;
        return key.isNull() ? std::pair(0, 0.0L)
               : isWhole    ? std::pair(1, static_cast<long double>(key.integer))
               : key.kind == real
                   ? std::pair(1, key.real == key.real ? static_cast<long double>(key.real) : 0.0L)
                   : std::pair(2, 0.0L);
    };
    if (rankOf(a) != rankOf(b)) return rankOf(a) < rankOf(b);
    const int order = compareStrings(textOfA, textOfB);
    return order != 0 ? order < 0 : textOfA < textOfB;
}

}  // namespace

CString textOfCubeValue(const QEValue& value) {
    using enum QEValue::Kind;
    if (value.kind == text) return withoutTrailingBlanks(value.text);
    if (value.kind == integer || value.kind == boolean) return fromUtf8(std::to_string(value.integer));
    if (value.kind == real) return olapKeyOfNumber(value.real);
    if (!value.isMoment()) return {};
    const QEMoment& at = value.moment;
    return value.kind == time ? olapKeyOfTime(at.seconds)
                              : olapKeyOfDate(at.year, at.month, at.day, at.seconds);
}

MemberTree::MemberTree() : nodes_{{{}, u"All", u"All"}} {}

MemberTree::Node MemberTree::findOrAddChild(Node parent, const QEValue& key, const QEValue& caption) {
    const CString name = textOfCubeValue(key);
    const auto [child, isNew] = nodes_[parent].children.try_emplace(name, static_cast<Node>(nodes_.size()));
    const Node node = child->second;
    if (isNew) nodes_.push_back({key, name, caption.isNull() ? name : textOfCubeValue(caption)});
    return node;
}

std::vector<OlapMemberIndex> MemberTree::addMembersTo(OlapDimension& dimension) const {
    std::vector<OlapMemberIndex> members(nodes_.size());
    // A stack of the nodes that are still to be added, each with its parent.
    std::vector<std::pair<Node, OlapMemberIndex>> waiting{{0, OlapMember::noParent}};
    while (!waiting.empty()) {
        const auto [node, parent] = waiting.back();
        waiting.pop_back();
        members[node] = dimension.addMember(parent, nodes_[node].name, nodes_[node].caption);
        const auto others = std::ssize(waiting);
        for (const auto& [name, child] : nodes_[node].children) waiting.emplace_back(child, members[node]);
        std::sort(waiting.begin() + others, waiting.end(), [this](const auto& later, const auto& earlier) {
            const Entry& a = nodes_[earlier.first];
            const Entry& b = nodes_[later.first];
            return isKeyBefore(a.key, a.name, b.key, b.name);
        });
    }
    return members;
}

}  // namespace varnock
