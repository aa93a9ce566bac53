// A tree of a dimension's members, built from the keys of the facts.
#pragma once

#include "database/engine/engine_value.h"
#include "model/olap/cube_client.h"

namespace varnock {

// Returns the value as text, the same in every locale, such as "2024" or "2024-03-01"; empty for null.
// Removes the trailing blanks that fixed-width columns add to texts.
CString textOfCubeValue(const QEValue& value);

class MemberTree {
public:
    // Identifies a member until the dimension is built; 0 is the root member, "All".
    using Node = DWORD;

    MemberTree();

    // If a key has several captions, keeps the first.
    Node findOrAddChild(Node parent, const QEValue& key, const QEValue& caption);
    // Adds the members to the empty `dimension`, with children sorted by key. Returns the member of each
    // node.
    std::vector<OlapMemberIndex> addMembersTo(OlapDimension& dimension) const;

private:
    struct Entry {
        QEValue key;
        CString name;
        CString caption;
        std::unordered_map<CString, Node> children{};
    };

    std::vector<Entry> nodes_;
};

}  // namespace varnock
