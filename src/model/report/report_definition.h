// One report: its areas and sections with their objects, its fields, groups, sorting, selection and settings.
// The headings below name the files of the operations under them; without one it is report_definition.cpp.
#pragma once

#include <limits>
#include <memory>
#include <unordered_map>
#include <vector>

#include "fields/manager/field_manager.h"
#include "foundation/drawing/font_manager.h"
#include "foundation/printing/printer.h"
#include "model/areas/area_pair.h"
#include "model/areas/section.h"
#include "model/document/report_document.h"
#include "model/report/database_settings.h"
#include "model/report/detail_columns.h"
#include "model/report/own_formula.h"
#include "model/report/report_change.h"
#include "model/report/report_database.h"

namespace varnock {

class JoinedSelection;
class RDAnalysisObject;
class RDBurstingField;
class RDGridObject;
class RDHorizontalRulerDefinition;
class RDOLAPCubeManager;
class RDObjectLinkFormulas;
class RDPromptingVarLinkObject;
class RDReportAlert;
class RDSQLExpressionFieldDefinition;
class RDSortField;
class RDSubreportObject;
class RDTextObject;
class RDVerticalGuideline;
class ReportParameters;

class RDReportDefinition : public CZObject, public ReportInterface {
    VARNOCK_RUNTIME_CLASS(RDReportDefinition)

    // A side that follows the printer.
    static constexpr LONG marginNotSet = std::numeric_limits<LONG>::min();

    explicit RDReportDefinition(RDReportDocument* document = nullptr);
    ~RDReportDefinition() override;
    // A new report: page areas only where asked, since subreports have none. Without a printer the default
    // one is taken and the structure change ends here; otherwise the caller ends it.
    ErrorNumber initialize(std::unique_ptr<ReportDatabase> database, std::unique_ptr<Printer> printer,
                           bool withPageArea, bool loadDefaults);

    // --- Many changes at once (structure_change.cpp): nothing is announced meanwhile, and the end compiles
    // all formulas.
    void beginChangingReportStructure() noexcept { structureChanging_ = true; }
    ErrorNumber endChangingReportStructure(bool keepPrinter);
    bool isChangingStructure() const noexcept { return structureChanging_; }
    // The end of every change: the object settles, the pages go, hosts hear of it, and the report is
    // modified. Without an object, those settle that hear of the change as dependants. In a format event it
    // does nothing, and a job that runs keeps its data and pages. Whoever hears of it may delete anything.
    void changed(ReportChange change, RDReportObject* object = nullptr, CZChangeData* record = nullptr);
    // Tells the document's views, whatever goes on.
    void broadcastChange(ReportChange change, CZChangeData* record = nullptr);

    // --- For fields and formulas.
    CZDoc* getDocument() const override { return document_; }
    RDReportDocument* document() const noexcept { return document_; }
    FieldDatabase* getDatabase() const override { return database_.get(); }
    ReportDatabase* database() const noexcept { return database_.get(); }
    RDFieldManager* getFieldManager() const override { return fieldManager_.get(); }
    FLFormulaInterface* getFormulaInterface() const override;
    FontCache* getFontCache() const override;
    RDOLAPCubeManager* getOlapCubes() const override { return olapCubes_.get(); }
    RDReportDefinition* getMainReport() const override;
    bool isLoading() const override { return structureChanging_; }
    StringComparison getStringComparisonMode() const override { return comparison_; }
    bool getCaseInsensitiveSQLData() const override { return !databaseSettings.caseSensitiveSQLData; }
    LONG getPrintDate() const override;
    LONG getPrintTime() const override;
    ReportGrid* findGrid(BYTE number) const override;
    bool anyGridDemandsGroupOrder() const override;
    bool getGridValueType(ReportObject& element, const CString& name, ValueType& type) const override;
    DSFieldDataValue* getObjectValueSource(ReportObject& element, const CString& name) const override;
    RDFormulaFieldDefinition* getSpecialFormula(SpecialFormula which) const override;
    ReportAlert* findAlertByName(const CString& name) const override;
    ReportAlert* findAlertOfFormula(const RDFormulaFieldDefinitionBase& formula) const override;
    bool checkFieldUse(const RDFieldDefinition& field, const RDFieldDefinition& formula) const override;
    void removeFieldFromPlaces(RDFieldDefinition& field) override;
    void renameFieldReferences(const CString& oldName, const CString& newName, FieldKind kind) override;
    void renameColumnReferences(const CString& oldName, const CString& newName, bool updateTexts) override;
    void setDocumentError(ErrorNumber error) override;
    void announceChange(DWORD hint, CZChangeData* change) override;
    void setModified() override;
    ErrorNumber syncParameterValues() override;

