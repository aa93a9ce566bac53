#include "rows/context/stream_caches.h"

#include <algorithm>

#include "foundation/archives/archive_fields.h"
#include "foundation/files/stream_file.h"
#include "foundation/records/record_fields.h"
#include "model/data/temp_streams.h"
#include "model/document/report_document.h"

namespace varnock {

namespace {

constexpr RecordKind locatorRecord{.tag = 115, .version = 0x0701};
constexpr DWORD lastRenumberedKind = 4;

}  // namespace

void SavedStreamLocator::fields(RecordFields& record) {
    record.int32(storageNumber);
    record.string(name);
    record.int16(version);
    record.int32(baseOffset);
    record.int32(length);
}

ErrorNumber SavedStreamLocator::store(TslvStream& stream) const {
    return saveRecord(stream, locatorRecord, *this);
}

ErrorNumber SavedStreamLocator::load(TslvStream& stream) {
    return loadRecord(stream, locatorRecord, *this);
}

ErrorNumber V60DataSourceEntry::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    fields.version();
    for (DWORD& value : values) fields.int32(value);
    return fields.error();
}

// --- Temporary streams

TempStreamCache::~TempStreamCache() {
    for (const Entry& entry : entries_)
        document_.getTempStreamFactory().releaseStream(entry.stream, !isDocumentClosing());
}

CZFileBase* TempStreamCache::openStream(DWORD kind, DWORD& length, WORD number) {
    auto entry = std::ranges::find_if(
        entries_, [&](const Entry& open) { return open.kind == kind && open.number == number; });
    if (entry == entries_.end()) {
        CZFileBase* stream = document_.getTempStreamFactory().createStream(TempStreamFactory::Kind::file,
                                                                           kind == bufferedKind);
        if (!stream) return nullptr;
        entry = entries_.insert(entry, {stream, kind, number, 0});
    }
    ++entry->uses;
    length = entry->stream->getLength();
    return entry->stream;
}

bool TempStreamCache::releaseStream(const CZFileBase* stream, bool destroy) {
    const auto entry = std::ranges::find(entries_, stream, &Entry::stream);
    if (entry == entries_.end()) return false;
    if (--entry->uses == 0) {
        entries_.erase(entry);
        document_.getTempStreamFactory().releaseStream(stream, destroy);
    }
    return true;
}

void TempStreamCache::renumberKinds() noexcept {
    for (Entry& entry : entries_) {
        if (entry.kind >= 1 && entry.kind <= lastRenumberedKind) entry.number = 1;
    }
}

bool TempStreamCache::isDocumentClosing() const {
    return document_.rootReport().isClosing();
}

// --- Streams of the document

SubStorageCache::~SubStorageCache() {
    closeAll().ignore();
}

SubStorageCache::Entry* SubStorageCache::findEntry(DWORD number, const CString& name, IStorage* storage) {
    const auto found = std::ranges::find_if(entries_, [&](const Entry& entry) {
        return entry.number == number && entry.name == name &&
               (!entry.stream || !storage || entry.storage == storage);
    });
    return found == entries_.end() ? nullptr : &*found;
}

SubStorageCache::Entry& SubStorageCache::findOrAddEntry(DWORD number, const CString& name,
                                                        IStorage* storage) {
    Entry* known = findEntry(number, name, storage);
    return known ? *known : entries_.emplace_back(Entry{number, name, nullptr, nullptr});
}

CZFileBase* SubStorageCache::openStorage(DWORD number, const CString& name, Mode mode, IStorage* storage) {
    if (!storage) storage = document_.rootStorage();
    Entry& entry = findOrAddEntry(number, name, storage);
    if (!entry.stream) {
        const DWORD access = mode == Mode::create ? stgm::create | stgm::readWrite : stgm::read;
        entry.stream = document_.openBinaryData(number, access | stgm::shareExclusive, name, storage);
        if (entry.stream) entry.storage = storage;
    }
    return entry.stream.get();
}

void SubStorageCache::addUse(DWORD number, const CString& name, IStorage* storage) {
    ++findOrAddEntry(number, name, storage).uses;
}

ErrorNumber SubStorageCache::closeStorage(DWORD number, const CString& name, IStorage* storage,
                                          bool destroy) {
    Entry* entry = findEntry(number, name, storage);
    if (!entry) return errors::notSupported;
    if (entry->uses == 0 || --entry->uses > 0) return errors::none;
    const ErrorNumber error = closeStream(*entry);
    if (destroy) document_.destroyBinaryData(number, name);
    entries_.erase(entries_.begin() + (entry - entries_.data()));
    return error;
}

DWORD SubStorageCache::assignStorageNumber(DWORD number, const CString& name, IStorage* storage) {
    Entry& entry = findOrAddEntry(number, name, storage);
    if (entry.assignedNumber == 0) entry.assignedNumber = document_.nextBinaryDataNumber();
    return entry.assignedNumber;
}

ErrorNumber SubStorageCache::closeStream(Entry& entry) {
    const std::unique_ptr<CZFileBase> stream = std::move(entry.stream);
    const CountedPtr<IStorage> storage = std::move(entry.storage);
    return stream ? guarded([&] { return stream->close(); }) : errors::none;
}

ErrorNumber SubStorageCache::closeAll() {
    ErrorNumber first;
    for (Entry& entry : entries_) {
        const ErrorNumber error = closeStream(entry);
        if (!first) first = error;
        entry.assignedNumber = 0;
    }
    std::erase_if(entries_, [](const Entry& entry) { return entry.number == 0 || entry.uses == 0; });
    return first;
}

}  // namespace varnock
