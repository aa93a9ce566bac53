#include "model/olap/cube_client.h"

#include "model/olap/member_names.h"

namespace varnock {

OlapDimension::OlapDimension(const CString& name, bool namesInBrackets)
    : name_(name), namesInBrackets_(namesInBrackets), uniqueName_(joinName({}, name)) {}

CString OlapDimension::joinName(const CString& above, CString key) const {
    if (namesInBrackets_) {
        key.replace(u"]", u"]]");
        key = u"[" + key + u']';
    }
    return above.empty() ? key : above + (namesInBrackets_ ? u'.' : u'@') + key;
}

OlapMemberIndex OlapDimension::addMember(OlapMemberIndex parent, const CString& key, const CString& caption) {
    const auto index = static_cast<OlapMemberIndex>(members_.size());
    const bool isTop = parent == OlapMember::noParent;
    members_.push_back({.uniqueName = joinName(isTop ? uniqueName_ : members_[parent].uniqueName, key),
                        .caption = caption,
                        .level = static_cast<WORD>(isTop ? 1 : members_[parent].level + 1),
                        .parent = parent});
    for (OlapMemberIndex above = index; above != OlapMember::noParent; above = members_[above].parent)
        members_[above].end = index + 1;
    byUniqueName_.try_emplace(members_.back().uniqueName, index);
    if (const auto [known, isNew] = byKey_.try_emplace(key, index); !isNew) known->second.reset();
    return index;
}

std::optional<OlapMemberIndex> OlapDimension::findMember(const CString& name) const {
    if (name.empty()) return std::nullopt;
    const CString ofPath =
        uniqueName_ + (namesInBrackets_ ? u"." : u"") + olapPathToUniqueName(name, namesInBrackets_);
    for (const CString& candidate :
         {name, ofPath, namesInBrackets_ ? olapNormalizeMemberName(ofPath) : ofPath}) {
        if (const auto found = byUniqueName_.find(candidate); found != byUniqueName_.end())
            return found->second;
    }
    const auto found = byKey_.find(name);
    return found == byKey_.end() ? std::nullopt : found->second;
}

std::optional<OlapMemberIndex> OlapDimension::findAncestor(OlapMemberIndex index, LONG level) const {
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