    // --- Areas, groups and sections (section_order.cpp).
    const std::vector<std::unique_ptr<RDAreaPair>>& areaPairs() const noexcept { return areaPairs_; }
    // In report order: report header, page header, group headers, details, group footers, report and page
    // footer.
    const std::vector<RDSection*>& sections() const noexcept { return sections_; }
    // From the outermost one inwards.
    std::vector<RDGroupAreaPair*> groups() const;
    LONG getGroupCount() const override;
    RDGroupAreaPair* getGroupAreaPair(LONG group) const override;
    RDPageAreaPair* getPageAreaPair() const;
    RDReportAreaPair* getReportAreaPair() const override;
    RDDetailArea* getDetailArea() const;
    // 0 the report, then the groups; everything above is the details.
    RDAreaPair* getAreaPairForLevel(LONG level) const override;
    // -1 when it isn't there.
    LONG findAreaPair(const RDAreaPair& pair) const;
    LONG findSection(const RDSection& section) const;
    RDGroupAreaPair* findGroupAreaPair(const RDGroupOptions& options, bool ignoreDirection,
                                       bool byFieldOnly) const;
    RDSection* getSection(AreaPairKind kind, WORD index, WORD groupNumber, bool header) const;
    bool anyHierarchicalGroup() const;
    bool isPlainGrouping() const;
    // In front of the details.
    void addAreaPair(std::unique_ptr<RDAreaPair> pair, bool notify);
    // The innermost one, with a group for each value of the field.
    RDGroupAreaPair& addGroup(RDFieldDefinition& field);
    void deleteGroup(RDGroupAreaPair& group);
    void reorderGroups(const std::vector<RDGroupAreaPair*>& order);
    // At its own index in its area.
    void addSection(std::unique_ptr<RDSection> section);
    // Its objects go too. Without them, the caller gets the section.
    std::unique_ptr<RDSection> deleteSection(RDSection& section, bool deleteObjects = true);
    void toggleSectionSuppress(RDSection& section);
    void toggleAreaHideForDrillDown(RDArea& area);

