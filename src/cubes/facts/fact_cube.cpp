#include "cubes/facts/fact_cube.h"

#include <cmath>
#include <numeric>

#include "model/grids/grid_limits.h"
#include "platform/base/decimal_sum.h"

namespace varnock {

// Sums up the facts for the cells of a query. Each position on an axis is encoded as one number, with a digit
// per dimension for the member shown there.
class FactCube::RollUp {
public:
    RollUp(const FactCube& cube, const OlapQuery& query) : cube_(cube), query_(query) {}

    ErrorNumber run(OlapCellSet& cells) {
        for (const GridAxis axis : gridAxes) {
            if (!countPositions(axis)) return tooManyGridLines();
        }
        for (const std::span<const DWORD> facts : cube_.findCandidates(query_)) {
            for (const DWORD fact : facts) addFact(fact);
        }
        std::vector<std::pair<Crossing, double>> sums;
        for (const auto& [crossing, sum] : sums_) sums.emplace_back(crossing, sum.value());
        std::ranges::sort(sums);

        PerAxis<std::vector<Number>> listed;
        for (const GridAxis axis : gridAxes) {
            listed[axis] = listPositions(axis, sums);
            if (listed[axis].size() > maxGridLines) return tooManyGridLines();
            cells.axes[axis] = describePositions(axis, listed[axis]);
        }
        cells.cells.clear();
        for (const auto& [crossing, sum] : sums) {
            const auto placeOf = [&](const std::vector<Number>& numbers, Number number) {
                return static_cast<DWORD>(std::ranges::lower_bound(numbers, number) - numbers.begin());
            };
            cells.cells.push_back(
                {{placeOf(listed.rows, crossing.first), placeOf(listed.columns, crossing.second)}, sum});
        }
        return errors::none;
    }

private:
    using Number = std::uint64_t;
    // The positions of a cell's row and column.
    using Crossing = std::pair<Number, Number>;
    struct CrossingHash {
        std::size_t operator()(const Crossing& crossing) const noexcept {
            return crossing.first * 1000003 + crossing.second;
        }
    };

    // Returns false if there are too many positions.
    bool countPositions(GridAxis axis) {
        Number& count = counts_[axis] = 1;
        for (const OlapQuery::Shown& shown : query_.axes[axis]) {
            if (__builtin_mul_overflow(count, shown.members.size(), &count)) return false;
        }
        return query_.suppressEmpty[axis] || count <= maxGridLines;
    }

    OlapMemberIndex memberOf(DWORD fact, OlapMemberIndex measure, const OlapDimension& dimension) const {
        const std::size_t index = cube_.indexOf(dimension);
        return index == cube_.width() ? measure : cube_.memberOf(fact, index);
    }

    void addFact(DWORD fact) {
        const std::size_t measures = cube_.dimensions_.back().members().size();
        for (OlapMemberIndex measure = 0; measure < measures; ++measure) {
            const double value = cube_.facts_.values[fact * measures + measure];
            const auto holdsFact = [&](const OlapQuery::Fixed& held) {
                return held.dimension->isWithin(held.members, memberOf(fact, measure, *held.dimension));
            };
            if (std::isnan(value) || !std::ranges::all_of(query_.slice, holdsFact)) continue;
            for (const GridAxis axis : gridAxes) findPositions(axis, fact, measure);
            for (const Number row : found_.rows) {
                for (const Number column : found_.columns) sums_[{row, column}].add(value);
            }
        }
    }

    // Finds all positions on the axis to which the fact contributes: those of its own members and of their
    // ancestors, if they are shown.
    void findPositions(GridAxis axis, DWORD fact, OlapMemberIndex measure) {
        found_[axis].assign(1, 0);
        for (const auto& [dimension, shown] : query_.axes[axis]) {
            outer_.swap(found_[axis]);
            found_[axis].clear();
            for (OlapMemberIndex member = memberOf(fact, measure, *dimension); member != OlapMember::noParent;
                 member = dimension->member(member).parent) {
                const auto place = std::ranges::lower_bound(shown, member);
                if (place == shown.end() || *place != member) continue;
                for (const Number outer : outer_)
                    found_[axis].push_back(outer * shown.size() + static_cast<Number>(place - shown.begin()));
            }
        }
    }

    std::vector<Number> listPositions(GridAxis axis,
                                      const std::vector<std::pair<Crossing, double>>& sums) const {
        std::vector<Number> numbers;
        if (!query_.suppressEmpty[axis]) {
            numbers.resize(counts_[axis]);
            std::iota(numbers.begin(), numbers.end(), 0);
            return numbers;
        }
        for (const auto& [crossing, sum] : sums)
            numbers.push_back(axis == GridAxis::rows ? crossing.first : crossing.second);
        std::ranges::sort(numbers);
        numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
        return numbers;
    }

    OlapPositions describePositions(GridAxis axis, const std::vector<Number>& numbers) const {
        const std::vector<OlapQuery::Shown>& shown = query_.axes[axis];
        OlapPositions positions;
        positions.count = static_cast<DWORD>(numbers.size());
        for (const OlapQuery::Shown& one : shown) positions.dimensions.push_back(one.dimension);
        positions.members.resize(numbers.size() * shown.size());
        for (std::size_t position = 0; position < numbers.size(); ++position) {
            Number rest = numbers[position];
            for (std::size_t digit = shown.size(); digit-- > 0; rest /= shown[digit].members.size())
                positions.members[position * shown.size() + digit] =
                    shown[digit].members[rest % shown[digit].members.size()];
        }
        return positions;
    }

    const FactCube& cube_;
    const OlapQuery& query_;
    PerAxis<Number> counts_;
    std::unordered_map<Crossing, DecimalSum, CrossingHash> sums_;
    // Buffers of `findPositions`, reused for each fact.
    PerAxis<std::vector<Number>> found_;
    std::vector<Number> outer_;
};

FactCube::FactCube(std::vector<OlapDimension> dimensions, Facts facts)
    : dimensions_(std::move(dimensions)), facts_(std::move(facts)), factsByMember_(width()) {
    for (std::size_t dimension = 0; dimension < width(); ++dimension) {
        std::vector<DWORD>& order = factsByMember_[dimension];
        order.resize(facts_.count);
        std::iota(order.begin(), order.end(), 0);
        std::ranges::stable_sort(order, {}, [&](DWORD fact) { return memberOf(fact, dimension); });
    }
}

std::vector<std::span<const DWORD>> FactCube::findCandidates(const OlapQuery& query) const {
    std::vector<std::span<const DWORD>> fewest{factsByMember_.front()};
    std::size_t least = facts_.count;
    for (const auto& [dimension, members] : query.slice) {
        const std::size_t index = indexOf(*dimension);
        if (index == width()) continue;
        const auto firstFrom = [&](OlapMemberIndex from) {
            return std::ranges::lower_bound(factsByMember_[index], from, {},
                                            [&](DWORD fact) { return memberOf(fact, index); });
        };
        std::vector<std::span<const DWORD>> below;
        std::size_t count = 0;
        for (const OlapMemberIndex member : members) {
            below.emplace_back(firstFrom(member), firstFrom(dimension->member(member).end));
            count += below.back().size();
        }
        if (count >= least) continue;
        fewest = std::move(below);
        least = count;
    }
    return fewest;
}

ErrorNumber FactCube::readCells(const OlapQuery& query, OlapCellSet& cells) const {
    return guarded([&] { return RollUp(*this, query).run(cells); });
}

}  // namespace varnock
