// What a report knows of an open cube: its dimensions with their members, and the cells that it answers.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "foundation/errors/error_number.h"
#include "model/grids/grid_axis.h"
#include "platform/text/string.h"

namespace varnock {

// The place of a member in its dimension.
using OlapMemberIndex = DWORD;

struct OlapMember {
    static constexpr OlapMemberIndex noParent = 0xFFFFFFFF;

    CString key;
    // "Time@All@2024", or "[Time].[All].[2024]".
    CString uniqueName;
    CString caption;
    // From 1.
    WORD level = 1;
    OlapMemberIndex parent = noParent;
    // The members below this one stand between it and `end`.
    OlapMemberIndex end = 0;
};

// A value of the report that says at which member a dimension is held.
struct OlapSliceKey {
    // As the keys of members are written; empty for null.
    CString text;
    // Empty for a value that comes from no column.
    CString column{};
    // What else of the column the report reads as this value: nulls, and all moments of the day.
    bool includesNull = false;
    bool includesMoments = false;
};

// Each member is followed by those below it. The first one is the top member.
class OlapDimension {
public:
    // The columns of the keys are those of the levels below the top member.
    OlapDimension(const CString& name, bool namesInBrackets, std::vector<CString> keyColumns = {});

    const CString& name() const noexcept { return name_; }
    const CString& uniqueName() const noexcept { return uniqueName_; }
    const std::vector<OlapMember>& members() const noexcept { return members_; }
    const OlapMember& member(OlapMemberIndex index) const noexcept { return members_[index]; }

    // By its unique name, by its path as reports store it, or by its key where no other member has that.
    std::optional<OlapMemberIndex> findMember(const CString& name) const;
    // A key is looked up on the level of its column, else on the outermost one that has it; each further key
    // leads on from there. One key may have several members, as the report may read their keys as one value.
    std::vector<OlapMemberIndex> findSlice(std::span<const OlapSliceKey> path, bool ignoresCase) const;
    // Whether the member is one of `members`, which are in rising order, or stands below one.
    bool isWithin(std::span<const OlapMemberIndex> members, OlapMemberIndex index) const;
    // The member itself on its own level; none for a level below it.
    std::optional<OlapMemberIndex> findAncestor(OlapMemberIndex index, LONG level) const;

    // The parent is the last member or one of its ancestors.
    OlapMemberIndex addMember(OlapMemberIndex parent, const CString& key, const CString& caption);

private:
    CString joinName(const CString& above, CString key) const;
    std::optional<OlapMemberIndex> findNamedMember(const CString& name) const;
    const std::vector<OlapMemberIndex>& membersLike(TextView key) const;
    // In rising order. `hasLevel`: the column of the key has one.
    std::vector<OlapMemberIndex> membersReadAs(const OlapSliceKey& key, bool hasLevel,
                                               bool ignoresCase) const;
    std::vector<OlapMemberIndex> findKey(const OlapSliceKey& key, std::span<const OlapMemberIndex> above,
                                         bool ignoresCase) const;

    CString name_;
    bool namesInBrackets_;
    CString uniqueName_;
    std::vector<OlapMember> members_;
    std::unordered_map<CString, OlapMemberIndex> byUniqueName_;
    std::vector<CString> keyColumns_;
    // By sort keys without regard to letter case.
    std::unordered_map<std::string, std::vector<OlapMemberIndex>> byKey_;
    // Those whose keys are moments.
    std::unordered_map<CString, std::vector<OlapMemberIndex>> byDay_;
};

// Each dimension of the cube stands on an axis or in the slice, once.
struct OlapQuery {
    struct Shown {
        const OlapDimension* dimension;
        // In rising order.
        std::vector<OlapMemberIndex> members;
    };
    struct Fixed {
        const OlapDimension* dimension;
        // In rising order, none below another. Without any, no fact belongs to the slice.
        std::vector<OlapMemberIndex> members;
    };

    // From the outermost dimension on.
    PerAxis<std::vector<Shown>> axes;
    std::vector<Fixed> slice;
    PerAxis<bool> suppressEmpty;
};

// The rows or the columns of a cell set. Without dimensions there is one.
struct OlapPositions {
    std::vector<const OlapDimension*> dimensions;
    DWORD count = 0;
    // For each position one of each dimension.
    std::vector<OlapMemberIndex> members;

    std::span<const OlapMemberIndex> at(DWORD position) const {
        return std::span(members).subspan(position * dimensions.size(), dimensions.size());
    }
};

// Valid as long as its connection.
struct OlapCellSet {
    struct Cell {
        PerAxis<DWORD> position;
        // Times 100, as all numbers of a report.
        double value;
    };

    PerAxis<OlapPositions> axes;
    // Only those that have facts, row by row.
    std::vector<Cell> cells;
};

class OlapConnection {
public:
    virtual ~OlapConnection() = default;

    virtual const std::vector<OlapDimension>& dimensions() const = 0;
    // An axis with too many positions is an error.
    virtual ErrorNumber readCells(const OlapQuery& query, OlapCellSet& cells) const = 0;

    // Letter case counts; none when the cube has no such dimension.
    const OlapDimension* findDimension(TextView name) const;
};

}  // namespace varnock
