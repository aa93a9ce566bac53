/*
 * Creates, loads, saves and tears down a report together with its definition and the interface for
 * its formulas. One `fields` list serves both reading and writing, so the order of its calls is
 * the file layout. Loading goes from `loadContents`, which opens the stream and checks how it
 * begins, to `load`, which takes the document record, the definition, the formula interface and
 * the import source in that order, and then on to the subdocuments. `saveToStorage` follows the
 * same path through `save`. `load` and `save` return error codes, which the two storage methods
 * turn into exceptions.
 */
#include "model/report/report_document.h"

#include "formula/environment/report_formula_interface.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "foundation/system/diagnostics_log.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDReportDocument, CZDoc)

namespace {

constexpr TextView contentsName = u"Contents";
// `create` replaces a stream of the same name that is already in the storage. OLE storages require
// exclusive sharing for their streams.
constexpr DWORD newStream = stgm::create | stgm::readWrite | stgm::shareExclusive;
constexpr RecordKind documentRecord{.tag = 100, .width = LengthWidth::four};
constexpr RecordKind importRecord{.tag = 322};
constexpr WORD documentEnd = 101;
// What saved data is written in.
constexpr WORD savedDataFormat = 0x1001;

// Lets a sequence of steps stop at the first failure without a test after each one.
void check(ErrorNumber error) {
    if (error) throwErrorCode(error);
}

// The record takes the id as separate numbers, 4 + 2 + 2 + 8 = 16 bytes, and not as one block.
// Changing the order would change the file layout.
void guidFields(RecordFields& record, GUID& id) {
    record.int32(id.Data1);
    record.int16(id.Data2);
    record.int16(id.Data3);
    for (BYTE& byte : id.Data4) record.int8(byte);
}

}  // namespace

RDReportDocument::RDReportDocument() = default;
RDReportDocument::RDReportDocument(RDReportDocument& parent, DWORD number) : CZDoc(parent, number) {}

RDReportDocument::~RDReportDocument() {
    // Overrides in derived classes can't run any more here, and the base destructor could no
    // longer reach this one, so the contents must go now.
    RDReportDocument::deleteContents();
}

// --- The report

FLFormulaInterface* RDReportDocument::formulaInterface() const noexcept {
    return formulas_.get();
}

// Null is allowed and leaves the document without a definition or formula interface. The old
// definition goes before the old interface, because its fields use the interface until they end.
void RDReportDocument::setReportDefinition(std::unique_ptr<RDReportDefinition> definition) {
    definition_.reset();
    formulas_.reset();
    definition_ = std::move(definition);
}

// Does nothing if an interface exists. `formulas_` is set only after `initialize` has succeeded,
// so a failure leaves it null and a later call can try again.
ErrorNumber RDReportDocument::createFormulaInterface() {
    if (formulas_) return errors::none;
    return guarded([&]() -> ErrorNumber {
        auto made = std::make_unique<RDReportFormulaInterface>(definition_.get());
        if (ErrorNumber error = made->initialize(false)) return error;
        formulas_ = std::move(made);
        return errors::none;
    });
}

// The former definition is gone even if this fails: the new one is installed first and initialized
// in place.
ErrorNumber RDReportDocument::createReportDefinition() {
    const ErrorNumber error = guarded([&] {
        setReportDefinition(std::make_unique<RDReportDefinition>(this));
        return definition_->initialize(createDatabase(), nullptr, !isSubreport(), true);
    });
    // Removes the half-initialized definition, so that callers find either a usable one or null.
    if (error) setReportDefinition(nullptr);
    return error;
}

ErrorNumber RDReportDocument::createParameters(bool, std::unique_ptr<ReportParameters>&) {
    // NOT_BUILT: values of parameters come with record processing.
    return varnock::setError(errors::notSupported);
}

// Only setting the flag is ignored during a structure change. A call that clears it still reaches
// the base class.
void RDReportDocument::setModified(bool modified, bool keepStamp) {
    if (modified && definition_ && definition_->isChangingStructure()) return;
    CZDoc::setModified(modified, keepStamp);
}

// The base class gets its turn only once the definition exists. On failure the error is reported
// here, and the caller just sees false.
bool RDReportDocument::afterNew() {
    if (ErrorNumber error = createReportDefinition()) {
        reportError(error);
        return false;
    }
    return CZDoc::afterNew();
}

