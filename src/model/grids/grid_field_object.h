// A field object in a grid, which owns, places and saves it.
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
    // Reads what `save` has written. After a failure, `object` is null.
    static ErrorNumber create(TslvStream& stream, RDGridObject& grid,
                              std::unique_ptr<RDFieldObjectInCrossTab>& object);
    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    DWORD maxSampleLength() const override { return 12; }
    // Deletes the grid, which makes no sense without the field.
    void deleteWithField() override;

private:
    friend GridElement;
};

}  // namespace varnock
