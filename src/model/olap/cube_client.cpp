/*
 * Builds the member tree of a dimension and finds members in it. `addMember` appends members depth
 * first and fills the indexes by unique name, by key and by day, which the searches then read.
 * Because descendants follow their member directly, each subtree is a range of indexes that stops
 * before `end`, so `isWithin` tests ancestry by comparing numbers. `findSlice` combines both: it
 * looks up one key after another and narrows the result by ancestry.
 */
#include "model/olap/cube_client.h"

#include <cassert>

#include "foundation/text/text_compare.h"
#include "model/olap/member_names.h"

namespace varnock {

namespace {

std::string sortKeyOf(TextView text) {
    std::vector<BYTE> key;
    appendSortKeyLocale(flagsOfValues(false), text, key);
    return {key.begin(), key.end()};
}

}  // namespace

// `joinName` reads `namesInBrackets_`, so that field must stay declared before `uniqueName_`:
// fields are initialized in the order of their declaration.
OlapDimension::OlapDimension(const CString& name, bool namesInBrackets, std::vector<CString> keyColumns)
    : name_(name),
      namesInBrackets_(namesInBrackets),
      uniqueName_(joinName({}, name)),
      keyColumns_(std::move(keyColumns)) {}

CString OlapDimension::joinName(const CString& above, CString key) const {
    if (namesInBrackets_) {
        // Doubles closing brackets so that one within the key can't be taken for its end: `a]b`
        // becomes `[a]]b]`.
        key.replace(u"]", u"]]");
        key = u"[" + key + u']';
    }
    return above.empty() ? key : above + (namesInBrackets_ ? u'.' : u'@') + key;
}

OlapMemberIndex OlapDimension::addMember(OlapMemberIndex parent, const CString& key, const CString& caption) {
    const auto index = static_cast<OlapMemberIndex>(members_.size());
    const bool isTop = parent == OlapMember::noParent;
    assert(isTop || members_[parent].end == index);
    members_.push_back({.key = key,
                        .uniqueName = joinName(isTop ? uniqueName_ : members_[parent].uniqueName, key),
                        .caption = caption,
                        .level = static_cast<WORD>(isTop ? 1 : members_[parent].level + 1),
                        .parent = parent});
    // Extends the subtrees of the member and all its ancestors. If member 3 is added below 2,
    // which is below 0, the `end` of all three becomes 4, while the `end` of a closed sibling 1
    // stays 2.
    for (OlapMemberIndex above = index; above != OlapMember::noParent; above = members_[above].parent)
        members_[above].end = index + 1;
    // If two members have the same unique name, the first keeps it. The later one can still be
    // found by its key.
    byUniqueName_.try_emplace(members_.back().uniqueName, index);
    byKey_[sortKeyOf(key)].push_back(index);
    if (const CString day = olapDayOfKey(key); !day.empty()) byDay_[day].push_back(index);
    return index;
}

std::optional<OlapMemberIndex> OlapDimension::findNamedMember(const CString& name) const {
    if (name.empty()) return std::nullopt;
    // Without brackets no separator is added here, so a path matches only if its converted form
    // begins with the `@` that `joinName` puts after the dimension's name.
    const CString ofPath =
        uniqueName_ + (namesInBrackets_ ? u"." : u"") + olapPathToUniqueName(name, namesInBrackets_);
    for (const CString& candidate :
         {name, ofPath, namesInBrackets_ ? olapNormalizeMemberName(ofPath) : ofPath}) {
        if (const auto found = byUniqueName_.find(candidate); found != byUniqueName_.end())
            return found->second;
    }
    return std::nullopt;
}

const std::vector<OlapMemberIndex>& OlapDimension::membersLike(TextView key) const {
    static const std::vector<OlapMemberIndex> none;
    const auto found = byKey_.find(sortKeyOf(key));
    return found == byKey_.end() ? none : found->second;
}

std::vector<OlapMemberIndex> OlapDimension::membersReadAs(const OlapSliceKey& key, bool hasLevel,
                                                          bool ignoresCase) const {
    std::vector<OlapMemberIndex> found = membersLike(key.text);
    const auto isOther = [&](OlapMemberIndex index) {
        return !ignoresCase && compareStrings(members_[index].key, key.text) != 0;
    };
    std::erase_if(found, isOther);
    // Adds members with null keys only if the key's level is known, because `findKey` then drops those on
    // other levels.
    if (key.includesNull && hasLevel) std::ranges::copy(membersLike({}), std::back_inserter(found));
    const auto day = key.includesMoments ? byDay_.find(key.text) : byDay_.end();
    if (day != byDay_.end()) std::ranges::copy(day->second, std::back_inserter(found));
    // The lists were appended one after the other, but `isWithin` needs sorted indexes. A member
    // may occur twice if the key is empty and also includes null; `findSlice` removes such
    // duplicates.
    std::ranges::sort(found);
    return found;
}

std::optional<OlapMemberIndex> OlapDimension::findMember(const CString& name) const {
    if (const std::optional<OlapMemberIndex> named = findNamedMember(name); named || name.empty())
        return named;
    std::optional<OlapMemberIndex> only;
    for (const OlapMemberIndex index : membersLike(name)) {
        if (members_[index].key != name) continue;
        if (only) return std::nullopt;
        only = index;
    }
    return only;
}

std::vector<OlapMemberIndex> OlapDimension::findSlice(std::span<const OlapSliceKey> path,
                                                      bool ignoresCase) const {
    std::vector<OlapMemberIndex> slice{0};
    for (const OlapSliceKey& key : path) {
        const std::vector<OlapMemberIndex> above = std::exchange(slice, {});
        const std::vector<OlapMemberIndex> found = findKey(key, above, ignoresCase);
        // Keeps members of each list that are also in the other list, or have an ancestor there.
        std::ranges::copy_if(found, std::back_inserter(slice),
                             [&](OlapMemberIndex index) { return isWithin(above, index); });
        // Needed if an inner key comes before an outer one. If months 2 and 4 are selected and the
        // next key finds year 3, whose `end` is 5, the year isn't within the months, but month 4
        // is within the year and stays.
        std::ranges::copy_if(above, std::back_inserter(slice),
                             [&](OlapMemberIndex index) { return isWithin(found, index); });
        std::ranges::sort(slice);
        slice.erase(std::unique(slice.begin(), slice.end()), slice.end());
    }
    return slice;
}

std::vector<OlapMemberIndex> OlapDimension::findKey(const OlapSliceKey& key,
                                                    std::span<const OlapMemberIndex> above,
                                                    bool ignoresCase) const {
    if (const std::optional<OlapMemberIndex> named = findNamedMember(key.text)) return {*named};
    const auto column = std::ranges::find_if(keyColumns_, [&](const CString& one) {
        return !key.column.empty() && compareStringsNoCase(one, key.column) == 0;
    });
    const bool hasLevel = column != keyColumns_.end();
    // The key columns begin below the top member, which has level 1, so the column at index 0
    // belongs to level 2.
    LONG level = hasLevel ? static_cast<LONG>(column - keyColumns_.begin()) + 2 : 0;

    std::vector<OlapMemberIndex> found;
    for (const OlapMemberIndex index : membersReadAs(key, hasLevel, ignoresCase)) {
        const OlapMember& member = members_[index];
        // Without a level, tests the parent instead of the member, so that a key finds only
        // members below those already selected and not one of these again. The top member has no
        // parent and is tested itself.
        if (hasLevel ? member.level != level
                     : !isWithin(above, member.parent == OlapMember::noParent ? index : member.parent))
            continue;
        // A match on a level further out replaces all matches so far: levels 3, 2, 2 leave the
        // last two members.
        if (!hasLevel && (found.empty() || member.level < level)) {
            level = member.level;
            found.clear();
        }
        if (member.level == level) found.push_back(index);
    }
    return found;
}

bool OlapDimension::isWithin(std::span<const OlapMemberIndex> members, OlapMemberIndex index) const {
    // Only the last listed member at or before `index` can contain it, because the listed subtrees
    // don't overlap. For members 1 and 3 with the ends 3 and 5, index 4 is tested against 3 and
    // lies within it. An empty list contains nothing.
    const auto next = std::ranges::upper_bound(members, index);
    return next != members.begin() && index < members_[*std::prev(next)].end;
}

std::optional<OlapMemberIndex> OlapDimension::findAncestor(OlapMemberIndex index, LONG level) const {
    // Levels fall by exactly one from child to parent, so after this check the loop meets the
    // level before it runs out of parents.
    if (level < 1 || level > members_[index].level) return std::nullopt;
    while (members_[index].level > level) index = members_[index].parent;
    return index;
}

const OlapDimension* OlapConnection::findDimension(TextView name) const {
    const auto found =
        std::ranges::find_if(dimensions(), [name](const OlapDimension& one) { return one.name() == name; });
    return found == dimensions().end() ? nullptr : &*found;
}

}  // namespace varnock
