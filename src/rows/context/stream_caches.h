// Caches for streams with saved data, so that several objects can share a stream: temporary streams while a
// report runs, and numbered streams in its file.
#pragma once

#include <memory>
#include <vector>

#include "foundation/files/file_base.h"
#include "platform/base/counted_ptr.h"
#include "platform/storage/storage.h"

namespace varnock {

class CZDoc;
class RDReportDocument;
class RecordFields;

// The part of a stream in the report's file that one object has written, such as a store of records.
struct SavedStreamLocator {
    DWORD storageNumber = 0;  // 0 when nothing is stored
    CString name;
    WORD version = 0;
    DWORD baseOffset = 0;
    DWORD length = 0;

    friend bool operator==(const SavedStreamLocator&, const SavedStreamLocator&) = default;
    void fields(RecordFields& record);
    ErrorNumber store(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream);
};

// The entry for one data source in the oldest files.
struct V60DataSourceEntry {
    DWORD values[6] = {};
    WORD schema = 0;  // unused, and not in the file

    ErrorNumber loadArchive(CArchive& archive);
};

// The temporary streams of a running report. Only the report's own thread may use them.
class TempStreamCache {
public:
    static constexpr DWORD bufferedKind = 4;

    // The streams belong to the root document, which must outlive the cache.
    explicit TempStreamCache(RDReportDocument& document) : document_(document) {}
    TempStreamCache(const TempStreamCache&) = delete;
    TempStreamCache& operator=(const TempStreamCache&) = delete;
    ~TempStreamCache();

    // Returns the stream with this kind and number, after creating it if there is none, and counts one more
    // use. Returns null after a failure.
    CZFileBase* openStream(DWORD kind, DWORD& length, WORD number = 0);
    // Ends a use; the last one closes the stream. Returns false if the stream isn't from this cache.
    bool releaseStream(const CZFileBase* stream, bool destroy);
    // Gives the existing streams of the kinds 1 to 4 the number 1, so that the next `openStream` with the
    // number 0 creates new ones.
    void renumberKinds() noexcept;
    bool isDocumentClosing() const;

private:
    struct Entry {
        CZFileBase* stream;
        DWORD kind;
        WORD number;
        DWORD uses;
    };

    RDReportDocument& document_;
    std::vector<Entry> entries_;
};

// The numbered streams of a document (`CZDoc::openBinaryData`), with the number of uses by data sources. A
// null storage means the document's own. Only the report's own thread may use it.
class SubStorageCache {
public:
    enum class Mode { open = 0, create = 1 };

    explicit SubStorageCache(CZDoc& document) : document_(document) {}
    SubStorageCache(const SubStorageCache&) = delete;
    SubStorageCache& operator=(const SubStorageCache&) = delete;
    ~SubStorageCache();

    // Returns the stream; null after a failure. A stream that is already open keeps its position, so that
    // several objects can write to it one after the other. The stream is valid until `closeAll` or the end of
    // its last use.
    CZFileBase* openStorage(DWORD number, const CString& name, Mode mode, IStorage* storage = nullptr);
    void addUse(DWORD number, const CString& name, IStorage* storage = nullptr);
    // Ends a use. The last one closes the stream and, with `destroy`, deletes it from the document. Returns
    // notSupported if the stream isn't in this cache.
    ErrorNumber closeStorage(DWORD number, const CString& name, IStorage* storage, bool destroy);
    // Returns the number of a new stream, which replaces the stream `number` in a save. `number` is 0 for
    // data that has no stream yet. All callers get the same result until `closeAll`.
    DWORD assignStorageNumber(DWORD number, const CString& name, IStorage* storage = nullptr);
    // Closes all streams, at the end of a save and before the document releases its file. The counted uses
    // remain. Returns the first error.
    ErrorNumber closeAll();

private:
    struct Entry {
        DWORD number;
        CString name;
        std::unique_ptr<CZFileBase> stream;
        CountedPtr<IStorage> storage;  // null while the stream is closed
        DWORD assignedNumber = 0;
        DWORD uses = 0;
    };

    Entry* findEntry(DWORD number, const CString& name, IStorage* storage);
    Entry& findOrAddEntry(DWORD number, const CString& name, IStorage* storage);
    static ErrorNumber closeStream(Entry& entry);

    CZDoc& document_;
    std::vector<Entry> entries_;
};

}  // namespace varnock
