// Saves and loads report definitions.
#include <algorithm>
#include <cassert>

#include "fields/report/olap_cubes.h"
#include "formula/environment/condition_names.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/areas/ruler.h"
#include "model/grids/grid_object.h"
#include "model/groups/sort_field.h"
#include "model/objects/link_formulas.h"
#include "model/report/bursting_field.h"
#include "model/report/report_alert.h"
#include "model/report/report_definition.h"
#include "model/report/selection_formula.h"
#include "model/settings/saved_data_settings.h"

namespace varnock {

namespace {

// `definitionRecord` opens a report in the file and `definitionEnd` closes it. The parts between
// have no list of their own: the loader learns from the flags and counts in the first record which
// of them to expect.
constexpr RecordKind definitionRecord{.tag = 102, .width = LengthWidth::four};
constexpr RecordKind columnsRecord{.tag = 108, .width = LengthWidth::one};
constexpr WORD definitionEnd = 103;

// Files of program versions before `presentTexts` may need other font sizes. Databases in files of versions
// before `verifiedDatabases` must be verified.
constexpr WORD presentTexts = 8;
constexpr WORD verifiedDatabases = 9;

// The cast keeps only 16 bits, so a list of 65,536 elements would be stored as 0. `saveAll`
// refuses such a list, so that saving then ends with an error instead of a file with a wrong
// count.
template <class List>
WORD storedCount(const List& list) {
    return static_cast<WORD>(list.size());
}

// Writes only the elements. Their number must already be in the first record, set with
// `storedCount` from the same list. Stops at the first element that fails.
template <class List>
ErrorNumber saveAll(TslvStream& stream, const List& list) {
    if (list.size() > 0xFFFF) return setError(errors::notSupported);
    for (const auto& element : list) {
        if (ErrorNumber error = element->save(stream)) return error;
    }
    return errors::none;
}

}  // namespace

// Which parts of the report follow the first record in the file, and how many of each kind.
struct RDReportDefinition::StoredParts {
    // `save` sets these values before it writes the first record, and `load` gets them back from
    // that record to steer `loadParts`.
    bool olapCubes = false;
    bool printer = false;
    bool recordSelection = false;
    bool groupSelection = false;
    // `save` leaves this flag and the next at false, because it writes no search formulas. They
    // matter only in loading, where `loadParts` must read past such formulas.
    bool recordSearch = false;
    bool groupSearch = false;
    bool ruler = false;
    bool groupingOnServer = false;
    WORD recordSortFields = 0;
    WORD groupSortFields = 0;
    WORD areaPairs = 0;
    WORD burstingFields = 0;
    WORD alerts = 0;
};

// Serves both directions: `save` and `load` pass it to `saveRecord` and `loadRecord`, so both use
// the same fields in the same order. The order of the calls is the layout of the record, so moving
// or removing a call changes how existing files are read.
void RDReportDefinition::fields(RecordFields& record, StoredParts& parts) {
    record.packed15(reportKind);
    // Comes after the value has been moved, so that in loading it tests the kind that the file
    // gave.
    record.check(reportKind <= ReportKind::multiColumn);
    record.packed15(sourceKind);
    record.packed15(reportFormatStyle);
    page_.marginFields(record);
    record.int16(parts.olapCubes);
    record.int16(parts.printer);
    record.int16(parts.recordSelection);
    record.int16(parts.groupSelection);
    record.int16(parts.recordSearch);
    record.int16(parts.groupSearch);
    record.int16(parts.ruler);
    record.int16(parts.groupingOnServer);
    record.int16(pageOptionFlag);
    record.int16(parts.recordSortFields);
    record.int16(parts.groupSortFields);
    record.int16(parts.areaPairs);
    // No member belongs to this field. It holds a place in the record, and without it the fields
    // below would shift.
    record.spare16();
    record.whileBytesRemain();
    record.int16(suppressPrintingIfNoRecords_);
    record.int16(showAllHeadersOnDrillDown_);
    record.int16(parts.burstingFields);
    record.spare16(1);
    record.int16(use70TextCompatibility);
    record.int32(multiplyFontSize);
    record.int16(alwaysSortLocally);
    record.int16(parts.alerts);
    record.int16(pageOptionMode);
    record.int16(page_.pagesAcross);
    record.int16(names_.settings.descriptive);
    record.int16(names_.settings.second);
    record.object(tag_);
    record.packed15(names_.settings.third);
    record.string(names_.settings.text);
    record.int16(settingC_);
    record.int16(page_.scaleMarginsToPrinter);
    RDObjectLinkFormulas::moveRecord(record, linkFormulas_);
    record.int16(databaseNeedsVerify);
    record.int16(keepImageColourDepth);
}

// --- Saving

ErrorNumber RDReportDefinition::save(TslvStream& stream) const {
    // The database is written in each report without a flag, so a report without one can't be
    // saved.
    if (!database_) return setError(errors::notSupported);
    const Printer* printer = page_.printerToSave();

    RDFormulaFieldDefinition* selection = nullptr;
    // Must live until the formulas are written below. `selection` may point to the formula that it
    // owns, and its destructor deletes the helper formulas that stand for conditions in the Basic
    // syntax.
    JoinedSelection joined;
    // Saves a selection even if it doesn't compile, so that users can correct it.
    if (const ErrorNumber error = buildSelectionFormula(selection, joined); error && !joined.formula)
        return error;
    if (selection && selection == additionalSelection_.get()) {
        // Saves `additionalSelection_` as the record selection, because files store only one of them.
        joined.formula.set(makeFormula(FormulaKind::recordSelection));
        // Keeps the syntax of the text. With only one condition there is nothing to join, so no
        // parentheses or helper formulas are needed.
        joined.formula->setFormulaText(selection->text(), selection->syntax());
        joined.formula->compile().ignore();
        selection = joined.formula.get();
    }

    // Must come before the flags are set, so that cubes that are no longer used don't count as a
    // reason to write the cube part.
    olapCubes_->purgeUnused();
    StoredParts parts;
    parts.olapCubes = !grids_.olapGrids().empty() || !olapCubes_->cubes().empty();
    parts.printer = printer != nullptr;
    // Tells that a formula follows, not that it has a text. After loading, a report has a record
    // selection even if it is empty, and it is then written as well.
    parts.recordSelection = selection != nullptr;
    parts.groupSelection = static_cast<bool>(groupSelection_);
    parts.ruler = horizontalRuler_ != nullptr;
    parts.groupingOnServer = performGroupingOnServer_;
    parts.recordSortFields = storedCount(recordSort_.all());
    parts.groupSortFields = storedCount(groupSort_.all());
    parts.areaPairs = storedCount(areaPairs_);
    parts.burstingFields = storedCount(burstingFields_.all());
    parts.alerts = storedCount(alerts_.all());
    // Casts away `const` for `fields`, which only reads the report while saving.
    const auto describe = [&](RecordFields& record) {
        const_cast<RDReportDefinition*>(this)->fields(record, parts);
    };
    // From here on, the order of the parts must match `load` and `loadParts`.
    if (ErrorNumber error = saveRecord(stream, definitionRecord, describe)) return error;

    if (ErrorNumber error = database_->save(stream)) return error;
    if (printer) {
        if (ErrorNumber error = printer->save(stream)) return error;
    }
    if (parts.olapCubes) {
        if (ErrorNumber error = olapCubes_->save(stream)) return error;
    }
    // Comes after `buildSelectionFormula`, so that helper formulas created for the joined
    // selection are still among the fields when these are written. The selection refers to them by
    // name.
    if (ErrorNumber error = fieldManager_->save(stream)) return error;
    if (ErrorNumber error = saveRecord(stream, columnsRecord, detailColumnLayout)) return error;
    // The record selection must come before the group selection. The loader tells them apart only
    // by their flags and this order.
    for (const RDFormulaFieldDefinition* formula : {selection, groupSelection_.get()}) {
        if (!formula) continue;
        if (ErrorNumber error = formula->save(stream)) return error;
    }
    if (ErrorNumber error = saveAll(stream, recordSort_.all())) return error;
    if (ErrorNumber error = saveAll(stream, groupSort_.all())) return error;
    if (ErrorNumber error = saveAll(stream, areaPairs_)) return error;
    if (horizontalRuler_) {
        if (ErrorNumber error = horizontalRuler_->save(stream)) return error;
    }
    if (ErrorNumber error = saveAll(stream, burstingFields_.all())) return error;
    if (ErrorNumber error = saveAll(stream, alerts_.all())) return error;
    if (ErrorNumber error = databaseSettings.save(stream)) return error;
    return saveMark(stream, definitionEnd);
}

// --- Loading

ErrorNumber RDReportDefinition::load(TslvStream& stream) {
    // A report can be loaded only once, before it has a database.
    assert(!database_);
    if (!document_) return setError(errors::notSupported);
    return guarded([&]() -> ErrorNumber {
        StoredParts parts;
        if (ErrorNumber error =
                loadRecord(stream, definitionRecord, [&](RecordFields& record) { fields(record, parts); })) {
            return error;
        }
        // Both version checks must follow the first record, because it holds the same members and
        // would overwrite them. A file of major version 7 goes through both, version 8 only
        // through the second, and version 9 through neither.
        if (document_->version.major < presentTexts) takeOlderSettings();
        if (document_->version.major < verifiedDatabases) databaseNeedsVerify = true;
        database_ = document_->createDatabase();
        if (!database_) return setError(errors::notSupported);
        ErrorNumber error = database_->load(stream);
        if (!error) error = loadParts(stream, parts);
        // Runs even if loading failed, so that the database can end its loading state. If both
        // steps fail, the earlier error is returned, because it is closer to the cause.
        const ErrorNumber finished = database_->finishLoading();
        if (error || finished) return error ? error : finished;
        registerSectionNames();
        return errors::none;
    });
}

void RDReportDefinition::takeOlderSettings() {
    const SavedDataSettings& settings = getSavedDataSettings();
    // Without this setting, the values from the first record stay as they are.
    if (!settings.use70TextCompatibility) return;
    use70TextCompatibility = true;
    multiplyFontSize = settings.multiplyFontSize;
}

// Leaves `formula` unchanged if reading fails. The formula is attached to `fieldManager_`, so
// `loadParts` must create the manager first.
ErrorNumber RDReportDefinition::loadFormula(TslvStream& stream, OwnFormula& formula, FormulaKind kind) {
    auto loaded = std::make_unique<RDFormulaFieldDefinition>(fieldManager_.get());
    if (ErrorNumber error = loaded->load(stream)) return error;
    setLoadedFormula(formula, std::move(loaded), kind);
    return errors::none;
}

// Makes sure that `formula` ends up with a formula of the given kind. One of another kind is
// replaced by a new formula that takes over only its text and syntax, and null gives a new formula
// without a text.
void RDReportDefinition::setLoadedFormula(OwnFormula& formula,
                                          std::unique_ptr<RDFormulaFieldDefinition> loaded,
                                          FormulaKind kind) const {
    if (!loaded || loaded->formulaKind() != kind) {
        auto right = makeFormula(kind);
        if (loaded) right->setFormulaText(loaded->text(), loaded->syntax());
        loaded = std::move(right);
    }
    // Only a formula without a stored name gets the name of its kind. A name from the file is
    // kept.
    if (loaded->storedName().empty()) loaded->setName(getFormulaKindName(kind));
    formula.set(std::move(loaded));
}

// Reads the parts in the order in which `save` writes them. `load` must have read the first record
// and the database before.
ErrorNumber RDReportDefinition::loadParts(TslvStream& stream, const StoredParts& parts) {
    setGroupingOnServer(parts.groupingOnServer);
    std::unique_ptr<Printer> printer;
    if (parts.printer) {
        if (ErrorNumber error = Printer::read(stream, printer)) return error;
    }
    // Is called without a printer too, with null, if the file has none.
    page_.setInitialPrinter(std::move(printer));
    if (parts.olapCubes) {
        if (ErrorNumber error = olapCubes_->load(stream, document_->version.major)) return error;
    }

    fieldManager_ = std::make_unique<RDFieldManager>(this);
    if (ErrorNumber error = fieldManager_->load(stream)) return error;
    if (ErrorNumber error = loadRecord(stream, columnsRecord, detailColumnLayout)) return error;
    if (parts.recordSelection) {
        if (ErrorNumber error = loadFormula(stream, recordSelection_, FormulaKind::recordSelection))
            return error;
    }
    if (parts.groupSelection) {
        if (ErrorNumber error = loadFormula(stream, groupSelection_, FormulaKind::groupSelection))
            return error;
    }
    // Skips the search formulas of older files, which are no longer used.
    for (const bool present : {parts.recordSearch, parts.groupSearch}) {
        OwnFormula unused;
        if (!present) continue;
        // The kind given here doesn't matter, because `unused` is dropped at the end of each turn.
        // The formula must still be read, as the sort fields come after it in the stream.
        if (ErrorNumber error = loadFormula(stream, unused, FormulaKind::recordSearch)) return error;
    }
    // From here on, the report has a formula of each of the five kinds, so later code finds one
    // even if it is empty. The additional selection starts empty, because `save` has made it part
    // of the record selection.
    recordSearch_.set(makeFormula(FormulaKind::recordSearch));
    groupSearch_.set(makeFormula(FormulaKind::groupSearch));
    additionalSelection_.set(makeFormula(FormulaKind::additionalSelection));
    if (!recordSelection_) recordSelection_.set(makeFormula(FormulaKind::recordSelection));
    if (!groupSelection_) groupSelection_.set(makeFormula(FormulaKind::groupSelection));

    if (ErrorNumber error = recordSort_.load(stream, parts.recordSortFields)) return error;
    if (ErrorNumber error = groupSort_.load(stream, parts.groupSortFields)) return error;
    for (WORD i = 0; i < parts.areaPairs; ++i) {
        // Adds each area pair to the report before reading the next, because sections and summaries look up
        // their place in the report.
        std::unique_ptr<RDAreaPair> pair;
        if (ErrorNumber error = RDAreaPair::readAreaPair(stream, *this, pair)) return error;
        areaPairs_.push_back(std::move(pair));
    }
    // Must pass before `finishLoad` and later changes, which count on the details being last and
    // on groups being numbered by their place.
    if (!hasSoundAreas()) return setError(errors::invalidRecord);
    if (ErrorNumber error = finishLoad()) return error;

    if (parts.ruler) {
        horizontalRuler_ = std::make_unique<RDHorizontalRulerDefinition>(this);
        if (ErrorNumber error = horizontalRuler_->load(stream)) return error;
    }
    if (ErrorNumber error = burstingFields_.load(stream, parts.burstingFields)) return error;
    if (ErrorNumber error = alerts_.load(stream, parts.alerts)) return error;
    if (ErrorNumber error = databaseSettings.load(stream)) return error;
    compareStringsAsDatabase();
    if (ErrorNumber error = grids_.initOlapGroups()) return error;
    return loadMark(stream, definitionEnd);
}

ErrorNumber RDReportDefinition::prepareSavedDataLoad() {
    // Cross-tabs get their groups in this separate step, while `loadParts` sets up only those of
    // OLAP grids.
    return grids_.initCrossTabGroups();
}

void RDReportDefinition::purgeUnusedFields() {
    fieldManager_->purgeUnusedFields();
    // Each subreport purges its own subreports in turn, so this reaches all levels.
    for (RDReportDefinition* subreport : subreports_.definitions()) subreport->purgeUnusedFields();
}

// Checks the rules for `areaPairs_`: one report pair, one details pair at the end, at most one
// page pair, and groups numbered 0, 1, 2 in their order. Groups numbered 0 and 2 fail at the
// second one, where 1 is due.
bool RDReportDefinition::hasSoundAreas() const {
    const auto count = [this](AreaPairKind kind) {
        return std::ranges::count(areaPairs_, kind, &RDAreaPair::areaPairKind);
    };
    // The counts are tested first, so an empty list returns here before `back()` is reached.
    if (count(AreaPairKind::report) != 1 || count(AreaPairKind::details) != 1 ||
        count(AreaPairKind::page) > 1 || areaPairs_.back()->areaPairKind() != AreaPairKind::details) {
        return false;
    }
    WORD number = 0;
    for (const RDGroupAreaPair* group : groups()) {
        if (group->code().groupNumber != number++) return false;
    }
    // Each pair of an archive names its report, which must be this one.
    return std::ranges::all_of(areaPairs_,
                               [this](const auto& pair) { return pair->reportDefinition() == this; });
}

ErrorNumber RDReportDefinition::finishLoad() {
    // `loadParts` puts the area pairs into the report without `addAreaPair`, so the section list
    // must be built here, before code that asks for the place of a section.
    rebuildSectionList();
    if (ErrorNumber error = fieldManager_->finishLoadingFields()) return error;
    // Lists the objects first, because `finishReading` may move a chart to another section.
    std::vector<RDReportObject*> objects;
    forEachObject([&](RDReportObject& object) { objects.push_back(&object); });
    for (RDReportObject* object : objects) {
        if (ErrorNumber error = object->finishReading()) return error;
    }
    // Starts only when each object has finished reading, so that an object can settle against
    // others that are complete.
    return walkObjects([](RDReportObject& object) { return object.settle(); });
}

}  // namespace varnock
