// The document that holds a report: its definition, the surroundings of its formulas, the streams that others
// attach to it, and all of them in the file. The document that runs reports derives from it and adds the data
// of the last run, pages and hosts.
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

// Of the program that wrote a file.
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
    // The former report ends, with the surroundings of its formulas.
    void setReportDefinition(std::unique_ptr<RDReportDefinition> definition);
    // An empty report in the place of the present one.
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
    // Tells the documents of a process apart, from 1.
    DWORD runningNumber() const noexcept { return runningNumber_; }
    // By another subreport; case doesn't count.
    bool isSubreportNameTaken(TextView name) const;
    void dropUnusedSubdocuments();

    // --- One date and time hold for a report with all its subreports; -1 when they aren't set.
    LONG getPrintDate() const noexcept { return rootReport().printDate_; }
    LONG getPrintTime() const noexcept { return rootReport().printTime_; }
    bool isPrintDateSet() const noexcept { return rootReport().printDateSet_; }
    // `given`: by a user or host, and kept with the report.
    void setPrintDate(LONG day, bool given);
    void setPrintTime(LONG seconds, bool given);
    // Those that aren't set become the present ones.
    void completePrintMoment();

    // --- Whether the data of the last run goes into the file; the main report's answer counts. Setting it
    // holds for the whole report, or only from here down.
    bool getSaveDataWithReport() const noexcept { return saveData_; }
    bool getSaveSummariesWithReport() const noexcept { return saveSummaries_; }
    void setSaveDataWithReport(bool on, bool fromHere = false);
    void setSaveSummariesWithReport(bool on, bool fromHere = false);

    // --- Streams that others attach to the report. The document keeps them through every save.
    // The one of the root document, which all subreports share.
    TempStreamFactory& getTempStreamFactory();
    // Made by `getTempStreamFactory()`, which keeps the stream. Streams with ".data" in their names are saved
    // only with the data.
    void addAttachedStream(CZFileBase& stream, const CString& name);

    // A job begins: until `resumeSections`, all sections are in `RDSection::State::formatted`.
    void suspendSections();
    void resumeSections();
    // A job prints, exports or formats pages: hosts must not change the report.
    bool isProcessing() const noexcept { return sectionsSuspended_; }
    // While it lasts, nobody may delete parts of the report: hosts that hear of its steps may look at them,
    // but change nothing. They hear of the whole change only afterwards.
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
    // In the whole process, on any thread.
    static bool isAnyProcessing() noexcept;
    // For the few changes that are allowed during a job: the field stays in use until the job has ended.
    void keepForJob(RDFieldDefinition& field);

    // --- While a report is closed, what its file holds stays as it is. The main report's answer counts.
    bool isClosing() const noexcept { return closing_ || rootReport().closing_; }
    void setClosing(bool closing) noexcept { closing_ = rootReport().closing_ = closing; }
    bool destroyBinaryData(DWORD number, TextView prefix = {}) override {
        return !isClosing() && CZDoc::destroyBinaryData(number, prefix);
    }
    // 1, 2, 3 ... across the report and its subreports; data sources stamp themselves with it.
    DWORD getNextGeneration() noexcept { return ++rootReport().generation_; }
    // While the data of all parameter sets is brought up to date for a save.
    bool isParameterRefreshRunning() const noexcept { return rootReport().parameterRefreshRunning_; }

    // --- What ends the jobs of the report and its subreports: these are one job at a time.
    JobCancel& jobCancel() const noexcept { return rootReport().jobCancel_; }

    // --- Long operations let the host's messages through, unless that is switched off here or in the main
    // report. Setting it there sets it in all subreports.
    void setCancelPollingEnabled(bool enabled) noexcept;
    bool isCancelPollingEnabled() const noexcept { return cancelPolling_ && rootReport().cancelPolling_; }
    // Does idle work and handles the messages that wait.
    void pollCancel();
    // Handles one message or, when none waits, does idle work; answers whether a message waits now.
    bool isCancelRequested();

    TimingStatistics& timingStatistics() noexcept { return timing_; }

    // --- What record processing, page formatting and hosts add.
    // Pages that are at hand point into the report, and go before any part of it does.
    virtual void discardViewFormatInfos() {}
    // Page 1 will show other records than the picture of it that goes into the report's file.
    void dropPreviewPicture();
    // What was read of the report's data doesn't fit any more.
    virtual void markDataSourcesChanged() {}
    virtual void discardAllSavedData() {}
    // Told to the root document, whose pages may show the section.
    virtual void sectionAdded(RDSection&) {}
    virtual void sectionRemoved(RDSection&) {}
    // Values for the parameters of this report and its subreports, asked of the user unless `quiet`. None, as
    // here, for a document that doesn't run its report.
    virtual ErrorNumber createParameters(bool quiet, std::unique_ptr<ReportParameters>& parameters);
    // The database's parameters have changed: the values of all runs follow.
    virtual ErrorNumber syncParameterValues() { return errors::none; }

    // In which the formula texts that hosts set are read.
    QVFormulaSyntax getFormulaSyntax() const noexcept { return formulaSyntax_; }
    void setFormulaSyntax(QVFormulaSyntax syntax) noexcept { formulaSyntax_ = syntax; }
    // Of the formula text that a host got last.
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
    // For hosts and exports, in the document that runs reports. `withData` holds for this one save.
    virtual ErrorNumber saveToFile(TextView path, bool withData, DWORD flags = 0);
    bool doSaveCopy(TextView path, bool remember, DWORD flags) override;
    bool askToSaveChanges() override;
    // A title that the report's author gave counts more.
    void SetTitle(TextView title) override;
    bool afterNew() override;
    void deleteContents() override;
    void loadContents(bool discardSavedData) override;
    void saveToStorage(DWORD flags) override;

    // Identities of the members that hosts see; they stay the same from save to save.
    struct DynamicType {
        GUID libraryId{};
        GUID interfaceId{};
        LONG cookie = 0;
        LONG nextMemberId = 16384;
    };
    DynamicType dynamicType;
    // Kept with the report; page data carries it.
    LONG headerValue() const noexcept { return headerValue_; }

    CString reportName;
    // Hosts set and read it on the main report; it isn't saved.
    bool generatesDataForHiddenObjects = false;
    // In the file that was read; that of this program for new reports.
    ReportVersion version;
    RDImportSource importSource;
    // What its charts share; they make it when they first need it (`getChartInterface`).
    std::unique_ptr<CZObject> chartInterface;

