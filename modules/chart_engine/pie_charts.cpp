// Pies and doughnuts. Only values above zero have slices.
#include <cmath>

#include "data_marks.h"
#include "families.h"
#include "number_text.h"

namespace varnock::chart {
namespace {

// The slices of a pie stand in series order, and each begins where the one before it ends.
// `centre` stays at its default until drawPie() sets it, because it depends on the radius and on
// how far the slice is detached.
struct Slice {
    int series;
    double value;
    double from;  // degrees, clockwise from the top
    double to;
    Point centre;

    double middle() const { return (from + to) / 2; }
};

// `slice` points into the `slices` of the same pie, so that vector must not grow or be reordered
// once labels exist. A copied Pie would have labels that still point to the slices of the first
// one.
struct SliceLabel {
    const Slice* slice;
    CString name;
    CString number;
};

struct Pie {
    CString name;
    double total = 0;
    std::vector<Slice> slices;
    std::vector<SliceLabel> labels;
};

class PieChart {
public:
    // `amountFormat_` is made from `graph_`, and members are initialised in the order of their
    // declaration, so `graph_` must stay declared before it.
    PieChart(Canvas& canvas, const ChartData& data)
        : canvas_(canvas),
          data_(data),
          graph_(canvas.graph()),
          font_(canvas.fontOf(object::sliceLabel)),
          amountFormat_(sliceAmountFormat(graph_, data)) {
        // Kinds 1, 4 and above are rings, and kinds 3, 5 and above scale their pies by total. Kind
        // 4 is thus a ring of fixed size, and kind 5 a ring that is scaled. A ring has no depth,
        // because the depth is only read in the other branch.
        const short kind = data.minorType();
        if (kind == 1 || kind >= 4) {
            hole_ = 0.55;
        } else if (const short depth = graph_.get(attribute::pieDepth); depth > 0) {
            // The share by which the circle is pressed into an ellipse. The angle is kept from 20
            // to 70 degrees: a tilt of 0 gives cos 20°, about 0.94, and a tilt of 50 or more gives
            // cos 70°, about 0.34.
            flatness_ = std::cos(std::clamp(graph_.get(attribute::pieTilt) + 20, 20, 70) * degree);
            // A depth of 100 or more makes the side half as high as the radius.
            depth_ = std::min<int>(depth, 100) / 200.0;
        }
        isProportional_ = kind == 3 || kind >= 5;
        for (int series = 0; series < data.seriesCount(); ++series) {
            // Takes the largest over the whole chart, even from series without a slice, so that a
            // single radius leaves room for whichever slice moves furthest.
            maxDetachment_ = std::max(maxDetachment_, detachmentOf(series));
            hasLabels_ |= graph_.ofSeries(attribute::sliceLabelMode, series) != 0;
        }
    }

    void draw(const Box& area) {
        canvas_.hitArea({object::frame}, area.corners());
        std::vector<Pie> pies(std::size_t(pieCount(data_)));
        std::vector<Box> cells = cellsOf(area, int(pies.size()), 1 / (flatness_ + depth_ + 0.15));
        const Font& nameFont = canvas_.fontOf(object::pieName);
        const bool isOne = data_.minorType() <= 1;

        // Gives all pies the same full radius, because their sizes are compared. If one of them needs room
        // for its name, all of them leave it.
        bool hasNames = false;
        for (int group = 0; auto& pie : pies) {
            if (graph_.get(isOne ? attribute::showsGroupsTitle : attribute::showsPieNames) &&
                cells[0].height() >= 3.5 * nameFont.height)
                pie.name = canvas_.fitted(isOne ? graph_.title(Title::groups) : data_.groupLabel(group),
                                          nameFont, cells[0].width() - gap);
            hasNames |= !pie.name.empty();
            ++group;
        }
        // Must come before the steps below: the test for labels, the radius and the centre of each
        // pie use the cell without the strip for names.
        for (Box& cell : cells) cell.bottom -= hasNames ? nameFont.height + gap : 0;
        const bool hasLabels = hasLabels_ && cells[0].height() > 5 * font_.height;
        double largest = 0;
        // All pies must be filled before the first is drawn, because the common radius depends on
        // the widest label and the scale on the largest total.
        for (int group = 0; auto& pie : pies) {
            fill(pie, group++, hasLabels);
            largest = std::max(largest, pie.total);
        }
        const double labelHeight = hasLabels ? font_.height + gap : 0;
        const double fullRadius = radiusIn(cells[0], pies, labelHeight);
        // The distance from the centre of a cell to the lowest point that a full-sized pie and its
        // labels need. It uses the full radius even for smaller pies, so that the names stay on
        // one line across a row.
        const double foot = fullRadius * (flatness_ * (1 + maxDetachment_) + depth_ / 2) + labelHeight;

        for (int group = 0; auto& pie : pies) {
            const Box& cell = cells[std::size_t(group)];
            // The area, not the radius, follows the total: a pie with a quarter of the largest
            // total has half the radius.
            const double scale = isProportional_ && largest > 0 ? std::sqrt(pie.total / largest) : 1;
            drawPie(group, pie, cell, fullRadius * scale);
            canvas_.text(isOne ? Element{object::pieName} : markOf(object::pieName, none, group), pie.name,
                         nameFont,
                         {cell.centre() + Point{0, foot + gap / 2 + nameFont.height / 2}, Align::centre});
            ++group;
        }
    }

private:
    // Returns how far the slice is moved outwards, as a share of the radius.
    double detachmentOf(int series) const {
        // A setting of 100 moves a slice by a quarter of the radius. Values outside 0 to 100 are
        // clamped.
        return std::clamp<int>(graph_.ofSeries(attribute::sliceDetachment, series), 0, 100) / 400.0;
    }

