// Saving and loading of field items.
#include "fields/definitions/formula_field_base.h"
#include "fields/definitions/summary_field.h"
#include "foundation/records/record_fields.h"
#include "model/grids/grid_object.h"
#include "model/report/report_definition.h"
#include "records/items/field_items.h"
#include "rows/values/archived_fields.h"

namespace varnock {

namespace {

// Item records have four-byte lengths. The version is the older one unless the caller needs
// another.
constexpr RecordKind fieldItemRecord(WORD tag, WORD version = 0x0701) {
    return {.tag = tag, .version = version, .width = LengthWidth::four};
}

namespace itemTag {
constexpr WORD database = 7;
constexpr WORD formula = 8;
constexpr WORD summary = 20;
constexpr WORD specialVariable = 23;
constexpr WORD sqlExpression = 63;
constexpr WORD field = 64;
constexpr WORD place = 65;
constexpr WORD customFunction = 116;
}  // namespace itemTag

// From this version on, a place record stores the value's offset in 32 bits instead of 16.
constexpr WORD wideOffsetVersion = 0x0702;
// Used as an index that lies beyond the list, for which `crossTabAt` returns null.
constexpr WORD noCrossTab = 0xFFFF;

// An item without a field passes for every kind, because an item may outlive its field and must
// still be readable.
bool isOfKind(const AnalysisFieldItem& item, FieldKind kind) {
    return !item.field || item.field->getKind() == kind;
}

// Returns null for an index beyond the report's cross-tabs, so an index from a file needs no check
// by the caller.
ReportGrid* crossTabAt(const RDReportDefinition& report, WORD index) {
    return index < report.grids().crossTabs().size() ? &report.grids().crossTabs()[index]->reportGrid()
                                                     : nullptr;
}

}  // namespace

void fieldReferenceFields(RecordFields& record, FieldReference& field, const RDReportDefinition& report) {
    // If the record has ended, the reference keeps its value. This lets callers read references
    // that shorter records lack.
    if (!record.more()) return;
    StoredFieldReference reference(field.get());
    reference.fields(record);
    if (!record.loading() || record.error()) return;
    RDFieldDefinition* found = nullptr;
    // The lookup needs the report's field definitions, so these must be loaded before the items.
    // If it finds nothing, the reference becomes empty.
    record.fail(reference.resolve(*report.getFieldManager(), found));
    field.set(found);
}

void AnalysisFieldItem::placeFields(RecordFields& record, const RDReportDefinition& report) {
    // Saving uses the wide form only if it must: an offset of 65535 still fits 16 bits, but 65536
    // doesn't. Loading asks for the newer version, and `place.version()` below then tells which
    // form the record has.
    const bool isWide = record.loading() || valueOffset > 0xFFFF;
    record.record(
        isWide ? fieldItemRecord(itemTag::place, wideOffsetVersion) : fieldItemRecord(itemTag::place),
        [&](RecordFields& place) {
            place.record(fieldItemRecord(itemTag::field), [&](RecordFields& inner) {
                fieldReferenceFields(inner, field, report);
                inner.spare16(0xFFFF);  // a slot number, which is assigned again after loading
            });
            place.int16(layoutIndex);
            if (place.version() >= wideOffsetVersion) {
                place.int32(valueOffset);
            } else {
                place.int16(valueOffset);
            }
            // The following value is optional. If the record ends here, `comesFromDatabase` keeps
            // its default, false.
            place.whileBytesRemain();
            place.int16(comesFromDatabase);
        });
    // The shape isn't in the record. It is taken from the field just found, so `hasOtherShape` is
    // false directly after loading.
    if (record.loading()) takeShape();
}

void AnalysisFieldItem::archivedPlaceFields(ArchiveFields& archive) {
    archive.version();
    field.set(readArchivedField(archive));
    archive.version();
    // The archive has the offset before the index, the reverse of the order in `placeFields`, and
    // always in 16 bits.
    archive.int16(valueOffset);
    archive.int16(layoutIndex);
    // Reads the version number of the data that follows, which depends on the kind of item.
    archive.version();
    takeShape();
}

void AnalysisDatabaseFieldItem::fields(RecordFields& record, const RDReportDefinition& report,
                                       FieldKind kind) {
    const bool isExpression = kind == FieldKind::sqlExpression;
    record.record(fieldItemRecord(isExpression ? itemTag::sqlExpression : itemTag::database),
                  [&](RecordFields& inner) {
                      placeFields(inner, report);
                      // Must follow `placeFields`, which finds the field whose kind is checked.
                      inner.check(isOfKind(*this, kind));
                      inner.int16(beforeReading);
                      if (isExpression) inner.string(expressionText);
                  });
}

void AnalysisDatabaseFieldItem::archiveFields(ArchiveFields& archive) {
    archivedPlaceFields(archive);
    if (!isOfKind(*this, FieldKind::database)) archive.fail(errors::invalidRecord);
    // The archive doesn't contain this setting, so it comes from the field as it is now.
    beforeReading = field && field->isEvaluatedBeforeReading();
}

void AnalysisSpecialVarFieldItem::fields(RecordFields& record, const RDReportDefinition& report) {
    record.record(fieldItemRecord(itemTag::specialVariable), [&](RecordFields& inner) {
        placeFields(inner, report);
        inner.check(isOfKind(*this, FieldKind::specialVariable));
    });
}

void AnalysisSpecialVarFieldItem::archiveFields(ArchiveFields& archive) {
    archivedPlaceFields(archive);
    if (!isOfKind(*this, FieldKind::specialVariable)) archive.fail(errors::invalidRecord);
}

void AnalysisFormulaFieldItem::fields(RecordFields& record, const RDReportDefinition& report,
                                      FieldKind kind) {
    const bool isFunction = kind == FieldKind::customFunction;
    record.record(fieldItemRecord(isFunction ? itemTag::customFunction : itemTag::formula),
                  [&](RecordFields& inner) {
                      placeFields(inner, report);
                      inner.check(isOfKind(*this, kind));
                      // `takeText` casts the field to a formula without checking it. The error
                      // test keeps a field of another kind, rejected by the check above, from
                      // getting there.
                      if (inner.loading() && !inner.error()) takeText();
                      inner.whileBytesRemain();
                      // Custom functions have no evaluation time in their record. For formulas it
                      // may be missing, and the item then keeps the time that it was constructed
                      // with.
                      if (!isFunction) inner.packed15(evaluationTime);
                  });
}

void AnalysisFormulaFieldItem::archiveFields(ArchiveFields& archive) {
    archivedPlaceFields(archive);
    if (!isOfKind(*this, FieldKind::formula)) archive.fail(errors::invalidRecord);
    // As in `fields`, a field of the wrong kind must not reach the cast in `takeText`.
    if (!archive.error()) takeText();
}

void AnalysisSummaryFieldItem::crossTabFields(RecordFields& record, const RDReportDefinition& report,
                                              bool& hasCrossTab, BYTE& id) {
    const auto& grids = report.grids().crossTabs();
    const auto own = std::ranges::find_if(
        grids, [&](RDGridObject* grid) { return &grid->reportGrid() == crossTab.get(); });
    // When saving, the flag, index and id describe the item's cross-tab. When loading, the flag
    // and the index are replaced by those of the record.
    hasCrossTab = own != grids.end();
    auto index = static_cast<WORD>(own - grids.begin());
    if (hasCrossTab) id = (*own)->gridId();
    record.int16(hasCrossTab);
    // The index is written only with a cross-tab. Without one, it would equal the number of
    // cross-tabs and point past the end.
    if (!hasCrossTab) return;
    record.int16(index);
    crossTab = crossTabAt(report, index);
    // Gives the id a value that fits the index, in case the record has no id of its own.
    if (crossTab) id = grids[index]->gridId();
}

void AnalysisSummaryFieldItem::fields(RecordFields& record, const RDReportDefinition& report) {
    record.record(fieldItemRecord(itemTag::summary), [&](RecordFields& inner) {
        placeFields(inner, report);
        inner.check(isOfKind(*this, FieldKind::summary));
        if (const auto* summary =
                inner.loading() ? objectCast<RDSummaryFieldDefinition>(field.get()) : nullptr)
            computes.crossTabPercentageKind = summary->crossTabPercentageKind();
        inner.int16(groupIndex);
        bool hasCrossTab = false;
        BYTE crossTabId = 0;
        // Finds the cross-tab by its index for now. The id at the end of the record can still
        // replace it.
        crossTabFields(inner, report, hasCrossTab, crossTabId);
        fieldReferenceFields(inner, computes.summarizedField, report);
        inner.packed15(computes.operation);
        WORD unused = 0;
        inner.packed15(unused);
        inner.whileBytesRemain();
        fieldReferenceFields(inner, computes.secondaryField, report);
        inner.int16(computes.operationParameter);
        inner.spare16();
        inner.packed15(computes.hierarchicalType);
        inner.int16(computes.percentageOfLevel);
        inner.int16(computes.isPercentage);
        const RDFieldDefinition* summarized = inner.loading() ? computes.summarizedField.get() : nullptr;
        // Without the summary's field, `takeShape` has left an empty shape. The operation and the
        // summarized field are enough to work out the type and length of the stored values.
        if (!field && summarized) {
            shape = summaryResult(computes.operation, {summarized->valueType(), summarized->valueLength()},
                                  computes.isPercentage);
        }
        // The id comes last and is absent from shorter records, for which the cross-tab found by
        // index remains.
        if (!hasCrossTab || !inner.more()) return;
        inner.int8(crossTabId);
        // The id takes precedence over the index. If no cross-tab has this id, the one found by
        // index is kept.
        if (RDGridObject* grid = report.grids().findCrossTab(crossTabId)) crossTab = &grid->reportGrid();
    });
}

void AnalysisSummaryFieldItem::archiveFields(ArchiveFields& archive, const RDReportDefinition& report) {
    archivedPlaceFields(archive);
    if (!isOfKind(*this, FieldKind::summary)) archive.fail(errors::invalidRecord);
    archive.int16(groupIndex);
    // The flag has the opposite meaning to the one in `crossTabFields`: an index follows only if
    // it is false. Otherwise `noCrossTab` leads to a null cross-tab.
    bool isOutsideCrossTabs = true;
    archive.int16(isOutsideCrossTabs);
    WORD index = noCrossTab;
    if (!isOutsideCrossTabs) archive.int16(index);
    crossTab = crossTabAt(report, index);
    // The archive supplies only the summarized field and the operation. The secondary field,
    // parameter and percentage settings keep their defaults.
    computes.summarizedField.set(readArchivedField(archive));
    archive.int16(computes.operation);
    archive.skip16();
}

}  // namespace varnock
