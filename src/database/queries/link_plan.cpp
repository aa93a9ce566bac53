#include "database/queries/link_plan.h"

#include <functional>
#include <optional>

#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

using LinkOrder = std::vector<const QELink*>;

const CString& sourceOfLink(const QELink* link) {
    return link->from.table->alias;
}
const CString& targetOfLink(const QELink* link) {
    return link->to.table->alias;
}
bool isInnerJoin(const QELink* link) {
    return link->joinType == QEJoinType::inner;
}

// Returns where to insert the link into `placed`, by the first rule that applies: after links between the
// same tables, after links from the same source, after a link to its source, or before a link from its
// target. Returns nothing if no rule applies.
std::optional<LinkOrder::iterator> placeForLink(const QELink* link, LinkOrder& placed, bool innerJoinsFirst) {
    const auto samePair = [&](const QELink* other) {
        return sourceOfLink(other) == sourceOfLink(link) && targetOfLink(other) == targetOfLink(link);
    };
    const auto end = placed.end();
    const auto endOfSource = [&](LinkOrder::iterator first) {
        return std::find_if(first, end,
                            [&](const QELink* other) { return sourceOfLink(other) != sourceOfLink(*first); });
    };
    if (const auto pair = std::ranges::find_if(placed, samePair); pair != end)
        return std::find_if_not(pair, end, samePair);
    if (const auto sibling = std::ranges::find(placed, sourceOfLink(link), sourceOfLink); sibling != end) {
        const auto last = endOfSource(sibling);
        return innerJoinsFirst && isInnerJoin(link) ? std::find_if_not(sibling, last, isInnerJoin) : last;
    }
    if (const auto leading = std::ranges::find(placed, sourceOfLink(link), targetOfLink); leading != end)
        return endOfSource(leading);
    if (const auto following = std::ranges::find(placed, targetOfLink(link), sourceOfLink); following != end)
        return following;
    return {};
}

LinkOrder linksInPaths(LinkOrder pending, bool innerJoinsFirst) {
    LinkOrder placed;
    for (bool placedAny = false; !pending.empty();) {
        if (!std::exchange(placedAny, false)) {
            placed.insert(placed.begin(), pending.front());
            pending.erase(pending.begin());
        }
        std::erase_if(pending, [&](const QELink* link) {
            const auto place = placeForLink(link, placed, innerJoinsFirst);
            if (place) placed.insert(*place, link);
            placedAny |= place.has_value();
            return place.has_value();
        });
    }
    return placed;
}

// Appends the link. With `innerJoinsFirst`, moves an inner join before the outer joins of the same source. If
// it compares for equality, also moves it before inner joins with other comparisons.
void appendToLevel(const QELink* link, LinkOrder& result, bool innerJoinsFirst) {
    const auto givesWay = [&](const QELink* other) {
        return sourceOfLink(other) == sourceOfLink(link) &&
               (!isInnerJoin(other) ||
                (link->comparison == QELinkOperator::equal && other->comparison != QELinkOperator::equal));
    };
    auto place = result.end();
    while (innerJoinsFirst && isInnerJoin(link) && place != result.begin() && givesWay(place[-1])) --place;
    result.insert(place, link);
}

LinkOrder linksByLevel(LinkOrder placed, bool innerJoinsFirst) {
    LinkOrder result;
    for (std::size_t nextAnchor = 0; !placed.empty();) {
        const CString& anchor =
            nextAnchor < result.size() ? targetOfLink(result[nextAnchor++]) : sourceOfLink(placed.front());
        std::erase_if(placed, [&](const QELink* link) {
            if (sourceOfLink(link) == anchor) appendToLevel(link, result, innerJoinsFirst);
            return sourceOfLink(link) == anchor;
        });
    }
    return result;
}

}  // namespace

ErrorNumber buildTableLinkPlan(std::span<const QELink> links, const LinkOptions& options,
                               std::vector<QELink>& plan) {
    if (options.sortByJoinType && options.sortByLevel) return setError(errors::notSupported);
    LinkOrder given;
    for (const QELink& link : links) given.push_back(&link);
    LinkOrder order = linksInPaths(given, options.applyInnerJoinsFirst);
    if (options.sortByLevel) order = linksByLevel(order, options.applyInnerJoinsFirst);
    if (options.sortByJoinType) {
        std::erase_if(order, isInnerJoin);
        std::erase_if(given, std::not_fn(isInnerJoin));
        order.insert(options.applyInnerJoinsFirst ? order.begin() : order.end(), given.begin(), given.end());
    }
    for (const QELink* link : order) plan.push_back(*link);
    return errors::none;
}

}  // namespace varnock
