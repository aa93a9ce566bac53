// The summaries that need a list of the values.
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "platform/base/decimal_sum.h"
#include "rows/values/field_values.h"
#include "totals/summaries/counted_values.h"
#include "totals/summaries/kept_value.h"
#include "totals/summaries/summary.h"

namespace varnock {

namespace {

// --- Keys

// Converts values with a fixed length to integers in the same order.
struct FixedOrder {
    using Key = std::int64_t;
    using View = Key;

    explicit FixedOrder(const DSSummaryInfo& info) : type(plainType(info.valueType())) {}

    static int compare(Key first, Key second) noexcept { return (first > second) - (first < second); }
    static void unite(Key, Key) noexcept {}
    static bool isSame(Key first, Key second) noexcept { return first == second; }

    Key viewOf(const void* value) const noexcept {
        switch (type) {
            case ValueType::boolean:
                return read<std::int16_t>(value);
            case ValueType::date:
            case ValueType::time:
                return read<LONG>(value);
            case ValueType::dateTime: {
                const auto [day, seconds] = read<std::array<LONG, 2>>(value);
                return day * dayStep + (static_cast<DWORD>(seconds) ^ signOfSeconds);
            }
            default:
                return rankOfNumber(read<double>(value));
        }
    }

    const void* valueOf(Key key, double& scratch) const noexcept {
        switch (type) {
            case ValueType::boolean:
                return write(static_cast<std::int16_t>(key), scratch);
            case ValueType::date:
            case ValueType::time:
                return write(static_cast<LONG>(key), scratch);
            case ValueType::dateTime:
                return write(
                    std::array{static_cast<DWORD>(key >> 32), static_cast<DWORD>(key) ^ signOfSeconds},
                    scratch);
            default:
                if (key == notANumber) return write(std::numeric_limits<double>::quiet_NaN(), scratch);
                return write(key < 0 ? -std::bit_cast<double>(-key) : std::bit_cast<double>(key), scratch);
        }
    }

    ValueType type;

private:
    static constexpr Key notANumber = std::numeric_limits<Key>::min();
    static constexpr Key dayStep = Key{1} << 32;
    static constexpr DWORD signOfSeconds = 0x80000000;

    template <class T>
    static T read(const void* value) noexcept {
        T read;
        std::memcpy(&read, value, sizeof read);
        return read;
    }
    template <class T>
    static const void* write(const T& value, double& scratch) noexcept {
        return std::memcpy(&scratch, &value, sizeof value);
    }
};

struct TextValueOrder {
    using Key = CString;
    using View = TextView;

    explicit TextValueOrder(const DSSummaryInfo& info)
        : texts(info.textOrder()), isRunning(info.isRunningTotal()) {}

    int compare(TextView first, TextView second) const { return texts.compare(first, second); }
    // Replaces `kept` if `other`, an equal text, is the one to show for both. Running totals keep the first
    // text, because they always get the values in the same order, and may remove them again.
    void unite(CString& kept, TextView other) const {
        if (!isRunning && standsForEqual(other, kept)) kept = other;
    }
    static bool isSame(TextView first, TextView second) noexcept { return first == second; }
    static TextView viewOf(const void* value) noexcept { return textOfValue(value); }
    static const void* valueOf(const CString& key, double&) noexcept { return key.c_str(); }

    TextOrder texts;
    bool isRunning;
};

// --- Results

// Returns the value at the percentile's position in the sorted list. If the position is between two values,
// returns their average.
template <class Order>
const void* percentileOf(const CountedValues<Order>& values, WORD percent, double& scratch) {
    const std::uint64_t count = values.totalCount();
    const std::uint64_t hundredths = std::clamp<std::uint64_t>(percent * (count + 1), 100, count * 100);
    const auto numberAt = [&](std::uint64_t position) {
        const void* value = values.order().valueOf(values.atRank(static_cast<DWORD>(position - 1)), scratch);
        return *static_cast<const double*>(value);
    };
    const double lower = numberAt(hundredths / 100);
    scratch = hundredths % 100 == 0 ? lower : sumOfDecimals(lower, numberAt(hundredths / 100 + 1)) * 0.5;
    return &scratch;
}

template <class Order>
const void* resultOf(const CountedValues<Order>& values, const DSSummaryInfo& info, double& scratch) {
    using enum QVSummaryType;
    if (values.totalCount() == 0 && info.operation() != distinctCount) return nullptr;
    switch (info.operation()) {
        case distinctCount:
            scratch = values.distinctCount() * 100.0;
            return &scratch;
        case median:
        case percentile:
            return percentileOf(values, info.operation() == median ? 50 : info.option(), scratch);
        case mode:
        case nthMostFrequent: {
            const auto* key = values.atFrequencyRank(info.operation() == mode ? 1 : info.option());
            return key ? values.order().valueOf(*key, scratch) : nullptr;
        }
        default: {
            const DWORD index = std::max<DWORD>(info.option(), 1);
            if (index > values.totalCount()) return nullptr;
            const DWORD rank = info.operation() == nthLargest ? values.totalCount() - index : index - 1;
            return values.order().valueOf(values.atRank(rank), scratch);
        }
    }
}

bool needsOnlyOneEnd(const DSSummaryInfo& info) {
    return info.operation() == QVSummaryType::nthLargest || info.operation() == QVSummaryType::nthSmallest;
}

// --- Summaries

template <class Order>
class ValueListSummary final : public DSSummary {
public:
    explicit ValueListSummary(const DSSummaryInfo& info) : values_(Order(info)) {}
    std::unique_ptr<DSSummary> clone() const override { return std::make_unique<ValueListSummary>(*this); }

