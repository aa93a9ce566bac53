// Lines and boxes. They begin in their own section and may end in a later one. The line's look is stored in
// their border format.
#pragma once

#include "model/objects/report_object.h"

namespace varnock {

// The two ends of a new line or box, and the look of its line.
struct DrawingShape {
    POINT start{};
    RDSection* endSection = nullptr;
    POINT end{};  // relative to the end section
    QVLineStyle lineStyle = QVLineStyle::single;
    LONG lineWidth = 20;
    COLORREF lineColour = 0;
    bool extendToBottomOfSection = false;
};

class RDDrawingObject : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDDrawingObject)

    ~RDDrawingObject() override;

    RDSection* endSection() const noexcept { return endSection_; }
    void setEndSection(RDSection* section);
    POINT endPoint() const noexcept { return end_; }
    void setEndPoint(POINT end) noexcept { end_ = end; }
    // Called for a drawing whose end section now comes before its own: moves it there and exchanges its ends.
    void exchangeSections();

    virtual QVLineStyle getLineStyle() const = 0;
    virtual void setLineStyle(QVLineStyle style) = 0;
    LONG getLineWidth() const { return getBorderFormat().lineWidth; }
    void setLineWidth(LONG width) { borderToChange().lineWidth = width; }
    void setLineColour(COLORREF colour) { borderToChange().borderColor = colour; }

    bool isDrawingObject() const override { return true; }
    CString getToolTipText() const override;

    // Sets the end section to the object's own section if there is none.
    ErrorNumber settle() override;
    ErrorNumber finishReading() override;
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeGeometry(TslvStream& stream) const override;

    // Whether the printed object ends at the bottom of its end section, even if that section grows.
    bool extendToBottomOfSection = false;

protected:
    explicit RDDrawingObject(bool flag) : flag_(flag) {}
    RDDrawingObject(RDSection* section, const DrawingShape& shape, LinePlacement placement, bool flag);

    // Exchanges coordinates so that the end is right of the start and below it.
    virtual void normalise() = 0;
    void orderSides();
    void orderHeights();
    void exchangeHeights();

    // For a line, whether it is horizontal; for a box, whether it is closed at page breaks.
    bool flag_;

private:
    // Shortens a loaded line or box that extends below its sections, because loading doesn't enlarge
    // sections.
    void clampToSections();
    void fields(RecordFields& record);

    RDSection* endSection_ = nullptr;
    POINT end_;
    // the index of the end section in the report, until `finishReading` finds the section
    std::int16_t loadedEndSection_ = -1;
};

class RDLineObject : public RDDrawingObject {
    VARNOCK_RUNTIME_CLASS(RDLineObject)

    RDLineObject() : RDDrawingObject(false) {}
    RDLineObject(RDSection* section, const DrawingShape& shape);

    const ReportObjectKind& kind() const override;
    bool isHorizontal() const noexcept { return flag_; }
    QVLineStyle getLineStyle() const override;
    void setLineStyle(QVLineStyle style) override;

protected:
    void normalise() override;
};

class RDBoxObject : public RDDrawingObject {
    VARNOCK_RUNTIME_CLASS(RDBoxObject)

    RDBoxObject() : RDDrawingObject(true) {}
    RDBoxObject(RDSection* section, const DrawingShape& shape, bool dropShadow = false,
                COLORREF fillColour = RDAdornmentOptions::noBackColor);

    const ReportObjectKind& kind() const override;
    // Whether the box has all four sides on each page that it runs through.
    bool isClosedAtPageBreak() const noexcept { return flag_; }
    void setClosedAtPageBreak(bool closed) noexcept { flag_ = closed; }
    QVLineStyle getLineStyle() const override { return getBorderFormat().leftLineStyle; }
    void setLineStyle(QVLineStyle style) override { borderToChange().setAllLineStyles(style); }

protected:
    void normalise() override;
};

}  // namespace varnock
