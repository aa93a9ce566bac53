// A report: its areas with their sections and objects, its selection and its settings. Anything else with a
// state of its own is a part, with its own class and header. Each heading below names the file that defines
// the functions under it; without a file name, it is report_definition.cpp.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "fields/manager/field_manager.h"
#include "model/areas/area_pair.h"
#include "model/areas/section.h"
#include "model/document/report_document.h"
#include "model/report/alert_list.h"
#include "model/report/database_settings.h"
#include "model/report/detail_columns.h"
#include "model/report/exchange_registry.h"
#include "model/report/grid_registry.h"
#include "model/report/key_fields.h"
#include "model/report/object_names.h"
#include "model/report/own_formula.h"
#include "model/report/report_change.h"
#include "model/report/report_database.h"
#include "model/report/report_page.h"
#include "model/report/subreport_registry.h"
#include "model/report/viewer_selection.h"

namespace varnock {

class RDHorizontalRulerDefinition;
class RDOLAPCubeManager;
class RDObjectLinkFormulas;
class RDSQLExpressionFieldDefinition;
class RDTextObject;
class RDVerticalGuideline;
class ReportParameters;

class RDReportDefinition : public CZObject, public ReportInterface {
    VARNOCK_RUNTIME_CLASS(RDReportDefinition)

    explicit RDReportDefinition(RDReportDocument* document = nullptr);
    ~RDReportDefinition() override;
    // Stops compiling formulas and announcing changes, so that deleting the report needs no memory.
    void close() noexcept;
    // Sets up a new report. Subreports have no page areas. Without a `printer`, takes the default one and
    // calls `endChangingReportStructure`; otherwise the caller must do so.
    ErrorNumber initialize(std::unique_ptr<ReportDatabase> database, std::unique_ptr<Printer> printer,
                           bool withPageArea, bool loadDefaults);

    // --- Its parts. Database and fields are null until the report is created or loaded.
    RDReportDocument* document() const noexcept { return document_; }
    ReportDatabase* database() const noexcept { return database_.get(); }
    RDFieldManager* getFieldManager() const override { return fieldManager_.get(); }
    RDOLAPCubeManager* getOlapCubes() const override { return olapCubes_.get(); }
    ReportPage& page() noexcept { return page_; }
    const ReportPage& page() const noexcept { return page_; }
    KeyFields<RDSortField>& recordSort() noexcept { return recordSort_; }
    const KeyFields<RDSortField>& recordSort() const noexcept { return recordSort_; }
    // The summaries by which groups are sorted.
    KeyFields<RDSortField>& groupSort() noexcept { return groupSort_; }
    const KeyFields<RDSortField>& groupSort() const noexcept { return groupSort_; }
    ViewerSelection& viewerSelection() noexcept { return viewerSelection_; }
    const ViewerSelection& viewerSelection() const noexcept { return viewerSelection_; }
    KeyFields<RDBurstingField>& burstingFields() noexcept { return burstingFields_; }
    const KeyFields<RDBurstingField>& burstingFields() const noexcept { return burstingFields_; }
    AlertList& alerts() noexcept { return alerts_; }
    const AlertList& alerts() const noexcept { return alerts_; }
    SubreportRegistry& subreports() noexcept { return subreports_; }
    const SubreportRegistry& subreports() const noexcept { return subreports_; }
    GridRegistry& grids() noexcept { return grids_; }
    const GridRegistry& grids() const noexcept { return grids_; }
    ObjectNames& names() noexcept { return names_; }
    const ObjectNames& names() const noexcept { return names_; }
    ExchangeRegistry& exchange() noexcept { return exchange_; }
    const ExchangeRegistry& exchange() const noexcept { return exchange_; }

