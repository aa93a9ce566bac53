// How a field object follows its field, and the user's settings.
#include "fields/formats/default_formats.h"
#include "foundation/errors/error_chain.h"
#include "model/changes/change_records.h"
#include "model/objects/field_object.h"
#include "model/report/report_definition.h"
#include "model/text/field_heading.h"

namespace varnock {

namespace {

// The names of groups are no column of amounts, at whose edge the symbol could stand.
void floatCurrencySymbol(RDNumericFieldFormat& format) {
    if (format.currencySymbolType == CurrencySymbolType::fixedSymbol) {
        format.currencySymbolType = CurrencySymbolType::floatingSymbol;
    }
}

}  // namespace

void RDFieldObject::changed(ReportChange change) {
    RDReportDefinition* report = getReportDefinition();
    if (!report) return;
    CZTargetChangeData2 record(*this);
    report->broadcastChange(change, &record);
}

void RDFieldObject::deleteWithField() {
    RDReportDefinition* report = getReportDefinition();
    if (!report) return;
    if (RDFieldHeadingObject* heading = findFieldHeadingByText(*report, storedName())) {
        report->deleteObject(*heading, true);
    }
    report->deleteObject(*this, true);
}

void RDFieldObject::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    const bool isOwnField = field_ && sender == field_.get();
    if (isOwnField && (hint1 == hint::deleted || hint1 == hint::fieldRemoved)) {
        detachFromRules();
        highlighting_.clear();
        field_.set(nullptr);
        return deleteWithField();
    }
    const bool hasOtherRules = adaptHighlighting(sender, hint1);
    if (hasOtherRules) {
        rebuildHighlighting();
        changed(ReportChange::objectDetails);
    }
    if (!isOwnField) return;

    switch (hint1) {
        case hint::valueTypeChanged:
            toolTipText_.clear();
            if (!getDefaultFieldFormats().adaptToType(*fieldFormat_, static_cast<ValueType>(hint2),
                                                      valueType()))
                applyGroupNameDefaults();
            settle().ignore();
            compileFormats().ignore();
            // The rules compare with values of the new type now.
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

bool RDFieldObject::applySystemDefaults() {
    if (!field_ || !fieldFormat_->common().useSystemDefaults) return false;
    getDefaultFieldFormats().applySystemDefaults(*fieldFormat_, valueType());
    return true;
}

void RDFieldObject::applyGroupNameDefaults() {
    if (!showsGroupName()) return;
    getDefaultFieldFormats().applyDefaults(*fieldFormat_, valueType());
    floatCurrencySymbol(fieldFormat_->number());
    floatCurrencySymbol(fieldFormat_->currency());
}

ErrorNumber RDFieldObject::settle() {
    if (field_ && !showsGroupName()) getDefaultFieldFormats().settle(*fieldFormat_, valueType());
    return errors::none;
}

ErrorNumber RDFieldObject::afterLoad() {
    if (showsGroupName() && applySystemDefaults()) {
        if (valueType() == ValueType::currency) {
            floatCurrencySymbol(fieldFormat_->currency());
        } else if (isNumericType(valueType())) {
            floatCurrencySymbol(fieldFormat_->number());
        }
    }
    rebuildHighlighting();
    return errors::none;
}

ErrorNumber RDFieldObject::afterArchiveLoad() {
    if (const RDReportDefinition* report = getReportDefinition())
        fontColour_->takeArchivedFont(*report->getFontCache());
    applyGroupNameDefaults();
    return errors::none;
}

}  // namespace varnock
