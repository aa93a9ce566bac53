// An object that shows another report, the subreport, in a section. The subreport has its own document inside
// the main report's file.
#pragma once

#include "fields/formats/conditioned_format.h"
#include "fields/formats/font_colour_format.h"
#include "model/objects/report_object.h"
#include "model/objects/subreport_links.h"

namespace varnock {

class RDReportDocument;

class RDSubreportObject : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDSubreportObject)

    // Creates an empty object for loading.
    RDSubreportObject() = default;
    RDSubreportObject(RDSection* section, LogicalFont* font, COLORREF colour, DWORD subreportNumber);
    // Removes the subreport's document from the main report, but keeps its part of the file.
    ~RDSubreportObject() override;

    const ReportObjectKind& kind() const override;
    bool isSubreportObject() const override { return true; }
    bool mayGrowWithContent() const override { return true; }
    bool isCompoundObject() const override { return true; }
    RDFontColour* getFontColour() const override { return fontColour_.get(); }
    void setFontColour(const RDFontColour& source);

    // Returns null if the file doesn't contain the subreport.
    RDReportDefinition* getSubreportDefinition() const;
    RDReportDocument* getSubreportDocument() const;
    DWORD subreportNumber() const noexcept { return subreportNumber_; }
    // Makes another document the subreport. The caller must delete the old one.
    void setSubreportNumber(DWORD number) noexcept { subreportNumber_ = number; }

    // Null if there never was a link.
    RDSubreportPromptingVarLinkObject* links() const noexcept { return links_.get(); }
    RDSubreportPromptingVarLinkObject& ensureLinks();
    void setLinks(std::unique_ptr<RDSubreportPromptingVarLinkObject> links) { links_ = std::move(links); }
    bool hasLinkedMainField() const;
    // Whether a link passes a field other than a parameter, so that each record may need other data.
    bool hasNonParameterMainField() const;

    // Whether the subreport is shown only when the reader asks for it.
    bool isOnDemandSubreport() const noexcept { return onDemand_; }
    void setOnDemand(bool onDemand) noexcept { onDemand_ = onDemand; }
    // Whether the subreport is left out if it has no records or shows nothing of them.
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

    // The main report's records, for which subreports are run.
    class RecordSource {
    public:
        virtual bool hasSavedRecords() const = 0;
        virtual bool isDataComplete() const = 0;

    protected:
        ~RecordSource() = default;
    };
    // Returns true if the subreport can be left out: it isn't visible or is shown only on demand, or its
    // links need records that the source doesn't have.
    bool checkSectionAndLinks(const RecordSource* source) const;

    bool isDataDependent() const override;
    bool isPageDependent() const override;
    void collectFields(FieldCollector& collector) const override;
    CString getToolTipText() const override;

    void adaptToPrinter() override;
    // Deletes the subreport from the file.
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
