// The document of a report: its definition, the environment of its formulas, streams that other code
// attaches, and the loading and saving of these. The document that runs reports derives from it and adds the
// data of the last run, pages and hosts.
#pragma once

#include <list>

#include "fields/definitions/field_reference.h"
#include "fields/value_types.h"
#include "foundation/document/document.h"
#include "model/document/import_source.h"
#include "model/document/timing_statistics.h"
#include "platform/threads/job_cancel.h"

namespace varnock {

class FLFormulaInterface;
class RDReportDefinition;
class RDReportFormulaInterface;
class RDSection;
class ReportDatabase;
class ReportParameters;
class TempStreamFactory;

enum class ReportKind : LONG { columnar = 0, label = 1, multiColumn = 2 };

// The version of the program that wrote a file.
struct ReportVersion {
    WORD major = 10;
    WORD minor = 2;
    BYTE letter = 0;

    friend auto operator<=>(const ReportVersion&, const ReportVersion&) = default;
};

class RDReportDocument : public CZDoc {
    VARNOCK_RUNTIME_CLASS(RDReportDocument)

    RDReportDocument();
    RDReportDocument(RDReportDocument& parent, DWORD number);
    ~RDReportDocument() override;

    RDReportDefinition* reportDefinition() const noexcept { return definition_.get(); }
    // Replaces the report, and deletes the previous one with the environment of its formulas.
    void setReportDefinition(std::unique_ptr<RDReportDefinition> definition);
    // Replaces the report with an empty one.
    ErrorNumber createReportDefinition();
    FLFormulaInterface* getFormulaInterface() const noexcept;
    ErrorNumber createFormulaInterface();
    virtual ReportKind reportKind() const { return ReportKind::columnar; }

    RDReportDocument* parentReport() const noexcept {
        return static_cast<RDReportDocument*>(parentDocument());
    }
    RDReportDocument& rootReport() const noexcept {
        return static_cast<RDReportDocument&>(*getRootDocument());
    }
    bool isSubreport() const noexcept { return parentDocument() != nullptr; }
    // Returns a number that is unique among the documents of the process, from 1.
    DWORD runningNumber() const noexcept { return runningNumber_; }
    // Whether another subreport has the name, regardless of case.
    bool isSubreportNameTaken(TextView name) const;
    void dropUnusedSubdocuments();

    // --- The print date and time, which a report shares with its subreports; -1 if they aren't set.
    LONG getPrintDate() const noexcept { return rootReport().printDate_; }
    LONG getPrintTime() const noexcept { return rootReport().printTime_; }
    bool isPrintDateSet() const noexcept { return rootReport().printDateSet_; }
    // `given` means that a user or host has set the value, which is then saved with the report.
    void setPrintDate(LONG day, bool given);
    void setPrintTime(LONG seconds, bool given);
    // Sets a missing date or time to the current one.
    void completePrintMoment();

    // --- Whether the data of the last run is saved. Only the main report's setting counts.
    bool getSaveDataWithReport() const noexcept { return saveData_; }
    bool getSaveSummariesWithReport() const noexcept { return saveSummaries_; }
    // These two change the whole report or, with `fromHere`, this document and its subreports.
    void setSaveDataWithReport(bool on, bool fromHere = false);
    void setSaveSummariesWithReport(bool on, bool fromHere = false);

    // --- Streams that other code attaches to the report. The document keeps them in every save.
    // Returns the factory of the root document, which all subreports share.
    TempStreamFactory& getTempStreamFactory();
    // Attaches a stream that `getTempStreamFactory()` has created and still owns. Streams with ".data" in
    // their names are saved only with the data.
    void addAttachedStream(CZFileBase& stream, const CString& name);

    // Called when a job begins: puts all sections into `RDSection::State::formatted` until `resumeSections`.
    void suspendSections();
    void resumeSections();
    // Whether a job prints, exports or formats pages, so that hosts must not change the report.
    bool isProcessing() const noexcept { return sectionsSuspended_; }
    // A scope in which nobody may delete parts of the report. Hosts that are notified meanwhile may read the
    // report but not change it. They are notified of the whole change only afterwards.
    class Operation {
    public:
        explicit Operation(const RDReportDocument& document) noexcept : root_(document.rootReport()) {
            ++root_.operations_;
        }
        ~Operation() { --root_.operations_; }
        Operation(const Operation&) = delete;
        Operation& operator=(const Operation&) = delete;

