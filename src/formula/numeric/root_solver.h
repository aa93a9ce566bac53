// Finds the rate at which a function is zero.
#pragma once

#include <functional>

namespace varnock {

class FLRootSolver {
public:
    using Function = std::function<double(double)>;

    // All rates are above `least`: at a loss of everything, and beyond it, the function means nothing.
    explicit FLRootSolver(Function function, double least = -1)
        : function_(std::move(function)), least_(least) {}

    // Looks for a change of sign around the guess first. False when there is none near, or the method fails.
    bool solve(double& root, double guess, double tolerance = 1e-7) const;
    // The function must have opposite signs at both ends.
    bool solveBracketed(double& root, double low, double high, double tolerance = 1e-7) const;

private:
    bool solveNearZero(double& root, double guess, double tolerance) const;
    bool solveOnBothSides(double& root, double guess, double tolerance) const;

    Function function_;
    double least_;
};

}  // namespace varnock
