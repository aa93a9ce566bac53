// Lines and boxes, as hosts see them. Format events can't change them, because they may run through several
// sections.
#include "automation/frame/explained_refusal.h"
#include "automation/objects/drawing_objects_faces.h"
#include "automation/objects/report_object_proxy.h"
#include "model/objects/drawing_object.h"

namespace varnock {

namespace {

bool liesInOneSection(const RDDrawingObject& drawing) {
    return &endSectionOf(drawing) == drawing.getSection();
}

// The two ends of a line or box. Hosts set one coordinate at a time.
struct DrawingEnds {
    DrawingEnds(RDDrawingObject& changed, LONG coordinate)
        : drawing(changed), start(changed.getPosition()), end(changed.endPoint()) {
        requireDesign(sectionOf(drawing));
        soundLength(coordinate);
    }

    void apply() const { moveEnds(drawing, start, end); }

    RDDrawingObject& drawing;
    POINT start;
    POINT end;
};

// Wraps a member that all objects have. For lines and boxes, format events can read it, but not change it.
template <class Shared>
struct InDesignOnly {
    auto operator()(RDDrawingObject& drawing) const { return shared(drawing); }
    void operator()(RDDrawingObject& drawing, auto value) const {
        requireDesign(sectionOf(drawing));
        shared(drawing, value);
    }

    Shared shared;
};

constexpr bool isBrokenLine(QVLineStyle style) {
    return style == QVLineStyle::dashed || style == QVLineStyle::dotted;
}

struct DrawingMembers : ReportObjectMembers {
    static constexpr InDesignOnly Suppress{ReportObjectMembers::Suppress};
    static constexpr InDesignOnly LineColor{BorderColor};

    static LONG LineThickness(RDDrawingObject& drawing) { return drawing.getLineWidth(); }
    static void LineThickness(RDDrawingObject& drawing, LONG twips) {
        constexpr LONG thickest = 70;
        requireDesign(sectionOf(drawing));
        require(twips == 0 || !isBrokenLine(drawing.getLineStyle()), E_INVALIDARG,
                u"Dashed and dotted lines are always thin.");
        requireBetween(twips, 0, thickest);
        ObjectBorder{}.change(drawing, [&](RDAdornmentType& border) { border.lineWidth = twips; });
    }

    static QVLineStyle LineStyle(RDDrawingObject& drawing) { return drawing.getLineStyle(); }
    static void LineStyle(RDDrawingObject& drawing, host::QVLineStyle given) {
        requireDesign(sectionOf(drawing));
        require(given != host::qvLSDoubleLine, E_INVALIDARG,
                u"Lines and boxes have no double lines: add two.");
        require(given != host::qvLSNoLine || drawing.isBoxObject(), E_INVALIDARG, u"Suppress hides a line.");
        requireMember(given, refusal::invalidLineStyle);
        const auto style = static_cast<QVLineStyle>(given);
        const auto* const line = objectCast<RDLineObject>(&drawing);
        const std::vector<Id> sides =
            line ? std::vector{line->isHorizontal() ? Id::topLineStyle : Id::leftLineStyle}
                 : std::vector{Id::leftLineStyle, Id::rightLineStyle, Id::topLineStyle, Id::bottomLineStyle};
        const auto hasFormula = [&](Id side) { return drawing.getBorderFormat().getConditionFormula(side); };
        if (style == drawing.getLineStyle() && !isBrokenLine(style) &&
            std::ranges::none_of(sides, hasFormula))
            return;
        ObjectBorder{}.change(drawing, [&](RDAdornmentType& border) {
            if (isBrokenLine(style)) border.lineWidth = 0;
            drawing.setLineStyle(style);
            for (const Id side : sides) border.setConditionFormula(nullptr, side);
        });
    }

    static bool ExtendToBottomOfSection(RDDrawingObject& drawing) { return drawing.extendToBottomOfSection; }
    static void ExtendToBottomOfSection(RDDrawingObject& drawing, bool on) {
        requireDesign(sectionOf(drawing));
        drawing.extendToBottomOfSection = on;
        announceNewFormat(drawing);
    }
};

// A line stays horizontal or vertical: coordinates along the line stretch it, and those across it move it.
struct LineMembers : DrawingMembers {
    static RDSection& EndSection(RDLineObject& line) { return endSectionOf(line); }

    static LONG Left(RDLineObject& line) { return line.getPosition().x; }
    static void Left(RDLineObject& line, LONG x) {
        DrawingEnds ends(line, x);
        requireBetween(x, 0, line.isHorizontal() ? ends.end.x - minObjectLength : maxLength);
        ends.start.x = x;
        if (!line.isHorizontal()) ends.end.x = x;
        ends.apply();
    }

    static LONG Right(RDLineObject& line) { return line.endPoint().x; }
    static void Right(RDLineObject& line, LONG x) {
        DrawingEnds ends(line, x);
        requireBetween(x, line.isHorizontal() ? ends.start.x + minObjectLength : 0,
                       sectionOf(line).getWidth());
        ends.end.x = x;
        if (!line.isHorizontal()) ends.start.x = x;
        ends.apply();
    }

    static LONG Top(RDLineObject& line) { return line.getPosition().y; }
    static void Top(RDLineObject& line, LONG y) {
        DrawingEnds ends(line, y);
        requireBetween(y, 0, isStretchedInSection(line) ? ends.end.y - minObjectLength : maxLength);
        ends.start.y = y;
        if (line.isHorizontal()) ends.end.y = y;
        ends.apply();
    }

