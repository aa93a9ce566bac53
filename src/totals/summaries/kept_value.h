// A copy of a value that is replaced often.
#pragma once

#include <cstring>
#include <memory>
#include <string_view>

#include "rows/values/field_values.h"

namespace varnock {

// Whether `text` is the one to show for two texts that count as equal, such as "Anna" and "anna". The order
// of the records doesn't matter.
constexpr bool standsForEqual(TextView text, TextView equal) noexcept {
    return text < equal;
}

// A copy of a value. Stores short values in the object itself, and reuses the memory of long ones.
class KeptValue {
public:
    KeptValue() = default;
    KeptValue(ValueType type, const void* value) { assign(type, value); }
    KeptValue(const KeptValue& other) { assign(other.bytes()); }
    KeptValue(KeptValue&&) noexcept = default;
    KeptValue& operator=(KeptValue&&) noexcept = default;

    // Returns an empty view for null.
    static std::string_view bytesOf(ValueType type, const void* value) noexcept {
        return value ? std::string_view(static_cast<const char*>(value), sizeOfValue(type, value))
                     : std::string_view();
    }

    void assign(ValueType type, const void* value) { assign(bytesOf(type, value)); }
    void assign(std::string_view bytes) {
        if (bytes.size() > (long_ ? capacity_ : sizeof short_)) {
            long_ = std::make_unique_for_overwrite<char[]>(bytes.size());
            capacity_ = static_cast<DWORD>(bytes.size());
        }
        size_ = static_cast<DWORD>(bytes.size());
        if (size_ != 0) std::memcpy(long_ ? long_.get() : short_, bytes.data(), size_);
    }

    // Returns a null pointer for null.
    const void* get() const noexcept { return size_ != 0 ? data() : nullptr; }
    std::string_view bytes() const noexcept { return {data(), size_}; }

private:
    const char* data() const noexcept { return long_ ? long_.get() : short_; }

    alignas(double) char short_[32] = {};
    std::unique_ptr<char[]> long_;
    DWORD size_ = 0;
    DWORD capacity_ = 0;
};

}  // namespace varnock