    // A slice exists only for a value above zero, which is also part of `total`, so the division
    // is never by zero. The share takes the place of the value rather than standing beside it, and
    // only if the mode has `showsValue` too. A percent format belongs to shares, so amounts use
    // `amountFormat_`.
    SliceLabel labelOf(const Slice& slice, double total) const {
        const short mode = graph_.ofSeries(attribute::sliceLabelMode, slice.series);
        const NumberFormat format = graph_.get(attribute::sliceLabelFormat);
        const double share = slice.value / total;
        SliceLabel label{&slice, {}, {}};
        if (mode & showsName) label.name = data_.seriesLabel(slice.series);
        if (mode & showsValue)
            label.number = !(mode & showsShare)                 ? numberText(slice.value, amountFormat_)
                           : format.kind == FormatKind::percent ? numberText(share, format)
                                                                : shareText(share);
        return label;
    }

    void fill(Pie& pie, int group, bool hasLabels) const {
        pie.total = pieTotal(data_, group);
        for (int series = 0; series < data_.seriesCount(); ++series) {
            // Missing values count as zero and get no slice, and they leave no gap. The values 1,
            // 0 and 3 have a total of 4 and give slices from 0 to 90 and from 90 to 360 degrees.
            // The limit of 360 catches rounding errors in the sum.
            const double value = data_.value(series, group).value_or(0),
                         from = pie.slices.empty() ? 0 : pie.slices.back().to;
            if (value > 0)
                pie.slices.push_back(
                    {series, value, from, std::min(360.0, from + value / pie.total * 360), {}});
        }
        // Places the labels of the largest slices first, because others may have no room beside them.
        for (const Slice& slice : pie.slices) {
            // Labels are made in a second loop because they point to slices, and adding a slice
            // could move the earlier ones in memory. Slices of up to 1.5 degrees, about 0.4% of
            // the pie, have no label.
            if (hasLabels && slice.to - slice.from > 1.5) pie.labels.push_back(labelOf(slice, pie.total));
        }
        std::ranges::stable_sort(pie.labels, {}, [](const SliceLabel& label) { return -label.slice->value; });
    }

    // Finds the radius that fits between the labels on both sides, for the fullest case: an
    // unscaled pie with the most detached slice.
    double radiusIn(const Box& cell, const std::vector<Pie>& pies, double labelHeight) {
        double labelWidth = 0;
        for (const Pie& pie : pies) {
            for (const auto& [slice, name, number] : pie.labels)
                labelWidth = std::max(labelWidth, canvas_.widthOf(nameWithNumber(name, number), font_) + gap);
        }
        // Labels take at most 27% of the width on each side. Longer ones are shortened in
        // drawLabel().
        const Box room = cell.inset(std::min(labelWidth, cell.width() * 0.27), labelHeight);
        // The setting is kept from 0 to 48, so the margin is at most three quarters. It counts
        // half if there are labels, because their strip already keeps the pie off the edge.
        const double margin = std::clamp<int>(graph_.get(attribute::pieMargins).words[0], 0, 48) / 64.0;
        // In a room of 2000 by 1500, a flat pie without depth could have a radius of 750. A margin
        // of 0.25 leaves 562.5, and a detachment of 0.25 divides that by 1.25, which gives 450.
        return std::max(1.0, std::min(room.width() / 2, room.height() / (2 * flatness_ + depth_)) *
                                 (1 - margin * (labelHeight > 0 ? 0.5 : 1)) / (1 + maxDetachment_));
    }

    void drawPie(int group, Pie& pie, const Box& cell, double radius) {
        std::vector<Slice>& slices = pie.slices;
        const Point radii = Point{1, flatness_} * radius, down{0, depth_ * radii.x};
        // Lifts the upper face by half the depth, so that face and side together are centred in
        // the cell.
        const Point centre = cell.centre() - down * 0.5;
        // Sets the centres first, because the walls, faces and labels below all start from them.
        // The labels see the change through their pointers.
        for (Slice& slice : slices)
            slice.centre = onEllipse(centre, radii * detachmentOf(slice.series), slice.middle());

        if (slices.empty() && !isProportional_)
            canvas_.line({object::frame}, arcOf(centre, radii, 0, 360), gridPen);
        // The walls come before the faces, so that the faces cover whatever part of a wall lies
        // behind them.
        if (depth_ > 0) drawWalls(group, slices, radii, down);
        const Pen between = slices.size() > 1 && slices.size() < 60 && radii.x > 200
                                ? Pen{PenStyle::solid, 12, white}
                                : noPen;
        for (const Slice& slice : slices) {
            const Paint paint = data_.paint(slice.series);
            canvas_.area(markOf(object::slice, slice.series, group),
                         ringSector(slice.centre, radii, hole_, slice.from, slice.to), paint.brush(),
                         paint.edge(between));
        }
        for (const SliceLabel& label : pie.labels) drawLabel(group, label, radii, down, cell);
    }

