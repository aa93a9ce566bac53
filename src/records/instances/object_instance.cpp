/*
 * Builds, compares and saves the key that tells one appearance of a report object from another,
 * and keeps an instance in step with its source and its grid of values. The key's parts depend on
 * the object: the first record of the group for a cross-tab, the members of the slice for an OLAP
 * grid, and the values of the enclosing groups for a chart or map. The instance manager builds a
 * key, looks it up with hash and isEqual, and then has the instance named and stamped.
 */
#include "records/instances/object_instance.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/number_text.h"
#include "model/analysis/analysis_object.h"
#include "model/areas/area_pair.h"
#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"
#include "records/cursor/record_cursor.h"
#include "records/document/data_document.h"
#include "records/instances/olap_instance.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "rows/buffers/group_names.h"

namespace varnock {

VARNOCK_CLASS_RECORD(DSObjectInstance, CZObjectWithDependencies)
VARNOCK_CLASS_RECORD(DSGridInstance, DSObjectInstance)

namespace {

constexpr RecordKind instanceKeyRecord{.tag = 69, .version = 0x0701, .width = LengthWidth::four};

// Returns how many of the report's groups contain the object.
WORD groupLevelOf(const RDReportObject& object) {
    const RDSection* section = object.getSection();
    // Group numbers begin at 0, so an object in the area of group 0 has level 1, and one in group
    // 2 has level 3. Outside the group areas the level is 0.
    return section && section->code().kind == AreaPairKind::group
               ? static_cast<WORD>(section->code().groupNumber + 1)
               : 0;
}

// Adds the record's group to the key. Identifies it by its value, because a chart's instances remain valid
// when the records are read again.
ErrorNumber appendGroupOfRecord(RecordCursor& cursor, const RDGroupOptions& options,
                                DSObjectInstanceKey& key) {
    const void* value = nullptr;
    if (options.orderFormula() && options.hasSpecialGroupOrder()) {
        if (ErrorNumber error = cursor.getValue(RecordPlace::current, *options.orderFormula(), value))
            return error;
        // A null value adds no number, but the group still adds its string below.
        if (value) key.groupNumbers.push_back(groupCodeOf(value) * 100);
    } else {
        key.groupNumbers.push_back(groupCode::ownGroup * 100);
    }

    CString text;
    const RDFieldDefinition* field = options.conditionField();
    if (ErrorNumber error = field ? cursor.getValue(RecordPlace::current, *field, value) : errors::none)
        return error;
    if (field && value) {
        const ValueType type = field->recordValueType();
        // These values are stored multiplied by 100, so 12345 becomes the text 123.45.
        if (type == ValueType::number || type == ValueType::currency) {
            text = formatNumber(fieldValueToDouble(type, value) / 100, 2, u'.', true);
        } else if (isStringOrMemoValueType(type)) {
            // Strings are used as they are. The types below use the group's name, which depends on
            // the group's options, so records with the same name get the same text.
            text = textOfValue(value);
        } else if (ErrorNumber error = formatGroupNameText(groupCode::ownGroup, value, {}, options, text)) {
            return error;
        }
    }
    // Adds a string even if it is empty, so that each string's position in the key matches the
    // level of its group.
    key.strings.push_back(std::move(text));
    return errors::none;
}

}  // namespace

// --- Keys

ErrorNumber DSObjectInstanceKey::build(RecordCursor& cursor, RDReportObject& forObject) {
    *this = {.object = &forObject, .groupNumbers = {}, .strings = {}, .dataSource = cursor.dataSource()};
    if (!dataSource) return setError(errors::notSupported);
    if (const RDCrossTabObject* crossTab = asCrossTab(&forObject)) {
        std::optional<TotallerGroup> group;
        if (ErrorNumber error = dataSource->getGroupAt(crossTab->getAreaGroupLevel(),
                                                       cursor.getCurrentRecordNumber(), group)) {
            return error;
        }
        if (!group) return setError(errors::notSupported);
        // Each record of the group leads to the same number. If the group begins at record 40, the
        // key contains 40 for record 40 and for record 55. Unlike a chart's key, it depends on the
        // order of the records.
        groupNumbers.push_back(static_cast<LONG>(group->firstRecord()));
    } else if (const RDOlapGridObject* grid = findOlapGridOf(forObject)) {
        return readSliceMembers(cursor, *grid, strings);
    } else if (forObject.isAnalysisObject()) {
        const DSReportContext& context = dataSource->reportContext();
        // Includes the outer groups too, because the same inner value can occur in several of
        // them, such as a quarter in different years. At level 0 nothing is added, and the object
        // has one instance for the whole source.
        for (WORD index = 0; index < groupLevelOf(forObject); ++index) {
            const RDGroupAreaPair* group = context.getGroupState(index);
            if (!group) return setError(errors::notSupported);
            if (ErrorNumber error = appendGroupOfRecord(cursor, group->groupOptions(), *this)) return error;
        }
    }
    return errors::none;
}

// Uses the innermost group that contains the object, so level 2 reads group state 1. The name is
// cleared first and again after an error, so a name from an earlier record can't remain.
void DSObjectInstance::nameGroup(RecordCursor& cursor) {
    groupName_ = CString();
    const WORD level = key_.object->isAnalysisObject() ? groupLevelOf(*key_.object) : 0;
    const RDGroupAreaPair* group =
        level > 0 ? key_.dataSource->reportContext().getGroupState(level - 1) : nullptr;
    if (!group || !cursor.currentRecord() ||
        cursor.currentRecord()->getGroupNameText(group->groupOptions(), groupName_, &cursor))
        groupName_ = CString();
}

// Compares the sources that have the records, so two sources that share records also share
// instances. A key without a source equals no key, not even itself.
bool DSObjectInstanceKey::isEqual(const DSObjectInstanceKey& other) const {
    return object == other.object && dataSource && other.dataSource &&
           &dataSource->recordHolder() == &other.dataSource->recordHolder() &&
           groupNumbers == other.groupNumbers && strings == other.strings;
}

// May use only what isEqual compares, or equal keys could get different hashes and not be found.
// This is why it takes the handle of the record holder and not the address of the source.
std::size_t DSObjectInstanceKey::hash() const {
    std::size_t mixed = std::hash<const void*>()(object);
    // Multiplying first makes the order count. Starting from 0, the parts 1 and 2 give 1000001,
    // but 2 and 1 give 2000007.
    const auto mix = [&mixed](std::size_t part) { mixed = mixed * 1000003 ^ part; };
    mix(dataSource ? dataSource->recordHolder().handle() : 0);
    for (const LONG number : groupNumbers) mix(static_cast<std::size_t>(number));
    for (const CString& text : strings) mix(std::hash<CString>()(text));
    return mixed;
}

// Serves both saving and loading. Pointers mean nothing in a file, so the object is saved as its
// position in the report and the source as an index, and both are looked up again after loading.
void DSObjectInstanceKey::fields(RecordFields& record) {
    const auto* document = dynamic_cast<DataDocument*>(record.stream().document());
    if (!document || !document->reportDefinition()) return record.fail(errors::notSupported);
    const RDReportDefinition& report = *document->reportDefinition();
    ObjectPosition position;
    WORD sourceIndex = 0;
    if (!record.loading()) {
        if (!report.getObjectPosition(*object, position)) return record.fail(errors::notSupported);
        sourceIndex = document->dataSourceManager().getStoredIndex(dataSource->recordHolder());
    }
    record.int16(position.section);
    record.int16(position.object);
    record.list16(groupNumbers, [&](LONG& number) { record.int32(number); });
    record.list16(strings, [&](CString& text) { record.string(text); });
    record.int16(sourceIndex);
    record.whileBytesRemain();
    for (WORD& word : position.sub) record.int16(word);
    if (!record.loading() || record.error()) return;
    object = report.getObjectAtPosition(position);
    dataSource = document->dataSourceManager().getDataSourceAt(sourceIndex);
    // Only a missing object is an error here. If the source is null, registerInstance deletes the
    // instance.
    if (!object) record.fail(errors::notSupported);
}

// --- Instances

DSObjectInstance::~DSObjectInstance() {
    // The dependants must give up their pointers now. When the manager ends an instance, its lists
    // no longer contain it at this point.
    notifyDependants(hint::deleted);
}

DWORD DSObjectInstance::updateStamp() {
    return stamp_ = key_.dataSource ? key_.dataSource->generation() : 0;
}

void DSObjectInstance::setValueGrid(CZObjectWithDependencies* grid) {
    // Setting the same grid again must not add the instance as a dependant twice.
    if (grid == valueGrid_) return;
    if (valueGrid_) valueGrid_->removeDependant(this);
    valueGrid_ = grid;
    if (grid) grid->addDependant(this);
}

void DSObjectInstance::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 != hint::deleted || sender != valueGrid_) return;
    setValueGrid(nullptr);
    // Passes the grid's deletion on as if the instance were deleted too, although it still exists
    // without a grid.
    notifyDependants(hint::deleted);
}

void DSObjectInstance::keyRecord(RecordFields& record) {
    record.record(instanceKeyRecord, key_);
    // Marks the instance as coming from saved data. The manager therefore saves it again, and
    // applies style changes to it.
    if (record.loading()) filled_ = true;
}

}  // namespace varnock