    // --- Objects (object_placement.cpp).
    template <class Object>
    Object& insertObject(std::unique_ptr<Object> object, RDSection& section, const RECT& rect,
                         WORD index = ObjectPosition::none) {
        Object& added = *object;
        takeObject(std::move(object), section, rect, index);
        return added;
    }
    ErrorNumber placeObjectAt(RDReportObject& object, RDSection& section, LONG x, LONG y, WORD index,
                              WORD flags);
    // `fromStructure`: it goes because something else goes or is made anew.
    void deleteObject(RDReportObject& object, bool fromStructure);
    ErrorNumber setObjectRect(RDReportObject& object, const RECT& rect, WORD flags = 0);
    // The section grows where it must. What doesn't fit into the column of a label is cut or stays where it
    // is.
    ErrorNumber setObjectRectInSection(RDReportObject& object, RDSection& section, const RECT& rect,
                                       WORD flags);
    void setSectionHeight(RDSection& section, LONG height, bool allowShrink);
    ErrorNumber applyFieldFormat(RDFieldObject& object, const RDFieldFormat& format);
    ErrorNumber applyObjectFormat(RDReportObject& object, const RDReportObjectFormat& format);
    RDVerticalGuideline* addVerticalGuideline(LONG position, LONG index);
    // With all vertical guidelines.
    void deleteHorizontalRuler();
    ErrorNumber alignObjectsOnGuidelines();
    bool getObjectPosition(const RDReportObject& object, ObjectPosition& position) const;
    RDReportObject* getObjectAtPosition(const ObjectPosition& position) const;
    RDFieldObject* findFieldObject(const RDFieldDefinition& field) const;
    void collectLines(std::vector<RDReportObject*>& lines) const;
    void collectBoxes(std::vector<RDReportObject*>& boxes) const;
    void deleteObjectsUsingField(RDFieldDefinition& field);
    void deleteGridsUsingField(RDFieldDefinition& field);
    // What the objects demand of their sections.
    struct SectionDemands {
        bool hasChart = false;
        bool hasMap = false;
        bool hasInterpretedText = false;
    };
    SectionDemands collectSectionDefaults() const;
    bool hasFlaggedObject() const;
    template <class Visit>
    void forEachObject(Visit&& visit) const {
        for (RDSection* section : sections_) {
            for (const auto& object : section->objects()) visit(*object);
        }
    }
    // The same, until a visitor answers an error.
    template <class Visit>
    ErrorNumber walkObjects(Visit&& visit) const {
        for (RDSection* section : sections_) {
            for (const auto& object : section->objects()) {
                if (ErrorNumber error = visit(*object)) return error;
            }
        }
        return errors::none;
    }
    RDHorizontalRulerDefinition* horizontalRuler() const noexcept { return horizontalRuler_.get(); }

    // --- Names of objects (object_names.cpp).
    // A heading that belongs to the object follows.
    bool renameObject(RDReportObject& object, const CString& newName);
    // The rest is for formatted output.
    CString makeUniqueObjectName(TextView base, bool sanitize) const;
    bool isNameFree(TextView name) const;
    bool registerObjectName(const CString& name);
    void assignDefaultNames();
    void clearNames();
    void registerTags();
    RDXmlTag& tag() noexcept { return tag_; }

    // --- Formulas and selection (report_formulas.cpp, selection_formula.cpp, evaluation_rules.cpp).
    ErrorNumber compileAllFormulas();
    ErrorNumber prepareSQLExpressionFields();
    void recompileObjectFormulas();
    void setFormulaText(RDFormulaFieldDefinition& formula, const CString& text, QVFormulaSyntax syntax);
    void setFormulaTextIfChanged(RDFormulaFieldDefinition& formula, const CString& text,
                                 QVFormulaSyntax syntax);
    void setSQLExpressionText(RDSQLExpressionFieldDefinition& field, const CString& text);
    // The record selection, joined with an additional one where there is one; `joined` keeps what had to be
    // made. When both don't compile together, the answer is the error, and the formula still has both texts.
    ErrorNumber buildSelectionFormula(RDFormulaFieldDefinition*& formula, JoinedSelection& joined) const;
    bool isEvaluableWith(const RDFieldDefinition& field, const std::vector<RDFieldDefinition*>& used) const;
    bool isEvaluableWithLinked(const RDFieldDefinition& field, const RDFormulaFieldDefinition& formula) const;
    bool isAtGroupLevel(const RDFieldDefinition& a, const RDFieldDefinition& b) const;
    void renameInGroups(const CString& oldName, const CString& newName, FieldKind kind);
    void renameSpecifiedGroup(const CString& oldColumn, const CString& newColumn, bool updateTexts);

