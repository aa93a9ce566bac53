// What a report knows of an open cube: its dimensions with their members, and the cells that it answers.
#pragma once

#include <optional>
#include <span>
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

    // "Time@All@2024", or "[Time].[All].[2024]".
    CString uniqueName;
    CString caption;
    // From 1.
    WORD level = 1;
    OlapMemberIndex parent = noParent;
    // All that lies below it stands between itself and this place.
    OlapMemberIndex end = 0;
};

// Each member is followed by those below it. The first one is the top member.
class OlapDimension {
public:
    OlapDimension(const CString& name, bool namesInBrackets);

    const CString& name() const noexcept { return name_; }
    const CString& uniqueName() const noexcept { return uniqueName_; }
    const std::vector<OlapMember>& members() const noexcept { return members_; }
    const OlapMember& member(OlapMemberIndex index) const noexcept { return members_[index]; }

    // By its unique name, by its path as reports store it, or by its key where no other member has that.
    std::optional<OlapMemberIndex> findMember(const CString& name) const;
    // The member itself on its own level; none for a level below it.
    std::optional<OlapMemberIndex> findAncestor(OlapMemberIndex index, LONG level) const;

    // The parent is the last member or one of its ancestors.
    OlapMemberIndex addMember(OlapMemberIndex parent, const CString& key, const CString& caption);

private:
    CString joinName(const CString& above, CString key) const;

    CString name_;
    bool namesInBrackets_;
    CString uniqueName_;
    std::vector<OlapMember> members_;
    std::unordered_map<CString, OlapMemberIndex> byUniqueName_;
    // None for a key that several members have.
    std::unordered_map<CString, std::optional<OlapMemberIndex>> byKey_;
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
        // None: no fact belongs to the slice.
        std::optional<OlapMemberIndex> member;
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