    static LONG Bottom(RDLineObject& line) { return line.endPoint().y; }
    static void Bottom(RDLineObject& line, LONG y) {
        DrawingEnds ends(line, y);
        requireBetween(y, isStretchedInSection(line) ? ends.start.y + minObjectLength : 0, maxLength);
        ends.end.y = y;
        if (line.isHorizontal()) ends.start.y = y;
        ends.apply();
    }

private:
    // Whether a change of the top or bottom alters the line's length, which must not become too small.
    static bool isStretchedInSection(const RDLineObject& line) {
        return !line.isHorizontal() && liesInOneSection(line);
    }
};

// Sets the flags of both the box and its format: the box stays open if either is unset, as in some older
// files.
void closeAtPageBreak(RDBoxObject& box) {
    const ObservedPtr<RDBoxObject> living(&box);
    if (!box.isClosedAtPageBreak()) {
        box.setClosedAtPageBreak(true);
        announceNewFormat(box);
    }
    ReportObjectMembers::CloseAtPageBreak(existing(living.get()), true);
}

struct CornerOfBox {
    LONG operator()(RDBoxObject& box) const { return box.getBorderFormat().*length; }
    // Rounded corners remove the box's shadow, and set CloseAtPageBreak.
    void operator()(RDBoxObject& box, LONG twips) const {
        requireDesign(sectionOf(box));
        requireBetween(twips, mayBeNegative ? -maxLength : 0, maxLength);
        if (twips == (*this)(box)) return;
        const ObservedPtr<RDBoxObject> living(&box);
        if (twips > 0) closeAtPageBreak(box);
        ObjectBorder{}.change(existing(living.get()), [&](RDAdornmentType& border) {
            border.*length = twips;
            if (twips > 0) border.dropShadow = false;
        });
    }

    LONG RDAdornmentOptions::*length;
    bool mayBeNegative;
};

struct BoxMembers : DrawingMembers {
    static RDSection& BottomRightSection(RDBoxObject& box) { return endSectionOf(box); }
    static constexpr InDesignOnly FillColor{BackColor};
    static constexpr CornerOfBox CornerEllipseHeight{&Border::cornerHeight, false};
    static constexpr CornerOfBox CornerEllipseWidth{&Border::cornerWidth, true};

    static LONG Left(RDBoxObject& box) { return box.getPosition().x; }
    static void Left(RDBoxObject& box, LONG x) {
        DrawingEnds ends(box, x);
        requireBetween(x, 0, ends.end.x);
        ends.start.x = x;
        ends.apply();
    }

    static LONG Right(RDBoxObject& box) { return box.endPoint().x; }
    static void Right(RDBoxObject& box, LONG x) {
        DrawingEnds ends(box, x);
        requireBetween(x, ends.start.x, endSectionOf(box).getWidth());
        ends.end.x = x;
        ends.apply();
    }

    static LONG Top(RDBoxObject& box) { return box.getPosition().y; }
    static void Top(RDBoxObject& box, LONG y) {
        DrawingEnds ends(box, y);
        requireBetween(y, 0, liesInOneSection(box) ? ends.end.y : maxLength,
                       y < 0 ? refusal::negativeValue : Outcome(E_INVALIDARG));
        ends.start.y = y;
        ends.apply();
    }

    static LONG Bottom(RDBoxObject& box) { return box.endPoint().y; }
    static void Bottom(RDBoxObject& box, LONG y) {
        DrawingEnds ends(box, y);
        requireBetween(y, liesInOneSection(box) ? std::max(ends.start.y + minObjectLength, 0) : 0, maxLength);
        ends.end.y = y;
        ends.apply();
    }

    static bool HasDropShadow(RDBoxObject& box) { return ReportObjectMembers::HasDropShadow(box); }
    static void HasDropShadow(RDBoxObject& box, bool on) {
        constexpr Outcome roundWithShadow = Outcome::message(31432);
        requireDesign(sectionOf(box));
        require(!on || !box.getBorderFormat().isRounded(), roundWithShadow);
        ReportObjectMembers::HasDropShadow(box, on);
    }

    static bool CloseAtPageBreak(RDBoxObject& box) {
        return box.isClosedAtPageBreak() && ReportObjectMembers::CloseAtPageBreak(box);
    }
    static void CloseAtPageBreak(RDBoxObject& box, bool on) {
        constexpr Outcome roundAndOpen = Outcome::message(31431);
        requireDesign(sectionOf(box));
        require(on || !box.getBorderFormat().isRounded(), roundAndOpen);
        if (on)
            closeAtPageBreak(box);
        else
            ReportObjectMembers::CloseAtPageBreak(box, false);
    }
};

using RDLineObjectProxy = Proxy<RDLineObject, ILineObjectFace, LineMembers, RDReportObjectProxy>;
using RDBoxObjectProxy = Proxy<RDBoxObject, IBoxObjectFace, BoxMembers, RDReportObjectProxy>;
const ProxyRegistration<RDLineObject, RDLineObjectProxy> lineRegistration;
const ProxyRegistration<RDBoxObject, RDBoxObjectProxy> boxRegistration;

}  // namespace

}  // namespace varnock
