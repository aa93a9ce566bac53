// The merge of many sorted rows.
#pragma once

#include <utility>
#include <vector>

#include "platform/base/types.h"

namespace varnock {

// Finds the row whose current element comes first. After this row has advanced, the next search needs only
// about log2(count) comparisons. `comesFirst(a, b)` compares the current elements of rows `a` and `b`.
class Tournament {
public:
    template <class ComesFirst>
    void start(std::size_t count, ComesFirst&& comesFirst) {
        std::vector<WORD> winners(2 * count);
        for (std::size_t row = 0; row < count; ++row) winners[count + row] = static_cast<WORD>(row);
        tree_.resize(count);
        for (std::size_t node = count - 1; node > 0; --node) {
            winners[node] = winners[2 * node];
            tree_[node] = winners[2 * node + 1];
            if (comesFirst(tree_[node], winners[node])) std::swap(tree_[node], winners[node]);
        }
        tree_[0] = winners[1];
    }
    bool hasStarted() const noexcept { return !tree_.empty(); }
    WORD winner() const noexcept { return tree_[0]; }
    // Finds the new winner. Called after the winner has advanced.
    template <class ComesFirst>
    void replay(ComesFirst&& comesFirst) noexcept {
        WORD row = tree_[0];
        for (std::size_t node = (tree_.size() + row) / 2; node > 0; node /= 2) {
            if (comesFirst(tree_[node], row)) std::swap(tree_[node], row);
        }
        tree_[0] = row;
    }

private:
    // Node n has the children 2n and 2n + 1, and stores the row that lost there. The rows themselves are the
    // nodes from `count` on, and node 0 stores the winner.
    std::vector<WORD> tree_;
};

}  // namespace varnock
