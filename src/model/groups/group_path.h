// Identifies one instance of a group by its number on each level, beginning with the outermost group.
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "platform/base/types.h"

namespace varnock {

class GroupPath {
public:
    static constexpr WORD deepest = 25;

    GroupPath() = default;
    // Ignores levels beyond the deepest.
    explicit GroupPath(std::span<const LONG> numbers)
        : count_(static_cast<WORD>(std::min<std::size_t>(numbers.size(), deepest))) {
        std::copy_n(numbers.begin(), count_, numbers_.begin());
    }

    WORD count() const noexcept { return count_; }
    LONG operator[](WORD level) const noexcept { return numbers_[level]; }
    std::span<const LONG> numbers() const noexcept { return {numbers_.data(), count_}; }
    // Returns the path of the surrounding group; empty for the outermost groups.
    GroupPath outer() const { return GroupPath(numbers().first(std::max<WORD>(count_, 1) - 1u)); }

    // Reads or writes the count, a 0 that stands for the whole report, and the numbers, in a record or an
    // archive.
    template <class Fields>
    void fields(Fields& record) {
        WORD count = count_;
        LONG wholeReport = 0, tooDeep = 0;
        record.int16(count);
        record.int32(wholeReport);
        for (WORD level = 0; level < count; ++level)
            record.int32(level < deepest ? numbers_[level] : tooDeep);
        count_ = std::min(count, deepest);
    }

    friend bool operator==(const GroupPath& a, const GroupPath& b) noexcept {
        return std::ranges::equal(a.numbers(), b.numbers());
    }

private:
    WORD count_ = 0;
    std::array<LONG, deepest> numbers_{};
};

}  // namespace varnock
