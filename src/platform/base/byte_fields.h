// Reads and writes little-endian numbers and bytes that follow one another in memory.
#pragma once

#include <span>
#include <vector>

#include "platform/base/byte_order.h"

namespace varnock {

// Reads fields one after another. After a read beyond the end, `ok` is false and all reads return 0.
class FieldReader {
public:
    explicit FieldReader(std::span<const BYTE> bytes) noexcept : left_(bytes) {}

    bool ok() const noexcept { return ok_; }
    std::span<const BYTE> left() const noexcept { return left_; }
    std::span<const BYTE> bytes(std::size_t count) noexcept {
        if (count > left_.size()) {
            ok_ = false;
            left_ = {};
            return {};
        }
        const std::span<const BYTE> taken = left_.first(count);
        left_ = left_.subspan(count);
        return taken;
    }
    template <class T>
    T value() noexcept {
        const std::span<const BYTE> taken = bytes(sizeof(T));
        return taken.empty() ? T{} : loadLittle<T>(taken.data());
    }

private:
    std::span<const BYTE> left_;
    bool ok_ = true;
};

class FieldWriter {
public:
    void bytes(std::span<const BYTE> added) { written_.insert(written_.end(), added.begin(), added.end()); }
    template <class T>
    void value(T field) {
        written_.resize(written_.size() + sizeof(T));
        storeLittle(&written_[written_.size() - sizeof(T)], field);
    }
    // Writes the size in 32 bits, then the bytes.
    void sized(std::span<const BYTE> added) {
        value(static_cast<DWORD>(added.size()));
        bytes(added);
    }
    const std::vector<BYTE>& written() const noexcept { return written_; }

private:
    std::vector<BYTE> written_;
};

}  // namespace varnock
