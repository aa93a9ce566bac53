// One report. It is its areas with their sections and objects, its selection and its settings; what has a
// state of its own beside them is one of its parts, with a header of its own. The headings below name the
// files of the operations under them; without one it is report_definition.cpp.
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
    // Nothing compiles or announces itself from here on: the end of a report needs no memory.
    void close() noexcept;
    // A new report: page areas only where asked, since subreports have none. Without a printer the default
    // one is taken and the structure change ends here; otherwise the caller ends it.
    ErrorNumber initialize(std::unique_ptr<ReportDatabase> database, std::unique_ptr<Printer> printer,
                           bool withPageArea, bool loadDefaults);

    // --- Its parts. The pointers are set once it has been made or loaded.
    RDReportDocument* document() const noexcept { return document_; }
    ReportDatabase* database() const noexcept { return database_.get(); }
    RDFieldManager* getFieldManager() const override { return fieldManager_.get(); }
    RDOLAPCubeManager* getOlapCubes() const override { return olapCubes_.get(); }
    ReportPage& page() noexcept { return page_; }
    const ReportPage& page() const noexcept { return page_; }
    KeyFields<RDSortField>& recordSort() noexcept { return recordSort_; }
    const KeyFields<RDSortField>& recordSort() const noexcept { return recordSort_; }
    // By summaries of the groups.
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

    // --- Many changes at once (structure_change.cpp): nothing is announced meanwhile, and the end compiles
    // all formulas.
    void beginChangingReportStructure() noexcept { structureChanging_ = true; }
    ErrorNumber endChangingReportStructure(bool keepPrinter);
    bool isChangingStructure() const noexcept { return structureChanging_; }
    // The end of every change: the object settles, the pages go, hosts hear of it, and the report is
    // modified. Without an object, those settle that hear of the change as dependants. In a format event it
    // does nothing, and a job that runs keeps its data and pages. Whoever hears of it may delete anything.
    void changed(ReportChange change, RDReportObject* object = nullptr, CZChangeData* record = nullptr);
    // Tells the document's views, whatever goes on. Hosts can't change the report meanwhile.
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
    // By which total the group is sorted; none while no total sorts it.
    const RDSortField* sortByTotalOf(const RDGroupAreaPair& group) const;
    // Of `groupSort`. A group that is no longer sorted by a total has no top or bottom N any more.
    void changeGroupSort(const std::function<void()>& change);
    // At its own index in its area.
    void addSection(std::unique_ptr<RDSection> section);
    // Its objects go too. Without `deleteObjects`, the caller gets the section.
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
    // `fromStructure`: the object is deleted because something else is, or is made anew.
    void deleteObject(RDReportObject& object, bool fromStructure);
    void deleteAllSubreports();
    ErrorNumber setObjectRect(RDReportObject& object, const RECT& rect, WORD flags = 0);
    // The section grows where it must. What doesn't fit into the column of a label is cut or stays where it
    // is.
    ErrorNumber setObjectRectInSection(RDReportObject& object, RDSection& section, const RECT& rect,
                                       WORD flags);
    void setSectionHeight(RDSection& section, LONG height, bool allowShrink);
    ErrorNumber applyFieldFormat(RDFieldObject& object, const RDFieldFormat& format);
    ErrorNumber applyObjectFormat(RDReportObject& object, const RDReportObjectFormat& format);
    // Texts may be wider on another printer.
    void adaptObjectsToPrinter();
    bool getObjectPosition(const RDReportObject& object, ObjectPosition& position) const;
    RDReportObject* getObjectAtPosition(const ObjectPosition& position) const;
    RDFieldObject* findFieldObject(const RDFieldDefinition& field) const;
    void collectLines(std::vector<RDReportObject*>& lines) const;
    void collectBoxes(std::vector<RDReportObject*>& boxes) const;
    // What the objects demand of their sections.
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
    // Visits the objects until `visit` answers an error.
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
    // With all vertical guidelines.
    void deleteHorizontalRuler();
    ErrorNumber alignObjectsOnGuidelines();

    // --- Names of its sections and objects (part_names.cpp).
    // The field heading that belongs to the object notes the new name.
    bool renameObject(RDReportObject& object, const CString& newName);
    // Names what has no name yet. In the order of the page: names that were given as somebody happened to ask
    // would be other ones once the report is opened from its file.
    void registerSectionNames();
    // The names from here on are those in formatted output.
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
    // Without a viewer's condition. None before the report is made or loaded.
    RDFormulaFieldDefinition* ownRecordSelection() const noexcept { return recordSelection_.get(); }
    bool isEvaluableWith(const RDFieldDefinition& field, const std::vector<RDFieldDefinition*>& used) const;
    bool isEvaluableWithLinked(const RDFieldDefinition& field, const RDFormulaFieldDefinition& formula) const;
    bool isAtGroupLevel(const RDFieldDefinition& a, const RDFieldDefinition& b) const;

    // --- Checks and conversions (report_check.cpp, page_area_conversion.cpp).
    // What would make a run of the report senseless.
    ErrorNumber checkReport() const;
    bool usesTotalPageCountOrAlerts() const;
    // Whether groups, sorting, selections, alerts, totals or links need the field: without it, records come
    // out otherwise. Objects that show a field just go with it, and formulas complain themselves.
    bool reliesOnField(const RDFieldDefinition& field, bool forRecordSort = true) const;
    // Whether the record selection counts records, as "the first ten" does, in an order that needs the field.
    bool countsInOrderOf(const RDFieldDefinition& field) const;
    // For a report that becomes a subreport.
    ErrorNumber convertPageAreaToReportArea();

    // --- Upkeep of database and parameters (parameter_resync.cpp, table_location.cpp, olap_upgrade.cpp,
    // blob_picture.cpp).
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
    // Two options for viewers, which find them in the data of each page.
    WORD pageOptionFlag = 1;
    WORD pageOptionMode = 1;
    // After older files, until the database was verified.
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
    // A main report's setting holds for its subreports, which can't set it.
    void setMorePrintEngineErrorMessages(bool on);

    // --- Records (report_records.cpp) and the oldest form (report_archive.cpp).
    ErrorNumber save(TslvStream& stream) const override;
    // Into a new definition; after an error it is of no use.
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    // Before the data of the last run is read: cross-tabs set up their groups.
    ErrorNumber prepareSavedDataLoad();
    // Also in subreports. Nothing that names fields by their places may be left to read: alerts, links and
    // saved data do. Formulas of highlighting rules go as well, since the objects have made them anew.
    void purgeUnusedFields();

    // --- What fields and formulas ask, as their interface describes it.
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
    // With the right kind and name, whatever the file says; an empty one in place of none.
    void takeFormula(OwnFormula& formula, std::unique_ptr<RDFormulaFieldDefinition> loaded,
                     FormulaKind kind) const;
    // What everything else relies on: one report pair, details at the end, groups numbered in their order.
    bool hasSoundAreas() const;
    // For reports of older programs: how large the user's settings want their texts.
    void takeOlderSettings();

    std::unique_ptr<RDFormulaFieldDefinition> makeFormula(FormulaKind kind) const;
    template <class Pair>
    void makeAreaPair();
    // A section that is in its area already.
    void putInOrder(RDSection& added);
    void rebuildSectionList();
    void startDrawingsFirst();
    // By their order.
    void renumberGroups();
    // Tells hosts what is about to go. They may delete it first.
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
    // Kept with the report; nothing knows its meaning.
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
