// The summaries that need several numbers, or a single value that isn't a number.
#include <algorithm>
#include <cmath>

#include "platform/base/moments.h"
#include "totals/summaries/kept_value.h"
#include "totals/summaries/summary.h"

namespace varnock {

namespace {

class MomentsSummary final : public DSSummary {
public:
    std::unique_ptr<DSSummary> clone() const override { return std::make_unique<MomentsSummary>(*this); }

    void addValue(const DSSummaryInfo&, const void* value, double secondValue) override {
        sum_.add(*static_cast<const double*>(value), secondValue);
    }
    void merge(const DSSummaryInfo&, const DSSummary& other) override {
        sum_.add(static_cast<const MomentsSummary&>(other).sum_);
    }

    // Corrects the factor 100 of engine numbers: a product of two numbers has it twice, and a quotient
    // doesn't have it.
    const void* getResult(const DSSummaryInfo& info, double& scratch) const override {
        using enum QVSummaryType;
        const QVSummaryType operation = info.operation();
        const Moments all = sum_.result();
        if (operation == covariance) {
            scratch = all.products / all.count / 100;
        } else if (operation == correlation) {
            const double spread = std::sqrt(all.squaresX) * std::sqrt(all.squaresY);
            if (spread == 0) return nullptr;
            scratch = std::clamp(all.products / spread, -1.0, 1.0) * 100;
        } else {
            const bool ofSample = operation == sampleVariance || operation == sampleStandardDeviation;
            const double divisor = all.count - (ofSample ? 1 : 0);
            const double variance = divisor > 0 ? all.squaresX / divisor : 0;
            const bool isVariance = operation == sampleVariance || operation == populationVariance;
            scratch = isVariance ? variance / 100 : std::sqrt(variance);
        }
        return &scratch;
    }

private:
    MomentsSum sum_;
};

class WeightedAverageSummary final : public DSSummary {
public:
    std::unique_ptr<DSSummary> clone() const override {
        return std::make_unique<WeightedAverageSummary>(*this);
    }

    void addValue(const DSSummaryInfo&, const void* value, double weight) override {
        sum_.add(*static_cast<const double*>(value), weight);
    }
    void merge(const DSSummaryInfo&, const DSSummary& other) override {
        sum_.add(static_cast<const WeightedAverageSummary&>(other).sum_);
    }
    const void* getResult(const DSSummaryInfo&, double& scratch) const override {
        const std::optional<double> average = sum_.average();
        if (!average) return nullptr;
        scratch = *average;
        return &scratch;
    }

private:
    WeightedSum sum_;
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
