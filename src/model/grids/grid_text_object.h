// A title in a cross-tab, which owns the object, places it and saves it with itself.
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
    // Looks like another cell: its font, colour, alignment and border. Without one, like any new text.
    static ErrorNumber create(RDSection& section, const CString& text, RDGridObject& grid,
                              const RDReportObject* model, std::unique_ptr<RDTextObjectInCrossTab>& object);

    const ReportObjectKind& kind() const override;
    bool mayGrowWithContent() const override { return false; }
    CString getNamePrefix() const override { return {}; }

    ErrorNumber save(TslvStream& stream) const override;
    // What `save` wrote. On failure there is no object.
    static ErrorNumber createFromRecords(TslvStream& stream, RDGridObject& grid,
                                         std::unique_ptr<RDTextObjectInCrossTab>& object);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    friend GridElement;
};

}  // namespace varnock
