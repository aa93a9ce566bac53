// Data that later versions put beside an archive, so that the archive itself keeps its older layout.
#pragma once

#include <map>

#include "foundation/files/stream_file.h"

namespace varnock {

// The names of the report's objects, which the archive itself has no place for.
inline constexpr WORD objectNamesArchive = 0x0101;

// The document that a report's archive belongs to.
class SideStreams {
public:
    // Whether the file being read has the side archive with this number.
    virtual bool acceptsSchema(WORD sideArchive) const = 0;
    virtual std::unique_ptr<CZOleStreamFile> openBinaryData(DWORD number, DWORD mode, TextView prefix = {},
                                                            IStorage* storage = nullptr) = 0;

protected:
    ~SideStreams() = default;
};

// One side archive with the stream that it lies in.
class CZSlipStream : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZSlipStream)

    CZSlipStream(std::unique_ptr<CZOleStreamFile> stream, CArchive::Mode mode);
    CArchive& archive() noexcept { return archive_; }

private:
    std::unique_ptr<CZOleStreamFile> stream_;
    CArchive archive_;
};

class CZObjectArchive : public CArchive {
public:
    // The stream outlives the archive. Without side streams there are no side archives.
    CZObjectArchive(CZFileBase& stream, Mode mode, SideStreams* sideStreams = nullptr,
                    std::uint32_t bufferSize = 4096);

    // The same archive each time until this one is closed; none when the file has none or it can't be opened.
    CArchive* sideArchive(WORD id);
    std::vector<std::unique_ptr<CObject>> takeOrphans() override;
    void deleteMappedObjects() { sideArchives_.clear(); }
    // Closes the side archives first. Throws what goes wrong with any of them.
    void close();

private:
    std::unique_ptr<CZSlipStream> openSideArchive(WORD id);

    SideStreams* sideStreams_;
    std::map<WORD, std::unique_ptr<CZSlipStream>> sideArchives_;
};

// For classes that are handed any archive; only a CZObjectArchive has others beside it.
CArchive* sideArchive(CArchive& archive, WORD id);

}  // namespace varnock
