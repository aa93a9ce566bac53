// The border of a report object: the lines on its four sides, its shadow and its background. Lines and boxes
// store the look of their own line here.
#pragma once

#include <array>

#include "fields/formats/conditioned_format.h"
#include "platform/base/results.h"

namespace varnock {

class CZDrawContext;
class HighlightingItem;
class IOutsideBorder;
class RDFieldManager;

enum class QVLineStyle : LONG {
    none = 0,
    single = 1,
    twofold = 2,
    dashed = 3,
    dotted = 4,
    // `unseen` occurs only in files: it takes room, but is never drawn. `open` is a side where a page break
    // splits the object: it has no line, and the shadow continues on the other page.
    unseen = 5,
    open = 6
};

enum class LinePlacement : LONG {
    outside = 0,  // outside the object's rectangle
    inside = 1,
    // For line objects, which store their line as a left or top border: the line extends to the right of the
    // object's position, or below it.
    crossed = 2
};

enum class FillStyle : LONG {
    none = 0,
    solid = 1,
    horizontal = 2,
    vertical = 3,
    cross = 4,
    backwardDiagonal = 5,
    forwardDiagonal = 6,
    diagonalCross = 7
};

class RDAdornmentOptions : public FormatRecord<class RDAdornmentTypeInstance> {
public:
    static constexpr COLORREF noBackColor = 0xFFFFFFFF;

    QVLineStyle leftLineStyle = QVLineStyle::none;
    QVLineStyle rightLineStyle = QVLineStyle::none;
    QVLineStyle topLineStyle = QVLineStyle::none;
    QVLineStyle bottomLineStyle = QVLineStyle::none;
    bool tightHorizontal = false;  // around the text instead of the object
    bool tightVertical = false;    // saved, but not used
    bool dropShadow = false;
    COLORREF borderColor = 0;
    COLORREF backColor = noBackColor;
    LONG lineWidth = 20;
    FillStyle fillStyle = FillStyle::solid;
    bool gapToContent = true;
    LinePlacement linePlacement = LinePlacement::outside;
    // The size of the ellipse that rounds the corners.
    LONG cornerWidth = 0;
    LONG cornerHeight = 0;
};

// The border as the formatter draws it. All lengths are in twips.
class RDAdornmentTypeInstance : public RDAdornmentOptions {
    VARNOCK_RUNTIME_CLASS(RDAdornmentTypeInstance)

    // Bits of `changedOptions`.
    static constexpr DWORD leftChanged = 0x001;
    static constexpr DWORD rightChanged = 0x002;
    static constexpr DWORD topChanged = 0x004;
    static constexpr DWORD bottomChanged = 0x008;
    static constexpr DWORD tightHorizontalChanged = 0x010;
    static constexpr DWORD dropShadowChanged = 0x040;
    static constexpr DWORD borderColorChanged = 0x080;
    static constexpr DWORD backColorChanged = 0x100;
    static constexpr DWORD lineWidthChanged = 0x200;
    static constexpr DWORD fillStyleChanged = 0x400;

    static const FormatDescription& description();

    RDAdornmentTypeInstance() = default;
    // Copies all options, except for the shadow of a border with round corners.
    RDAdornmentTypeInstance(const RDAdornmentTypeInstance& other);
    RDAdornmentTypeInstance& operator=(const RDAdornmentTypeInstance& other);

    // The options that formulas have changed, as bits such as `leftChanged`.
    DWORD changedOptions = 0;

    void setAllLineStyles(QVLineStyle style);
    // Compares the values of all options, even of those that `optionMask` doesn't contain.
    bool hasSameValues(const RDAdornmentTypeInstance& other) const;
    // Copies the options that `other` defines.
    void mergeSetOptions(const RDAdornmentTypeInstance& other);
    bool isOptionValueDifferent(DWORD bit, const RDFormatOptionsBase& other) const override;
    bool isRounded() const;

    // --- Widths that follow from the width of a single line.
    LONG singleLineWidth() const;
    LONG lineGap() const;
    LONG doubleLineWidth() const { return lineGap() + 2 * singleLineWidth(); }

    // --- Geometry (border_geometry.cpp) and drawing (border_drawing.cpp).
    // Returns the area that the object covers with its lines and shadow.
    RECT getAdornedRect(const RECT& object) const;
    // Returns `object`, enlarged by the gap between content and lines, or reduced by it if the lines are
    // inside.
    RECT applyContentGap(const RECT& object) const;
    // In device units.
    struct DeviceRects {
        RECT content;
        RECT innerEdge;  // the edge of the inner line if lines are double
        RECT outerEdge;
        SIZE shadowOffset;
    };
    DeviceRects computeDeviceRects(const RECT& object, const CZDrawContext& context) const;
    // Colours that replace the border's own.
    struct Colours {
        COLORREF border;
        COLORREF back;
    };
    void draw(const RECT& object, CZDrawContext& context, const Colours* otherColours = nullptr) const;

    // --- Exchange with the border object of an outside component (border_exchange.cpp).
    // Copy one option after another from or to the component, until one fails.
    HRESULT readFromComponent(IOutsideBorder* component);
    HRESULT writeToComponent(IOutsideBorder* component) const;

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
    void pageFields(RecordFields& record);

private:
    DWORD auxValue_ = 0;  // saved, but not used, and not copied
};

class RDAdornmentType : public ConditionedFormat<RDAdornmentTypeInstance> {
    VARNOCK_RUNTIME_CLASS(RDAdornmentType)

    // Returns the border for the current record: formulas change it first, then highlighting rules.
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context,
                         CountedPtr<const RDAdornmentTypeInstance>& out) const;

    // Both functions ignore the line width and the fill style, whose formulas have their own setters.
    void setConditionFormula(RDFormulaFieldDefinition* formula, ConditionId id) override;
    RDFormulaFieldDefinition* getConditionFormula(ConditionId id) const override;
    void setLineWidthFormula(RDFormulaFieldDefinition* formula) {
        conditions_.set(ConditionId::lineWidth, formula);
    }
    void setFillStyleFormula(RDFormulaFieldDefinition* formula) {
        conditions_.set(ConditionId::fillStyle, formula);
    }
    // Whether the height of the border may change from record to record.
    bool hasActiveSizeFormulas() const;
    void collectFields(FieldCollector& collector) const;

    // Replaces the formulas of earlier highlighting rules by formulas for `rules`.
    ErrorNumber buildHighlightingFormulas(RDFieldManager& manager,
                                          const std::vector<std::unique_ptr<HighlightingItem>>& rules,
                                          RDFieldDefinition* formattedField);
    void discardHighlightingCode();

    // Read or write the border together with its formulas. New formulas belong to `manager`.
    HRESULT readFromComponent(IOutsideBorder* component, RDFieldManager* manager);
    HRESULT writeToComponent(IOutsideBorder* component) const;

private:
    // The formulas of highlighting rules. They aren't saved, and copies of the border have none.
    struct Highlighting {
        Highlighting() = default;
        Highlighting(const Highlighting&) {}
        Highlighting& operator=(const Highlighting&) { return *this; }

        enum Place : std::size_t { left, right, top, bottom, backColor, count };
        std::array<ConditionSlot, count> formulas;
    };
    Highlighting highlighting_;
};

}  // namespace varnock
