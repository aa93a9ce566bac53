/*
 * Sets up the fields of OLAP grids and stores the links between them. In records, a dimension
 * refers to its cube by index in the report's cubes, and a level refers to its dimension by index
 * among the manager's dimension fields. Loading therefore needs those lists to be filled first, in
 * the same order as when the file was saved. Archives carry the cube and the dimension as objects
 * instead and don't depend on the lists.
 */
#include "fields/definitions/olap_fields.h"

#include "fields/definitions/field_records.h"
#include "fields/manager/field_manager_interface.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/text/message_texts.h"
#include "foundation/text/number_text.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDOlapGridSummaryFieldDefinition, RDFieldDefinition)
VARNOCK_STORED_CLASS_RECORD(RDOlapDimensionFieldDefinition, RDFieldDefinition)
VARNOCK_STORED_CLASS_RECORD(RDOlapGenerationFieldDefinition, RDFieldDefinition)

namespace {

constexpr RecordKind dimensionRecord{.tag = 123};
constexpr RecordKind generationRecord{.tag = 124};
constexpr RecordKind summaryRecord{.tag = 125};
constexpr LONG summaryNameMessage = 17216;

}  // namespace

// --- The value of the cells

RDOlapGridSummaryFieldDefinition::RDOlapGridSummaryFieldDefinition(RDFieldManagerBase* owner)
    : RDFieldDefinition(owner) {
    setName(messageText(summaryNameMessage));
    storeValueType(ValueType::number);
    storeValueLength(storedLength(ValueType::number));
}

void RDOlapGridSummaryFieldDefinition::fields(RecordFields& record) {
    rootRecord(record, *this);
}

RecordKind RDOlapGridSummaryFieldDefinition::recordKind() const {
    return summaryRecord;
}

// --- Dimensions

RDOlapDimensionFieldDefinition::RDOlapDimensionFieldDefinition(RDFieldManagerBase* owner,
                                                               RDOlapCubeInfo& cube, const CString& name)
    : OlapMemberField(owner), cube_(&cube), dimensionName_(name) {
    // The field name and dimensionName_ start out equal but are separate: getDisplayName() keeps
    // returning the dimension's name if the field is renamed.
    setName(name);
}

RDOLAPCubeManager* RDOlapDimensionFieldDefinition::reportCubes() const {
    const ReportInterface* report = owner() ? owner()->getReport() : nullptr;
    return report ? report->getOlapCubes() : nullptr;
}

void RDOlapDimensionFieldDefinition::fields(RecordFields& record) {
    rootRecord(record, *this);
    record.string(dimensionName_);
    const RDOLAPCubeManager* cubes = reportCubes();
    // Zero is the starting value for loading, and also what is saved if the report has no cube
    // manager.
    WORD index = cubes && !record.loading() ? cubes->getIndex(cube_.get()) : WORD{0};
    record.int16(index);
    // The index counts only if it was read without an error. Otherwise the cube becomes null, not
    // the cube at index 0.
    if (record.loading()) cube_ = cubes && !record.error() ? cubes->getCube(index) : nullptr;
}

RecordKind RDOlapDimensionFieldDefinition::recordKind() const {
    return dimensionRecord;
}

ErrorNumber RDOlapDimensionFieldDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFieldDefinition::loadArchive(archive));
    fields.version();
    fields.optionalString(dimensionName_);
    fields.object(cube_);
    return fields.error();
}

// --- Levels of dimensions

RDOlapGenerationFieldDefinition::RDOlapGenerationFieldDefinition(RDFieldManagerBase* owner,
                                                                 RDOlapDimensionFieldDefinition& dimension,
                                                                 std::int16_t level)
    : OlapMemberField(owner), dimension_(&dimension), level_(level) {
    // In bytes, not characters: 256 characters of two bytes each make 512.
    constexpr DWORD usualLength = 256 * sizeof(char16_t);
    // Works in the constructor because the dimension and the level are initialized before the body
    // runs, and getDisplayName() needs both.
    setName(getDisplayName());
    storeValueType(ValueType::string);
    storeValueLength(usualLength);
}

CString RDOlapGenerationFieldDefinition::getDisplayName() const {
    if (!dimension_) return {};
    CString number;
    // Shifts the number past the top level: level 2 of the dimension Time is shown as "Time, Level
    // 1".
    formatLong(number, level_ - 1);
    return dimension()->getDisplayName() + u", Level " + number;
}

void RDOlapGenerationFieldDefinition::fields(RecordFields& record) {
    rootRecord(record, *this);
    record.int16(level_);
    // Refers to the dimension by index, which works because files store all dimensions before the levels.
    const auto* manager = objectCast<RDFieldManagerInterface>(owner());
    // Without a field manager of this type there is no list to index, so the record fails rather
    // than lose the link silently.
    if (!manager) return record.fail(errors::notSupported);
    const auto& dimensions = manager->getFields(FieldKind::olapDimension);
    // A dimension that isn't in the list gets the index one past the end. With three dimensions
    // that is 3, which the range check on loading turns back into null.
    auto index = static_cast<WORD>(std::ranges::find(dimensions, dimension_.get()) - dimensions.begin());
    record.int16(index);
    if (record.loading() && !record.error())
        dimension_.set(index < dimensions.size() ? dimensions[index] : nullptr);
}

RecordKind RDOlapGenerationFieldDefinition::recordKind() const {
    return generationRecord;
}

ErrorNumber RDOlapGenerationFieldDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFieldDefinition::loadArchive(archive));
    fields.version();
    fields.int16(level_);
    // Read into a local pointer first, because the member is a FieldReference and must be changed
    // through set().
    RDOlapDimensionFieldDefinition* dimension = nullptr;
    fields.reference(dimension);
    dimension_.set(dimension);
    return fields.error();
}

}  // namespace varnock
