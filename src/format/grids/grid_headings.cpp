// The heading cells beside the rows and above the columns of a piece.
#include "format/grids/grid_piece.h"
#include "model/grids/grid_object.h"
#include "model/objects/field_object.h"
#include "model/olap/olap_grid_object.h"
#include "model/text/text_object.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

namespace {

class HeadingBuilder {
public:
    HeadingBuilder(GridPiece& piece, GridAxis axis)
        : piece_(piece),
          grid_(*piece.grid),
          axis_(axis),
          bands_(piece.bands[axis]),
          betweenLevels_(grid_.getGridLineWidth(linesOf(axis).betweenLevels)),
          depth_{grid_.getGridLineWidth(linesOf(axis).outsideHeadings),
                 piece.origin[otherAxis(axis)] - grid_.getGridLineWidth(linesOf(axis).insideHeadings)},
          lastLine_(std::max<WORD>(grid_.getHeaderLineCount(axis, false), 1) - 1) {}

    void build() {
        if (bands_.empty()) return;
        addSummaryLabels();
        if (axis_ == GridAxis::rows && grid_.style().indentRowLabels) {
            for (WORD dimension = 0; dimension < grid_.getDimensionCount(axis_); ++dimension)
                addIndentedLabels(dimension);
        } else {
            addLevels();
        }
    }

private:
    using Role = PFGridHeadingCell::Role;

    // Adds a cell that spans the rows or columns from `first` to `last`.
    PFGridHeadingCell& addCell(Role role, const DSGridHeaderNode& header, std::size_t first, std::size_t last,
                               GridSpan across, GridLineNumbers acrossLines) {
        PFGridHeadingCell& cell = piece_.headings.emplace_back();
        cell.role = role;
        cell.axis = axis_;
        cell.header = &header;
        cell.backColor = header.getGroup(grid_)->backColor();
        cell.along = {bands_[first].along.begin, bands_[last].along.end};
        cell.across = across;
        cell.lines[axis_] = {piece_.lineOfBand(axis_, first), piece_.lineOfBand(axis_, last)};
        cell.lines[otherAxis(axis_)] = acrossLines;
        return cell;
    }

    void fill(PFGridHeadingCell& cell, RDReportObject* design) const {
        const SIZE insets = cell.header->getGroup(grid_)->getInsets();
        const RECT rect = cell.rect();
        const POINT corner{rect.left + insets.cx, rect.top + insets.cy};
        cell.design = design;
        cell.objectBounds = {corner.x, corner.y, std::max(corner.x, rect.right - insets.cx),
                             std::max(corner.y, rect.bottom - insets.cy)};
    }

    // Places the summary labels next to the cells, each in line with its summary, and leaves the remaining
    // room to other headings.
    void addSummaryLabels() {
        if (!grid_.hasSummaryLabels(axis_) || bands_.front().group->summaryLabels().empty()) return;
        const GridSpan across{depth_.end - bands_.front().group->getLabelExtent(0), depth_.end};
        depth_.end = across.begin - betweenLevels_;
        const WORD line = lastLine_ + 1;
        for (std::size_t index = 0; index < bands_.size(); ++index) {
            const PFGridBand& band = bands_[index];
            const auto& labels = band.group->summaryLabels();
            const SIZE insets = band.group->getInsets();
            const LONG gap = thicknessOf(axis_, band.group->getCellPaddings()) +
                             (axis_ == GridAxis::rows ? 0 : band.group->getLabelSpacing());
            LONG edge = band.along.begin;
            for (const auto& label : labels) {
                const bool isFirst = label == labels.front();
                const LONG begin =
                    std::min(edge + (isFirst ? thicknessOf(axis_, insets) : 0), band.along.end);
                const LONG end = std::min(begin + thicknessOf(axis_, label->getSize()), band.along.end);
                PFGridHeadingCell& cell = addCell(isFirst ? Role::firstSummaryLabel : Role::laterSummaryLabel,
                                                  *band.header, index, index, across, {line, line});
                cell.along = {edge, label == labels.back() ? band.along.end : end + gap};
                cell.design = label.get();
                cell.objectBounds =
                    gridRect(axis_, {begin, end},
                             {across.begin + depthOf(axis_, insets), across.end - depthOf(axis_, insets)});
                edge = cell.along.end;
            }
        }
    }

    // Adds the labels of all groups, from the outermost inwards. Each group has a strip of its own, unless
    // its label is suppressed.
    void addLevels() {
        const WORD innermost = grid_.getEntryCount(axis_) - 1;
        GridLength edge = depth_.begin;
        WORD line = 0;
        for (WORD level = 0; level <= innermost; ++level) {
            const RDGridGroup& group = *grid_.getEntry(axis_, level);
            if (group.headerObject() && (level == innermost || !group.isLabelSuppressed())) {
                const bool grows = axis_ == GridAxis::columns && level < piece_.headingGrowth.size();
                const LONG growth = grows ? piece_.headingGrowth[level] : 0;
                const GridSpan across{keptLength(edge), keptLength(edge + group.getHeaderExtent() + growth)};
                addGroupLabels(group, across, std::min(line++, lastLine_));
                edge = across.end + betweenLevels_;
            }
            if (group.hasTotal()) addTotalLabels(group, keptLength(edge), std::min(line, lastLine_));
        }
    }

