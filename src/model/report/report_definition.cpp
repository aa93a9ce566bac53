#include "model/report/report_definition.h"

#include "fields/definitions/field_use_change.h"
#include "fields/report/olap_cubes.h"
#include "foundation/document/summary_info.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"
#include "model/analysis/analysis_object.h"
#include "model/areas/ruler.h"
#include "model/changes/change_records.h"
#include "model/grids/grid_object.h"
#include "model/groups/sort_field.h"
#include "model/objects/link_formulas.h"
#include "model/report/bursting_field.h"
#include "model/report/report_alert.h"
#include "model/settings/database_options.h"
#include "model/settings/saved_data_settings.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDReportDefinition, CZObject)

namespace {

// Returns the object if it is a grid, or else the grid that contains it, or null.
const RDGridObject* gridAround(ReportObject& object) {
    const auto* placed = objectCast<RDReportObject>(&object);
    if (placed && !placed->isGridObject()) placed = placed->getOwningGrid();
    return static_cast<const RDGridObject*>(placed);
}

}  // namespace

RDReportDefinition::RDReportDefinition(RDReportDocument* document)
    : document_(document), olapCubes_(std::make_unique<RDOLAPCubeManager>()) {
    if (document_) reportKind = document_->reportKind();
}

RDReportDefinition::~RDReportDefinition() {
    close();
    for (OwnFormula* formula :
         {&recordSelection_, &groupSelection_, &recordSearch_, &groupSearch_, &additionalSelection_}) {
        formula->set(nullptr);
    }
    viewerSelection_.clear();
    recordSort_.clear();
    groupSort_.clear();
    burstingFields_.clear();
    alerts_.clear();
    sections_.clear();
    // Deletes the areas with their objects first. Objects that show a group's total would otherwise delete
    // themselves when they are notified that the group is deleted.
    for (const auto& pair : areaPairs_) pair->endAreas();
    for (const auto& pair : areaPairs_) pair->notifyDependants(hint::deleted);
    areaPairs_.clear();
    horizontalRuler_.reset();
    linkFormulas_.reset();
    fieldManager_.reset();
    database_.reset();
}

void RDReportDefinition::close() noexcept {
    structureChanging_ = true;
    if (fieldManager_) fieldManager_->close();
}

std::unique_ptr<RDFormulaFieldDefinition> RDReportDefinition::makeFormula(FormulaKind kind) const {
    return std::make_unique<RDFormulaFieldDefinition>(fieldManager_.get(), CString(), kind);
}

template <class Pair>
void RDReportDefinition::makeAreaPair() {
    areaPairs_.push_back(std::make_unique<Pair>(*this));
}

ErrorNumber RDReportDefinition::initialize(std::unique_ptr<ReportDatabase> database,
                                           std::unique_ptr<Printer> printer, bool withPageArea,
                                           bool loadDefaults) {
    const bool endsChange = !printer;
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        database_ = std::move(database);
        page_.setInitialPrinter(std::move(printer));
        if (loadDefaults) databaseSettings.loadDefaults();
        compareStringsAsDatabase();
        const DatabaseOptionSettings& options = getDatabaseOptions();
        setGroupingOnServer(options.groupingOnServer);
        suppressPrintingIfNoRecords_ = options.suppressPrintingIfNoRecordsSelected;
        showAllHeadersOnDrillDown_ = options.showAllHeadersOnDrillDown;
        alwaysSortLocally = options.alwaysSortLocally;
        keepImageColourDepth = getSavedDataSettings().keepImageColourDepth;

        fieldManager_ = std::make_unique<RDFieldManager>(this);
        if (document_) {
            if (ErrorNumber failure = document_->createFormulaInterface()) return failure;
        }
        recordSelection_.set(makeFormula(FormulaKind::recordSelection));
        groupSelection_.set(makeFormula(FormulaKind::groupSelection));
        additionalSelection_.set(makeFormula(FormulaKind::additionalSelection));
        recordSearch_.set(makeFormula(FormulaKind::recordSearch));
        groupSearch_.set(makeFormula(FormulaKind::groupSearch));
        if (withPageArea) makeAreaPair<RDPageAreaPair>();
        makeAreaPair<RDReportAreaPair>();
        makeAreaPair<RDDetailArea>();
        rebuildSectionList();
        return errors::none;
    });
    if (error) return error;
    // Ignores errors: a new report may have formulas that don't compile.
    if (endsChange) endChangingReportStructure(false).ignore();
    return errors::none;
}

// --- For fields and formulas

FLFormulaInterface* RDReportDefinition::getFormulaInterface() const {
    return document_ ? document_->getFormulaInterface() : nullptr;
}

RDReportDefinition* RDReportDefinition::getMainReport() const {
    const RDReportDocument* parent = document_ ? document_->parentReport() : nullptr;
    return parent ? parent->reportDefinition() : nullptr;
}

FontCache* RDReportDefinition::getFontCache() const {
    const RDReportDefinition* main = getMainReport();
    return main ? main->getFontCache() : page_.ownFonts();
}

LONG RDReportDefinition::getPrintDate() const {
    return document_ ? document_->getPrintDate() : -1;
}

LONG RDReportDefinition::getPrintTime() const {
    return document_ ? document_->getPrintTime() : -1;
}

ReportAlert* RDReportDefinition::findAlertByName(const CString& name) const {
    return alerts_.find(name);
}

