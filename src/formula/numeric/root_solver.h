// Finds where a function of one number is zero.
#pragma once

#include <functional>

namespace varnock {

class FLRootSolver {
public:
    using Function = std::function<double(double)>;

    explicit FLRootSolver(Function function) : function_(std::move(function)) {}

    // Looks for a change of sign around the guess first. False when there is none near, or the method fails.
    bool solve(double& root, double guess, double tolerance = 1e-7) const;
    // The function must have opposite signs at both ends.
    bool solveBracketed(double& root, double low, double high, double tolerance = 1e-7) const;

private:
    Function function_;
};

}  // namespace varnock
