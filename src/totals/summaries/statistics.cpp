// Summaries that keep a few numbers, or one value.
#include <algorithm>
#include <cmath>

#include "totals/summaries/kept_value.h"
#include "totals/summaries/summary.h"

namespace varnock {

namespace {

// Means and sums of squared deviations from them. Sums of squares would lose the small differences between
// large values.
class MomentsSummary final : public DSSummary {
public:
    std::unique_ptr<DSSummary> clone() const override { return std::make_unique<MomentsSummary>(*this); }

    void addValue(const DSSummaryInfo&, const void* value, double secondValue) override {
        include({.count = 1, .meanX = *static_cast<const double*>(value), .meanY = secondValue});
    }
    void merge(const DSSummaryInfo&, const DSSummary& other) override {
        include(static_cast<const MomentsSummary&>(other).all_);
    }

    // A product of two engine numbers has the factor 100 once too often, a quotient lacks it.
    const void* getResult(const DSSummaryInfo& info, double& scratch) const override {
        using enum QVSummaryType;
        const QVSummaryType operation = info.operation();
        if (operation == covariance) {
            scratch = all_.products / all_.count / 100;
        } else if (operation == correlation) {
            const double spread = std::sqrt(all_.squaresX) * std::sqrt(all_.squaresY);
            if (spread == 0) return nullptr;
            scratch = std::clamp(all_.products / spread, -1.0, 1.0) * 100;
        } else {
            const bool ofSample = operation == sampleVariance || operation == sampleStandardDeviation;
            const double divisor = all_.count - (ofSample ? 1 : 0);
            const double variance = divisor > 0 ? all_.squaresX / divisor : 0;
            const bool isVariance = operation == sampleVariance || operation == populationVariance;
            scratch = isVariance ? variance / 100 : std::sqrt(variance);
        }
        return &scratch;
    }

private:
    struct Moments {
        double count = 0;
        double meanX = 0;
        double meanY = 0;
        double squaresX = 0;
        double squaresY = 0;
        double products = 0;
    };

    void include(const Moments& more) {
        const double share = more.count / (all_.count + more.count);
        const double weight = all_.count * share;
        const double stepX = more.meanX - all_.meanX;
        const double stepY = more.meanY - all_.meanY;
        all_.count += more.count;
        all_.meanX += stepX * share;
        all_.meanY += stepY * share;
        all_.squaresX += more.squaresX + weight * stepX * stepX;
        all_.squaresY += more.squaresY + weight * stepY * stepY;
        all_.products += more.products + weight * stepX * stepY;
    }

    Moments all_;
};

class WeightedAverageSummary final : public DSSummary {
public:
    std::unique_ptr<DSSummary> clone() const override {
        return std::make_unique<WeightedAverageSummary>(*this);
    }

    void addValue(const DSSummaryInfo&, const void* value, double weight) override {
        weights_ += weight;
        weightedValues_ += weight * *static_cast<const double*>(value);
    }
    void merge(const DSSummaryInfo&, const DSSummary& other) override {
        const auto& more = static_cast<const WeightedAverageSummary&>(other);
        weights_ += more.weights_;
        weightedValues_ += more.weightedValues_;
    }
    const void* getResult(const DSSummaryInfo&, double& scratch) const override {
        if (weights_ == 0) return nullptr;
        scratch = weightedValues_ / weights_;
        return &scratch;
    }

private:
    double weights_ = 0;
    double weightedValues_ = 0;
};

class ExtremeSummary final : public DSSummary {
public:
    std::unique_ptr<DSSummary> clone() const override { return std::make_unique<ExtremeSummary>(*this); }

    void addValue(const DSSummaryInfo& info, const void* value, double) override {
        const ValueType type = plainType(info.resultType());
        if (value_.get()) {
            const int order = compareFieldValues(value, value_.get(), type, info.textOrder());
            if (info.operation() == QVSummaryType::maximum ? order < 0 : order > 0) return;
            if (order == 0 && !(isStringOrMemoValueType(type) &&
                                standsForEqual(textOfValue(value), textOfValue(value_.get()))))
                return;
        }
        value_.assign(type, value);
    }
    void merge(const DSSummaryInfo& info, const DSSummary& other) override {
        addValue(info, static_cast<const ExtremeSummary&>(other).value_.get(), 0);
    }
    const void* getResult(const DSSummaryInfo&, double&) const override { return value_.get(); }

private:
    KeptValue value_;
};

}  // namespace

std::unique_ptr<DSSummary> makeStatisticsSummary(const DSSummaryInfo& info) {
    if (info.operation() == QVSummaryType::weightedAverage) return std::make_unique<WeightedAverageSummary>();
    return std::make_unique<MomentsSummary>();
}

std::unique_ptr<DSSummary> makeExtremeSummary() {
    return std::make_unique<ExtremeSummary>();
}

}  // namespace varnock
