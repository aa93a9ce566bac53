// A field in a cell of a cross-tab, which owns the object, places it and saves it with itself.
#pragma once

#include "model/objects/field_object.h"

namespace varnock {

class RDGridObject;

class RDFieldObjectInCrossTab : public RDFieldObject {
    VARNOCK_RUNTIME_CLASS(RDFieldObjectInCrossTab)

    RDFieldObjectInCrossTab() = default;
    RDFieldObjectInCrossTab(RDSection* section, RDFieldDefinition* field, LogicalFont* font, COLORREF colour,
                            RDGridObject& grid, const FieldObjectFormats& formats = {})
        : RDFieldObject(section, field, font, colour, formats), grid_(&grid) {}

    const ReportObjectKind& kind() const override;
    bool isInGrid() const override { return true; }
    RDReportObject* getOwningGrid() const override;
    // The grid makes the cell as large, and what is beside it gives way.
    void setSize(const SIZE& size) override;
    // For the grid, which has settled it.
    void setSizeInCell(const SIZE& size) { RDFieldObject::setSize(size); }
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    ErrorNumber save(TslvStream& stream) const override;
    // What `save` wrote. On failure there is no object.
    static ErrorNumber create(TslvStream& stream, RDGridObject& grid, std::unique_ptr<RDFieldObjectInCrossTab>& object);
    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    DWORD longestSample() const override { return 12; }
    // The grid has no sense without its field.
    void deleteWithField() override;

private:
    RDGridObject* grid_ = nullptr;
};

}  // namespace varnock