protected:
    virtual std::unique_ptr<ReportDatabase> createDatabase() = 0;
    // The report is about to end or be replaced: whatever refers to it must go now.
    virtual void reportEnding() {}

    // --- The data of the last run. A document that doesn't run its report has none, and what a file holds of
    // it is gone with the next save. The one that does overrides all of these.
    // Whether a file's data can be taken, and whether there is data that a save could write.
    virtual bool keepsSavedData() const { return false; }
    // `number` is that of the stream that lists the data. The record stream stands behind the report's
    // records, where saved charts and grids have theirs. Data that can't be used is no error; it is then
    // discarded.
    virtual ErrorNumber loadSavedData(TslvStream& stream, DWORD number, WORD format, bool& usable);
    virtual ErrorNumber storeSavedData(TslvStream& stream, DWORD number);
    // The oldest files list the saved data in their archive.
    virtual ErrorNumber loadArchivedData(CArchive& archive, WORD schema, bool& usable);
    // For a save without the data: removes what an earlier save left in the same storage.
    virtual ErrorNumber leaveOutSavedData();
    // The last step of a load, before unused subreports go. `withData`: the file's data was taken.
    virtual ErrorNumber prepareSavedDataForLoad(bool /*withData*/) { return errors::none; }

    // The next save writes no data, whatever the options say; they stay on, in the file too.
    bool leavesOutData_ = false;
    bool parameterRefreshRunning_ = false;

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
    // The fields of the definition need it to their end.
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
    int operations_ = 0;  // counted in the root document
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
