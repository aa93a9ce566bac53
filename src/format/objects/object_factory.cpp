#include "format/objects/object_factory.h"

#include <map>

#include "format/grids/formatted_cross_tab.h"
#include "format/grids/formatted_olap_grid.h"
#include "format/objects/field_value.h"
#include "format/objects/formatted_field.h"
#include "format/objects/formatted_text.h"
#include "format/pictures/formatted_picture.h"
#include "format/subreports/formatted_subreport.h"
#include "foundation/errors/error_chain.h"
#include "model/grids/cross_tab_object.h"
#include "model/objects/blob_field_object.h"
#include "model/objects/field_object.h"
#include "model/objects/ole_object.h"
#include "model/objects/subreport_object.h"
#include "model/olap/olap_grid_object.h"
#include "model/text/text_object.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

namespace {

std::map<ReportObjectRecord, FormattedObjectRegistration::Factory>& announcedFactories() {
    static std::map<ReportObjectRecord, FormattedObjectRegistration::Factory> factories;
    return factories;
}

ErrorNumber createFieldForRecord(RDFieldObject& object, RecordCursor& cursor,
                                 std::unique_ptr<PFFormattedReportObject>& formatted, const FieldPlan* plan) {
    const RDFieldDefinition* const field = object.getFieldDefinition();
    if (!field || isBlobOrGraphicType(field->valueType())) return errors::none;
    const void* value = nullptr;
    CString name;
    if (ErrorNumber error = readFieldValue(*field, *object.getFieldFormat(), cursor, name, value))
        return error;
    std::unique_ptr<PFFormattedFieldObject> made;
    const ErrorNumber error = PFFormattedFieldObject::create(object, cursor, value, nullptr, made, plan);
    formatted = std::move(made);
    return error;
}

}  // namespace

ErrorNumber createFormattedObject(RDReportObject& object, RecordCursor& cursor,
                                  std::unique_ptr<PFFormattedReportObject>& formatted,
                                  const FieldPlan* plan) {
    formatted.reset();
    if (object.isFieldObject())
        return createFieldForRecord(static_cast<RDFieldObject&>(object), cursor, formatted, plan);
    if (object.isTextObject()) {
        formatted = std::make_unique<PFFormattedTextObject>(static_cast<RDTextObject&>(object), cursor);
    } else if (object.isSubreportObject()) {
        formatted = PFFormattedSubReportObject::create(static_cast<RDSubreportObject&>(object));
    } else if (RDCrossTabObject* crossTab = asCrossTab(&object)) {
        formatted = std::make_unique<PFFormattedCrossTabObject>(*crossTab);
    } else if (RDOlapGridObject* olapGrid = asOlapGrid(&object)) {
        formatted = std::make_unique<PFFormattedOlapGridObject>(*olapGrid);
    } else if (object.isOleObject()) {
        formatted = std::make_unique<PFFormattedOleObject>(static_cast<RDOleObject&>(object));
    } else if (object.isBlobFieldObject()) {
        return PFFormattedBlobFieldObject::create(static_cast<RDBlobFieldObject&>(object), cursor, formatted);
    } else {
        const auto found = announcedFactories().find(object.kind().record);
        return found == announcedFactories().end() ? setError(errors::notSupported)
                                                   : found->second(object, cursor, formatted);
    }
    return errors::none;
}

FormattedObjectRegistration::FormattedObjectRegistration(ReportObjectRecord kind, Factory factory)
    : kind_(kind) {
    announcedFactories()[kind] = factory;
}

FormattedObjectRegistration::~FormattedObjectRegistration() {
    announcedFactories().erase(kind_);
}

}  // namespace varnock
