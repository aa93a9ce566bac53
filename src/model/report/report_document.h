// The document that holds a report: its definition, the surroundings of its formulas, and both in the file.
// Saved data, pages and hosts join in the classes that derive from it.
#pragma once

#include "fields/value_types.h"
#include "foundation/document/document.h"

namespace varnock {

class FLFormulaInterface;
class RDReportDefinition;
class RDReportFormulaInterface;
class RDSection;
class ReportDatabase;
class ReportParameters;

enum class ReportKind : LONG { columnar = 0, label = 1, multiColumn = 2 };

// Of the program that wrote a file.
struct ReportVersion {
    WORD major = 10;
    WORD minor = 2;
    BYTE letter = 0;

    friend auto operator<=>(const ReportVersion&, const ReportVersion&) = default;
};

// Where a report was imported from.
struct ImportSource {
    CString path;
    LONG date = -1;
    LONG time = -1;
    bool isFrozen = false;  // never imported again
    LONG fileDate = -1;
    LONG fileTime = -1;

    void fields(RecordFields& record);
};

class RDReportDocument : public CZDoc {
    VARNOCK_RUNTIME_CLASS(RDReportDocument)

    RDReportDocument();
    RDReportDocument(RDReportDocument& parent, DWORD number);
    ~RDReportDocument() override;

    RDReportDefinition* reportDefinition() const noexcept { return definition_.get(); }
    // What went before ends, with the surroundings of its formulas.
    void setReportDefinition(std::unique_ptr<RDReportDefinition> definition);
    // An empty report in the place of the present one.
    ErrorNumber createReportDefinition();
    FLFormulaInterface* formulaInterface() const noexcept;
    ErrorNumber createFormulaInterface();
    virtual ReportKind reportKind() const { return ReportKind::columnar; }

    RDReportDocument* parentReport() const noexcept {
        return static_cast<RDReportDocument*>(parentDocument());
    }
    RDReportDocument& rootReport() const noexcept {
        return static_cast<RDReportDocument&>(*getRootDocument());
    }
    bool isSubreport() const noexcept { return parentDocument() != nullptr; }

    // --- What record processing, page formatting and hosts add.
    // What was read of the report's data doesn't fit any more.
    virtual void markDataSourcesChanged() {}
    virtual void discardAllSavedData() {}
    // Told to the root document, whose pages may show the section.
    virtual void sectionAdded(RDSection&) {}
    virtual void sectionRemoved(RDSection&) {}
    // An error in the background, for a later report to the user.
    virtual void setError(ErrorNumber error) { lastError_ = error; }
    ErrorNumber lastError() const noexcept { return lastError_; }
    // Values for the parameters of this report and its subreports, asked of the user unless `quiet`.
    virtual ErrorNumber createParameters(bool quiet, std::unique_ptr<ReportParameters>& parameters);
    virtual ErrorNumber syncParameters(ReportParameters&) { return errors::none; }

    // Of the formula text that a host got last.
    QVFormulaSyntax getLastGetFormulaSyntax() const noexcept { return lastGetFormulaSyntax_; }
    void setLastGetFormulaSyntax(QVFormulaSyntax syntax) noexcept { lastGetFormulaSyntax_ = syntax; }

    // Ignored while the report's structure changes.
    void setModified(bool modified, bool keepStamp) override;
    bool afterNew() override;
    void deleteContents() override;
    void loadContents(bool discardSavedData) override;
    void saveToStorage(DWORD flags) override;

    CString reportName;
    // In the file that was read; that of this program for new reports.
    ReportVersion version;
    // -1 when not set. The root document's hold for all.
    LONG printDate = -1;
    LONG printTime = -1;
    bool isPrintDateSet = false;
    bool saveDataWithReport = false;
    bool saveSummariesWithReport = false;
    ImportSource importSource;

protected:
    virtual std::unique_ptr<ReportDatabase> createDatabase() = 0;

private:
    friend class RDReportDefinition;

    // Identities of the members that hosts see; they stay the same from save to save.
    struct DynamicType {
        GUID libraryId{};
        GUID interfaceId{};
        LONG cookie = 0;
        LONG nextMemberId = 16384;
    };

    void fields(RecordFields& record, bool& hasFormulaInterface);
    ErrorNumber load(TslvStream& stream);
    ErrorNumber save(TslvStream& stream);

    // The fields of the definition need it to their end.
    std::unique_ptr<RDReportFormulaInterface> formulas_;
    std::unique_ptr<RDReportDefinition> definition_;
    LONG headerValue_ = 0;
    LONG extraValue_ = 0;
    DynamicType dynamicType_;
    ErrorNumber lastError_;
    QVFormulaSyntax lastGetFormulaSyntax_ = QVFormulaSyntax::varnock;
};

}  // namespace varnock
