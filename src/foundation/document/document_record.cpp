// Reads and writes the document's own part of the contents, as a record or in the oldest files' archive.
#include "foundation/document/document.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "foundation/settings/cipher_settings.h"

namespace varnock {

namespace {

constexpr RecordKind documentRecord{.tag = 0, .version = 0x0700, .width = LengthWidth::two};
// The archive is read just if it has exactly this version.
constexpr WORD archiveVersion = 0x0500;
// The nesting limit for subreports. Only damaged files exceed it.
constexpr int deepestSubdocument = 32;
constexpr TextView contentsName = u"Contents";
// Replaces a stream of the same name. Compound files require exclusive sharing for their streams.
constexpr DWORD newContents = stgm::create | stgm::readWrite | stgm::shareExclusive;

void requireContents(ErrorNumber error) {
    // A storage without its contents stream is a matter of format, so it isn't reported as a
    // missing file.
    if (error == errors::fileNotFound) throw CArchiveException(CArchiveException::Cause::badSchema);
    orThrow(error);
}

}  // namespace

// Serves both saving and loading, so the order of these calls is the order in the file. When
// loading, it fills `subdocumentNumbers`, from which the caller then creates the subdocuments.
void CZDoc::fields(RecordFields& record, std::vector<DWORD>& subdocumentNumbers) {
    record.int32(modificationDay_);
    record.int32(modificationTime_);
    record.int32(nextBinaryDataNumber_);
    record.list16(subdocumentNumbers, [&](DWORD& number) { record.int32(number); });
    record.whileBytesRemain();
    record.int16(optionWord_);
}

ErrorNumber CZDoc::saveSummary() {
    // The summary belongs to the whole file, so a subdocument leaves it to its root document.
    // Having no summary or no storage is not an error.
    if (parent_ || !summary_ || !rootStorage()) return errors::none;
    return summary_->writeToStorage(*rootStorage()) ? errors::none : errors::fileFailed;
}

void CZDoc::loadSummary() {
    // Ignores a failure, because a report without a summary is still valid.
    if (summary_ && rootStorage()) summary_->readFromStorage(*rootStorage());
}

ErrorNumber CZDoc::saveDocumentRecord(TslvStream& stream) {
    return guarded([&] {
        // Checks the cipher setting just if there is no section key, and before anything is
        // written, so that a faulty setting leaves the storage untouched.
        const CString fault = sectionKey_ ? CString() : faultOfCipherSetting(u"SectionKey");
        if (!fault.empty()) return setError(errors::accessDenied, 0, fault);
        if (ErrorNumber error = saveSummary()) return error;
        wrapBinaryDataNumber();
        std::vector<DWORD> numbers;
        // Stores just the numbers of the subdocuments. Their contents aren't saved here, unlike in
        // `saveArchivePart`.
        for (const CZDoc* child : subdocuments_) numbers.push_back(child->number_);
        return saveRecord(stream, documentRecord, [&](RecordFields& record) { fields(record, numbers); });
    });
}

ErrorNumber CZDoc::loadDocumentRecord(TslvStream& stream) {
    return guarded([&]() -> ErrorNumber {
        loadSummary();
        std::vector<DWORD> numbers;
        const ErrorNumber error =
            loadRecord(stream, documentRecord, [&](RecordFields& record) { fields(record, numbers); });
        // Subdocuments are created after the whole record was read, so a damaged record creates
        // none.
        if (error) return error;
        for (const DWORD number : numbers) {
            if (ErrorNumber failure = addLoadedSubdocument(number)) return failure;
        }
        return errors::none;
    });
}

ErrorNumber CZDoc::addLoadedSubdocument(DWORD number) {
    // Counts this document and all those above it. The root gives 1 and its child 2. A document
    // with 31 above it gives 32 and may still add subdocuments, but one with 32 above it gives 33
    // and is refused.
    int depth = 1;
    for (const CZDoc* above = parent_; above; above = above->parent_) ++depth;
    if (depth > deepestSubdocument) return errors::invalidRecord;
    return createSubdocumentObject(number) ? errors::none : errors::memoryFull;
}

ErrorNumber CZDoc::serializeArchive(CArchive& archive, DWORD flags) {
    return guarded(
        [&] { return archive.isLoading() ? loadArchivePart(archive, flags) : saveArchivePart(archive); });
}

// Writes the values in the order in which `loadArchivePart` reads them, so both must change
// together. Each subdocument is saved to the root storage right after its number is written.
ErrorNumber CZDoc::saveArchivePart(CArchive& archive) {
    archive.writeValue(archiveVersion);
    if (ErrorNumber error = saveSummary()) return error;
    wrapBinaryDataNumber();
    archive.writeValue(modificationDay_);
    archive.writeValue(modificationTime_);
    archive.writeValue(nextBinaryDataNumber_);
    archive.writeValue(static_cast<WORD>(subdocuments_.size()));
    for (CZDoc* child : subdocuments_) {
        archive.writeValue(child->number_);
        if (ErrorNumber error = child->saveSubdocument(*rootStorage(), isSameAsLoad(), isRemember(), 0)) {
            return error;
        }
    }
    return errors::none;
}

ErrorNumber CZDoc::loadArchivePart(CArchive& archive, DWORD flags) {
    // Comes first, so that another version is refused before any member changes.
    if (archive.readValue<WORD>() != archiveVersion) return errors::wrongVersion;
    loadSummary();
    modificationDay_ = archive.readValue<LONG>();
    modificationTime_ = archive.readValue<LONG>();
    nextBinaryDataNumber_ = archive.readValue<DWORD>();
    // A count of zero or less loads no subdocuments.
    for (int left = archive.readValue<std::int16_t>(); left > 0; --left) {
        if (ErrorNumber error = addLoadedSubdocument(archive.readValue<DWORD>())) return error;
        // Takes the last subdocument as the one just added, so `createSubdocumentObject` must
        // append to the list.
        if (ErrorNumber error = subdocuments_.back()->loadSubdocument(*rootStorage(), flags != 0))
            return error;
    }
    return errors::none;
}

bool CZDoc::acceptsSchema(WORD sideArchive) const {
    return sideArchive == objectNamesArchive;
}

void CZDoc::Serialize(CArchive& archive) {
    // The document's own part precedes that of the base class, for loading as for saving.
    // `Serialize` has no result, so an error becomes an exception.
    orThrow(serializeArchive(archive, 0));
    COleDocument::Serialize(archive);
}

void CZDoc::saveToStorage(DWORD) {
    if (!rootStorage()) throw COleException(E_UNEXPECTED);
    CZOleStreamFile file;
    requireContents(file.createStream(*rootStorage(), contentsName, newContents));
    CZObjectArchive archive(file, CArchive::Mode::store, this);
    archive.m_pDocument = this;
    Serialize(archive);
    // The order matters: closing the archive writes its buffer to the stream, the stream is closed
    // next, and the commit comes last. In a transacted storage, a failure before the commit leaves
    // the stored contents as they were. The commit itself fails if someone else has changed the
    // storage since it was opened.
    archive.close();
    orThrow(file.close());
    COleException::throwIfFailed(rootStorage()->Commit(commitOnlyIfCurrent));
}

void CZDoc::loadArchiveContents() {
    if (!rootStorage()) throw COleException(E_UNEXPECTED);
    CZOleStreamFile file;
    ErrorNumber opened = file.openStream(*rootStorage(), contentsName, stgm::read | stgm::shareExclusive);
    // A storage without contents gets an empty stream and then counts as an empty document.
    if (opened == errors::fileNotFound) opened = file.createStream(*rootStorage(), contentsName, newContents);
    requireContents(opened);
    // Returns before the version is read, which an empty stream doesn't have.
    if (file.getLength() == 0) return;
    CZObjectArchive archive(file, CArchive::Mode::load, this);
    archive.m_pDocument = this;
    Serialize(archive);
    archive.close();
}

}  // namespace varnock