    // --- Sort fields, alerts, grids, subreports (sort_field_lists.cpp, alert_list.cpp, grid_registry.cpp,
    // subreport_registry.cpp).
    using SortFields = std::vector<std::unique_ptr<RDSortField>>;
    const SortFields& recordSortFields() const noexcept { return recordSortFields_; }
    const SortFields& groupSortFields() const noexcept { return groupSortFields_; }
    // None past the end.
    RDSortField* getRecordSortField(WORD index) const;
    RDSortField* getGroupSortField(WORD index) const;
    // At the end of the list, or in the place of another one. Refused, the field stays the caller's.
    bool setRecordSortField(WORD index, std::unique_ptr<RDSortField>&& field);
    bool setGroupSortField(WORD index, std::unique_ptr<RDSortField>&& field);
    bool removeRecordSortField(WORD index);
    // `fixGroups`: a group that loses its only one has no top or bottom groups any more.
    bool removeGroupSortField(WORD index, bool fixGroups);
    void setGroupSortFields(const std::vector<RDSortField*>& fields);
    RDBurstingField* getBurstingField(WORD index) const;
    void addBurstingField(std::unique_ptr<RDBurstingField> field);

    const std::vector<CountedPtr<RDReportAlert>>& alerts() const noexcept { return alerts_; }
    bool addAlert(RDReportAlert* alert);
    bool removeAlert(RDReportAlert* alert);
    LONG getAlertCount(bool withSubreports) const;
    // The index loses the alerts that were passed; none at the end.
    RDReportAlert* getAlertAt(WORD& index, bool withSubreports) const;
    // The innermost groups' first.
    void sortAlerts();
    bool usesTotalPageCountOrAlerts() const;

    const std::vector<RDGridObject*>& crossTabs() const noexcept { return crossTabs_; }
    const std::vector<RDGridObject*>& olapGrids() const noexcept { return olapGrids_; }
    const std::vector<RDAnalysisObject*>& analysisObjects() const noexcept { return analysisObjects_; }
    // Gives the grid a number that no other of its kind has; notSupported when all are taken.
    ErrorNumber assignGridId(RDGridObject& grid);
    void registerGridObject(RDGridObject& grid);
    void removeGridObject(RDGridObject& grid);
    RDGridObject* findGridById(BYTE id) const;
    RDGridObject* findCrossTabById(BYTE id) const;
    RDGridObject* findOlapGridById(BYTE id) const;
    void addAnalysisObject(RDAnalysisObject& object);
    void removeAnalysisObject(RDAnalysisObject& object);
    bool anyCrossTabInvalid() const;
    // Before the data of the last run is read: unused fields go, and cross-tabs set up their groups.
    ErrorNumber prepareSavedDataLoad();

    const std::vector<RDSubreportObject*>& subreports() const noexcept { return subreports_; }
    void registerSubreportObject(RDSubreportObject& object);
    void unregisterSubreportObject(RDSubreportObject& object);
    RDSubreportObject* findSubreportObjectByDocument(const CZDoc* document) const;
    bool isSubreportDocument(const CZDoc* document) const { return findSubreportObjectByDocument(document); }
    RDPromptingVarLinkObject* getSubreportLinks(const CZDoc* document) const;
    void setSubreportLink(RDPromptingVarFieldDefinition& parameter, RDFieldDefinition* mainField,
                          RDFieldDefinition* subreportField, RDSubreportObject& subreport, LONG index);
    bool checkSubreportLinks() const;
    void removeIncompleteSubreportLinks();
    void refreshSubreportLinks();
    void deleteAllSubreports();
    // What an outside component wrote about objects, by their exchange keys; it doesn't go into the file. No
    // text for an unknown key.
    CString lookupExchangeText(const CString& key) const {
        const auto found = exchangeTexts_.find(key);
        return found == exchangeTexts_.end() ? CString() : found->second;
    }
    void storeExchangeText(const CString& key, const CString& text) {
        exchangeTexts_.insert_or_assign(key, text);
    }
    // Objects with an exchange key, from their loading to their end.
    const std::vector<RDReportObject*>& loadedObjects() const noexcept { return loadedObjects_; }
    void registerLoadedObject(RDReportObject& object) { loadedObjects_.push_back(&object); }
    void unregisterLoadedObject(RDReportObject& object) { std::erase(loadedObjects_, &object); }

