// A title in a cross-tab, which owns the object, places it and saves it with itself.
#pragma once

#include "model/text/text_object.h"

namespace varnock {

class RDGridObject;

class RDTextObjectInCrossTab : public RDTextObject {
    VARNOCK_RUNTIME_CLASS(RDTextObjectInCrossTab)

    RDTextObjectInCrossTab() = default;
    RDTextObjectInCrossTab(RDSection* section, const CString& text, LogicalFont* font, COLORREF colour,
                           RDGridObject& grid)
        : RDTextObject(section, text, font, colour), grid_(&grid) {}
    // Looks like another cell: its font, colour, alignment and border. Without one, like any new text.
    static ErrorNumber create(RDSection& section, const CString& text, RDGridObject& grid, const RDReportObject* model,
                              std::unique_ptr<RDTextObjectInCrossTab>& object);

    const ReportObjectKind& kind() const override;
    bool isInGrid() const override { return true; }
    RDReportObject* getOwningGrid() const override;
    bool mayGrowWithContent() const override { return false; }
    CString getNamePrefix() const override { return {}; }
    // The grid makes the cell as large, and what is beside it gives way.
    void setSize(const SIZE& size) override;
    // For the grid, which has settled it.
    void setSizeInCell(const SIZE& size) { RDTextObject::setSize(size); }

    ErrorNumber save(TslvStream& stream) const override;
    // What `save` wrote. On failure there is no object.
    static ErrorNumber createFromRecords(TslvStream& stream, RDGridObject& grid,
                                         std::unique_ptr<RDTextObjectInCrossTab>& object);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    RDGridObject* grid_ = nullptr;
};

}  // namespace varnock
