// One report: its areas and sections with their objects, its fields, groups, sorting, selection and settings.
#pragma once

#include <limits>
#include <memory>
#include <vector>

#include "fields/manager/field_manager.h"
#include "foundation/drawing/font_cache.h"
#include "foundation/printing/printer.h"
#include "model/areas/area_pair.h"
#include "model/areas/section.h"
#include "model/report/report_document.h"

namespace varnock {

class RDGraphicObject;
class RDHorizontalRulerDefinition;
class RDObjectLinkFormulas;
class RDReportAlert;
class RDSortField;
class RDSubreportObject;
class RDVerticalGuideline;

// What the model announces to a document's views and dependants; hosts know the numbers.
enum class ReportChange : DWORD {
    sectionHeight = 1000,
    objectPlaced = 1001,
    objectDeleted = 1002,
    objectMoved = 1003,
    objectChanged = 1004,
    formulaText = 1012,
    fieldFormat = 1018,
    guidelines = 1019,
    objectDetails = 1020,
    objectFormat = 1021,
    textContent = 1025,
    areas = 1027,
    sectionOptions = 1028,
    sectionDeleted = 1029,
    groupDeleted = 1030,
    drillDown = 1031,
    subreportLinks = 1033,
    printer = 1034,
    margins = 1035,
    stringComparison = 1046,
    sectionSuppressed = 1049,
    suppressWithoutRecords = 1051,
    subreportMoved = 1052,
    sqlExpressionText = 1062,
    groupingOnServer = 1064,
    headersOnDrillDown = 1070,
    formulaEdited = 1075
};

// Columns of label and multi-column reports.
struct DetailColumnLayout {
    CString text1;
    CString text2;
    LONG columnWidth = 0;
    LONG values[4] = {};
    bool groupsFormatted = false;

    void fields(RecordFields& record);  // record 108
};

class RDReportDefinition : public CZObject, public ReportInterface {
    VARNOCK_RUNTIME_CLASS(RDReportDefinition)

    // A side that follows the printer.
    static constexpr LONG marginNotSet = std::numeric_limits<LONG>::min();

    explicit RDReportDefinition(ReportDocument* document = nullptr);
    ~RDReportDefinition() override;
    // A new report: page areas only where asked, since subreports have none. Without a printer the default one is
    // taken and the structure change ends here; otherwise the caller ends it.
    ErrorNumber initialize(std::unique_ptr<FieldDatabase> database, std::unique_ptr<Printer> printer,
                           bool withPageArea, bool loadDefaults);

    // --- Many changes at once: nothing is announced meanwhile, and the end compiles all formulas.
    void beginChangingReportStructure() noexcept { structureChanging_ = true; }
    ErrorNumber endChangingReportStructure(bool keepPrinter);
    bool isChangingStructure() const noexcept { return structureChanging_; }
    void broadcastChange(ReportChange change, CZChangeData* record = nullptr);

    // --- For fields and formulas.
    CZDoc* getDocument() const override { return document_; }
    ReportDocument* document() const noexcept { return document_; }
    FieldDatabase* getDatabase() const override { return database_.get(); }
    RDFieldManager* getFieldManager() const override { return fieldManager_.get(); }
    FLFormulaInterface* getFormulaInterface() const override;
    FontCache* getFontCache() const override;
    RDReportDefinition* getMainReport() const override;
    bool isLoading() const override { return structureChanging_; }
    StringComparison getStringComparisonMode() const override { return settings.comparison; }
    bool getCaseInsensitiveSQLData() const override { return !settings.caseSensitiveSQLData; }
    LONG getPrintDate() const override;
    LONG getPrintTime() const override;
    ReportGrid* findGrid(BYTE number) const override;
    bool anyGridDemandsGroupOrder() const override;
    RDFormulaFieldDefinition* getSpecialFormula(SpecialFormula which) const override;
    ReportAlert* findAlertByName(const CString& name) const override;
    ReportAlert* findAlertOfFormula(const RDFormulaFieldDefinitionBase& formula) const override;
    bool checkFieldUse(const RDFieldDefinition& field, const RDFieldDefinition& formula) const override;
    void removeFieldFromPlaces(RDFieldDefinition& field) override;
    void renameFieldReferences(const CString& oldName, const CString& newName, FieldKind kind) override;
    void renameColumnReferences(const CString& oldName, const CString& newName, bool enabled) override;
    void setDocumentError(ErrorNumber error) override;
    void announceChange(DWORD hint, CZObject* change) override;
    void setModified() override;

