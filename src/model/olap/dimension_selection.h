// The selected members of one dimension, as stored in older files. The grid's view takes them over when its
// cube is first opened.
#pragma once

#include <vector>

#include "foundation/objects/object_root.h"
#include "platform/base/counted.h"
#include "platform/text/string.h"

namespace varnock {

class OlapMemberSelection;
class RecordFields;

// A stored selection. The grid's groups for the levels of the dimension share it, so it must not be changed.
class RDOlapDimensionSelection : public CZObject, public Counted<RDOlapDimensionSelection> {
    VARNOCK_RUNTIME_CLASS(RDOlapDimensionSelection)

    enum class MemberState : LONG { plain = 0, childrenShown = 1, childrenHidden = 2 };
    struct Member {
        CString path;
        MemberState state = MemberState::plain;
    };

    void applyTo(OlapMemberSelection& selection) const;

    void fields(RecordFields& record);
    ErrorNumber loadArchive(CArchive& archive) override;

    CString dimensionName;
    std::int16_t firstLevel = -1;
    std::int16_t lastLevel = -1;
    // If false, all members are shown.
    bool membersGiven = false;
    std::vector<Member> members;
};
using OlapSelectionPtr = CountedPtr<RDOlapDimensionSelection>;

// Reads or writes a selection. Loading creates it.
void olapSelectionFields(RecordFields& record, OlapSelectionPtr& selection);

}  // namespace varnock
