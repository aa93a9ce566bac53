// Gathers the members of a dimension from the keys of facts, as these come.
#pragma once

#include "database/engine/engine_value.h"
#include "model/olap/cube_client.h"

namespace varnock {

// The same in every locale: "2024", "2024-03-01". Empty for null. Texts lose the blanks that columns of a
// fixed width add.
CString textOfCubeValue(const QEValue& value);

class MemberTree {
public:
    // Stands for a member until the dimension is made; 0 is the member for all.
    using Node = DWORD;

    MemberTree();

    // Of several captions for one key, the first counts.
    Node findOrAddChild(Node parent, const QEValue& key, const QEValue& caption);
    // Into an empty dimension, children in the order of their keys. Answers the member for each node.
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
