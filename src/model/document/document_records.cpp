// Saves and loads report documents: the document's record, the report, the environment of its formulas, and
// the data of the last run.
#include "formula/environment/report_formula_interface.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/number_text.h"
#include "model/document/report_info.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr TextView contentsName = u"Contents";
constexpr DWORD newStream = stgm::create | stgm::readWrite | stgm::shareExclusive;
constexpr RecordKind documentRecord{.tag = 100, .width = LengthWidth::four};
constexpr RecordKind importRecord{.tag = 322};
constexpr WORD extraRecord = 362;
constexpr WORD extraRecordOfVersion8 = 353;
constexpr WORD documentEnd = 101;

// Formats of saved data: the one for new files, and one that can no longer be read.
constexpr WORD savedDataFormat = 0x1001;
constexpr WORD unreadableFormat = 0x0800;
constexpr WORD formatWithSchemas = 0x0701;
// Larger than the newest format, so a record that ends before its schema counts as having
// unreadable data.
constexpr WORD noSchema = 0xFFFF;

constexpr ErrorNumber storingDataFailed{29851};

void guidFields(RecordFields& record, GUID& id) {
    record.int32(id.Data1);
    record.int16(id.Data2);
    record.int16(id.Data3);
    for (BYTE& byte : id.Data4) record.int8(byte);
}

// Separates the parts with periods and puts a space where there is no letter: 5, 0 and 'b' become
// "5.0.b".
CString versionText(const ReportVersion& version) {
    CString major;
    CString minor;
    formatUShort(major, version.major);
    formatUShort(minor, version.minor);
    return major + u'.' + minor + u'.' + (version.letter ? static_cast<char16_t>(version.letter) : u' ');
}

}  // namespace

// What the document's record says about the parts that follow it.
struct RDReportDocument::StoredParts {
    bool saveData = false;
    bool saveSummaries = false;
    bool formulaInterface = false;
    bool savedData = false;
    DWORD savedDataNumber = 0;
    WORD savedDataSchema = noSchema;
    WORD savedDataFormat = noSchema;

    // Accepts formats up to 0x1001 except 0x0800. The format 0x0701 also needs a schema of at
    // least 0x0701, so that a schema of 0x0700 is refused there. A missing format is 0xFFFF and
    // fails the comparison with 0x1001.
    bool isDataReadable() const {
        return savedDataFormat != unreadableFormat && savedDataFormat <= varnock::savedDataFormat &&
               (savedDataFormat != formatWithSchemas || savedDataSchema >= formatWithSchemas);
    }
};

// Describes the document's record for loading and saving at once, so the order of the calls is the
// layout of the file. `parts` carries what the record says about later parts: writeDocument()
// fills it before saving, and readDocument() evaluates it after loading.
void RDReportDocument::fields(RecordFields& record, StoredParts& parts) {
    record.int16(version.major);
    record.int16(version.minor);
    record.int8(version.letter);
    record.spare16();
    record.string(reportName);
    record.packed15(headerValue_);
    record.int32(printDate_);
    record.int32(printTime_);
    record.int16(printDateSet_);
    // Packs both options into one word: data alone gives 2, data with summaries gives 3. When
    // loading, int16() replaces the word, and the next two lines unpack it again.
    WORD saveOptions = static_cast<WORD>(parts.saveData << 1 | parts.saveSummaries);
    record.int16(saveOptions);
    parts.saveData = saveOptions & 2;
    parts.saveSummaries = saveOptions & 1;
    record.int16(parts.savedData);
    record.int16(parts.formulaInterface);
    record.custom([this](TslvStream& stream) { return loadDocumentRecord(stream); },
                  [this](TslvStream& stream) { return saveDocumentRecord(stream); });
    // The number is in the record only if there is saved data, so `savedData` has to be read
    // before it.
    if (parts.savedData) record.int32(parts.savedDataNumber);
    // From here on, a shorter record may end between fields. Fields that it lacks keep their
    // earlier values, so these must be meaningful, like `noSchema`.
    record.whileBytesRemain();
    guidFields(record, dynamicType.libraryId);
    guidFields(record, dynamicType.interfaceId);
    record.int32(dynamicType.cookie);
    record.int32(dynamicType.nextMemberId);
    record.int16(parts.savedDataSchema);
    // Copies the contents of the attached streams too, not just their list. `savedData` is already
    // known here and decides when saving which streams are left out.
    if (record.more()) attachedFields(record, parts.savedData);
    // Starts with the present option, so that loading a record without this field changes nothing.
    WORD savesPreviewPicture = optionWord();
    record.int16(savesPreviewPicture);
    if (record.loading()) {
        setOptionWord(savesPreviewPicture);
        // Older records have one value for both schema and format. The schema is therefore the
        // default, which the next field replaces if it is there.
        parts.savedDataFormat = parts.savedDataSchema;
    }
    record.int16(parts.savedDataFormat);
}

