// The base class of charts and maps on a page.
#pragma once

#include <optional>

#include "format/pictures/formatted_picture.h"
#include "records/instances/grid_manager.h"

namespace varnock {

class DSDrillDownParameters;
class RDAnalysisObject;

// A chart or map on a page. Draws only its frame if there are no values to show, or if it is in a details
// section, which shows a single record.
class PFFormattedAnalysisObject : public PFFormattedPictureObject {
public:
    RDAnalysisObject& analysisObject() const noexcept;

    ErrorNumber format(const FormatArguments& arguments) override;
    bool hasValues(const RecordCursor& cursor) const final;
    void drawContent(CZDrawContext& context, POINT origin) const final;
    bool hasImage() const override { return isVisible() && bound_.grid; }
    bool hasMetafileForm() const override { return true; }

    // --- For viewers. Points are relative to the corner of the section.
    // Returns an empty text if there is nothing to show.
    virtual CString getToolTipText(POINT point) const = 0;
    bool canDrillDown() const override;
    // Fails with userCancelled if the point hits no group.
    ErrorNumber getDrillDownTarget(POINT point, PageRequestContext& target) const final;
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

protected:
    PFFormattedAnalysisObject(RDAnalysisObject& object, WORD pageRecordTag) noexcept;

    // Returns the instance for this object's group and sets its values, which another group's object may have
    // replaced since the last call. Returns null for an empty frame.
    DSObjectInstance* objectInstance() const;
    // Returns the rectangle of the whole picture, including the parts on other pages.
    RECT getPictureRect(POINT origin = {}) const;
    // Draws the chart or map in a rectangle in twips. Only called if there is an instance.
    virtual void drawAnalysis(CZDrawContext& context, const RECT& rect) const = 0;
    // Sets `group` to the group at the point, or leaves it null if there is none.
    virtual ErrorNumber hitTestDrillDown(POINT point, std::unique_ptr<DSDrillDownParameters>& group,
                                         CString& name) const = 0;
    // Finds the group that `hitTestDrillDown` has hit. With a `row`, `index` is a column of the chart's value
    // grid. Without one, it is the index of a group directly inside the group that contains the chart or map.
    ErrorNumber findChildGroup(DWORD index, std::optional<DWORD> row,
                               std::unique_ptr<DSDrillDownParameters>& group) const;

private:
    WORD pageRecordTag_;
    LONG wholeHeight_ = 0;
    mutable BoundInstance bound_;
};

}  // namespace varnock
