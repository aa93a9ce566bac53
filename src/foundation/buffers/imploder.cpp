#include "foundation/buffers/imploder.h"

#include "foundation/buffers/compression_module.h"
#include "foundation/buffers/growing_writer.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

constexpr std::uint32_t bufferSize = 65280;

// The state for the callbacks of the compression module.
template <class Writer>
struct Transfer {
    CZFileBuffer source;
    Writer& writer;
    ProgressReporter progress;
    std::uint32_t total;
    std::uint32_t processed = 0;
    ErrorNumber error{};  // kept here, because the module takes a failed read for the end of the data

    static unsigned read(char* buffer, unsigned* size, void* parameter) {
        auto& transfer = *static_cast<Transfer*>(parameter);
        std::uint32_t done = 0;
        // Catches the source file's exceptions, because they can't pass through the compression module, which
        // calls this function.
        if (!transfer.error) {
            transfer.error = guarded([&] { return transfer.source.read(buffer, *size, done); });
        }
        if (transfer.error) return 0;
        transfer.processed += done;
        transfer.progress.report(transfer.processed, transfer.total);
        return done;
    }
    // Whether the compression module and both files succeeded. `finished` is the error of writing the last
    // buffered bytes.
    bool end(unsigned result, ErrorNumber finished) {
        if (!error) error = finished;
        if (error) ensureCurrentError(error);
        return result == compressionDone && !error;
    }
    static unsigned write(char* buffer, unsigned* size, void* parameter) {
        auto& transfer = *static_cast<Transfer*>(parameter);
        const ErrorNumber failed = guarded([&] { return transfer.writer.write(buffer, *size); });
        if (failed) transfer.error = failed;
        return failed ? 0 : *size;
    }
};

}  // namespace

bool CZImploder::prepare(CZFileBase* newSource, CZFileBase* newDestination) {
    clearCurrentError();
    if (newSource) source_ = newSource;
    if (newDestination) destination_ = newDestination;
    return source_ && destination_ && loadCompressionLibrary();
}

bool CZImploder::implode(CZFileBase* newSource, CZFileBase* newDestination) {
    if (!prepare(newSource, newDestination)) return false;
    CZFileBuffer output(destination_, bufferSize);
    Transfer<CZFileBuffer> transfer{
        CZFileBuffer(source_, bufferSize), output, {sink_.get(), scale_}, source_->getLength()};
    const auto work = std::make_unique<char[]>(implodeWorkSize);
    const unsigned result = callImplode(transfer.read, transfer.write, work.get(), &transfer,
                                        &binaryCompression, &maxDictionarySize);
    return transfer.end(result, output.flush());
}

bool CZImploder::explode(CZFileBase* newSource, CZFileBase* newDestination, bool grow,
                         std::uint32_t initialReserve) {
    if (!prepare(newSource, newDestination)) return false;
    CZGrowingFileWriter output(*destination_, 65536,
                               {.initialReserve = initialReserve, .step = grow ? 131072u : 0});
    Transfer<CZGrowingFileWriter> transfer{
        CZFileBuffer(source_, bufferSize), output, {sink_.get(), scale_}, source_->getLength()};
    const auto work = std::make_unique<char[]>(explodeWorkSize);
    const unsigned result = callExplode(transfer.read, transfer.write, work.get(), &transfer);
    return transfer.end(result, output.finish());
}

}  // namespace varnock