    private:
        RDReportDocument& root_;
    };
    bool isInOperation() const noexcept { return rootReport().operations_ > 0; }
    // Whether any document of the process runs a job, on any thread.
    static bool isAnyProcessing() noexcept;
    // Counts the field as used until the running job ends, even if a host changes the condition formula or
    // the text that uses it.
    void keepForJob(RDFieldDefinition& field);

    // --- While a report or its main report is being closed, its file isn't changed.
    bool isClosing() const noexcept { return closing_ || rootReport().closing_; }
    void setClosing(bool closing) noexcept { closing_ = rootReport().closing_ = closing; }
    bool destroyBinaryData(DWORD number, TextView prefix = {}) override {
        return !isClosing() && CZDoc::destroyBinaryData(number, prefix);
    }
    // Returns 1, 2, 3 ... across the report and its subreports. Data sources use the numbers to mark runs.
    DWORD getNextGeneration() noexcept { return ++rootReport().generation_; }

    // --- Cancels the jobs of a report and its subreports, which count as one job.
    JobCancel& jobCancel() const noexcept { return rootReport().jobCancel_; }

    // --- Long operations process the host's messages, unless this is disabled here or in the main report.
    // Applies to this report and its subreports.
    void setCancelPollingEnabled(bool enabled) noexcept;
    bool isCancelPollingEnabled() const noexcept { return cancelPolling_ && rootReport().cancelPolling_; }
    // Does idle work and processes the waiting messages.
    void pollCancel();
    // Processes one message or, if none is waiting, does idle work. Returns whether a message is waiting
    // afterwards.
    bool isCancelRequested();

    TimingStatistics& timingStatistics() noexcept { return timing_; }

    // --- For record processing, page formatting and hosts, which override most of these functions.
    // Discards the formatted pages, which point into the report and must be deleted before any part of it.
    virtual void discardViewFormatInfos() {}
    // Drops the picture of page 1 that is saved with the report, because the page will show other records.
    void dropPreviewPicture();
    // Called when the data that was read no longer matches the report.
    virtual void markDataSourcesChanged() {}
    virtual void discardAllSavedData() {}
    // Called for the main report when a section is added to it or to a subreport.
    virtual void sectionAdded(RDSection&) {}
    virtual void sectionRemoved(RDSection&) {}
    // Creates the values for the parameters of this report and its subreports, and asks the user for them
    // unless `quiet`. Sets `parameters` to null if the document can't run its report.
    virtual ErrorNumber createParameters(bool quiet, std::unique_ptr<ReportParameters>& parameters);
    // Called when the database's parameters have changed: updates the values of all runs.
    virtual ErrorNumber syncParameterValues() { return errors::none; }

    // Returns the syntax in which formula texts from hosts are read.
    QVFormulaSyntax getFormulaSyntax() const noexcept { return formulaSyntax_; }
    void setFormulaSyntax(QVFormulaSyntax syntax) noexcept { formulaSyntax_ = syntax; }
    // Returns the syntax of the last formula text that a host has read.
    QVFormulaSyntax getLastGetFormulaSyntax() const noexcept { return lastGetFormulaSyntax_; }
    void setLastGetFormulaSyntax(QVFormulaSyntax syntax) noexcept { lastGetFormulaSyntax_ = syntax; }

    // The last error that was reported, for hosts that ask later.
    ErrorNumber lastError() const noexcept { return lastError_; }
    bool reportWarning(ErrorNumber number, WORD& flags) override;
    bool reportError(ErrorNumber number) override;

    // Ignored while the report's structure changes.
    void setModified(bool modified, bool keepStamp) override;
    bool acceptsSchema(WORD sideArchive) const override;
    ErrorNumber openDocument(TextView path, AccessMode mode, bool useTemporaryCopy) override;
    // For hosts and exports. Only the document that runs reports supports it. `withData` saves the data this
    // once, even if the report's setting leaves it out.
    virtual ErrorNumber saveToFile(TextView path, bool withData, DWORD flags = 0);
    bool doSaveCopy(TextView path, bool remember, DWORD flags) override;
    bool askToSaveChanges() override;
    // Ignores `title` if the report's author has set one.
    void SetTitle(TextView title) override;
    bool afterNew() override;
    void deleteContents() override;
    void loadContents(bool discardSavedData) override;
    void saveToStorage(DWORD flags) override;