void RDReportDocument::extraFields(RecordFields& record) {
    // Depends on the version in the document's record, which must be loaded before. The closing
    // mark is the tag plus one: 354 for version 8, otherwise 363.
    const WORD tag = version.major == 8 ? extraRecordOfVersion8 : extraRecord;
    // True when saving, so that the record is always written. When loading, optionalRecord() tells
    // whether it was found, and only then is the closing mark expected.
    bool isThere = !record.loading();
    record.optionalRecord({.tag = tag}, isThere,
                          [this](RecordFields& inner) { inner.packed15(extraValue_); });
    if (isThere) record.mark(static_cast<WORD>(tag + 1));
}

// --- Loading

void RDReportDocument::loadContents(bool discardSavedData) {
    auto opened = std::make_unique<CZOleStreamFile>();
    const ErrorNumber error =
        opened->openStream(*rootStorage(), contentsName, stgm::read | stgm::shareExclusive);
    // A compound file without the stream of a report's contents belongs to another program.
    if (error == errors::fileNotFound) throw CArchiveException(CArchiveException::Cause::badSchema);
    orThrow(error);
    TslvStream stream(std::move(opened), TslvStream::reportVersion);
    stream.setDocument(this);
    bool hasHeader = false;
    bool hasRecord = false;
    orThrow(stream.isFileHeaderNext(hasHeader));
    // Distinguishes three forms of contents: a stream with a file header, a stream that starts
    // directly with the document's record, and an archive, which has neither.
    if (!hasHeader) orThrow(stream.peekRecordTag(documentRecord.tag, hasRecord));
    if (!hasHeader && !hasRecord) {
        std::unique_ptr<CZFileBase> file;
        // Takes the file back from the stream, so that the archive can read the same open file;
        // opening it again could fail, because access is exclusive.
        orThrow(stream.detachFile(file));
        return readArchive(std::move(file), discardSavedData);
    }
    if (hasHeader) orThrow(stream.readFileHeader());
    orThrow(readDocument(stream, discardSavedData));
    // Only contents with a file header are compressed as a whole, so only they need this end.
    if (hasHeader) orThrow(stream.endCompressedRead());
}

// Reads the parts in the order in which writeDocument() stores them: the document's record, the
// definition, the formulas, the import source with the extra fields, the subdocuments and the
// saved data. Changing the order on one side makes files unreadable.
ErrorNumber RDReportDocument::readDocument(TslvStream& stream, bool discardSavedData) {
    DiagnosticsEvent event(u"Loading report document");
    StoredParts parts;
    if (ErrorNumber error =
            loadRecord(stream, documentRecord, [&](RecordFields& record) { fields(record, parts); })) {
        return error;
    }
    // Follows the record directly, because the name comes from it and may equal that of another
    // subreport.
    makeNameUnique();
    event.logString(u"Version", versionText(version));
    event.logBool(u"Saved Data", parts.savedData);
    event.logBool(u"Valid formula interface", parts.formulaInterface);

    setReportDefinition(std::make_unique<RDReportDefinition>(this));
    if (ErrorNumber error = definition_->load(stream)) return error;
    // Stored formulas are tied to the definition, so it has to be loaded by now. Reports without
    // stored formulas get a new interface.
    if (ErrorNumber error = parts.formulaInterface
                                ? RDReportFormulaInterface::createFromStream(stream, *definition_, formulas_)
                                : createFormulaInterface()) {
        return error;
    }
    // Only the main document reads the libraries, because writeReportInfo() stores the summary for
    // the main document alone.
    if (!isSubreport() && formulas_->userFunctions())
        formulas_->userFunctions()->setRememberedLibraries(ReportInfoSummary::readLibraries(*rootStorage()));
    finishStructure();

    RDImportSource source;
    // Loads into a separate object, so that `importSource` never holds a partly read record. A
    // report without the record is valid and gets an empty source, which also replaces that of
    // earlier contents.
    const ErrorNumber missing = loadRecord(stream, importRecord, source);
    if (missing && missing != errors::recordNotFound) return missing;
    importSource = missing ? RDImportSource() : std::move(source);
    if (ErrorNumber error = loadFields(stream, [this](RecordFields& record) {
            extraFields(record);
            record.mark({.tag = documentEnd, .width = LengthWidth::none, .stopTag = 0});
        })) {
        return error;
    }
    // Subdocuments come before the saved data in the stream and must exist before finishLoading()
    // resolves the links to them.
    if (ErrorNumber error = loadSubdocuments(discardSavedData)) return error;
    shareErrorSetting();

    const bool discards = discardSavedData || (parts.savedData && !keepsSavedData());
    bool usable = false;
    // Data in an unreadable format is no error: `usable` stays false, the data is discarded below,
    // and the report opens without it. `discards` stays false as well, so the options for saving
    // data survive.
    if (parts.savedData && !discards && parts.isDataReadable()) {
        if (ErrorNumber error = loadSavedData(stream, parts.savedDataNumber, parts.savedDataFormat, usable)) {
            return error;
        }
    }
    if (parts.savedData && !usable) discardAllSavedData();
    return finishLoading(parts.saveData && !discards, parts.saveSummaries && !discards, usable);
}