void RDReportDocument::deleteContents() {
    // Subreports use the fonts and variables of their main report.
    for (CZDoc* child : subdocuments()) child->deleteContents();
    // Same order as in `setReportDefinition`. Resetting empty pointers does nothing, so the
    // destructor may run this again after an earlier call.
    definition_.reset();
    formulas_.reset();
    CZDoc::deleteContents();
}

// --- The file

void ImportSource::fields(RecordFields& record) {
    record.string(path);
    record.int32(date);
    record.int32(time);
    record.packed15(isFrozen);
    record.int32(fileDate);
    record.int32(fileTime);
}

// `hasFormulaInterface` is a result when loading and an input when saving. `load` needs it to know
// whether the stream holds an interface after the definition.
void RDReportDocument::fields(RecordFields& record, bool& hasFormulaInterface) {
    record.int16(version.major);
    record.int16(version.minor);
    record.int8(version.letter);
    record.spare16();
    record.string(reportName);
    record.packed15(headerValue_);
    record.int32(printDate);
    record.int32(printTime);
    record.int16(isPrintDateSet);
    // Packs two flags into one word: bit 1 for the data, bit 0 for the summaries. With data on and
    // summaries off the word is 1 << 1 | 0 = 2, and unpacking 2 gives true and false again. When
    // saving, the unpacking therefore changes nothing.
    WORD saveOptions = static_cast<WORD>(saveDataWithReport << 1 | saveSummariesWithReport);
    record.int16(saveOptions);
    saveDataWithReport = saveOptions & 2;
    saveSummariesWithReport = saveOptions & 1;
    // NOT_BUILT: the data of the last run comes with record processing; until then reports are saved without.
    bool hasSavedData = false;
    record.int16(hasSavedData);
    record.int16(hasFormulaInterface);
    record.custom([this](TslvStream& stream) { return loadDocumentRecord(stream); },
                  [this](TslvStream& stream) { return saveDocumentRecord(stream); });
    if (hasSavedData) record.spare32();
    record.whileBytesRemain();
    guidFields(record, dynamicType_.libraryId);
    guidFields(record, dynamicType_.interfaceId);
    record.int32(dynamicType_.cookie);
    record.int32(dynamicType_.nextMemberId);
    record.spare16();  // the schema of the saved data
    // NOT_BUILT: streams that others attach to the report belong to the saved data, too.
    std::vector<std::pair<DWORD, CString>> attachedStreams;
    record.list32(attachedStreams, [&](std::pair<DWORD, CString>& stream) {
        record.int32(stream.first);
        record.string(stream.second);
    });
    WORD savesPreviewPicture = optionWord();
    record.int16(savesPreviewPicture);
    record.spare16(savedDataFormat);
}

ErrorNumber RDReportDocument::load(TslvStream& stream) {
    const DiagnosticsEvent event(u"Loading report document");
    bool hasFormulaInterface = false;
    if (ErrorNumber error = loadRecord(stream, documentRecord,
                                       [&](RecordFields& record) { fields(record, hasFormulaInterface); })) {
        return error;
    }
    // This definition is not initialized as in `createReportDefinition`, because its content comes
    // from the stream. The call also drops the interface of an earlier report.
    setReportDefinition(std::make_unique<RDReportDefinition>(this));
    if (ErrorNumber error = definition_->load(stream)) return error;
    // Must follow the loading of the definition, to which the interface is bound. A report stored
    // without an interface gets a new one.
    const ErrorNumber error =
        hasFormulaInterface ? RDReportFormulaInterface::createFromStream(stream, *definition_, formulas_)
                            : createFormulaInterface();
    if (error) return error;
    // A report with a formula that doesn't compile is opened all the same, so that the formula can be mended.
    definition_->endChangingReportStructure(false).ignore();

    ImportSource source;
    const ErrorNumber missing = loadRecord(stream, importRecord, source);
    // A stream without an import record is valid. `source` then still has its defaults, such as a
    // date of -1, and these replace what an earlier load left in `importSource`.
    if (missing && missing != errors::recordNotFound) return missing;
    importSource = std::move(source);
    // Files of version 8 have other tags there.
    const WORD extraTag = version.major == 8 ? 353 : 362;
    return loadFields(stream, [&](RecordFields& record) {
        bool hasExtra = true;
        record.optionalRecord({.tag = extraTag}, hasExtra,
                              [&](RecordFields& inner) { inner.packed15(extraValue_); });
        // The mark with the next higher tag is expected only if the record before it was found.
        if (hasExtra) record.mark(static_cast<WORD>(extraTag + 1));
        record.record({.tag = documentEnd, .width = LengthWidth::none, .stopTag = 0}, [](RecordFields&) {});
    });
}