    // The ids of the interface that gives hosts the report's sections and objects as properties with their
    // names. Saved, so that the ids stay the same.
    struct DynamicType {
        GUID libraryId{};
        GUID interfaceId{};
        LONG cookie = 0;
        LONG nextMemberId = 16384;
    };
    DynamicType dynamicType;
    // A number from the report's file, which is only saved again and passed to exports.
    LONG headerValue() const noexcept { return headerValue_; }

    CString reportName;
    // Hosts set and read it on the main report; it isn't saved.
    bool generatesDataForHiddenObjects = false;
    // The version in the file that was read, or this program's version for new reports.
    ReportVersion version;
    RDImportSource importSource;
    // Shared by the report's charts, which create it when they first need it (`getChartInterface`).
    std::unique_ptr<CZObject> chartInterface;

protected:
    virtual std::unique_ptr<ReportDatabase> createDatabase() = 0;
    // Called before the report is deleted or replaced: must delete everything that refers to it.
    virtual void reportEnding() {}

    // --- The data of the last run. Only the document that runs reports keeps it, and overrides all of these.
    // Whether the document can load a file's data, and whether it has data to save.
    virtual bool keepsSavedData() const { return false; }
    // `number` identifies the stream that lists the data. `stream` is positioned behind the report's records,
    // where the saved data of charts and grids begins. Unusable data is no error: `usable` is then false, and
    // the data is discarded.
    virtual ErrorNumber loadSavedData(TslvStream& stream, DWORD number, WORD format, bool& usable);
    virtual ErrorNumber storeSavedData(TslvStream& stream, DWORD number);
    // Loads the saved data of the oldest files, whose archive lists it.
    virtual ErrorNumber loadArchivedData(CArchive& archive, WORD schema, bool& usable);
    // Called for a save without the data: removes the data that an earlier save left in the same storage.
    virtual ErrorNumber leaveOutSavedData();
    // Called at the end of loading, before unused subreports are deleted. `withData` means that the file's
    // data was loaded.
    virtual ErrorNumber prepareSavedDataForLoad(bool /*withData*/) { return errors::none; }

    // Whether the next save leaves out the data. The options for saving data stay on, also in the file.
    bool leavesOutData_ = false;

private:
    friend class RDReportDefinition;

    struct AttachedStream {
        DWORD number;  // in the file that is being read or written
        CString name;
        CZFileBase* file;
    };
    struct StoredParts;

    void readArchive(std::unique_ptr<CZFileBase> file, bool discardSavedData);
    ErrorNumber serializeDocument(CArchive& archive, bool discardSavedData);
    ErrorNumber destroyOldSavedDataStreams(CArchive& archive, WORD schema);

    void fields(RecordFields& record, StoredParts& parts);
    ErrorNumber readDocument(TslvStream& stream, bool discardSavedData);
    ErrorNumber writeDocument(TslvStream& stream, DWORD flags);
    ErrorNumber writeReportInfo();
    void extraFields(RecordFields& record);
    void makeNameUnique();
    void finishStructure();
    void shareErrorSetting();
    ErrorNumber finishLoading(bool saveData, bool saveSummaries, bool withData);

    void attachedFields(RecordFields& record, bool withData);
    ErrorNumber loadAttachedStreams(const std::vector<AttachedStream>& stored);
    ErrorNumber storeAttachedStreams(const std::vector<AttachedStream>& stored);
    void releaseAttachedStreams();

    const DWORD runningNumber_;
    // Declared before `definition_`, because the definition's fields need it until they are deleted.
    std::unique_ptr<RDReportFormulaInterface> formulas_;
    std::unique_ptr<RDReportDefinition> definition_;
    std::unique_ptr<TempStreamFactory> tempStreams_;
    std::vector<AttachedStream> attachedStreams_;
    LONG headerValue_ = 0;
    LONG extraValue_ = 0;
    LONG printDate_ = -1;
    LONG printTime_ = -1;
    bool printDateSet_ = false;
    bool saveData_ = false;
    bool saveSummaries_ = false;
    bool sectionsSuspended_ = false;
    int operations_ = 0;  // used only in the root document
    std::list<FieldReference> keptForJob_;
    bool closing_ = false;
    bool cancelPolling_ = true;
    mutable JobCancel jobCancel_;
    DWORD generation_ = 0;
    TimingStatistics timing_{*this};
    ErrorNumber lastError_;
    QVFormulaSyntax formulaSyntax_ = QVFormulaSyntax::varnock;
    QVFormulaSyntax lastGetFormulaSyntax_ = QVFormulaSyntax::varnock;
};

}  // namespace varnock
