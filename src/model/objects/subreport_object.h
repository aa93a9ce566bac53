// A whole report inside a section of another one. It lives in a document of its own, inside the main report's
// file.
#pragma once

#include "fields/formats/conditioned_format.h"
#include "fields/formats/font_colour_format.h"
#include "model/objects/report_object.h"
#include "model/objects/subreport_links.h"

namespace varnock {

class RDReportDocument;

class RDSubreportObject : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDSubreportObject)

    // For reading.
    RDSubreportObject() = default;
    RDSubreportObject(RDSection* section, LogicalFont* font, COLORREF colour, DWORD subreportNumber);
    // The subreport leaves the document; the file keeps it.
    ~RDSubreportObject() override;

    const ReportObjectKind& kind() const override;
    bool isSubreportObject() const override { return true; }
    bool mayGrowWithContent() const override { return true; }
    bool isCompoundObject() const override { return true; }
    RDFontColour* getFontColour() const override { return fontColour_.get(); }
    void setFontColour(const RDFontColour& source);

    // Found at the first request; none when the file doesn't hold it.
    RDReportDefinition* getSubreportDefinition() const;
    RDReportDocument* getSubreportDocument() const;
    DWORD subreportNumber() const noexcept { return subreportNumber_; }
    // Another document takes the subreport's place; the caller ends the old one.
    void setSubreportNumber(DWORD number) noexcept { subreportNumber_ = number; }

    // None when there never was a link.
    RDSubreportPromptingVarLinkObject* links() const noexcept { return links_.get(); }
    RDSubreportPromptingVarLinkObject& ensureLinks();
    void setLinks(std::unique_ptr<RDSubreportPromptingVarLinkObject> links) { links_ = std::move(links); }
    bool hasLinkedMainField() const;
    // The subreport then may need other data for each record.
    bool hasNonParameterMainField() const;

    // Shown only when the reader asks for it.
    bool isOnDemandSubreport() const noexcept { return onDemand_; }
    void setOnDemand(bool onDemand) noexcept { onDemand_ = onDemand; }
    // It is left out when it has no records, or shows nothing of them.
    bool isSuppressedIfBlank() const noexcept { return suppressIfBlank_ != 0; }
    void setSuppressIfBlank(bool suppress) noexcept { suppressIfBlank_ = suppress; }
    RDFormulaFieldDefinition* onDemandFormula() const {
        return conditions_.get(ConditionId::onDemandSubreport);
    }
    RDFormulaFieldDefinition* tabTextFormula() const {
        return conditions_.get(ConditionId::subreportTabText);
    }
    void setOnDemandFormula(RDFormulaFieldDefinition* formula) {
        conditions_.set(ConditionId::onDemandSubreport, formula);
    }
    void setTabTextFormula(RDFormulaFieldDefinition* formula) {
        conditions_.set(ConditionId::subreportTabText, formula);
    }
    void setConditionFormula(RDFormulaFieldDefinition* formula, LONG conditionId) override;
    RDFormulaFieldDefinition* getConditionFormula(LONG conditionId) const override;

    // The main report's records, for which the subreport may be made.
    class RecordSource {
    public:
        virtual bool hasSavedRecords() const = 0;
        virtual bool isDataComplete() const = 0;

    protected:
        ~RecordSource() = default;
    };
    // True when the subreport is left out: nobody sees it, or its links need records that the source can't
    // give.
    bool checkSectionAndLinks(const RecordSource* source) const;

    bool isDataDependent() const override;
    bool isPageDependent() const override;
    void collectFields(FieldCollector& collector) const override;
    CString getToolTipText() const override;

    void adaptToPrinter() override;
    // Takes the subreport out of the file.
    void releaseResources() override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber finishReadingArchive() override;
    ErrorNumber writeGeometry(TslvStream& stream) const override;

private:
    static const FormatDescription& conditionDescription();
    void fields(RecordFields& record, const RDFieldManager* manager, bool& hasLinks);
    bool dependsOnVisibilityOrFormulas() const;

    std::unique_ptr<RDFontColour> fontColour_;
    DWORD subreportNumber_ = 0;
    std::unique_ptr<RDSubreportPromptingVarLinkObject> links_;
    bool onDemand_ = false;
    WORD suppressIfBlank_ = 0;
    FormatConditions conditions_{conditionDescription()};
};

}  // namespace varnock