void RDReportDocument::makeNameUnique() {
    if (!isSubreport() || reportName.empty()) return;
    // Each round extends the name that is already extended. If the first suffix is taken too, the
    // second is added after it rather than replacing it. Subreports without a name are left alone,
    // even if there are several.
    for (WORD count = 1; isSubreportNameTaken(reportName); ++count) {
        CString digits;
        formatUShort(digits, count, true, 2);
        reportName += u" - " + digits;
    }
}

// Ignores formulas that don't compile, so that the report opens with its data and users can correct them.
void RDReportDocument::finishStructure() {
    const ErrorNumber error = definition_->endChangingReportStructure(false);
    // Lack of memory is the exception: it is thrown, since the method has no result and both
    // loaders run where exceptions are caught or passed on.
    if (error && ensureCurrentError(error)->hasCode(errors::memoryFull)) throwCurrentError();
}

void RDReportDocument::shareErrorSetting() {
    definition_->setMorePrintEngineErrorMessages(definition_->databaseSettings.morePrintEngineErrorMessages);
}

// The common end of both loaders, after the definition, the formulas and the subdocuments are in
// place. `withData` tells whether usable saved data was loaded.
ErrorNumber RDReportDocument::finishLoading(bool saveData, bool saveSummaries, bool withData) {
    // Summaries are kept only together with data, so summaries alone switch on both. The order
    // matters: the first call may switch summaries on because of the database options, and the
    // second sets them to what the file says.
    setSaveDataWithReport(saveData || saveSummaries);
    setSaveSummariesWithReport(saveSummaries);
    if (isSubreport()) {
        // Deletes subreports of subreports, which aren't supported.
        definition_->deleteAllSubreports();
    } else {
        definition_->subreports().resolveLinks();
        definition_->purgeUnusedFields();
    }
    // The date and time of the last run don't count for the next one unless they were set
    // explicitly.
    if (!isPrintDateSet()) printDate_ = printTime_ = -1;
    if (ErrorNumber error = prepareSavedDataForLoad(withData)) return error;
    // Comes after the subreports are resolved or deleted, because it keeps just the documents to
    // which the definition still refers.
    dropUnusedSubdocuments();
    markDataSourcesChanged();
    return errors::none;
}

// --- Saving

ErrorNumber RDReportDocument::saveToFile(TextView, bool, DWORD) {
    return setError(errors::notSupported);
}

bool RDReportDocument::doSaveCopy(TextView path, bool remember, DWORD flags) {
    if (path.empty()) return false;
    // Determined before saving, while the document still has its earlier path.
    const bool own = isOwnFile(path);
    // Applies until the method returns, so that saveDocument() and what it calls can see that a
    // copy is saved and whether it is remembered.
    const SaveFlags saving(*this, true, remember);
    if (!saveDocument(path, flags)) return false;
    if (remember && !own) SetPathName(path);
    return true;
}

