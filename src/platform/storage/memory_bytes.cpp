// The bytes of a compound file in memory.
#include <algorithm>

#include "platform/com/interface_object.h"
#include "platform/storage/storage.h"

namespace varnock {

namespace {

// Keeps the whole file in one vector, whose size is the file's size. WriteAt grows it through
// SetSize, so both report a lack of memory in the same way.
class MemoryBytes final : public InterfaceObject<ILockBytes> {
public:
    explicit MemoryBytes(std::vector<BYTE> content) : content_(std::move(content)) {}

    HRESULT ReadAt(std::uint64_t offset, void* buffer, ULONG count, ULONG* done) override {
        // An offset past the end gives 0 instead of wrapping around. With 10 bytes of content,
        // reading 5 at offset 8 gives 2 bytes and still S_OK, as in DiskBytes.
        const std::uint64_t there = offset < content_.size() ? content_.size() - offset : 0;
        const auto part = static_cast<ULONG>(std::min<std::uint64_t>(count, there));
        if (part > 0) std::memcpy(buffer, content_.data() + offset, part);
        if (done) *done = part;
        return S_OK;
    }

    HRESULT WriteAt(std::uint64_t offset, const void* buffer, ULONG count, ULONG* done) override {
        // Stays 0 if growing fails, because then nothing is written.
        if (done) *done = 0;
        if (count == 0) return S_OK;
        if (offset + count > content_.size()) {
            // The resize also fills any gap between the old end and `offset` with zeros.
            if (const HRESULT result = SetSize(offset + count); failed(result)) return result;
        }
        std::memcpy(content_.data() + offset, buffer, count);
        if (done) *done = count;
        return S_OK;
    }

    HRESULT Flush() override { return S_OK; }

    HRESULT SetSize(std::uint64_t size) override {
        try {
            content_.resize(size);
            return S_OK;
        } catch (const std::exception&) {
            // Covers both a size beyond the vector's limit and a failed allocation; the content
            // stays unchanged.
            return STG_E_INSUFFICIENTMEMORY;
        }
    }

    HRESULT GetSize(std::uint64_t* size) override {
        *size = content_.size();
        return S_OK;
    }

private:
    std::vector<BYTE> content_;
};

}  // namespace

CountedPtr<ILockBytes> createMemoryLockBytes(std::vector<BYTE> content) {
    return new MemoryBytes(std::move(content));
}

}  // namespace varnock
