#include "foundation/archives/side_archives.h"

#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

constexpr TextView sidePrefix = u" KT";

CFile& classLibraryFile(CZFileBase& stream) {
    if (CFile* file = stream.getMfcFile()) return *file;
    throw CFileException(CFileException::Cause::invalidFile);
}

}  // namespace

VARNOCK_CLASS_RECORD(CZSlipStream, CZObject)

CZSlipStream::CZSlipStream(std::unique_ptr<CZOleStreamFile> stream, CArchive::Mode mode)
    : stream_(std::move(stream)), archive_(classLibraryFile(*stream_), mode) {}

CZObjectArchive::CZObjectArchive(CZFileBase& stream, Mode mode, SideStreams* sideStreams,
                                 std::uint32_t bufferSize)
    : CArchive(classLibraryFile(stream), mode, bufferSize), sideStreams_(sideStreams) {}

CArchive* CZObjectArchive::sideArchive(WORD id) {
    const auto known = sideArchives_.find(id);
    if (known != sideArchives_.end()) return &known->second->archive();
    CArchive* archive = nullptr;
    guarded([&] {
        std::unique_ptr<CZSlipStream> opened = openSideArchive(id);
        if (!opened) return;
        archive = &opened->archive();
        archive->m_pDocument = m_pDocument;
        sideArchives_.emplace(id, std::move(opened));
    }).ignore();
    return archive;
}

std::unique_ptr<CZSlipStream> CZObjectArchive::openSideArchive(WORD id) {
    constexpr DWORD readMode = CFile::modeRead | CFile::shareExclusive;
    constexpr DWORD writeMode = CFile::modeCreate | CFile::modeReadWrite | CFile::shareExclusive;
    const auto* own = objectCast<COleStreamFile>(&file());
    CString name;
    if (!sideStreams_ || (isLoading() && !sideStreams_->acceptsSchema(id))) return {};
    if (!own || !getStreamName(own->stream(), name)) return {};
    auto stream = sideStreams_->openBinaryData(id, isLoading() ? readMode : writeMode, name + sidePrefix);
    if (!stream) return {};
    return std::make_unique<CZSlipStream>(std::move(stream), isLoading() ? Mode::load : Mode::store);
}

std::vector<std::unique_ptr<CObject>> CZObjectArchive::takeOrphans() {
    auto orphans = CArchive::takeOrphans();
    for (auto& [id, side] : sideArchives_) {
        std::ranges::move(side->archive().takeOrphans(), std::back_inserter(orphans));
    }
    return orphans;
}

void CZObjectArchive::close() {
    for (auto& [id, side] : sideArchives_) side->archive().close();
    deleteMappedObjects();
    CArchive::close();
}

CArchive* sideArchive(CArchive& archive, WORD id) {
    auto* own = dynamic_cast<CZObjectArchive*>(&archive);
    return own ? own->sideArchive(id) : nullptr;
}

}  // namespace varnock