    void addValue(const DSSummaryInfo& info, const void* value, double) override {
        values_.add(values_.order().viewOf(value));
        trim(info);
    }
    void merge(const DSSummaryInfo& info, const DSSummary& other) override {
        static_cast<const ValueListSummary&>(other).values_.forEach(
            [this](const auto& entry) { values_.add(entry.key, entry.count); });
        trim(info);
    }
    const void* getResult(const DSSummaryInfo& info, double& scratch) const override {
        return resultOf(values_, info, scratch);
    }

private:
    void trim(const DSSummaryInfo& info) {
        if (needsOnlyOneEnd(info)) values_.trim(info.option(), info.operation() == QVSummaryType::nthLargest);
    }

    CountedValues<Order> values_;
};

// A running total that needs all its values. Each page has a copy of the running totals at its start. Until
// the next reset, all copies share one list of values, and each stores only how many of these it has seen.
template <class Order>
class RunningListSummary final : public DSSummary {
public:
    explicit RunningListSummary(const DSSummaryInfo& info) : period_(std::make_shared<Period>(Order(info))) {}
    std::unique_ptr<DSSummary> clone() const override { return std::make_unique<RunningListSummary>(*this); }

    void addValue(const DSSummaryInfo&, const void* value, double) override {
        add(period_->counted.order().viewOf(value));
    }
    void merge(const DSSummaryInfo&, const DSSummary& other) override {
        const RunningListSummary more = static_cast<const RunningListSummary&>(other);
        for (std::size_t i = 0; i < more.seen_; ++i) add(typename Order::Key(more.period_->values[i]));
    }
    const void* getResult(const DSSummaryInfo& info, double& scratch) const override {
        // Other copies also use `counted`, so it may contain more or fewer values than this copy has seen.
        // Usually, the difference is at most one value.
        auto& [values, counted] = *period_;
        while (counted.totalCount() > seen_) counted.remove(values[counted.totalCount() - 1]);
        while (counted.totalCount() < seen_) counted.add(values[counted.totalCount()]);
        return resultOf(counted, info, scratch);
    }

private:
    struct Period {
        explicit Period(Order order) : counted(order) {}
        std::vector<typename Order::Key> values;
        CountedValues<Order> counted;
    };

    void add(typename Order::View value) {
        // Usually, a page is formatted again and adds the values that the shared list already has. If a value
        // differs, makes a new list for this running total.
        if (seen_ < period_->values.size() && !Order::isSame(period_->values[seen_], value)) {
            auto own = std::make_shared<Period>(period_->counted.order());
            own->values.assign(period_->values.begin(),
                               period_->values.begin() + static_cast<std::ptrdiff_t>(seen_));
            period_ = std::move(own);
        }
        if (seen_ == period_->values.size()) period_->values.emplace_back(value);
        ++seen_;
    }

    std::shared_ptr<Period> period_;
    std::size_t seen_ = 0;
};

template <class Order>
std::unique_ptr<DSSummary> makeListSummary(const DSSummaryInfo& info) {
    if (info.isRunningTotal() && !needsOnlyOneEnd(info))
        return std::make_unique<RunningListSummary<Order>>(info);
    return std::make_unique<ValueListSummary<Order>>(info);
}

}  // namespace

std::unique_ptr<DSSummary> makeValueListSummary(const DSSummaryInfo& info) {
    return isStringOrMemoValueType(info.valueType()) ? makeListSummary<TextValueOrder>(info)
                                                     : makeListSummary<FixedOrder>(info);
}

}  // namespace varnock
