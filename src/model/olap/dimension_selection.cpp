/*
 * Reads the stored selection of a dimension's members and translates it into the steps of a view.
 * The data arrives either as records through `fields`, or from an archive through `loadArchive`,
 * which accepts one list of members or a list for each hierarchy. Both fill the same fields, so
 * `applyTo` needn't know where a selection came from.
 */
#include "model/olap/dimension_selection.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"
#include "model/olap/cube_view.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDOlapDimensionSelection, CZObject)

namespace {

void readArchivedMembers(ArchiveFields& fields, std::vector<RDOlapDimensionSelection::Member>& members) {
    WORD count = 0;
    fields.int16(count);
    // Stops at the first error, so that a wrong count in a damaged file doesn't add thousands of
    // empty members.
    for (; count > 0 && !fields.error(); --count) {
        auto& [path, state] = members.emplace_back();
        fields.optionalString(path);
        fields.int16(state);
    }
}

// The oldest files have a separate list of members for each hierarchy.
class RDOlapDimensionHierarchy : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDOlapDimensionHierarchy)

    ErrorNumber loadArchive(CArchive& archive) override {
        ArchiveFields fields(archive);
        CString name;
        fields.version();
        fields.optionalString(name);
        readArchivedMembers(fields, members);
        return fields.error();
    }

    std::vector<RDOlapDimensionSelection::Member> members;
};

VARNOCK_STORED_CLASS_RECORD(RDOlapDimensionHierarchy, CZObject)

}  // namespace

void RDOlapDimensionSelection::applyTo(OlapMemberSelection& selection) const {
    // Without a list of its own, the selection stands for all members, which is different from an
    // empty list: that one shows none.
    if (!membersGiven) return selection.selectAll();
    selection.clear();
    for (const auto& [path, state] : members) {
        // Later steps override earlier ones, so a member that is listed after its ancestor is
        // shown even if the ancestor hides its descendants.
        selection.add(path);
        if (state == MemberState::childrenHidden) {
            selection.hideDescendants(path);
        } else if (state != MemberState::plain) {
            // Any state other than the two tested above ends up here, including values that the
            // enumeration doesn't name.
            selection.showChildren(path);
        }
    }
}

void RDOlapDimensionSelection::fields(RecordFields& record) {
    constexpr WORD endOfSelection = 226;
    record.record({.tag = 225}, [this](RecordFields& inner) {
        inner.string(dimensionName);
        inner.int16(firstLevel);
        inner.int16(lastLevel);
        inner.packed15(membersGiven);
    });
    record.record({.tag = 227, .width = LengthWidth::four}, [this](RecordFields& inner) {
        inner.list16(members, [&](Member& member) {
            inner.string(member.path);
            inner.packed15(member.state);
        });
    });
    record.mark(endOfSelection);
}

ErrorNumber RDOlapDimensionSelection::loadArchive(CArchive& archive) {
    constexpr WORD withOneList = 0x0501;
    ArchiveFields fields(archive);
    const WORD version = fields.version(withOneList);
    fields.optionalString(dimensionName);
    fields.int16(firstLevel);
    fields.int16(lastLevel);
    fields.int16(membersGiven);
    if (version == withOneList) {
        // The list has a version of its own in front, which must be consumed to reach the count.
        fields.version();
        readArchivedMembers(fields, members);
        return fields.error();
    }
    std::vector<std::unique_ptr<RDOlapDimensionHierarchy>> hierarchies;
    fields.objects(hierarchies);
    for (const auto& hierarchy : hierarchies) {
        // Joins the lists in the order of the file, because `applyTo` depends on the order of
        // members. Null entries are skipped.
        if (hierarchy) members.insert(members.end(), hierarchy->members.begin(), hierarchy->members.end());
    }
    return fields.error();
}

void olapSelectionFields(RecordFields& record, OlapSelectionPtr& selection) {
    // Loading replaces the selection by a new one, so no old members remain. For saving,
    // `selection` must already be set.
    if (record.loading()) selection = new RDOlapDimensionSelection;
    selection->fields(record);
}

}  // namespace varnock