    // --- Many changes at once (structure_change.cpp).
    // Until `endChangingReportStructure`, compiles no formulas, doesn't announce changed settings, and
    // doesn't mark the report as modified. Other changes are announced.
    void beginChangingReportStructure() noexcept { structureChanging_ = true; }
    ErrorNumber endChangingReportStructure(bool keepPrinter);
    bool isChangingStructure() const noexcept { return structureChanging_; }
    // Called after each change. Discards the formatted pages unless a job is running, marks the report as
    // modified and notifies hosts, who may delete anything. Before that, calls `settle` for `object`. Does
    // nothing if a host changes `object` for the current record only.
    void changed(ReportChange change, RDReportObject* object = nullptr, CZChangeData* record = nullptr);
    // Only notifies the document's views, even during a job. Hosts can't change the report meanwhile.
    void broadcastChange(ReportChange change, CZChangeData* record = nullptr);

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
    // Returns the report's pair for level 0, then those of the groups, and the details for all higher levels.
    RDAreaPair* getAreaPairForLevel(LONG level) const override;
    // Returns -1 if the report doesn't have the pair.
    LONG findAreaPair(const RDAreaPair& pair) const;
    LONG findSection(const RDSection& section) const;
    RDGroupAreaPair* findGroupAreaPair(const RDGroupOptions& options, bool ignoreDirection,
                                       bool byFieldOnly) const;
    RDSection* getSection(AreaPairKind kind, WORD index, WORD groupNumber, bool header) const;
    bool anyHierarchicalGroup() const;
    bool isPlainGrouping() const;
    // Adds the pair in front of the details.
    void addAreaPair(std::unique_ptr<RDAreaPair> pair, bool notify);
    // Groups records by the field's values, inside the existing groups.
    RDGroupAreaPair& addGroup(RDFieldDefinition& field);
    void deleteGroup(RDGroupAreaPair& group);
    void reorderGroups(const std::vector<RDGroupAreaPair*>& order);
    // Returns the sort field whose total sorts the group, or null.
    const RDSortField* sortByTotalOf(const RDGroupAreaPair& group) const;
    // Calls `change`, which may modify `groupSort`. Groups that are then no longer sorted by a total show all
    // their groups again, not only the top or bottom N.
    void changeGroupSort(const std::function<void()>& change);
    // Inserts the section into its area, at the section's own index.
    void addSection(std::unique_ptr<RDSection> section);
    // Deletes the section with its objects. Without `deleteObjects`, returns it with its objects.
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
    // `fromStructure` means that the object is deleted because something else is deleted or replaced.
    void deleteObject(RDReportObject& object, bool fromStructure);
    void deleteAllSubreports();
    ErrorNumber setObjectRect(RDReportObject& object, const RECT& rect, WORD flags = 0);
    // Grows the section if necessary. In reports with columns, cuts an object that extends beyond its column.
    // Shifts a grid to the left instead, or leaves it in place if it is wider than the column.
    ErrorNumber setObjectRectInSection(RDReportObject& object, RDSection& section, const RECT& rect,
                                       WORD flags);
    void setSectionHeight(RDSection& section, LONG height, bool allowShrink);
    ErrorNumber applyFieldFormat(RDFieldObject& object, const RDFieldFormat& format);
    ErrorNumber applyObjectFormat(RDReportObject& object, const RDReportObjectFormat& format);
    // Adapts the objects to another printer, on which texts may be wider.
    void adaptObjectsToPrinter();
    bool getObjectPosition(const RDReportObject& object, ObjectPosition& position) const;
    RDReportObject* getObjectAtPosition(const ObjectPosition& position) const;
    RDFieldObject* findFieldObject(const RDFieldDefinition& field) const;
    void collectLines(std::vector<RDReportObject*>& lines) const;
    void collectBoxes(std::vector<RDReportObject*>& boxes) const;
    // Whether the report has charts, maps, and fields whose texts are read as HTML or RTF.
    struct SectionDemands {
        bool hasChart = false;
        bool hasMap = false;
        bool hasInterpretedText = false;
    };
    SectionDemands collectSectionDefaults() const;
    template <class Visit>
    void forEachObject(Visit&& visit) const {
        for (RDSection* section : sections_) {
            for (const auto& object : section->objects()) visit(*object);
        }
    }
    // Visits the objects until `visit` returns an error.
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
    RDVerticalGuideline* addVerticalGuideline(LONG position, LONG index);
    // Deletes the ruler with all vertical guidelines.
    void deleteHorizontalRuler();
    ErrorNumber alignObjectsOnGuidelines();

