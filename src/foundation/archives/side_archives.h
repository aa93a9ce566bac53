// Side archives: separate streams for data that later versions added, so that the main archive keeps its
// older layout.
#pragma once

#include <map>

#include "foundation/files/stream_file.h"

namespace varnock {

// The number of the side archive for the names of objects, for which the main archive has no room.
inline constexpr WORD objectNamesArchive = 0x0101;

// The interface through which an archive opens the streams of its side archives. CZDoc implements it.
class SideStreams {
public:
    // Whether the file being read may have the side archive with this number.
    virtual bool acceptsSchema(WORD sideArchive) const = 0;
    virtual std::unique_ptr<CZOleStreamFile> openBinaryData(DWORD number, DWORD mode, TextView prefix = {},
                                                            IStorage* storage = nullptr) = 0;

protected:
    ~SideStreams() = default;
};

// A side archive and its stream.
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
    // `stream` has the main archive and must outlive this object. `sideStreams` opens the side archives,
    // which have the data that later versions added; if it is null, there are none.
    CZObjectArchive(CZFileBase& stream, Mode mode, SideStreams* sideStreams = nullptr,
                    std::uint32_t bufferSize = 4096);

    // Returns the side archive with this number, which stays open until this archive is closed. Null if the
    // file has none or it can't be opened.
    CArchive* sideArchive(WORD id);
    std::vector<std::unique_ptr<CObject>> takeOrphans() override;
    void deleteMappedObjects() { sideArchives_.clear(); }
    // Closes the side archives first. Throws if closing any of them fails.
    void close();

private:
    std::unique_ptr<CZSlipStream> openSideArchive(WORD id);

    SideStreams* sideStreams_;
    std::map<WORD, std::unique_ptr<CZSlipStream>> sideArchives_;
};

// Returns the archive's side archive with this number. Null if it has none or isn't a CZObjectArchive.
CArchive* sideArchive(CArchive& archive, WORD id);

}  // namespace varnock
