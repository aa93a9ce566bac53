// How a field object reacts to changes of its field and to the user's settings.
#include "fields/formats/default_formats.h"
#include "foundation/errors/error_chain.h"
#include "foundation/objects/observed_ptr.h"
#include "model/changes/change_records.h"
#include "model/objects/field_object.h"
#include "model/report/report_definition.h"
#include "model/text/field_heading.h"

namespace varnock {

// Announces a change of this object to the report's observers. An object without a report has
// nobody to tell.
void RDFieldObject::changed(ReportChange change) {
    RDReportDefinition* report = getReportDefinition();
    if (!report) return;
    CZTargetChangeData2 record(*this);
    report->broadcastChange(change, &record);
}

void RDFieldObject::deleteWithField() {
    RDReportDefinition* report = getReportDefinition();
    if (!report) return;
    // Deleting the heading can set off further deletions that include this object. The observed
    // pointer turns null in that case, which prevents a second deletion.
    const ObservedPtr<RDFieldObject> living(this);
    if (RDFieldHeadingObject* heading = findFieldHeadingByText(*report, storedName())) {
        report->deleteObject(*heading, true);
    }
    if (living) report->deleteObject(*this, true);
}

void RDFieldObject::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    const bool isOwnField = field_ && sender == field_.get();
    if (isOwnField && (hint1 == hint::deleted || hint1 == hint::fieldRemoved)) {
        // Drops the rules and the field before the deletion, so that nothing reached from there
        // uses the field that is going away. The method must return at once, because this object
        // may no longer exist.
        detachFromRules();
        highlighting_.clear();
        field_.set(nullptr);
        return deleteWithField();
    }
    // Comes before the test for the own field, because highlighting rules can depend on other
    // fields as well.
    const bool hasOtherRules = adaptHighlighting(sender, hint1);
    if (hasOtherRules) {
        rebuildHighlighting();
        changed(ReportChange::objectDetails);
    }
    if (!isOwnField) return;

    switch (hint1) {
        case hint::valueTypeChanged:
            // If the format can't be adapted to the new type, an object that shows a group name
            // gets fresh defaults. Settling and compiling follow, so that they work on the final
            // format.
            if (!getDefaultFieldFormats().adaptToType(*fieldFormat_, static_cast<ValueType>(hint2),
                                                      valueType()))
                applyGroupNameDefaults();
            settle().ignore();
            compileFormats().ignore();
            // Compiles the rules again, because they now compare with values of the new type.
            if (!hasOtherRules && !highlighting_.empty()) rebuildHighlighting();
            changed(ReportChange::objectChanged);
            break;
        case hint::stateChanged:
        case hint::parameterOptionsChanged:
            compileFormats().ignore();
            changed(ReportChange::objectChanged);
            break;
        default:
            break;
    }
}

SymbolPlace RDFieldObject::symbolPlace() const {
    return showsGroupName() ? SymbolPlace::groupName : SymbolPlace::column;
}

// Leaves the format untouched if there is no field, and so no type to choose by, or if the user's
// own settings replace the system defaults.
void RDFieldObject::applySystemDefaults() {
    if (field_ && fieldFormat_->common().useSystemDefaults)
        getDefaultFieldFormats().applySystemDefaults(*fieldFormat_, valueType(), symbolPlace());
}

// Does nothing for other field objects, so callers needn't test for a group name first.
void RDFieldObject::applyGroupNameDefaults() {
    if (!showsGroupName()) return;
    getDefaultFieldFormats().applyDefaults(*fieldFormat_, valueType());
    floatCurrencySymbols(*fieldFormat_);
}

// Without a field there is no value type to settle the format against, which isn't treated as an
// error.
ErrorNumber RDFieldObject::settle() {
    if (field_) getDefaultFieldFormats().settle(*fieldFormat_, valueType(), symbolPlace());
    return errors::none;
}

ErrorNumber RDFieldObject::finishReading() {
    // Applies the defaults after loading, because they depend on the type of the group's field, which is
    // unknown until the whole report has been read.
    if (showsGroupName()) applySystemDefaults();
    rebuildHighlighting();
    return errors::none;
}

// The archived font is resolved through the report's font cache, so this step is left out for an
// object without a report.
ErrorNumber RDFieldObject::finishReadingArchive() {
    if (const RDReportDefinition* report = getReportDefinition())
        fontColour_->takeArchivedFont(*report->getFontCache());
    applyGroupNameDefaults();
    return errors::none;
}

}  // namespace varnock