    // A wall is its upper edge joined to the same edge moved down. The points are added backwards,
    // so that A, B becomes the outline A, B, B + down, A + down without crossing itself.
    void drawWalls(int group, const std::vector<Slice>& slices, Point radii, Point down) {
        const auto wall = [&](const Slice& slice, Points edge, double light) {
            for (std::size_t i = edge.size(); i-- > 0;) edge.push_back(edge[i] + down);
            canvas_.area(markOf(object::slice, slice.series, group), std::move(edge),
                         data_.paint(slice.series).shaded(light));
        };
        // Draws the straight sides of the slices, from far to near. They are only visible if a slice is
        // detached.
        std::vector<std::pair<const Slice*, double>> cuts;
        for (const Slice& slice : slices) {
            if (maxDetachment_ > 0) cuts.insert(cuts.end(), {{&slice, slice.from}, {&slice, slice.to}});
        }
        // A smaller y is further up and thus further away, so near sides are painted over far
        // ones.
        std::ranges::stable_sort(
            cuts, {}, [&](const auto& cut) { return onEllipse(cut.first->centre, radii, cut.second).y; });
        for (const auto& [slice, angle] : cuts)
            wall(*slice, {slice->centre, onEllipse(slice->centre, radii, angle)}, 0.65);
        for (const Slice& slice : slices) {
            // Only the half of the rim that faces the viewer, from 90 to 270 degrees, has a
            // visible side. A slice from 60 to 120 gets a wall from 90 to 120, and one from 300 to
            // 360 gets none.
            const double from = std::max(slice.from, 90.0), to = std::min(slice.to, 270.0);
            if (from < to) wall(slice, arcOf(slice.centre, radii, from, to), 0.75);
        }
    }

    void drawLabel(int group, const SliceLabel& label, Point radii, Point down, const Box& cell) {
        const Slice& slice = *label.slice;
        const Point outwards = onEllipse({}, {1, 1}, slice.middle());
        Point at = onEllipse(slice.centre, radii + Point{gap, gap}, slice.middle());
        // Moves the text away from the rim by up to half a line. In the lower half it must also
        // clear the wall, so the depth is added there.
        at.y += outwards.y * font_.height / 2 + (outwards.y > 0 ? down.y : 0);
        // Within about 9 degrees of the vertical, the text is centred over its anchor. Elsewhere
        // it runs away from the pie, and `room` is what is left up to the edge of the cell.
        const Align align = outwards.x > 0.15    ? Align::left
                            : outwards.x < -0.15 ? Align::right
                                                 : Align::centre;
        const double room = align == Align::left    ? cell.right - at.x
                            : align == Align::right ? at.x - cell.left
                                                    : cell.width() / 2;
        canvas_.label(markOf(object::sliceLabel, slice.series, group),
                      canvas_.fitted(label.name, label.number, font_, room), font_, {at, align});
    }

    Canvas& canvas_;
    const ChartData& data_;
    const Graph& graph_;
    const Font& font_;
    NumberFormat amountFormat_;
    // As shares of the radius.
    double hole_ = 0;
    double flatness_ = 1;
    double depth_ = 0;
    double maxDetachment_ = 0;
    bool isProportional_ = false;
    bool hasLabels_ = false;
};

}  // namespace

int pieCount(const ChartData& data) {
    // Kinds 0 and 1 show only the first group, however many there are.
    return data.minorType() <= 1 ? 1 : data.groupCount();
}

// Skips negative and missing values just as PieChart::fill() does. If the two rules differed, the
// slices wouldn't add up to a full circle.
double pieTotal(const ChartData& data, int group) {
    double total = 0;
    for (int series = 0; series < data.seriesCount(); ++series)
        total += std::max(0.0, data.value(series, group).value_or(0));
    return total;
}

// A percent format would show an amount such as 12 as a share, so amounts then get a plain format.
NumberFormat sliceAmountFormat(const Graph& graph, const ChartData& data) {
    const NumberFormat format = graph.get(attribute::sliceLabelFormat);
    return format.kind == FormatKind::percent ? NumberFormat{} : tellingFormat(data, format);
}

void drawPies(Canvas& canvas, const ChartData& data, const Box& area) {
    PieChart(canvas, data).draw(area);
}

}  // namespace varnock::chart
