// A text object in a grid, which owns, places and saves it.
#pragma once

#include "model/grids/grid_element.h"
#include "model/text/text_object.h"

namespace varnock {

class RDTextObjectInCrossTab : public GridElement<RDTextObject> {
    VARNOCK_RUNTIME_CLASS(RDTextObjectInCrossTab)

    RDTextObjectInCrossTab() = default;
    RDTextObjectInCrossTab(RDSection* section, const CString& text, LogicalFont* font, COLORREF colour,
                           RDGridObject& grid)
        : GridElement(grid, section, text, font, colour) {}
    // Creates a text with the font, colour, alignment and border of `model`. If `model` is null, the text
    // looks like any new one.
    static ErrorNumber create(RDSection& section, const CString& text, RDGridObject& grid,
                              const RDReportObject* model, std::unique_ptr<RDTextObjectInCrossTab>& object);

    const ReportObjectKind& kind() const override;
    bool mayGrowWithContent() const override { return false; }
    CString getNamePrefix() const override { return {}; }

    ErrorNumber save(TslvStream& stream) const override;
    // Reads what `save` has written. After a failure, `object` is null.
    static ErrorNumber createFromRecords(TslvStream& stream, RDGridObject& grid,
                                         std::unique_ptr<RDTextObjectInCrossTab>& object);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    friend GridElement;
};

}  // namespace varnock
