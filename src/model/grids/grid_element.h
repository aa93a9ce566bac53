// The common part of all objects inside a grid, which owns, places and saves them.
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
    // Lets the grid resize the object, and its row and column with it.
    void setSize(const SIZE& size) override {
        const SIZE old = this->getSize();
        if (!grid_ || grid_->isSizingElements() || this->isInFormatEvent()) return setSizeInCell(size);
        if (size != old) grid_->resizeElement(*this, size.cx - old.cx, size.cy - old.cy);
    }
    // Called by the grid, which has chosen the size.
    void setSizeInCell(const SIZE& size) { Shown::setSize(size); }

protected:
    GridElement() = default;
    template <class... Arguments>
    explicit GridElement(RDGridObject& grid, Arguments&&... arguments)
        : Shown(std::forward<Arguments>(arguments)...), grid_(&grid) {}

    // Creates an object whose records `load` reads. After a failure, `object` is null.
    template <class Cell, class Load>
    static ErrorNumber read(RDGridObject& grid, std::unique_ptr<Cell>& object, Load&& load) {
        object.reset();
        RDSection* section = grid.getSection();
        if (!section) return setError(errors::notSupported);
        auto made = std::make_unique<Cell>();
        made->grid_ = &grid;
        // Sets the section first, because the formulas of links find the report through it.
        made->setContainerRef(std::make_unique<RDSectionContainerRef>(section));
        if (ErrorNumber error = load(*made, *section)) return error;
        made->clearName();
        object = std::move(made);
        return errors::none;
    }

    RDGridObject* grid_ = nullptr;
};

}  // namespace varnock