    // --- Names of its sections and objects (part_names.cpp).
    // Renames the object, and updates the field heading that belongs to it.
    bool renameObject(RDReportObject& object, const CString& newName);
    // Names all parts that have no name yet. Follows the order of the page, so that the names are the same
    // when the report is opened from its file.
    void registerSectionNames();
    // The functions below are about the names in formatted output.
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
    // Gets the record selection, joined with the formula `additionalSelection` if that has a text. `joined`
    // owns the joined formula and must outlive `formula`. If the joined formula doesn't compile, returns the
    // error, but still sets `formula`.
    ErrorNumber buildSelectionFormula(RDFormulaFieldDefinition*& formula, JoinedSelection& joined) const;
    // Returns the record selection without a viewer's condition, or null before the report is created or
    // loaded.
    RDFormulaFieldDefinition* ownRecordSelection() const noexcept { return recordSelection_.get(); }
    bool isEvaluableWith(const RDFieldDefinition& field, const std::vector<RDFieldDefinition*>& used) const;
    bool isEvaluableWithLinked(const RDFieldDefinition& field, const RDFormulaFieldDefinition& formula) const;
    bool isAtGroupLevel(const RDFieldDefinition& a, const RDFieldDefinition& b) const;

    // --- Checks and conversions (report_check.cpp, page_area_conversion.cpp).
    // Returns an error if a run of the report would be meaningless.
    ErrorNumber checkReport() const;
    bool usesTotalPageCountOrAlerts() const;
    // Whether groups, sorting, selections, alerts, totals, links or formulas need the field, so that results
    // would differ without it. Objects that only show the field don't count, because they are deleted with
    // it.
    bool reliesOnField(const RDFieldDefinition& field, bool forRecordSort = true) const;
    // Whether the record selection counts records, as "the first ten" does, in an order that needs the field.
    bool countsInOrderOf(const RDFieldDefinition& field) const;
    // Moves the contents of the page areas to the report areas, for a report that becomes a subreport.
    ErrorNumber convertPageAreaToReportArea();

    // --- Changes of database and parameters (parameter_resync.cpp, table_location.cpp, olap_upgrade.cpp).
    ErrorNumber resyncParameterSets(bool verify, bool quiet, ReportParameters* parameters, bool refresh,
                                    VerifyReason reason = VerifyReason::request);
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

    // --- Pictures in the database (blob_picture.cpp).
    // Returns the first picture among the field's first 100 values, or null.
    GlobalBlockPtr findPictureInBlob(RDFieldDefinition& field) const;

    // --- Settings. Those with a setter announce their changes.
    ReportDatabaseSettings databaseSettings;
    DetailColumnLayout detailColumnLayout;
    ReportKind reportKind = ReportKind::columnar;
    LONG reportFormatStyle = 0;
    LONG sourceKind = 0;
    // Whether the report's groups follow the levels of a cube.
    bool isOlapReport() const noexcept { return sourceKind == 16; }
    bool alwaysSortLocally = false;
    bool keepImageColourDepth = false;
    bool use70TextCompatibility = false;
    LONG multiplyFontSize = 100;
    // Options that viewers get with each page: a flag, and a mode that determines the zoom.
    WORD pageOptionFlag = 1;
    WORD pageOptionMode = 1;
    // Set for older files until the database has been verified.
    bool databaseNeedsVerify = false;
    bool groupingOnServer() const noexcept { return performGroupingOnServer_; }
    void setGroupingOnServer(bool on);
    void setCaseInsensitiveCompare(StringComparison mode);
    using StringCompare = int (*)(TextView, TextView);
    StringCompare getStringCompare() const;
    bool suppressPrintingIfNoRecords() const noexcept { return suppressPrintingIfNoRecords_; }
    void setSuppressPrintingIfNoRecords(bool on);
    bool showAllHeadersOnDrillDown() const noexcept { return showAllHeadersOnDrillDown_; }
    void setShowAllHeadersOnDrillDown(bool on);
    // Sets the option for a main report and its subreports. Does nothing in a subreport.
    void setMorePrintEngineErrorMessages(bool on);

    // --- Records (report_records.cpp) and the oldest form (report_archive.cpp).
    ErrorNumber save(TslvStream& stream) const override;
    // Loads into a new definition, which must not be used after an error.
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    // Sets up the groups of cross-tabs, before the data of the last run is read.
    ErrorNumber prepareSavedDataLoad();
    // Deletes unused summaries and formulas of formats in the report and its subreports. Call this only after
    // alerts, links and saved data are read, because these refer to fields by index.
    void purgeUnusedFields();