    // Calls `visit` for each series of rows or columns with the same header, and passes the first and the
    // last of them.
    template <class HeaderOf, class Visit>
    void forEachRun(HeaderOf headerOf, Visit visit) {
        for (std::size_t first = 0, last = 0; first < bands_.size(); first = ++last) {
            const DSGridHeaderNode* const header = headerOf(*bands_[first].header);
            while (last + 1 < bands_.size() && headerOf(*bands_[last + 1].header) == header) ++last;
            if (header) visit(*header, first, last);
        }
    }
    // Calls `visit` for each series of rows or columns with the same innermost header in a dimension. An axis
    // of an OLAP grid can have several dimensions, an axis of a cross-tab has one.
    template <class Visit>
    void forEachRunOfDimension(WORD dimension, Visit visit) {
        const WORD first = grid_.getFirstEntryOfDimension(axis_, dimension);
        const WORD end = first + grid_.getEntryCountOfDimension(axis_, dimension);
        const auto innermostOf = [&](const DSGridHeaderNode& own) {
            const DSGridHeaderNode* header = &own;
            while (header && header->level >= end) header = header->parent;
            return header && header->level >= first ? header : nullptr;
        };
        forEachRun(innermostOf, visit);
    }

    // Adds the labels of one level of groups. Each label spans all rows or columns of its group.
    void addGroupLabels(const RDGridGroup& group, GridSpan across, WORD line) {
        forEachRun(
            [&](const DSGridHeaderNode& own) { return own.findNodeWithLevel(group.index()); },
            [&](const DSGridHeaderNode& header, std::size_t first, std::size_t last) {
                fill(addCell(Role::label, header, first, last, across, {line, line}), group.headerObject());
            });
    }

    // Adds the captions of a group's totals. Each extends across the headings of all inner groups in the same
    // dimension.
    void addTotalLabels(const RDGridGroup& group, LONG edge, WORD line) {
        const WORD dimension = grid_.getDimensionOfEntry(axis_, group.index());
        GridSpan across{edge, depth_.end};
        GridLineNumbers lines{line, lastLine_};
        for (const RDGridGroup* inner = group.getNextGroup(); inner; inner = inner->getNextGroup()) {
            if (grid_.getDimensionOfEntry(axis_, inner->index()) == dimension) continue;
            across.end = keptLength(GridLength{across.end} - inner->getHeaderExtent() - betweenLevels_);
            --lines.last;
        }
        forEachRunOfDimension(
            dimension, [&](const DSGridHeaderNode& header, std::size_t first, std::size_t last) {
                if (header.level != group.index()) return;
                if (grid_.isOlapGrid()) {
                    addCell(Role::bare, header, first, last, across, lines);
                } else {
                    fill(addCell(Role::label, header, first, last, across, lines), group.totalHeaderObject());
                }
            });
    }

    // Adds the row labels of all levels of a dimension in a single column. Each label is indented by one step
    // for each outer level that has rows of its own.
    void addIndentedLabels(WORD dimension) {
        const WORD firstLevel = grid_.getFirstEntryOfDimension(axis_, dimension);
        std::vector<WORD> steps(grid_.getEntryCountOfDimension(axis_, dimension));
        for (WORD index = 1; index < steps.size(); ++index) {
            const RDGridGroup& outer = *grid_.getEntry(axis_, firstLevel + index - 1u);
            const bool hasRows = outer.headerObject() ? !outer.isSubtotalSuppressed()
                                                      : !grid_.style().suppressesGrandTotalLine(axis_);
            steps[index] = steps[index - 1];
            if (hasRows) ++steps[index];
        }
        GridSpan place = depth_;
        GridLineNumbers lines{0, lastLine_};
        if (const auto* ofCube = objectCast<RDOlapGridObject>(&grid_)) {
            place.end = keptLength(GridLength{place.begin} + ofCube->getIndentedDimensionWidth(dimension));
            depth_.begin = place.end + betweenLevels_;
            lines = {firstLevel, static_cast<WORD>(firstLevel + steps.size() - 1)};
        }
        forEachRunOfDimension(
            dimension, [&](const DSGridHeaderNode& header, std::size_t first, std::size_t last) {
                addCell(Role::filler, header, first, last, place, lines);

                const RDGridGroup& group = *header.getGroup(grid_);
                RDReportObject* design = group.headerObject();
                if (!design) design = group.totalHeaderObject();
                const WORD step = steps[header.level - firstLevel];
                const LONG begin = std::min(
                    keptLength(place.begin + GridLength{step} * grid_.style().rowLabelIndent), place.end);
                const LONG end = std::min(begin + group.getOuterSize(design).cx, place.end);
                const WORD line = std::min<WORD>(lines.first + step, lines.last);
                fill(addCell(Role::indentedLabel, header, first, last, {begin, end}, {line, line}), design);
            });
    }

    GridPiece& piece_;
    const RDGridObject& grid_;
    GridAxis axis_;
    const std::vector<PFGridBand>& bands_;
    LONG betweenLevels_;
    // The room left for headings, between the lines around them.
    GridSpan depth_;
    WORD lastLine_;
};

}  // namespace

void GridPiece::buildHeadings() {
    for (const GridAxis axis : gridAxes) {
        if (showsHeadings(axis)) HeadingBuilder(*this, axis).build();
    }
}

}  // namespace varnock
