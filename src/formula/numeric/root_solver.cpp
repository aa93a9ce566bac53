#include "formula/numeric/root_solver.h"

#include <algorithm>
#include <cassert>
#include <cmath>

namespace varnock {

namespace {

bool haveOppositeSigns(double a, double b) {
    return (a > 0 && b < 0) || (a < 0 && b > 0);
}

constexpr double halfWidth = 0.005;
constexpr double growth = 0.2;

}  // namespace

bool FLRootSolver::solve(double& root, double guess, double tolerance) const {
    return solveNearZero(root, guess, tolerance) || solveOnBothSides(root, guess, tolerance);
}

// Widens an interval around the guess, on the side where the function is nearer to zero, until the function
// has opposite signs at its ends.
bool FLRootSolver::solveNearZero(double& root, double guess, double tolerance) const {
    constexpr int maxAttempts = 50;
    double low = guess - halfWidth;
    double high = guess + halfWidth;
    for (int attempt = 0; attempt < maxAttempts && low > least_; ++attempt) {
        const double atLow = function_(low);
        const double atHigh = function_(high);
        if (haveOppositeSigns(atLow, atHigh)) return solveBracketed(root, low, high, tolerance);
        if (atLow == 0 || atHigh == 0) {
            root = atLow == 0 ? low : high;
            return true;
        }
        const double width = high - low;
        if (std::abs(atHigh) > std::abs(atLow)) {
            low -= growth * width;
        } else {
            high += growth * width;
        }
    }
    return false;
}

// Widens the search on both sides of the guess until the function changes its sign. Some functions approach
// zero at very high rates without reaching it, which misleads `solveNearZero`.
bool FLRootSolver::solveOnBothSides(double& root, double guess, double tolerance) const {
    // Enough to reach rates of billions, which a gain within a few days can have as a yearly rate.
    constexpr int maxAttempts = 250;
    if (guess <= least_) return false;
    double low = guess;
    double high = guess;
    double step = halfWidth;
    for (int attempt = 0; attempt < maxAttempts; ++attempt) {
        const double lower = std::max(low - step, (low + least_) / 2);
        const double higher = high + step;
        if (haveOppositeSigns(function_(high), function_(higher)))
            return solveBracketed(root, high, higher, tolerance);
        if (lower > least_ && haveOppositeSigns(function_(lower), function_(low)))
            return solveBracketed(root, lower, low, tolerance);
        low = lower;
        high = higher;
        step = growth * (high - low);
    }
    return false;
}

// Uses Ridders' method.
bool FLRootSolver::solveBracketed(double& root, double low, double high, double tolerance) const {
    constexpr int maxIterations = 60;
    double atLow = function_(low);
    double atHigh = function_(high);
    assert(haveOppositeSigns(atLow, atHigh));
    for (int i = 0; i < maxIterations; ++i) {
        const double middle = 0.5 * (low + high);
        const double atMiddle = function_(middle);
        const double slope = std::sqrt(atMiddle * atMiddle - atLow * atHigh);
        if (!(slope > 0)) return false;
        const double estimate = middle + (middle - low) * ((atLow >= atHigh ? 1 : -1) * atMiddle / slope);
        const double exact = tolerance * std::max(1.0, std::abs(estimate));
        // Checks for a change of sign around the estimate, because two similar estimates in a row may still
        // be far from the root of a steep function.
        const bool isClose = i > 0 && std::abs(estimate - root) <= exact &&
                             function_(estimate - exact) * function_(estimate + exact) <= 0;
        root = estimate;
        if (isClose) return true;
        const double atEstimate = function_(estimate);
        if (atEstimate == 0) return true;
        if (haveOppositeSigns(atMiddle, atEstimate)) {
            low = middle;
            atLow = atMiddle;
            high = estimate;
            atHigh = atEstimate;
        } else if (haveOppositeSigns(atLow, atEstimate)) {
            high = estimate;
            atHigh = atEstimate;
        } else if (haveOppositeSigns(atHigh, atEstimate)) {
            low = estimate;
            atLow = atEstimate;
        }
        if (std::abs(high - low) <= exact) return true;
    }
    return false;
}

}  // namespace varnock
