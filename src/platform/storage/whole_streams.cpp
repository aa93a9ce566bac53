/*
 * Transfers a stream in a single call, opening it exclusively and releasing it on return, so that
 * the caller holds no open element.
 */
#include "platform/storage/whole_streams.h"

#include "platform/objects/exceptions.h"
#include "platform/storage/read_failures.h"

namespace varnock {

std::vector<BYTE> readElement(IStorage& storage, TextView name) {
    const auto succeeds = [](HRESULT result) {
        // Other failures end in an empty vector, which the caller can't tell from an empty stream.
        if (isFailureOfMachine(result)) throw COleException(result);
        return succeeded(result);
    };
    CountedPtr<IStream> stream;
    ElementInfo info;
    if (!succeeds(storage.OpenStream(name, stgm::read | stgm::shareExclusive, stream.out()))) return {};
    // The limit keeps the size within a ULONG, so the cast for `Read` loses nothing.
    if (!succeeds(stream->Stat(&info)) || info.size > 0x7FFFFFFF) return {};
    std::vector<BYTE> bytes(static_cast<std::size_t>(info.size));
    ULONG done = 0;
    if (!succeeds(stream->Read(bytes.data(), static_cast<ULONG>(bytes.size()), &done))) return {};
    bytes.resize(done);
    return bytes;
}

HRESULT writeElement(IStorage& storage, TextView name, std::span<const BYTE> bytes) {
    CountedPtr<IStream> stream;
    const DWORD mode = stgm::create | stgm::readWrite | stgm::shareExclusive;
    if (const HRESULT result = storage.CreateStream(name, mode, stream.out()); failed(result)) return result;
    ULONG done = 0;
    const HRESULT result = stream->Write(bytes.data(), static_cast<ULONG>(bytes.size()), &done);
    if (failed(result)) return result;
    // A short write is reported as a full medium and isn't committed.
    return done == bytes.size() ? stream->Commit(commitDefault) : STG_E_MEDIUMFULL;
}

}  // namespace varnock
