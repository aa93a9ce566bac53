#include "records/stored/side_stream.h"

#include "foundation/errors/error_chain.h"
#include "model/document/report_document.h"
#include "rows/context/report_context.h"
#include "rows/context/stream_caches.h"

namespace varnock {

void SideStream::attach(const Place& place) {
    if (place.number != 0)
        context_.getSubStorageCache().addUse(place.number, name_, context_.getDocument()->homeStorage());
    discard();
    place_ = place;
}

void SideStream::discard() {
    adoption_.cancel();
    if (!isStored()) return;
    const RDReportDocument& document = *context_.getDocument();
    // Keeps the stream while a save writes another file, because the old file must stay as it is.
    const bool destroy = document.homeStorage() == document.rootStorage();
    context_.getSubStorageCache()
        .closeStorage(place_.number, name_, document.homeStorage(), destroy)
        .ignore();
    place_ = {};
}

ErrorNumber SideStream::openForReading(CZFileBase*& file) const {
    file = !isStored()
               ? nullptr
               : context_.getSubStorageCache().openStorage(place_.number, name_, SubStorageCache::Mode::open,
                                                           context_.getDocument()->homeStorage());
    if (!file) return setError(errors::fileNotFound);
    DWORD end = 0;
    if (ErrorNumber error = file->seekToEnd(end)) return error;
    if (std::uint64_t{place_.offset} + place_.length > end) return setError(errors::invalidRecord);
    return file->seekTo(place_.offset);
}

ErrorNumber SideStream::replace(const Write& write, Place& written) {
    discard();
    RDReportDocument& document = *context_.getDocument();
    SubStorageCache& streams = context_.getSubStorageCache();
    written.number = streams.assignStorageNumber(0, name_, document.rootStorage());
    CZFileBase* file =
        streams.openStorage(written.number, name_, SubStorageCache::Mode::create, document.rootStorage());
    if (!file) return setError(errors::fileFailed);
    if (ErrorNumber error = file->seekToEnd(written.offset)) return error;
    if (ErrorNumber error = write(*file, written)) return error;
    // Uses the new part once the save has succeeded, until the next save discards and replaces it.
    adoption_.expect(document, [this, written] { attach(written); });
    return errors::none;
}

}  // namespace varnock
