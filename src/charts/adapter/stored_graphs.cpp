// Stores the graphs of a report's charts in separate streams of its file.
#include "charts/adapter/chart_interface.h"
#include "foundation/buffers/imploder.h"
#include "foundation/buffers/section_file.h"
#include "foundation/document/document.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/memory_files.h"
#include "foundation/files/stream_file.h"

namespace varnock {

namespace {

constexpr TextView graphStreamPrefix = u"CHART";
constexpr std::uint32_t maxStoredGraphSize = 0x1000000;

// Restores the current error at the end, because a graph that is missing or can't be read isn't an error for
// hosts.
class ErrorsForgotten {
public:
    ~ErrorsForgotten() { setCurrentError(before_).ignore(); }

private:
    CZErrorInfoPtr before_ = getCurrentError();
};

// Returns the cipher of the report's records, with the graph's number mixed into its initialisation vector:
// the same key must never be used twice with the same vector. Returns none if the file isn't encrypted.
std::optional<SectionCipher> cipherOfGraph(const CZDoc& document, WORD headerVersion,
                                           const TslvStream& records, DWORD number) {
    if (headerVersion == 0 || !document.sectionKey()) return std::nullopt;
    SectionCipher cipher{*document.sectionKey(), records.getHeaderBytes()};
    for (std::size_t i = 0; i < sizeof number; ++i)
        cipher.initialVector[i] ^= static_cast<BYTE>(number >> 8 * i);
    return cipher;
}

// Returns the contents of a file, or nothing if it is damaged or too large.
std::string graphBytesOf(CZFileBase& file) {
    std::string bytes;
    while (bytes.size() <= maxStoredGraphSize) {
        char piece[4096];
        std::uint32_t done = 0;
        const ErrorNumber error = file.read(piece, sizeof piece, done);
        if (error && error != errors::endOfFile) break;
        if (done == 0) return bytes;
        bytes.append(piece, done);
    }
    return {};
}

}  // namespace

bool DSChartInterface::readStoredGraph(CZDoc& document, DWORD number, const TslvStream* records) {
    const ErrorsForgotten quiet;
    clearCurrentError();
    const auto stream = document.openBinaryData(number, stgm::read | stgm::shareExclusive, graphStreamPrefix);
    std::string bytes;
    if (stream && records) {
        const auto cipher = cipherOfGraph(document, document.fileFormat().headerVersion, *records, number);
        CZZFileBufferCompressor section(*stream, 0, cipher ? &*cipher : nullptr);
        bytes = graphBytesOf(section);
    } else if (stream) {
        LengthLimited<CZMemoryFile> exploded(maxStoredGraphSize);
        if (CZImploder(stream.get(), &exploded).explode() && !exploded.seekToBegin())
            bytes = graphBytesOf(exploded);
    }
    if (bytes.empty() || loadGraphFromMemory(bytes)) {
        // Throws errors such as too little memory. Otherwise the graph would be lost when the report is saved
        // again.
        if (currentFailureOfMachine()) throwCurrentError();
        return false;
    }
    graph_->set(chart::attribute::keptOption1, 0);
    graph_->set(chart::attribute::keptOption259, 0);
    return true;
}

bool DSChartInterface::writeStoredGraph(CZDoc& document, DWORD number, const TslvStream& records) const {
    const ErrorsForgotten quiet;
    // Saves the graph without its values. They come from the last group that was drawn, and a report that is
    // saved without data must not reveal them.
    std::string bytes;
    if (saveGraphToMemory(bytes, false)) return false;
    clearCurrentError();
    const auto stream =
        document.openBinaryData(number, stgm::create | stgm::write | stgm::shareExclusive, graphStreamPrefix);
    if (!stream) {
        // Throws the error, if there is one. Otherwise, the document has no file in which to save the graph.
        throwCurrentError();
        return false;
    }
    CZMemoryFile plain;
    plain.attach({bytes.begin(), bytes.end()}, 0);
    const auto cipher = cipherOfGraph(document, document.writtenHeaderVersion(), records, number);
    std::uint32_t length = 0;
    orThrow(CZZFileBufferCompressor::compress(plain, *stream, cipher ? &*cipher : nullptr, length));
    orThrow(stream->close());
    return true;
}

void DSChartInterface::destroyStoredGraph(CZDoc& document, DWORD number) {
    document.destroyBinaryData(number, graphStreamPrefix);
}

}  // namespace varnock
