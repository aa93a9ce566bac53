#include "document/legacy_reader/legacy_chunks.h"

#include <algorithm>
#include <bit>

#include "foundation/errors/machine_failures.h"
#include "platform/base/byte_order.h"
#include "platform/text/code_page.h"

namespace varnock::legacy {

void fail(ErrorNumber error) {
    throwErrorCode(setError(error));
    std::terminate();
}

void leaveOutDamaged(ErrorNumber error) {
    if (isFailureOfMachine(error)) throwCurrentError();
    if (error) clearCurrentError();
}

// --- One record

std::span<const BYTE> Record::span(std::size_t offset, std::size_t count) const {
    require(holds(offset, count));
    return std::span(bytes).subspan(offset, count);
}

WORD Record::word(std::size_t offset) const {
    return loadLittle<WORD>(span(offset, sizeof(WORD)).data());
}

DWORD Record::dword(std::size_t offset) const {
    return loadLittle<DWORD>(span(offset, sizeof(DWORD)).data());
}

double Record::real(std::size_t offset) const {
    return std::bit_cast<double>(loadLittle<std::uint64_t>(span(offset, sizeof(double)).data()));
}

CString Record::text(std::size_t offset, std::size_t room) const {
    require(offset < size());
    const std::string_view narrow(reinterpret_cast<const char*>(&bytes[offset]),
                                  std::min(room, size() - offset));
    const std::size_t end = narrow.find('\0');
    require(end != narrow.npos);
    return toWideString(narrow.substr(0, end));
}

CString Record::nextText(std::size_t& offset) const {
    CString found = text(offset);
    while (bytes[offset++] != 0) {
    }
    return found;
}

// --- The file

std::optional<RecordSource::Head> RecordSource::peek() {
    WORD tag = 0;
    WORD size = 0;
    const ErrorNumber error = file_.peekChunkHeader(tag, size);
    if (error == errors::endOfFile) {
        clearCurrentError();
        return {};
    }
    orThrow(error);
    return Head{RecordTag{tag}, size};
}

bool RecordSource::isNext(RecordTag tag) {
    const std::optional<Head> head = peek();
    return head && head->tag == tag;
}

Record RecordSource::readAny() {
    require(!isAtEnd());
    WORD tag = 0;
    WORD size = 0;
    CZChunkFile::Data data;
    orThrow(file_.readChunk(tag, size, data));
    return {RecordTag{tag}, std::vector<BYTE>(data.get(), data.get() + size)};
}

Record RecordSource::read(RecordTag tag, std::size_t leastSize) {
    Record record = readAny();
    require(record.tag == tag && record.size() >= leastSize);
    return record;
}

std::optional<Record> RecordSource::readIfNext(RecordTag tag) {
    return isNext(tag) ? std::optional(readAny()) : std::nullopt;
}

std::optional<Record> RecordSource::readIfNext(RecordTag tag, std::size_t exactSize) {
    const std::optional<Head> head = peek();
    return head && head->tag == tag && head->size == exactSize ? std::optional(readAny()) : std::nullopt;
}

CString RecordSource::readOptionalText(RecordTag tag) {
    const std::optional<Record> record = readIfNext(tag);
    return record && record->size() > 0 ? record->text() : CString();
}

void RecordSource::skipTo(RecordTag tag) {
    orThrow(file_.findChunk(static_cast<WORD>(tag)));
}

}  // namespace varnock::legacy
