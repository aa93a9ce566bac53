// The abstract file through which every subsystem reads and writes. It returns error numbers.
#pragma once

#include <memory>
#include <mutex>

#include "foundation/objects/object_root.h"
#include "platform/files/file.h"

namespace varnock {

inline constexpr std::uint32_t unknownPosition = 0xFFFFFFFF;

class CZFileBase : public CZObject {
public:
    using Origin = CFile::Origin;

    // Sets `done` to the number of bytes read. Returns endOfFile if no bytes are left, unless `count` is 0.
    virtual ErrorNumber read(void* buffer, std::uint32_t count, std::uint32_t& done) = 0;
    virtual ErrorNumber write(const void* buffer, std::uint32_t count) = 0;
    virtual ErrorNumber close() = 0;
    virtual void abort() = 0;
    virtual ErrorNumber seek(std::int64_t offset, Origin origin, std::uint32_t& position) = 0;
    virtual ErrorNumber seekToBegin() = 0;
    virtual ErrorNumber seekToEnd(std::uint32_t& position) = 0;
    // `getPosition` and `getLength` return unknownPosition if they fail.
    virtual std::uint32_t getPosition() const = 0;
    virtual std::uint32_t getLength() const = 0;
    virtual ErrorNumber setLength(std::uint32_t length) = 0;
    // Opens a second, independent file with the same data.
    virtual ErrorNumber duplicate(std::unique_ptr<CZFileBase>& out, DWORD mode);
    virtual bool lock() = 0;
    virtual bool unlock() = 0;
    virtual CFile* getMfcFile();

    // Moves to an offset from the beginning. Unlike `seek`, doesn't return the new position.
    ErrorNumber seekTo(std::uint32_t offset) {
        std::uint32_t position;
        return seek(offset, Origin::begin, position);
    }
};

}  // namespace varnock
