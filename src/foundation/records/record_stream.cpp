#include "foundation/records/record_stream.h"

#include "foundation/errors/error_chain.h"

namespace varnock {

TslvStream::TslvStream(std::unique_ptr<CZFileBase> file, WORD formatVersion, WORD creatorFlags)
    : file_(std::move(file)),
      fileBuffer_(file_.get()),
      formatVersion_(formatVersion),
      creatorFlags_(creatorFlags) {}

TslvStream::~TslvStream() = default;

ErrorNumber TslvStream::attachFile(std::unique_ptr<CZFileBase> file) {
    const ErrorNumber error = fileBuffer_.setFile(file.get());
    file_ = std::move(file);
    return error;
}

ErrorNumber TslvStream::detachFile(std::unique_ptr<CZFileBase>& file) {
    const ErrorNumber error = fileBuffer_.setFile(nullptr);
    file = std::move(file_);
    return error;
}

ErrorNumber TslvStream::flush() {
    return fileBuffer_.flush();
}

ErrorNumber TslvStream::rewind() {
    return output_->seekToBegin();
}

ErrorNumber TslvStream::seek(std::int64_t offset, CZFileBase::Origin origin, DWORD& position) {
    return output_->seek(offset, origin, position);
}

}  // namespace varnock
