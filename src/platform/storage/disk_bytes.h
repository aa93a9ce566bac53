// The bytes of a disk file, with system errors turned into storage results.
#pragma once

#include "platform/com/interface_object.h"
#include "platform/storage/storage.h"

namespace varnock {

// Converts an errno value to a result of compound files.
HRESULT storageResultFromErrno(int error) noexcept;

class DiskBytes final : public InterfaceObject<ILockBytes> {
public:
    // Takes ownership of the descriptor.
    explicit DiskBytes(int descriptor) noexcept : descriptor_(descriptor) {}
    ~DiskBytes() override;

    int descriptor() const noexcept { return descriptor_; }

    HRESULT ReadAt(std::uint64_t offset, void* buffer, ULONG count, ULONG* done) override;
    HRESULT WriteAt(std::uint64_t offset, const void* buffer, ULONG count, ULONG* done) override;
    HRESULT Flush() override;
    HRESULT SetSize(std::uint64_t size) override;
    HRESULT GetSize(std::uint64_t* size) override;

private:
    int descriptor_;
};

// Transfer all of the bytes, or fail.
HRESULT readExactly(ILockBytes& file, std::uint64_t offset, void* buffer, std::uint64_t count);
HRESULT writeExactly(ILockBytes& file, std::uint64_t offset, const void* buffer, std::uint64_t count);
// Copies bytes. Between disk files, the operating system does this, and may let the files share blocks.
HRESULT copyBytes(ILockBytes& from, std::uint64_t fromOffset, ILockBytes& to, std::uint64_t toOffset,
                  std::uint64_t count);

}  // namespace varnock
