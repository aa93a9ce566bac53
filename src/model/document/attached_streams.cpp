// Streams that other code attaches to a report. While the report is open, they are temporary copies, so that
// the document's file may change.
#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/data/temp_streams.h"
#include "model/document/report_document.h"

namespace varnock {

namespace {

// Part of a stream's name that marks it as belonging to the saved data: attachedFields() leaves
// such streams out of a report that is saved without data.
constexpr TextView dataMark = u".data";
constexpr DWORD newElement = stgm::create | stgm::readWrite | stgm::shareExclusive;

// Copies everything from the start, wherever the source stands, and leaves the source at its end.
// It works in parts of at most 65,536 bytes: 150,000 bytes take two full parts and one of 18,928.
// A read may deliver less than wanted, so only `done` bytes are written and subtracted.
ErrorNumber copyWhole(CZFileBase& from, CZFileBase& to) {
    std::vector<BYTE> part(0x10000);
    if (ErrorNumber error = from.seekToBegin()) return error;
    for (std::uint32_t left = from.getLength(); left > 0;) {
        std::uint32_t done = 0;
        const auto wanted = std::min(left, static_cast<std::uint32_t>(part.size()));
        if (ErrorNumber error = from.read(part.data(), wanted, done)) return error;
        // Without this, a source that is shorter than its stated length would keep the loop
        // running forever, because `left` would no longer shrink.
        if (done == 0) return setError(errors::endOfFile);
        if (ErrorNumber error = to.write(part.data(), done)) return error;
        left -= done;
    }
    return errors::none;
}

}  // namespace

// The main report and its subreports share one factory, which the root holds and which is made at
// its first use.
TempStreamFactory& RDReportDocument::getTempStreamFactory() {
    std::unique_ptr<TempStreamFactory>& factory = rootReport().tempStreams_;
    if (!factory) factory = std::make_unique<TempStreamFactory>();
    return *factory;
}

void RDReportDocument::addAttachedStream(CZFileBase& stream, const CString& name) {
    // The number 0 means that the stream has none yet; attachedFields() assigns one when the
    // report is first saved.
    attachedStreams_.push_back({0, name, &stream});
}

void RDReportDocument::releaseAttachedStreams() {
    for (const AttachedStream& stream : attachedStreams_)
        getTempStreamFactory().releaseStream(stream.file, true);
    attachedStreams_.clear();
    // Only the root drops the factory, because the streams of the other documents in the tree live
    // in it as well.
    if (!isSubreport()) tempStreams_.reset();
}

// Handles the list in both directions. Saving first chooses and numbers the streams, then writes
// the list, then the contents; loading reads the list and then copies what it names.
void RDReportDocument::attachedFields(RecordFields& record, bool withData) {
    std::vector<AttachedStream> stored;
    if (!record.loading()) {
        for (AttachedStream& stream : attachedStreams_) {
            if (stream.number == 0) stream.number = nextBinaryDataNumber();
            // A negative result means that the name lacks the mark. Without data, a stream named
            // "a.data" is left out, while "a.cfg" is still stored.
            if (withData || stream.name.find(dataMark) < 0) {
                stored.push_back(stream);
            } else if (isSameAsLoad()) {
                destroyBinaryData(stream.number, stream.name);
            }
        }
    }
    record.list32(stored, [&record](AttachedStream& stream) {
        record.int32(stream.number);
        record.string(stream.name);
    });
    // Contents are copied only after the list itself succeeded, since `stored` may be incomplete
    // otherwise.
    if (!record.error()) {
        record.fail(guarded(
            [&] { return record.loading() ? loadAttachedStreams(stored) : storeAttachedStreams(stored); }));
    }
}

ErrorNumber RDReportDocument::loadAttachedStreams(const std::vector<AttachedStream>& stored) {
    // Keeps all sources open until the end. If a damaged list names a stream repeatedly, the stream can't be
    // opened again, and is copied only once.
    std::vector<std::unique_ptr<CZOleStreamFile>> sources;
    for (const AttachedStream& stream : stored) {
        // Kept so that a stream that is skipped below leaves no trace in the current error.
        const CZErrorInfoPtr before = getCurrentError();
        auto source = openBinaryData(stream.number, stgm::read | stgm::shareExclusive, stream.name);
        if (!source) {
            // Only a failure that currentFailureOfMachine() reports ends the loading. After others
            // the stream is skipped, so that the report still opens without it.
            if (const ErrorNumber failure = currentFailureOfMachine()) return failure;
            setCurrentError(before).ignore();
            continue;
        }
        CZFileBase* copy = getTempStreamFactory().createStream(TempStreamFactory::Kind::stream, false);
        if (!copy) return setError(errors::fileFailed);
        // Listed before its contents are copied, so that releaseAttachedStreams() also finds the
        // copy if copying fails.
        attachedStreams_.push_back({stream.number, stream.name, copy});
        if (ErrorNumber error = copyWhole(*source, *copy)) return error;
        sources.push_back(std::move(source));
    }
    return errors::none;
}

ErrorNumber RDReportDocument::storeAttachedStreams(const std::vector<AttachedStream>& stored) {
    for (const AttachedStream& stream : stored) {
        const auto target = openBinaryData(stream.number, newElement, stream.name);
        if (!target) return ensureCurrentError(errors::fileFailed)->code();
        // Restores the position, because other code may be reading the stream.
        const std::uint32_t position = stream.file->getPosition();
        if (ErrorNumber error = copyWhole(*stream.file, *target)) return error;
        if (ErrorNumber error = stream.file->seekTo(position)) return error;
    }
    return errors::none;
}

}  // namespace varnock
