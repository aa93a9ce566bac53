#include "formula/numeric/root_solver.h"

#include <cmath>

namespace varnock {

namespace {

bool haveOppositeSigns(double a, double b) {
    return (a > 0 && b < 0) || (a < 0 && b > 0);
}

}  // namespace

bool FLRootSolver::solve(double& root, double guess, double tolerance) const {
    constexpr double halfWidth = 0.005;
    constexpr double growth = 0.2;
    constexpr int mostAttempts = 50;
    double low = guess - halfWidth;
    double high = guess + halfWidth;
    for (int attempt = 0; attempt < mostAttempts; ++attempt) {
        const double atLow = function_(low);
        const double atHigh = function_(high);
        if (haveOppositeSigns(atLow, atHigh)) return solveBracketed(root, low, high, tolerance);
        if (atLow == 0 || atHigh == 0) {
            root = atLow == 0 ? low : high;
            return true;
        }
        // The bracket grows on the side where the function is nearer to zero.
        const double width = high - low;
        if (std::abs(atHigh) > std::abs(atLow)) {
            low -= growth * width;
        } else {
            high += growth * width;
        }
    }
    return false;
}

// Ridders' method.
bool FLRootSolver::solveBracketed(double& root, double low, double high, double tolerance) const {
    constexpr int mostIterations = 60;
    double atLow = function_(low);
    double atHigh = function_(high);
    for (int i = 0; i < mostIterations; ++i) {
        const double middle = 0.5 * (low + high);
        const double atMiddle = function_(middle);
        const double slope = std::sqrt(atMiddle * atMiddle - atLow * atHigh);
        if (!(slope > 0)) return false;
        const double estimate = middle + (middle - low) * ((atLow >= atHigh ? 1 : -1) * atMiddle / slope);
        const bool isClose = i > 0 && std::abs(estimate - root) <= tolerance;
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
        if (std::abs(high - low) <= tolerance) return true;
    }
    return false;
}

}  // namespace varnock