    // --- Printer and page (page_geometry.cpp). Subreports use the main report's.
    Printer* getPrinter() const;
    // `discardPrevious` off: the report is saved with the printer that it had before.
    void setPrinter(std::unique_ptr<Printer> printer, bool discardPrevious, bool notify);
    void reloadPrinter();
    void updateAllSections();
    void setMargins(const RECT& margins);
    // False when the printer doesn't tell.
    bool getMargins(RECT& margins) const;
    bool getPrinterMargins(RECT& margins) const;
    const RECT& storedMargins() const noexcept { return margins_; }
    SIZE getPrintablePageSize() const;

    // --- Checks and conversions (report_check.cpp, page_area_conversion.cpp).
    // What would make a run of the report senseless.
    ErrorNumber checkReport() const;
    // For a report that becomes a subreport.
    ErrorNumber convertPageAreaToReportArea();

    // --- Upkeep of database and parameters (parameter_resync.cpp, table_location.cpp, olap_upgrade.cpp,
    // blob_picture.cpp).
    ErrorNumber resyncParameterSets(bool verify, bool quiet, ReportParameters* parameters, bool refresh,
                                    bool detail);
    void discardDatabaseState();
    ErrorNumber setTableLocation(WORD index, const CString& location, const CString& connectText,
                                 const CString& subLocation);
    struct TableLocation {
        CString location;
        CString subLocation;
        CString connectText;
    };
    bool getTableLocation(WORD index, TableLocation& result) const;
    ErrorNumber upgradeOldOlapReport();
    // The first picture in a large value; none where there is none near its beginning.
    GlobalBlockPtr findPictureInBlob(RDFieldDefinition& field) const;

    // --- Settings. Those with an operation are announced when they change.
    ReportDatabaseSettings databaseSettings;
    DetailColumnLayout detailColumnLayout;
    ReportKind reportKind = ReportKind::columnar;
    LONG reportFormatStyle = 0;
    LONG sourceKind = 0;
    // Its groups follow the levels of a cube.
    bool isOlapReport() const noexcept { return sourceKind == 16; }
    bool alwaysSortLocally = false;
    bool keepImageColourDepth = false;
    bool use70TextCompatibility = false;
    LONG multiplyFontSize = 100;
    bool scaleMarginsToPrinter = false;
    bool descriptiveNaming = false;
    // Kept for the module that exports XML.
    WORD xmlSecondSetting = 0;
    LONG xmlThirdSetting = 0;
    CString xmlText;
    // For viewers, which find them in the data of each page.
    WORD pageOptionFlag = 1;
    WORD pageOptionMode = 1;
    // Up to 9; the width of a page then covers so many.
    WORD pagesAcross = 1;
    // After older files, until the database was verified.
    bool databaseNeedsVerify = false;
    bool groupingOnServer() const noexcept { return performGroupingOnServer_; }
    void setGroupingOnServer(bool on, bool notify);
    void setCaseInsensitiveCompare(StringComparison mode);
    using StringCompare = int (*)(TextView, TextView);
    StringCompare getStringCompare() const;
    bool suppressPrintingIfNoRecords() const noexcept { return suppressPrintingIfNoRecords_; }
    void setSuppressPrintingIfNoRecords(bool on);
    bool showAllHeadersOnDrillDown() const noexcept { return showAllHeadersOnDrillDown_; }
    void setShowAllHeadersOnDrillDown(bool on);
    // A main report's holds for its subreports too, which can't set it.
    void setMorePrintEngineErrorMessages(bool on);

    // --- Records (report_records.cpp) and the oldest form (report_archive.cpp).
    ErrorNumber save(TslvStream& stream) const override;
    // Into a new definition; after an error it is of no use.
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;

