// A column heading: a text that names the field below it.
#pragma once

#include "model/text/text_object.h"

namespace varnock {

class RDFieldHeadingObject : public RDTextObject {
    VARNOCK_RUNTIME_CLASS(RDFieldHeadingObject)

    using RDTextObject::RDTextObject;

    // Returns the name of the field object that this heading belongs to, not the text that the heading shows.
    const CString& headingText() const noexcept { return headingText_; }
    void setHeadingText(CString text) { headingText_ = std::move(text); }

    const ReportObjectKind& kind() const override;
    bool isFieldHeadingObject() const override { return true; }
    bool mayGrowWithContent() const override { return false; }
    CString getToolTipText() const override { return u"Field Heading"; }

private:
    bool isHeading() const override { return true; }
    ErrorNumber saveRest(TslvStream& stream) const override;
    ErrorNumber loadRest(TslvStream& stream) override;

    CString headingText_;
};

// Returns the first heading, in report order, of the field object with this name. Returns null if there is
// none or the name is empty.
RDFieldHeadingObject* findFieldHeadingByText(const RDReportDefinition& report, TextView name);

}  // namespace varnock
