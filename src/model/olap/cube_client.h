// The interface to an open cube: its dimensions with their members, and queries for its cells.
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

// The index of a member in its dimension.
using OlapMemberIndex = DWORD;

struct OlapMember {
    static constexpr OlapMemberIndex noParent = 0xFFFFFFFF;

    CString key;
    // "Time@All@2024", or "[Time].[All].[2024]".
    CString uniqueName;
    CString caption;
    // Counts from 1.
    WORD level = 1;
    OlapMemberIndex parent = noParent;
    // The index after the last descendant. All descendants follow their member directly.
    OlapMemberIndex end = 0;
};

// A value in the report that selects the member at which a dimension is fixed.
struct OlapSliceKey {
    // Written like the keys of members; empty for null.
    CString text;
    // Empty if the value doesn't come from a column.
    CString column{};
    // Whether to include members with a null key, because the report converts null to this value.
    bool includesNull = false;
    // Whether members also match if their key is a time on this day. Set for fields that the report reads as
    // dates.
    bool includesMoments = false;
};

// A dimension of the cube with its members. The top member comes first, and each member is followed by its
// descendants.
class OlapDimension {
public:
    // `keyColumns` has the columns for the levels below the top member.
    OlapDimension(const CString& name, bool namesInBrackets, std::vector<CString> keyColumns = {});

    const CString& name() const noexcept { return name_; }
    const CString& uniqueName() const noexcept { return uniqueName_; }
    const std::vector<OlapMember>& members() const noexcept { return members_; }
    const OlapMember& member(OlapMemberIndex index) const noexcept { return members_[index]; }

    // Finds a member by its unique name, by its path as stored in reports, or by its key if no other member
    // has the same key.
    std::optional<OlapMemberIndex> findMember(const CString& name) const;
    // Returns the members that match all keys, such as a year and a month. Several may match, for example if
    // the report ignores case. Looks up each key on the level of its column or, if that is unknown, on the
    // outermost level that has the key.
    std::vector<OlapMemberIndex> findSlice(std::span<const OlapSliceKey> path, bool ignoresCase) const;
    // Whether `members` contains the member or one of its ancestors. `members` must be sorted by index, and
    // none may be a descendant of another.
    bool isWithin(std::span<const OlapMemberIndex> members, OlapMemberIndex index) const;
    // Returns the member's ancestor on the level, or the member itself if that is its level. None for lower
    // levels.
    std::optional<OlapMemberIndex> findAncestor(OlapMemberIndex index, LONG level) const;

    // `parent` must be the last member or one of its ancestors.
    OlapMemberIndex addMember(OlapMemberIndex parent, const CString& key, const CString& caption);

private:
    CString joinName(const CString& above, CString key) const;
    std::optional<OlapMemberIndex> findNamedMember(const CString& name) const;
    const std::vector<OlapMemberIndex>& membersLike(TextView key) const;
    // Returns the members whose keys the report treats as equal to `key`, sorted by index. `hasLevel` says
    // whether the level of `key` is known; if not, ignores `includesNull`.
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
    // The members by their keys, ignoring case (see `sortKeyOf`).
    std::unordered_map<std::string, std::vector<OlapMemberIndex>> byKey_;
    // The members whose key is a date with a time, by that date.
    std::unordered_map<CString, std::vector<OlapMemberIndex>> byDay_;
};

// A query for cells. Each dimension of the cube is either on an axis or in the slice, which fixes it at some
// of its members.
struct OlapQuery {
    struct Shown {
        const OlapDimension* dimension;
        // Sorted by index.
        std::vector<OlapMemberIndex> members;
    };
    struct Fixed {
        const OlapDimension* dimension;
        // Sorted by index. None is a descendant of another. If empty, the query finds no facts.
        std::vector<OlapMemberIndex> members;
    };

    // The outermost dimension comes first.
    PerAxis<std::vector<Shown>> axes;
    std::vector<Fixed> slice;
    PerAxis<bool> suppressEmpty;
};

// The rows or the columns of a query's result, here called positions. An axis without dimensions has one
// position.
struct OlapPositions {
    std::vector<const OlapDimension*> dimensions;
    DWORD count = 0;
    // For each position, one member of each dimension.
    std::vector<OlapMemberIndex> members;

    std::span<const OlapMemberIndex> at(DWORD position) const {
        return std::span(members).subspan(position * dimensions.size(), dimensions.size());
    }
};

// The result of a query. Valid only while the `OlapConnection` exists that has returned it.
struct OlapCellSet {
    struct Cell {
        PerAxis<DWORD> position;
        // Multiplied by 100, like all numbers in a report.
        double value;
    };

    PerAxis<OlapPositions> axes;
    // Only cells that have facts, row by row.
    std::vector<Cell> cells;
};

class OlapConnection {
public:
    virtual ~OlapConnection() = default;

    virtual const std::vector<OlapDimension>& dimensions() const = 0;
    // Fails if an axis has too many positions.
    virtual ErrorNumber readCells(const OlapQuery& query, OlapCellSet& cells) const = 0;

    // Finds a dimension by its name, which is case-sensitive. None if the cube has no such dimension.
    const OlapDimension* findDimension(TextView name) const;
};

}  // namespace varnock
