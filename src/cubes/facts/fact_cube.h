// A cube in memory. It stores the facts, summed up for each combination of innermost members if the database
// can do that. docs/cubes.md describes the tables that it is read from.
#pragma once

#include "model/olap/cube_client.h"

namespace varnock {

class FactCube final : public OlapConnection {
public:
    struct Facts {
        std::size_t count = 0;
        // For each fact, its member in each dimension but the last.
        std::vector<OlapMemberIndex> members;
        // For each fact, the value of each measure, times 100; NaN if missing.
        std::vector<double> values;
    };

    // The members of the last dimension are the measures.
    FactCube(std::vector<OlapDimension> dimensions, Facts facts);

    const std::vector<OlapDimension>& dimensions() const override { return dimensions_; }
    ErrorNumber readCells(const OlapQuery& query, OlapCellSet& cells) const override;

private:
    class RollUp;

    // Returns the number of dimensions without the measures.
    std::size_t width() const noexcept { return dimensions_.size() - 1; }
    std::size_t indexOf(const OlapDimension& dimension) const noexcept {
        return static_cast<std::size_t>(&dimension - dimensions_.data());
    }
    OlapMemberIndex memberOf(std::size_t fact, std::size_t dimension) const noexcept {
        return facts_.members[fact * width() + dimension];
    }
    // Returns the facts that match the most selective dimension of the query's slice.
    std::vector<std::span<const DWORD>> findCandidates(const OlapQuery& query) const;

    std::vector<OlapDimension> dimensions_;
    Facts facts_;
    // For each dimension but the last, the facts sorted by member, so that a grid for one member visits only
    // the facts of that member.
    std::vector<std::vector<DWORD>> factsByMember_;
};

}  // namespace varnock
