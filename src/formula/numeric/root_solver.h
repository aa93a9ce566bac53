// A solver that finds the rate at which a function is zero.
#pragma once

#include <functional>

namespace varnock {

class FLRootSolver {
public:
    using Function = std::function<double(double)>;

    // Searches only rates above `least`. The default of -1 is a loss of 100%, at or below which the function
    // has no meaning.
    explicit FLRootSolver(Function function, double least = -1)
        : function_(std::move(function)), least_(least) {}

    // Finds a root, first near `guess` and then further away. False if there is no change of sign, or if the
    // method fails.
    bool solve(double& root, double guess, double tolerance = 1e-7) const;
    // Finds a root between `low` and `high`, where the function must have opposite signs.
    bool solveBracketed(double& root, double low, double high, double tolerance = 1e-7) const;

private:
    bool solveNearZero(double& root, double guess, double tolerance) const;
    bool solveOnBothSides(double& root, double guess, double tolerance) const;

    Function function_;
    double least_;
};

}  // namespace varnock
