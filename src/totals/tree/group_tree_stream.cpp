// The stream with the names of the groups, from which viewers show the group tree.
#include "fields/formats/format_options.h"
#include "foundation/records/record_fields.h"
#include "totals/spill/totaller_errors.h"
#include "totals/tree/totaller.h"

namespace varnock {

namespace {

// The version is fixed, so records differ only in their tag and in how wide their length field is.
constexpr RecordKind groupTreeRecord(WORD tag, LengthWidth width) {
    return {.tag = tag, .version = formatPageVersion, .width = width};
}

// Writes the groups of one level.
class GroupTreeWalk {
public:
    // Budgets are counted per depth for this one walk, with entry 0 for level 1. A limit that is
    // zero or absent from the request leaves its depth unlimited.
    GroupTreeWalk(TslvStream& stream, const GroupTreeRequest& request, WORD level)
        : stream_(stream), request_(request), level_(level) {
        for (std::size_t i = 0; i < budgets_.size(); ++i) {
            const bool isLimited = i < request.maxNodesPerLevel.size() && request.maxNodesPerLevel[i] != 0;
            budgets_[i] = isLimited ? request.maxNodesPerLevel[i] : unlimited;
        }
    }

    // Descends recursively from the parent to `level_` and writes the groups found there; groups
    // on the way only lead further down. The budget of a depth is shared by all parents on the
    // level above, so it limits the whole walk, not each parent. With a limit of 5 on level 1, a
    // walk to level 2 enters at most five outer groups.
    ErrorNumber writeBelow(const TotallerGroup& parent) {
        const WORD depth = parent.level() + 1;
        DWORD& budget = budgets_[depth - 1u];
        const DWORD count = parent.childCount();
        if (budget == 0 || count == 0) return errors::none;
        const WORD openLevel = request_.openPath ? request_.openPath->count() : 0;
        // `startChild` counts only for the children of the open group. Down to that depth the walk
        // follows the open path alone, so no other parent gets here.
        DWORD start = request_.openPath && depth == openLevel + 1 ? request_.startChild : 0;
        DWORD end = count;
        if (depth <= openLevel) {
            const auto open = static_cast<DWORD>((*request_.openPath)[depth - 1]);
            if (open >= count) return setError(totallerErrors::levelOutOfRange);
            // With 100 groups, none hidden, and a budget of 10, open group 50 gives start 45, and
            // the loop lists 45 to 54. Open group 97 leaves only 3 groups up to the end, fewer
            // than 5, so start becomes 90 and the last ten are listed.
            if (depth == level_ && depth > request_.viewLevels && budget != unlimited) {
                // Centres the open group among those that are listed, if enough groups follow it.
                start = count - open >= budget / 2 ? open - std::min(open, budget / 2)
                                                   : count - std::min(count, budget);
            } else {
                start = open;
                end = open + 1;
            }
        }
        if (start >= count) return setError(totallerErrors::levelOutOfRange);
        std::optional<TotallerGroup> child = parent.getChild(start);
        for (DWORD i = start; i < end && budget > 0; ++i, child = child->getNext()) {
            bool isShown = true;
            if (request_.showsGroup) {
                if (ErrorNumber error = request_.showsGroup(*child, isShown)) return error;
            }
            // A hidden group takes its subgroups with it but uses up no budget, so a later group
            // can fill its place.
            if (!isShown) continue;
            if (ErrorNumber error = depth == level_ ? writeGroup(*child) : writeBelow(*child)) return error;
            if (budget != unlimited) --budget;
        }
        return errors::none;
    }

private:
    static constexpr DWORD unlimited = 0xFFFFFFFF;

    ErrorNumber writeGroup(const TotallerGroup& group) const {
        CString name;
        if (ErrorNumber error = group.getGroupName(name)) return error;
        GroupPath path = group.path();
        if (request_.adjustPath) request_.adjustPath(path);
        return saveRecord(stream_, groupTreeRecord(401, LengthWidth::four), [&](RecordFields& record) {
            WORD pathLevel = path.count();
            DWORD children = group.childCount();
            // Clamped because the depth is written as a 15-bit number, whose largest value is
            // 0x7FFF.
            DWORD depth = std::min<DWORD>(group.hierarchyLevel(), 0x7FFF);
            DWORD hierarchyChildren = group.hierarchyChildCount();
            record.packed15(pathLevel);
            record.string(name);
            for (LONG number : path.numbers()) record.packed31(number);
            record.packed31(children);
            record.packed15(depth);
            record.packed31(hierarchyChildren);
        });
    }

    TslvStream& stream_;
    const GroupTreeRequest& request_;
    WORD level_;
    std::array<DWORD, GroupPath::deepest> budgets_;
};

}  // namespace

// Writes a header, then one list per level, each from its own walk that starts at the root with
// fresh budgets. Without data or records, the header and the end mark are still written, with no
// level between them.
ErrorNumber DSTotaller::writeGroupTree(TslvStream& stream, const GroupTreeRequest& request) {
    enum : BYTE { leadsFurther = 0x01, isHierarchy = 0x02 };
    const bool hasGroups = request.hasData && recordCount() > 0;
    const TotallerGroup root(*this, 0, 0);
    const WORD groupLevels = std::min(info().getGroupCount(), GroupPath::deepest);
    WORD lastLevel = hasGroups ? groupLevels : 0;
    // An open path of 1 level and `levelsPastOpen` of 2 reduce five levels to 3. Zero sets no
    // limit.
    if (request.openPath && request.levelsPastOpen != 0) {
        lastLevel =
            static_cast<WORD>(std::min<int>(lastLevel, request.openPath->count() + request.levelsPastOpen));
    }

    return saveFields(stream, [&](RecordFields& record) {
        record.record(groupTreeRecord(400, LengthWidth::one), [&](RecordFields& header) {
            WORD levelCount = std::min<WORD>(info().getLevelCount() - 1, GroupPath::deepest);
            // Bit n stands for level n, and bit 0 is set in any case. If level 2 of three is
            // hidden, the value is 1 + 2 + 8 = 11.
            DWORD shownLevels = 1;
            for (WORD level = 1; level <= groupLevels; ++level) {
                if (!info().getLevelInfo(level).group->hiddenForDrillDown) shownLevels |= 1u << level;
            }
            DWORD outermostGroups = !hasGroups ? 0 : request.viewLevels > 0 ? 1 : root.childCount();
            header.packed15(levelCount);
            header.int32(shownLevels);
            header.packed31(outermostGroups);
        });
        for (WORD level = 1; level <= lastLevel; ++level) {
            record.record(groupTreeRecord(402, LengthWidth::one), [&](RecordFields& start) {
                BYTE flags =
                    (level == info().getGroupCount() && request.hasFurtherRanges ? leadsFurther : 0) |
                    (info().getLevelInfo(level).group->isHierarchical() ? isHierarchy : 0);
                start.packed15(level);
                start.int8(flags);
            });
            if (record.more()) record.fail(GroupTreeWalk(stream, request, level).writeBelow(root));
            record.mark(groupTreeRecord(403, LengthWidth::none));
        }
        if (record.more() && request.writeFormats) record.fail(request.writeFormats(stream));
        record.mark(groupTreeRecord(0, LengthWidth::none));
    });
}

}  // namespace varnock
