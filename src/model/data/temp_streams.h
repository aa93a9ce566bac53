// Temporary streams that exist for as long as a report document.
#pragma once

#include <memory>
#include <unordered_map>

#include "foundation/buffers/file_buffer.h"
#include "foundation/files/file_base.h"
#include "platform/storage/storage.h"

namespace varnock {

class TempStreamFactory : public CZObject {
public:
    enum class Kind : WORD {
        file = 0,   // a separate temporary file, which nobody else sees
        stream = 1  // a stream in one compound file, which all such streams share
    };

    TempStreamFactory() = default;
    ~TempStreamFactory() override;

    // Creates a stream, which is valid until it is released or the factory is deleted. Returns null after a
    // failure.
    CZFileBase* createStream(Kind kind, bool buffered);
    // Releases the stream. Always deletes temporary files, but streams in the compound file only with
    // `destroy`. Returns false if the factory doesn't have the stream or can't delete it; the stream is
    // released even then.
    bool releaseStream(const CZFileBase* stream, bool destroy);

private:
    struct Entry {
        std::unique_ptr<CZFileBase> file;
        std::unique_ptr<CZFileBuffer> buffer;  // through which callers use `file`
        Kind kind = Kind::file;
        CString name;  // of the stream in the compound file
    };

    static bool openFile(Entry& entry);
    bool openStream(Entry& entry);

    CountedPtr<IStorage> storage_;
    DWORD streamCount_ = 0;
    std::unordered_map<const CZFileBase*, Entry> streams_;
};

}  // namespace varnock