    // --- Areas, groups and sections (section_order.cpp).
    const std::vector<std::unique_ptr<RDAreaPair>>& areaPairs() const noexcept { return areaPairs_; }
    // In report order: report header, page header, group headers, details, group footers, report and page footer.
    const std::vector<RDSection*>& sections() const noexcept { return sections_; }
    LONG getGroupCount() const override;
    RDGroupAreaPair* getGroupAreaPair(LONG group) const override;
    RDPageAreaPair* getPageAreaPair() const;
    RDReportAreaPair* getReportAreaPair() const override;
    RDDetailArea* getDetailArea() const;
    RDAreaPair* getAreaPairForLevel(LONG level) const override;
    RDGroupAreaPair* findGroupAreaPair(const RDGroupOptions& options, bool ignoreDirection, bool byFieldOnly) const;
    LONG findSection(const RDSection& section) const;
    RDSection* getSection(AreaPairKind kind, WORD index, WORD groupNumber, bool header) const;
    bool isPlainGrouping() const;
    void addAreaPair(std::unique_ptr<RDAreaPair> pair, bool notify);
    void deleteGroup(RDGroupAreaPair& group);
    void reorderGroups(const std::vector<RDGroupAreaPair*>& order);
    void addSection(std::unique_ptr<RDSection> section);
    void deleteSection(RDSection& section);
    void toggleSectionSuppress(RDSection& section);
    void toggleAreaHideForDrillDown(RDArea& area);

    // --- Objects (object_placement.cpp).
    void insertObject(std::unique_ptr<RDReportObject> object, RDSection& section, const RECT& rect,
                      WORD index = ObjectPosition::none);
    ErrorNumber placeObjectAt(RDReportObject& object, RDSection& section, LONG x, LONG y, WORD index, WORD flags);
    void deleteObject(RDReportObject& object, bool fromStructure);
    ErrorNumber setObjectRect(RDReportObject& object, const RECT& rect, WORD flags = 0);
    ErrorNumber setObjectRectInSection(RDReportObject& object, RDSection& section, const RECT& rect, WORD flags);
    void setSectionHeight(RDSection& section, LONG height, bool allowShrink);
    ErrorNumber applyFieldFormat(RDFieldObject& object, const RDFieldFormat& format);
    ErrorNumber applyObjectFormat(RDReportObject& object, const RDReportObjectFormat& format);
    RDVerticalGuideline* addVerticalGuideline(LONG position, LONG index);
    bool getObjectPosition(const RDReportObject& object, ObjectPosition& position) const;
    RDReportObject* getObjectAtPosition(const ObjectPosition& position) const;
    RDFieldObject* findFieldObject(const RDFieldDefinition& field) const;
    template <class Visit>
    void forEachObject(Visit&& visit) const {
        for (RDSection* section : sections_) {
            for (const auto& object : section->objects()) visit(*object);
        }
    }
    RDHorizontalRulerDefinition* horizontalRuler() const noexcept { return horizontalRuler_.get(); }

    // --- Names in formatted output (object_names.cpp).
    CString makeUniqueObjectName(TextView base, bool sanitize) const;
    bool isNameFree(TextView name) const;
    bool registerObjectName(const CString& name);
    void assignDefaultNames();
    void clearNames();
    ErrorNumber registerTags();
    RDXmlTag& tag() noexcept { return tag_; }

    // --- Formulas and selection (report_formulas.cpp, selection_formula.cpp, evaluation_rules.cpp).
    ErrorNumber compileAllFormulas();
    ErrorNumber prepareSQLExpressionFields();
    void recompileObjectFormulas();
    void setFormulaText(RDFormulaFieldDefinition& formula, const CString& text, QVFormulaSyntax syntax);
    void setFormulaTextIfChanged(RDFormulaFieldDefinition& formula, const CString& text, QVFormulaSyntax syntax);
    void setSQLExpressionText(RDFieldDefinition& field, const CString& text);
    // The record selection, joined with an additional one.
    ErrorNumber buildSelectionFormula(FieldReference& formula);
    bool isEvaluableWith(const RDFieldDefinition& field, const std::vector<RDFieldDefinition*>& used) const;
    bool isAtGroupLevel(const RDFieldDefinition& a, const RDFieldDefinition& b) const;

