// What the cells of a cross-tab have in common, whatever they show: the grid owns them, places them and saves
// them with itself.
#pragma once

#include "foundation/errors/error_chain.h"
#include "model/grids/grid_object.h"

namespace varnock {

template <class Shown>
class GridElement : public Shown {
public:
    bool isInGrid() const override { return true; }
    RDReportObject* getOwningGrid() const override { return grid_; }
    bool keepsTogether() const override {
        return (grid_ && grid_->keepsTogether()) || Shown::keepsTogether();
    }
    // The grid makes the cell as large, and what is beside it gives way.
    void setSize(const SIZE& size) override {
        const SIZE old = this->getSize();
        if (!grid_ || grid_->isSizingElements() || this->isInFormatEvent()) return setSizeInCell(size);
        if (size != old) grid_->resizeElement(*this, size.cx - old.cx, size.cy - old.cy);
    }
    // For the grid, which has chosen the size.
    void setSizeInCell(const SIZE& size) { Shown::setSize(size); }

protected:
    GridElement() = default;
    template <class... Arguments>
    explicit GridElement(RDGridObject& grid, Arguments&&... arguments)
        : Shown(std::forward<Arguments>(arguments)...), grid_(&grid) {}

    // `load` reads the records of the cell. On failure there is no object.
    template <class Cell, class Load>
    static ErrorNumber read(RDGridObject& grid, std::unique_ptr<Cell>& object, Load&& load) {
        object.reset();
        RDSection* section = grid.getSection();
        if (!section) return setError(errors::notSupported);
        auto made = std::make_unique<Cell>();
        made->grid_ = &grid;
        // The formulas of links find the report through the section.
        made->setContainerRef(std::make_unique<RDSectionContainerRef>(section));
        if (ErrorNumber error = load(*made, *section)) return error;
        made->clearName();
        object = std::move(made);
        return errors::none;
    }

    RDGridObject* grid_ = nullptr;
};

}  // namespace varnock