    // --- For fields and formulas. `ReportInterface` describes these functions.
    CZDoc* getDocument() const override { return document_; }
    FieldDatabase* getDatabase() const override { return database_.get(); }
    FLFormulaInterface* getFormulaInterface() const override;
    FontCache* getFontCache() const override;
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
    void rewriteSpecifiedGroups(const ReferenceRewrite& rewrite) override;
    void renameParameterInGrids(const CString& oldName, const CString& newName) override;
    void renameHeadings(const CString& oldColumn, const CString& newColumn) override;
    void setDocumentError(ErrorNumber error) override;
    void announceChange(DWORD hint, CZChangeData* change) override;
    void setModified() override;
    ErrorNumber syncParameterValues() override;

private:
    struct StoredParts;
    void fields(RecordFields& record, StoredParts& parts);
    ErrorNumber loadParts(TslvStream& stream, const StoredParts& parts);
    ErrorNumber loadFormula(TslvStream& stream, OwnFormula& formula, FormulaKind kind);
    // Stores the loaded formula, with the right kind and name whatever the file says, or an empty formula if
    // `loaded` is null.
    void setLoadedFormula(OwnFormula& formula, std::unique_ptr<RDFormulaFieldDefinition> loaded,
                          FormulaKind kind) const;
    // Whether the areas are as all other code expects them: one report pair, details at the end, groups
    // numbered in their order.
    bool hasSoundAreas() const;
    // Takes the text size for reports of older programs from the user's settings.
    void takeOlderSettings();

    std::unique_ptr<RDFormulaFieldDefinition> makeFormula(FormulaKind kind) const;
    template <class Pair>
    void makeAreaPair();
    // Rebuilds the list of sections after `added` was put into its area, and notifies the main report's
    // document.
    void putInOrder(RDSection& added);
    void rebuildSectionList();
    void startDrawingsFirst();
    // Numbers the groups by their order.
    void renumberGroups();
    // Notifies hosts before a part of the report is deleted. They may delete that part themselves.
    void announceDeletion(ReportChange change, CZChangeData& record);
    void takeObject(std::unique_ptr<RDReportObject> object, RDSection& section, const RECT& rect, WORD index);
    template <class Visit>
    void forEachTag(Visit&& visit);
    bool removeFromList(RDSection& section);
    void announceSetting(ReportChange change);
    void compareStringsAsDatabase();
    ErrorNumber finishLoad();
    template <class Visit>
    void forEachGroupOptions(Visit&& visit);

    RDReportDocument* document_;
    bool structureChanging_ = true;
    bool refreshingStructure_ = false;
    bool legacyOlapChecked_ = false;
    StringComparison comparison_ = StringComparison::exact;
    bool performGroupingOnServer_ = false;
    bool suppressPrintingIfNoRecords_ = false;
    bool showAllHeadersOnDrillDown_ = false;
    // Saved, but not used.
    WORD settingC_ = 0;

    ReportPage page_{*this, [this](ReportChange change) { changed(change); },
                     [this] { adaptObjectsToPrinter(); }};
    std::unique_ptr<ReportDatabase> database_;
    std::unique_ptr<RDOLAPCubeManager> olapCubes_;
    std::unique_ptr<RDFieldManager> fieldManager_;
    std::unique_ptr<RDHorizontalRulerDefinition> horizontalRuler_;
    std::vector<std::unique_ptr<RDAreaPair>> areaPairs_;
    std::vector<RDSection*> sections_;
    GridRegistry grids_;
    ExchangeRegistry exchange_;
    SubreportRegistry subreports_{[this](ReportChange change) { changed(change); }};
    OwnFormula recordSelection_;
    ViewerSelection viewerSelection_{*this};
    OwnFormula groupSelection_;
    OwnFormula additionalSelection_;
    OwnFormula recordSearch_;
    OwnFormula groupSearch_;
    KeyFields<RDSortField> recordSort_{*this};
    KeyFields<RDSortField> groupSort_{*this};
    KeyFields<RDBurstingField> burstingFields_{*this};
    AlertList alerts_{*this, subreports_};
    ObjectNames names_;
    RDXmlTag tag_;
    std::unique_ptr<RDObjectLinkFormulas> linkFormulas_;
};

}  // namespace varnock