ReportAlert* RDReportDefinition::findAlertOfFormula(const RDFormulaFieldDefinitionBase& formula) const {
    return alerts_.find(formula);
}

ReportGrid* RDReportDefinition::findGrid(BYTE number) const {
    RDGridObject* grid = grids_.findCrossTab(number);
    return grid ? &grid->reportGrid() : nullptr;
}

bool RDReportDefinition::anyGridDemandsGroupOrder() const {
    return grids_.anyDemandsGroupOrder();
}

bool RDReportDefinition::getGridValueType(ReportObject& element, const CString& name, ValueType& type) const {
    const RDGridObject* grid = gridAround(element);
    return grid && grid->findGroupValueType(name, type);
}

DSFieldDataValue* RDReportDefinition::getObjectValueSource(ReportObject& element, const CString& name) const {
    const RDGridObject* grid = gridAround(element);
    return grid && grid->shownCell() ? grid->shownCell()->findValue(name) : nullptr;
}

RDFormulaFieldDefinition* RDReportDefinition::getSpecialFormula(SpecialFormula which) const {
    switch (which) {
        case SpecialFormula::recordSelection:
            return viewerSelection_.isOn() ? viewerSelection_.formula() : recordSelection_.get();
        case SpecialFormula::groupSelection:
            return groupSelection_.get();
        case SpecialFormula::recordSearch:
            return recordSearch_.get();
        case SpecialFormula::groupSearch:
            return groupSearch_.get();
        case SpecialFormula::additionalSelection:
            return additionalSelection_.get();
    }
    return nullptr;
}

// --- Notifications

void RDReportDefinition::setDocumentError(ErrorNumber error) {
    if (document_) document_->reportError(error);
}

void RDReportDefinition::setModified() {
    if (document_) document_->setModified(true, false);
}

void RDReportDefinition::changed(ReportChange change, RDReportObject* object, CZChangeData* record) {
    if (!document_ || (object && object->isInFormatEvent())) return;
    RDReportDocument& document = *document_;
    if (object) object->settle().ignore();
    if (!document.isProcessing()) {
        document.rootReport().discardViewFormatInfos();
        // Drops the saved preview of page 1, because formulas and parameters may select other records.
        if (change == ReportChange::formulaText || change == ReportChange::parameter)
            document.dropPreviewPicture();
    }
    if (document.isProcessing())
        document.noteUnsavedChange();
    else
        document.setModified(true, false);
    // Notifies hosts last, because they may delete a subreport with its document.
    if (change != ReportChange::untold) document.notifyChange(nullptr, static_cast<DWORD>(change), record);
}

void RDReportDefinition::broadcastChange(ReportChange change, CZChangeData* record) {
    announceChange(static_cast<DWORD>(change), record);
}

void RDReportDefinition::announceDeletion(ReportChange change, CZChangeData& record) {
    if (document_) document_->notifyChange(nullptr, static_cast<DWORD>(change), &record);
}

void RDReportDefinition::announceChange(DWORD hint, CZChangeData* change) {
    if (!document_ || document_->areNotificationsSuppressed()) return;
    const RDReportDocument::Operation operation(*document_);
    // Converts a notification that a field is now used, or no longer used, into a record that hosts can read.
    if (const auto* start = dynamic_cast<FieldUseStartedChange*>(change)) {
        RDFieldDefinitionChangeData record(start->field);
        document_->notifyChange(nullptr, hint, &record);
    } else if (const auto* end = dynamic_cast<FieldUseEndedChange*>(change)) {
        RDFieldDefinitionChangeData2 record(end->field);
        document_->notifyChange(nullptr, hint, &record);
    } else {
        document_->notifyChange(nullptr, hint, change);
    }
}

// --- Settings

void RDReportDefinition::announceSetting(ReportChange change) {
    if (!structureChanging_) changed(change);
}

void RDReportDefinition::setGroupingOnServer(bool on) {
    if (std::exchange(performGroupingOnServer_, on) != on) announceSetting(ReportChange::groupingOnServer);
}

void RDReportDefinition::setCaseInsensitiveCompare(StringComparison mode) {
    if (std::exchange(comparison_, mode) != mode) announceSetting(ReportChange::stringComparison);
}

void RDReportDefinition::compareStringsAsDatabase() {
    setCaseInsensitiveCompare(databaseSettings.caseSensitiveSQLData ? StringComparison::exact
                                                                    : StringComparison::ignoreCase);
}

RDReportDefinition::StringCompare RDReportDefinition::getStringCompare() const {
    return comparison_ == StringComparison::ignoreCase ? &compareStringsNoCase : &compareStrings;
}

void RDReportDefinition::setSuppressPrintingIfNoRecords(bool on) {
    if (std::exchange(suppressPrintingIfNoRecords_, on) != on)
        announceSetting(ReportChange::suppressWithoutRecords);
}

void RDReportDefinition::setShowAllHeadersOnDrillDown(bool on) {
    if (std::exchange(showAllHeadersOnDrillDown_, on) != on)
        announceSetting(ReportChange::headersOnDrillDown);
}

void RDReportDefinition::setMorePrintEngineErrorMessages(bool on) {
    if (getMainReport()) return;
    databaseSettings.morePrintEngineErrorMessages = on;
    if (!document_) return;
    for (CZDoc* child : document_->subdocuments()) {
        RDReportDefinition* report = static_cast<RDReportDocument*>(child)->reportDefinition();
        if (report) report->databaseSettings.morePrintEngineErrorMessages = on;
    }
}

}  // namespace varnock
