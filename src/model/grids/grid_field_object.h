// A field in a cell of a cross-tab, which owns the object, places it and saves it with itself.
#pragma once

#include "model/grids/grid_element.h"
#include "model/objects/field_object.h"

namespace varnock {

class RDFieldObjectInCrossTab : public GridElement<RDFieldObject> {
    VARNOCK_RUNTIME_CLASS(RDFieldObjectInCrossTab)

    RDFieldObjectInCrossTab() = default;
    RDFieldObjectInCrossTab(RDSection* section, RDFieldDefinition* field, LogicalFont* font, COLORREF colour,
                            RDGridObject& grid, const FieldObjectFormats& formats = {})
        : GridElement(grid, section, field, font, colour, formats) {}

    const ReportObjectKind& kind() const override;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    ErrorNumber save(TslvStream& stream) const override;
    // What `save` wrote. On failure there is no object.
    static ErrorNumber create(TslvStream& stream, RDGridObject& grid,
                              std::unique_ptr<RDFieldObjectInCrossTab>& object);
    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    DWORD longestSample() const override { return 12; }
    // Deletes the grid, which has no sense without the field.
    void deleteWithField() override;

private:
    friend GridElement;
};

}  // namespace varnock
