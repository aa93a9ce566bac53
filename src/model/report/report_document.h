// What the model asks of the document that holds a report. The report document derives from it.
#pragma once

#include "foundation/document/document.h"

namespace varnock {

class FLFormulaInterface;
class RDReportDefinition;
class RDSection;

enum class ReportKind : LONG { columnar = 0, label = 1, multiColumn = 2 };

class ReportDocument : public CZDoc {
public:
    using CZDoc::CZDoc;

    virtual RDReportDefinition* reportDefinition() const = 0;
    virtual ReportKind reportKind() const { return ReportKind::columnar; }
    // Made with the report definition.
    virtual FLFormulaInterface* formulaInterface() const = 0;
    // What was read of the report's data doesn't fit any more.
    virtual void markDataSourcesChanged() {}
    // Told to the root document, whose pages may show the section.
    virtual void sectionAdded(RDSection&) {}
    virtual void sectionRemoved(RDSection&) {}
    // An error in the background, for a later report to the user.
    virtual void setError(ErrorNumber) {}

    bool isSubreport() const noexcept { return parentDocument() != nullptr; }
};

}  // namespace varnock
