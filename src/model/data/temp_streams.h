// Scratch streams that live as long as a report document.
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
        file = 0,   // a temporary file of its own, which nobody else sees
        stream = 1  // in one compound file with all others
    };

    TempStreamFactory() = default;
    ~TempStreamFactory() override;

    // Valid until it is released or the factory ends; none after a failure.
    CZFileBase* createStream(Kind kind, bool buffered);
    // Deletes temporary files always, streams only with `destroy`. False when the factory doesn't have the
    // stream, or can't delete it; it forgets the stream all the same.
    bool releaseStream(const CZFileBase* stream, bool destroy);

private:
    struct Entry {
        std::unique_ptr<CZFileBase> file;
        std::unique_ptr<CZFileBuffer> buffer;  // through which callers use `file`
        Kind kind = Kind::file;
        CString name;  // of the stream
    };

    static bool openFile(Entry& entry);
    bool openStream(Entry& entry);

    CountedPtr<IStorage> storage_;
    DWORD streamCount_ = 0;
    std::unordered_map<const CZFileBase*, Entry> streams_;
};

}  // namespace varnock