void RDReportDocument::saveToStorage(DWORD flags) {
    if (!definition_) throwErrorCode(errors::notSupported);
    // The file gets the default version instead of the one that was read. The old value is kept
    // for the cases below in which the document doesn't take over the new file.
    const ReportVersion readVersion = std::exchange(version, ReportVersion());
    const ErrorNumber error = guarded([&] {
        auto file = std::make_unique<CZOleStreamFile>();
        orThrow(file->createStream(*rootStorage(), contentsName, newStream));
        TslvStream stream(std::move(file), TslvStream::reportVersion, savedDataFormat);
        stream.setDocument(this);
        orThrow(stream.writeFileHeader());
        orThrow(writeDocument(stream, flags));
        orThrow(stream.commitCompressed());
        orThrow(stream.flush());
        // Has to be the last step: the compressed data and the stream's buffer must have reached
        // the storage before the storage is committed.
        COleException::throwIfFailed(rootStorage()->Commit(commitOnlyIfCurrent));
    });
    // After a failure, or after saving a copy that isn't remembered, the document still stands for
    // the file it was read from and gets its version back. This happens before the error is
    // thrown.
    if (error || !isRemember()) version = readVersion;
    orThrow(error);
    if (!isRemember()) return;
    FileFormat written = fileFormat();
    written.headerVersion = writtenHeaderVersion();
    setFileFormat(written);
}

// Stores the parts in the order that readDocument() expects. The document's record comes first and
// announces the others, so everything it says about them must be decided before it is written.
ErrorNumber RDReportDocument::writeDocument(TslvStream& stream, DWORD flags) {
    DiagnosticsEvent event(isSubreport() ? u"Storing document (subreport)" : u"Storing document (main doc)");
    // Deletes unused subdocuments first, because the document's record lists all subdocuments that are saved
    // after it.
    dropUnusedSubdocuments();
    // The option is the word that fields() stores for the preview picture. With 0, the picture is
    // removed before the summary is written.
    if (summaryInfo() && optionWord() == 0) summaryInfo()->setThumbnail({});
    StoredParts parts;
    parts.saveData = saveData_;
    parts.saveSummaries = saveSummaries_;
    parts.formulaInterface = formulas_ != nullptr;
    // The root decides for all documents of the report, so that a main report with data doesn't
    // get subreports without it through their own settings. Each document can still refuse with
    // keepsSavedData().
    parts.savedData = rootReport().saveData_ && !rootReport().leavesOutData_ && keepsSavedData();
    // Reserved now because the record contains the number, although the data is stored under it
    // only at the end.
    if (parts.savedData) parts.savedDataNumber = nextBinaryDataNumber();
    // The schema matters only to the format 0x0701, so 0 is no obstacle to reading files with the
    // current format.
    parts.savedDataSchema = 0;
    parts.savedDataFormat = savedDataFormat;
    event.logString(u"Version", versionText(version));
    event.logBool(u"Saved data", parts.savedData);
    if (ErrorNumber error =
            saveRecord(stream, documentRecord, [&](RecordFields& record) { fields(record, parts); })) {
        return error;
    }
    definition_->registerSectionNames();
    if (ErrorNumber error = definition_->save(stream)) return error;
    if (formulas_) {
        if (ErrorNumber error = formulas_->save(stream)) return error;
    }
    if (ErrorNumber error = saveFields(stream, [this](RecordFields& record) {
            // Written even if the report was not imported; its path is then empty.
            record.record(importRecord, importSource);
            extraFields(record);
            record.mark(documentEnd);
        })) {
        return error;
    }
    if (ErrorNumber error = saveSubdocuments(flags)) return error;
    const ErrorNumber error =
        parts.savedData ? storeSavedData(stream, parts.savedDataNumber) : leaveOutSavedData();
    // Adds the general message on top of the cause, which stays in the chain of errors.
    if (error) return setError(storingDataFailed, error);
    // The record above already contains the old moment. This only makes the open document forget
    // it, as after loading.
    if (!isPrintDateSet()) printDate_ = printTime_ = -1;
    return isSubreport() ? errors::none : writeReportInfo();
}

ErrorNumber RDReportDocument::writeReportInfo() {
    ReportInfoSummary summary;
    if (ErrorNumber error = summary.gatherReportInfo(*this)) return error;
    return summary.write(*rootStorage());
}

}  // namespace varnock
