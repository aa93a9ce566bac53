// A fixture that places objects in the details of a report without data.
#pragma once

#include "model/objects/field_object.h"
#include "model/text/field_heading.h"
#include "support/fonts.h"
#include "support/stored_report.h"

namespace varnock {

class PlacedObjects : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    RDReportDefinition& report() const { return document_->report(); }
    RDSection& details() const { return detailsOf(report()); }
    static RDSection& detailsOf(const RDReportDefinition& report) {
        return *report.getSection(AreaPairKind::details, 0, 0, true);
    }
    LogicalFont* font(LONG size = 200, WORD weight = normalWeight) const {
        return report().getFontCache()->getFont(u"Arial", 0, 0, {.size = size, .weight = weight});
    }
    template <class Object>
    Object& place(std::unique_ptr<Object> object, const RECT& rect = {100, 40, 2100, 340}) const {
        Object& placed = report().insertObject(std::move(object), details(), rect);
        placed.getName();
        return placed;
    }
    RDTextObject& placeText(const CString& text) const {
        return place(std::make_unique<RDTextObject>(&details(), text, font(), 0));
    }
    RDFieldObject& placeField(const CString& name, const FieldObjectFormats& formats = {}) const {
        return place(
            std::make_unique<RDFieldObject>(&details(), &document_->field(name), font(), 0, formats));
    }
    // Returns an object in the details by its index, for reports that were saved and loaded.
    template <class Object>
    static Object& objectOf(const CountedPtr<StoredReport>& document, std::size_t index = 0) {
        return static_cast<Object&>(*detailsOf(document->report()).objects().at(index));
    }

    CountedPtr<StoredReport> document_ = StoredReport::create();
};

}  // namespace varnock
