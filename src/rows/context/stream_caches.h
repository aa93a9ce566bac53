// The streams that hold saved data, which many use at the same time: temporary ones while a report runs, and
// numbered ones in its file.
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

// How one user finds its part of a stored stream again.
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

// The oldest files' entry for one data source.
struct V60DataSourceEntry {
    DWORD values[6] = {};
    WORD schema = 0;  // not part of the file's entry

    ErrorNumber loadArchive(CArchive& archive);
};

// For the report's own thread.
class TempStreamCache {
public:
    static constexpr DWORD bufferedKind = 4;

    // The streams are those of the document's root, which must outlive the cache.
    explicit TempStreamCache(RDReportDocument& document) : document_(document) {}
    TempStreamCache(const TempStreamCache&) = delete;
    TempStreamCache& operator=(const TempStreamCache&) = delete;
    ~TempStreamCache();

    // One more use of the stream of that kind and number, which is made when there is none. None after a
    // failure.
    CZFileBase* openStream(DWORD kind, DWORD& length, WORD number = 0);
    // Ends a use; the last one closes the stream. False when the stream isn't from this cache.
    bool releaseStream(const CZFileBase* stream, bool destroy);
    // All streams of the kinds 1 to 4 get the number 1: whoever asks for 0 from now on gets new ones.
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

// The numbered streams of a document (`CZDoc::openBinaryData`), with the uses that data sources have of them.
// A null storage means the document's own. For the report's own thread.
class SubStorageCache {
public:
    enum class Mode { open = 0, create = 1 };

    explicit SubStorageCache(CZDoc& document) : document_(document) {}
    SubStorageCache(const SubStorageCache&) = delete;
    SubStorageCache& operator=(const SubStorageCache&) = delete;
    ~SubStorageCache();

    // A stream that is open already keeps its position, so that users can append to each other's parts. It is
    // valid until `closeAll` or the end of its last use; none after a failure.
    CZFileBase* openStorage(DWORD number, const CString& name, Mode mode, IStorage* storage = nullptr);
    void addUse(DWORD number, const CString& name, IStorage* storage = nullptr);
    // Ends a use. The last one closes the stream and, when asked, removes it from the document. notSupported
    // for a stream that isn't known here.
    ErrorNumber closeStorage(DWORD number, const CString& name, IStorage* storage, bool destroy);
    // The number under which a save writes the data of the stream `number`, or, for 0, data that has no
    // stream yet: the same for all who ask, until `closeAll`.
    DWORD assignStorageNumber(DWORD number, const CString& name, IStorage* storage = nullptr);
    // Closes the streams at the end of a save, and before the document lets go of its file. Uses stay.
    // Answers the first error.
    ErrorNumber closeAll();

private:
    struct Entry {
        DWORD number;
        CString name;
        std::unique_ptr<CZFileBase> stream;
        CountedPtr<IStorage> storage;  // while the stream is open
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
