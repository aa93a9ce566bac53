#include "model/grids/grid_field_object.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDFieldObjectInCrossTab, RDFieldObject)

namespace {

constexpr RecordKind cellRecord{.tag = 161};
constexpr WORD endOfCell = 162;

}  // namespace

const ReportObjectKind& RDFieldObjectInCrossTab::kind() const {
    static constexpr ReportObjectKind cell{.record = ReportObjectRecord::none,
                                           .nameKind = 0,
                                           .kindCode = 11,
                                           .pageRecordTag = 26,
                                           .namePrefix = u"Field",
                                           .kindWord = 25229,
                                           .outputName = u"FormattedField",
                                           .hostClass = &host_id::fieldObjectClass};
    return cell;
}

void RDFieldObjectInCrossTab::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    if (grid_ && hint1 == hint::valueTypeChanged && sender == getFieldDefinition())
        grid_->elementTypeChanged(*this);
    RDFieldObject::update(sender, hint1, hint2);
}

void RDFieldObjectInCrossTab::deleteWithField() {
    RDReportDefinition* report = grid_ ? grid_->getReportDefinition() : nullptr;
    if (report) report->deleteObject(*grid_, true);
}

ErrorNumber RDFieldObjectInCrossTab::save(TslvStream& stream) const {
    WORD ruleCount = 0;
    if (ErrorNumber error = saveRecord(stream, cellRecord, [&](RecordFields& record) {
            record.record(fieldObjectRecord, [&](RecordFields& inner) {
                const_cast<RDFieldObjectInCrossTab&>(*this).fields(inner, ruleCount);
            });
        })) {
        return error;
    }
    if (ErrorNumber error = saveAllFormats(stream)) return error;
    return saveMark(stream, endOfCell);
}

ErrorNumber RDFieldObjectInCrossTab::create(TslvStream& stream, RDGridObject& grid,
                                            std::unique_ptr<RDFieldObjectInCrossTab>& object) {
    return read(grid, object, [&](RDFieldObjectInCrossTab& made, RDSection& section) -> ErrorNumber {
        WORD ruleCount = 0;
        if (ErrorNumber error = loadRecord(stream, cellRecord, [&](RecordFields& record) {
                record.record(fieldObjectRecord, [&](RecordFields& inner) {
                    made.fields(inner, ruleCount, grid.getReportDefinition());
                });
            })) {
            return error;
        }
        if (ErrorNumber error = made.loadAllFormats(stream, section, ruleCount)) return error;
        made.rebuildHighlighting();
        made.ownFormat().canGrow = false;
        return loadMark(stream, endOfCell);
    });
}

ErrorNumber RDFieldObjectInCrossTab::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFieldObject::loadArchive(archive));
    fields.version();
    fields.reference(grid_);
    if (!fields.error()) ownFormat().canGrow = false;
    return fields.error();
}

}  // namespace varnock
