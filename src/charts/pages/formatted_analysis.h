// What charts and maps on a page have in common.
#pragma once

#include <optional>

#include "format/pictures/formatted_picture.h"
#include "records/instances/grid_manager.h"

namespace varnock {

class DSDrillDownParameters;
class RDAnalysisObject;

// Without values it is an empty frame: in the details, without records, and where they can't be computed.
class PFFormattedAnalysisObject : public PFFormattedPictureObject {
public:
    RDAnalysisObject& analysisObject() const noexcept;

    ErrorNumber format(const FormatArguments& arguments) override;
    bool hasValues(const RecordCursor& cursor) const final;
    void drawContent(CZDrawContext& context, POINT origin) const final;
    bool hasImage() const override { return isVisible() && bound_.grid; }
    bool hasMetafileForm() const override { return true; }

    // --- For viewers. Points count from the corner of the section.
    // Empty where there is nothing to tell.
    virtual CString getToolTipText(POINT point) const = 0;
    bool canDrillDown() const override;
    // userCancelled where the point hits no group.
    ErrorNumber getDrillDownTarget(POINT point, PageRequestContext& target) const final;
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

protected:
    PFFormattedAnalysisObject(RDAnalysisObject& object, WORD pageRecordTag) noexcept;

    // With the values of this object's group, which another group's object may have replaced since the last
    // call. None for an empty frame.
    DSObjectInstance* objectInstance() const;
    // Where the picture stands, with what other pages show of it.
    RECT getPictureRect(POINT origin = {}) const;
    // Only called with an instance. The rectangle is in twips.
    virtual void drawAnalysis(CZDrawContext& context, const RECT& rect) const = 0;
    // Leaves `group` none where the point hits none.
    virtual ErrorNumber hitTestDrillDown(POINT point, std::unique_ptr<DSDrillDownParameters>& group,
                                         CString& name) const = 0;
    // For `hitTestDrillDown`: a child of the group that the object stands in or, with a `row` of a chart's
    // values, the group behind that cell.
    ErrorNumber findChildGroup(DWORD index, std::optional<DWORD> row,
                               std::unique_ptr<DSDrillDownParameters>& group) const;

private:
    WORD pageRecordTag_;
    LONG wholeHeight_ = 0;
    mutable BoundInstance bound_;
};

}  // namespace varnock