// Writes the parts in the order in which `load` reads them. The definition must exist, which
// `saveToStorage` checks first.
ErrorNumber RDReportDocument::save(TslvStream& stream) {
    const DiagnosticsEvent event(isSubreport() ? u"Storing document (subreport)"
                                               : u"Storing document (main doc)");
    bool hasFormulaInterface = formulas_ != nullptr;
    if (ErrorNumber error = saveRecord(stream, documentRecord,
                                       [&](RecordFields& record) { fields(record, hasFormulaInterface); })) {
        return error;
    }
    if (ErrorNumber error = definition_->save(stream)) return error;
    if (formulas_) {
        if (ErrorNumber error = formulas_->save(stream)) return error;
    }
    return saveFields(stream, [&](RecordFields& record) {
        record.record(importRecord, importSource);
        // The tags for version 8 aren't needed here: `saveToStorage` has set `version` to its
        // default, major 10, so `load` will look for 362, too.
        record.record({.tag = 362}, [&](RecordFields& inner) { inner.packed15(extraValue_); });
        record.mark(363);
        record.mark(documentEnd);
    });
}

void RDReportDocument::loadContents(bool discardSavedData) {
    auto file = std::make_unique<CZOleStreamFile>();
    check(file->openStream(*rootStorage(), contentsName, stgm::read | stgm::shareExclusive));
    TslvStream stream(std::move(file), TslvStream::reportVersion);
    stream.setDocument(this);
    bool hasHeader = false;
    bool hasRecord = false;
    check(stream.isFileHeaderNext(hasHeader));
    if (!hasHeader) check(stream.peekRecordTag(documentRecord.tag, hasRecord));
    // Two beginnings are accepted: a file header, or directly the document record with tag 100.
    // The tag is looked for only if there is no header.
    if (!hasHeader && !hasRecord) {
        // NOT_BUILT: the contents of the oldest files are an archive.
        throwErrorCode(varnock::setError(errors::notSupported));
    }
    if (hasHeader) check(stream.readFileHeader());
    check(load(stream));
    // Ends the compressed part that follows a file header. Streams that begin with the bare record
    // have none to end.
    if (hasHeader) check(stream.endCompressedRead());
    check(loadSubdocuments(discardSavedData));
    if (isSubreport()) {
        // They don't hold subreports of their own.
        definition_->deleteAllSubreports();
        return;
    }
    // Reached only by a main report, after its subdocuments are loaded.
    definition_->refreshSubreportLinks();
    definition_->setMorePrintEngineErrorMessages(definition_->databaseSettings.morePrintEngineErrorMessages);
}

void RDReportDocument::saveToStorage(DWORD flags) {
    if (!definition_) throwErrorCode(errors::notSupported);
    // The file gets the version of this program, not that of the file that was read. The old value
    // is kept in case it must come back.
    const ReportVersion readVersion = std::exchange(version, ReportVersion());
    const ErrorNumber error = guarded([&] {
        auto file = std::make_unique<CZOleStreamFile>();
        check(file->createStream(*rootStorage(), contentsName, newStream));
        TslvStream stream(std::move(file), TslvStream::reportVersion);
        stream.setDocument(this);
        check(stream.writeFileHeader());
        check(save(stream));
        check(stream.commitCompressed());
        check(stream.flush());
        check(saveSubdocuments(flags));
        // Comes last, after the subdocuments, so that a transacted storage takes over all the
        // changes together. The flag makes the commit fail if someone else has changed the storage
        // in the meantime.
        COleException::throwIfFailed(rootStorage()->Commit(commitOnlyIfCurrent));
    });
    // The new version stays only after a successful save for which `isRemember` is true. Otherwise
    // the document still stands for what was read. The error is thrown again only after this,
    // which is why the steps above run inside `guarded`.
    if (error || !isRemember()) version = readVersion;
    check(error);
}

}  // namespace varnock