    // --- Sort fields, alerts, grids, subreports (sort_field_lists.cpp, alert_list.cpp, registries.cpp).
    const std::vector<std::unique_ptr<RDSortField>>& recordSortFields() const noexcept { return recordSortFields_; }
    const std::vector<std::unique_ptr<RDSortField>>& groupSortFields() const noexcept { return groupSortFields_; }
    // At the end of the list, or in the place of another one.
    bool setRecordSortField(WORD index, std::unique_ptr<RDSortField> field);
    bool setGroupSortField(WORD index, std::unique_ptr<RDSortField> field);
    bool removeRecordSortField(WORD index);
    bool removeGroupSortField(WORD index, bool fixGroups);
    const std::vector<CountedPtr<RDReportAlert>>& alerts() const noexcept { return alerts_; }
    bool addAlert(RDReportAlert& alert);
    bool removeAlert(RDReportAlert& alert);
    void sortAlerts();
    const std::vector<RDSubreportObject*>& subreports() const noexcept { return subreports_; }
    void registerSubreportObject(RDSubreportObject& object);
    void unregisterSubreportObject(RDSubreportObject& object);
    bool usesTotalPageCountOrAlerts() const;

    // --- Printer and page (page_geometry.cpp). Subreports use the main report's.
    Printer* getPrinter() const;
    void setPrinter(std::unique_ptr<Printer> printer, bool discardPrevious, bool notify);
    void reloadPrinter();
    void updateAllSections();
    void refreshLayout();
    void alignObjectsOnGuidelines();
    void setMargins(const RECT& margins);
    bool getMargins(RECT& margins) const;
    const RECT& storedMargins() const noexcept { return margins_; }
    SIZE getPrintablePageSize() const;

    // --- Settings. Those with an operation are announced when they change.
    struct Settings {
        StringComparison comparison = StringComparison::exact;
        bool caseSensitiveSQLData = false;
        bool useIndexForSpeed = true;
        WORD convertDateTimeType = 2;
        bool convertNullFieldToDefault = false;
        bool convertOtherNullsToDefault = false;
        bool morePrintEngineErrorMessages = true;
        bool enableAsyncQuery = false;
        bool enableSelectDistinctRecords = false;
        bool verifyOnEveryPrint = true;
        bool verifyStoredProceduresOnFirstRefresh = false;
        bool groupingOnServer = false;
        bool suppressPrintingIfNoRecords = false;
        bool showAllHeadersOnDrillDown = false;
        bool alwaysSortLocally = false;
        bool keepImageColourDepth = false;
        bool use70TextCompatibility = false;
        bool scaleMarginsToPrinter = false;
        bool descriptiveNaming = false;
        LONG multiplyFontSize = 100;
        LONG reportFormatStyle = 0;
        LONG sourceKind = 0;
        WORD pagesAcross = 1;
        // Kept with the report; nothing here knows their meaning.
        WORD words[4] = {1, 1, 0, 0};
        LONG number = 0;
        CString text;
    };
    Settings settings;
    DetailColumnLayout detailColumnLayout;
    ReportKind reportKind = ReportKind::columnar;
    void setGroupingOnServer(bool on, bool notify);
    void setStringComparison(StringComparison mode);
    void setSuppressPrintingIfNoRecords(bool on);
    void setShowAllHeadersOnDrillDown(bool on);

    // --- Records (report_records.cpp) and the oldest form (report_archive.cpp).
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;

    // The end of a sort field's field takes the sort field with it.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

private:
    void insertSectionInOrder(RDSection& section, WORD rank);
    void rebuildSectionList();

    ReportDocument* document_;
    bool structureChanging_ = true;
    std::unique_ptr<Printer> printer_;
    std::unique_ptr<Printer> previousPrinter_;
    std::unique_ptr<FontCache> fontCache_;
    std::unique_ptr<FieldDatabase> database_;
    std::unique_ptr<RDFieldManager> fieldManager_;
    RECT margins_{marginNotSet, marginNotSet, marginNotSet, marginNotSet};
    std::unique_ptr<RDHorizontalRulerDefinition> horizontalRuler_;
    std::vector<std::unique_ptr<RDAreaPair>> areaPairs_;
    std::vector<RDSection*> sections_;
    std::vector<RDSubreportObject*> subreports_;
    FieldReference recordSelection_;
    FieldReference groupSelection_;
    FieldReference additionalSelection_;
    FieldReference recordSearch_;
    FieldReference groupSearch_;
    std::vector<std::unique_ptr<RDSortField>> recordSortFields_;
    std::vector<std::unique_ptr<RDSortField>> groupSortFields_;
    std::vector<CountedPtr<RDReportAlert>> alerts_;
    std::vector<CString> objectNames_;  // sorted
    RDXmlTag tag_;
    std::unique_ptr<RDObjectLinkFormulas> linkFormulas_;
};

}  // namespace varnock