    // The end of a sort field's field takes the sort field with it.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

private:
    struct StoredParts;
    void fields(RecordFields& record, StoredParts& parts);
    ErrorNumber loadParts(TslvStream& stream, const StoredParts& parts);
    ErrorNumber loadFormula(TslvStream& stream, OwnFormula& formula, FormulaKind kind);
    // With the right kind and name, whatever the file says; an empty one in place of none.
    void takeFormula(OwnFormula& formula, std::unique_ptr<RDFormulaFieldDefinition> loaded,
                     FormulaKind kind) const;
    // What everything else relies on: one report pair, details at the end, groups numbered in their order.
    bool hasSoundAreas() const;
    // None beyond any paper.
    bool hasSoundMargins() const;
    // Reports of older programs.
    void takeOlderSettings();

    std::unique_ptr<RDFormulaFieldDefinition> makeFormula(FormulaKind kind) const;
    template <class Pair>
    void makeAreaPair();
    // A section that is in its area already.
    void putInOrder(RDSection& added);
    void rebuildSectionList();
    // By their order.
    void renumberGroups();
    void takeObject(std::unique_ptr<RDReportObject> object, RDSection& section, const RECT& rect, WORD index);
    template <class Visit>
    void forEachTag(Visit&& visit);
    bool removeFromList(RDSection& section);
    void announceSetting(ReportChange change);
    void compareStringsAsDatabase();
    ErrorNumber finishLoad();
    ErrorNumber initOlapGroups();
    void registerSectionNames();
    template <class Visit>
    void forEachGroupOptions(Visit&& visit);
    template <class Visit>
    void forEachSubreport(Visit&& visit) const;
    RECT convertMargins(Printer& from, Printer& to) const;
    ErrorNumber rereadOlapCubes();
    bool setSortField(SortFields& fields, WORD index, std::unique_ptr<RDSortField>&& field);
    bool removeSortField(SortFields& fields, WORD index);

    RDReportDocument* document_;
    bool structureChanging_ = true;
    bool refreshingStructure_ = false;
    bool legacyOlapChecked_ = false;
    StringComparison comparison_ = StringComparison::exact;
    bool performGroupingOnServer_ = false;
    bool suppressPrintingIfNoRecords_ = false;
    bool showAllHeadersOnDrillDown_ = false;
    // Kept with the report; nothing knows its meaning.
    WORD settingC_ = 0;

    std::unique_ptr<Printer> printer_;
    std::unique_ptr<Printer> previousPrinter_;
    std::unique_ptr<FontCache> fontCache_;
    std::unique_ptr<ReportDatabase> database_;
    std::unique_ptr<RDOLAPCubeManager> olapCubes_;
    std::unique_ptr<RDFieldManager> fieldManager_;
    RECT margins_{marginNotSet, marginNotSet, marginNotSet, marginNotSet};
    std::unique_ptr<RDHorizontalRulerDefinition> horizontalRuler_;
    std::vector<std::unique_ptr<RDAreaPair>> areaPairs_;
    std::vector<RDSection*> sections_;
    std::vector<RDGridObject*> crossTabs_;
    std::vector<RDGridObject*> olapGrids_;
    std::vector<RDAnalysisObject*> analysisObjects_;
    std::vector<RDSubreportObject*> subreports_;
    std::vector<RDReportObject*> loadedObjects_;
    std::unordered_map<CString, CString> exchangeTexts_;
    OwnFormula recordSelection_;
    OwnFormula groupSelection_;
    OwnFormula additionalSelection_;
    OwnFormula recordSearch_;
    OwnFormula groupSearch_;
    SortFields recordSortFields_;
    SortFields groupSortFields_;
    std::vector<std::unique_ptr<RDBurstingField>> burstingFields_;
    std::vector<CountedPtr<RDReportAlert>> alerts_;
    std::vector<CString> objectNames_;  // sorted
    RDXmlTag tag_;
    std::unique_ptr<RDObjectLinkFormulas> linkFormulas_;
};

}  // namespace varnock
