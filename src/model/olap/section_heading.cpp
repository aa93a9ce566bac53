/*
 * Keeps one text label for each condition added to the heading, and arranges the labels in lines.
 * `addLabel` and `refresh` change the elements, and `layOut` then has `buildLines` distribute them
 * by width before `placeLabels` turns the lines into positions. Lines refer to elements by index,
 * so they are out of date once elements are removed, until the next `layOut`. The heading's width
 * and `wrapWidth_` are set together, and labels are measured including their borders.
 */
#include "model/olap/section_heading.h"

#include "foundation/text/message_texts.h"
#include "model/olap/member_names.h"
#include "model/olap/olap_grid_object.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDOlapGridSectionHeadingObject, RDReportObject)

namespace {

// Returns the space that the border takes on the left and at the top.
POINT borderCornerOf(const RDReportObject& object) {
    // An empty rectangle at the origin grows to the left and upwards by the border, so its corner
    // becomes negative: a left edge at -20 means a border of 20.
    const RECT covered = object.getBorderFormat().getAdornedRect({});
    return {-covered.left, -covered.top};
}

LONG borderWidthOf(const RDReportObject& object) {
    return object.getBorderRect().width() - object.getWidth();
}

}  // namespace

RDOlapGridSectionHeadingObject::RDOlapGridSectionHeadingObject(RDOlapGridObject& grid)
    : RDReportObject(grid.getSection()), grid_(grid) {
    setContainerRef(std::make_unique<RDGridObjectContainerRef>(&grid));
}

RDOlapGridSectionHeadingObject::~RDOlapGridSectionHeadingObject() = default;

const ReportObjectKind& RDOlapGridSectionHeadingObject::kind() const {
    static constexpr ReportObjectKind heading{.record = ReportObjectRecord::none,
                                              .nameKind = 0,
                                              .kindCode = 15,
                                              .pageRecordTag = 84,
                                              .namePrefix = u"",
                                              .kindWord = 25226,
                                              .outputName = u""};
    return heading;
}

RDReportObject* RDOlapGridSectionHeadingObject::getOwningGrid() const {
    return &grid_;
}

CString RDOlapGridSectionHeadingObject::getToolTipText() const {
    constexpr LONG labelsMessage = 17522;
    const CString own = RDReportObject::getToolTipText();
    return own.empty() ? messageText(labelsMessage) : own;
}

void RDOlapGridSectionHeadingObject::collectFields(FieldCollector& collector) const {
    RDReportObject::collectFields(collector);
    for (const Element& element : elements_) {
        for (const FieldReference& field : element.fields) {
            if (field) field->collectFields(collector);
        }
    }
}

// --- Labels

void RDOlapGridSectionHeadingObject::adopt(RDTextObject& label) {
    label.setContainerRef(std::make_unique<RDGridSectionHeadingContainerRef>(this));
    label.clearName();
}

ErrorNumber RDOlapGridSectionHeadingObject::createLabel(const CString& text,
                                                        std::unique_ptr<RDTextObject>& label) {
    constexpr LONG defaultWidth = 1440;
    LogicalFont* font = grid_.getDefaultFont(object_font::text);
    if (!font) return failWithoutFont();
    label = std::make_unique<RDTextObject>(grid_.getSection(), text, font, 0);
    label->setSize({defaultWidth, font->height()});
    adopt(*label);
    return errors::none;
}

ErrorNumber RDOlapGridSectionHeadingObject::rebuildFields(
    Element& element, const RDOlapGridQualifyDimCondition& condition) const {
    std::vector<FieldReference> fields;
    for (RDFieldDefinition* field : condition.getFields()) {
        if (grid_.getShowCaptions() && olapLevelOfField(field, element.dimensionName)) {
            RDFieldManager& manager = *grid_.getReportDefinition()->getFieldManager();
            if (ErrorNumber error = olapFindLongLevelField(manager, *field, field)) return error;
        }
        // Different fields of a condition may lead to the same long field, which is listed once.
        // The order is kept, because it decides which field the label shows.
        if (std::ranges::find(fields, field, &FieldReference::get) == fields.end())
            fields.emplace_back(field);
    }
    // Swapped in at the end, so an error above leaves the element's former fields in place.
    element.fields.swap(fields);
    return errors::none;
}

ErrorNumber RDOlapGridSectionHeadingObject::addLabel(const RDOlapGridQualifyDimCondition& condition,
                                                     const CString& text) {
    Element element{condition.dimensionName()};
    if (ErrorNumber error = rebuildFields(element, condition)) return error;
    if (ErrorNumber error = createLabel(text, element.text)) return error;
    // Added last, so a failure leaves the heading without a half-made label.
    elements_.push_back(std::move(element));
    return errors::none;
}

ErrorNumber RDOlapGridSectionHeadingObject::refresh() {
    const auto conditionOf = [this](const Element& element) {
        return findQualifyDimCondition(grid_.qualifyDimConditions(), element.dimensionName);
    };
    if (std::erase_if(elements_, [&](const Element& element) { return !conditionOf(element); }) == 0)
        return errors::none;
    // The removal has shifted the indexes that the lines hold. The heading counts as not shown
    // until `layOut` builds new lines.
    lines_.clear();
    dimensionFormats_.clear();
    for (Element& element : elements_) {
        // Can't be null here, because the elements without a condition have just been removed.
        const RDOlapGridQualifyDimCondition& condition = *conditionOf(element);
        if (ErrorNumber error = rebuildFields(element, condition)) return error;
        const std::optional<CString> text = grid_.findMemberText(element.dimensionName, condition.memberName);
        if (text && element.text->isPlainText()) element.text->setText(*text);
    }
    return errors::none;
}

bool RDOlapGridSectionHeadingObject::locateObject(const RDReportObject& object,
                                                  ObjectPosition& position) const {
    const auto found = std::ranges::find_if(
        elements_, [&](const Element& element) { return element.text.get() == &object; });
    if (found == elements_.end() && &object != this) return false;
    // The position of the heading itself leaves `sub[0]` as it was, since it has no label index.
    if (&object != this) position.sub[0] = static_cast<WORD>(found - elements_.begin());
    position.flag = 1;
    return true;
}

RDReportObject* RDOlapGridSectionHeadingObject::getObjectAt(const ObjectPosition& position) const {
    return position.sub[0] < elements_.size() ? elements_[position.sub[0]].text.get() : nullptr;
}

// --- Layout

void RDOlapGridSectionHeadingObject::setWrapWidth(LONG width) {
    // A label of 1500 with margins of 100 raises a smaller width to 1700.
    for (const Element& element : elements_)
        width =
            std::max(width, keptLength(element.text->getBorderRect().width() + 2 * GridLength{margins.cx}));
    setWidth(wrapWidth_ = width);
}

void RDOlapGridSectionHeadingObject::layOut() {
    buildLines();
    placeLabels();
}

void RDOlapGridSectionHeadingObject::buildLines() {
    lines_.clear();
    if (elements_.empty() || place == OlapHeadingPlace::hidden) return setSize({});
    const LONG widest = std::max<LONG>(getWidth() - 2 * margins.cx, 0);
    GridLength x = 0;
    for (std::size_t index = 0; index < elements_.size(); ++index) {
        RDTextObject& label = *elements_[index].text;
        // The limit applies to the label with its border, so the border is taken off again. In a
        // heading of 2000 with margins of 100, `widest` is 1800, and a label with a border of 60
        // in all gets a width of 1740.
        if (label.getBorderRect().width() > widest)
            label.setWidth(std::max<LONG>(widest - borderWidthOf(label), 0));
        const RECT rect = label.getBorderRect();
        // Starts a new line if the label and the margin before it would reach into the right
        // margin. With a wrap width of 3000, margins of 100 and two labels of 1440, the first ends
        // at 1540 and the second would end at 3080, beyond 2900, so it wraps.
        if (lines_.empty() || x + margins.cx + rect.width() > wrapWidth_ - margins.cx) {
            lines_.push_back({.first = index});
            x = 0;
        }
        x += margins.cx + rect.width();
        ++lines_.back().count;
        lines_.back().height = std::max(lines_.back().height, rect.height());
    }
    // There is one more margin than there are lines: two lines of 240 with margins of 100 give
    // 780.
    GridLength height = margins.cy;
    for (const Line& line : lines_) height += line.height + margins.cy;
    // A single line fits the heading to its labels, so one label of 1440 with margins of 100 gives
    // 1640. The wrap width follows, so a label added later wraps at this width unless
    // `setWrapWidth` widens it first.
    if (lines_.size() == 1) setWidth(wrapWidth_ = keptLength(x + margins.cx));
    setHeight(keptLength(height));
}

void RDOlapGridSectionHeadingObject::placeLabels() {
    const POINT corner = borderCornerOf(*this);
    setPosition(corner);
    GridLength y = corner.y;
    for (Line& line : lines_) {
        line.position = {corner.x, keptLength(y + margins.cy)};
        GridLength x = corner.x;
        for (const Element& element : std::span(elements_).subspan(line.first, line.count)) {
            const POINT inside = borderCornerOf(*element.text);
            // A position excludes the border, so the label moves inwards by its own border: at a
            // margin of 100, a border of 20 puts the label at 120. The next label starts after the
            // full width including the border.
            element.text->setPosition({keptLength(x + margins.cx + inside.x), line.position.y + inside.y});
            x += margins.cx + element.text->getBorderRect().width();
        }
        y += margins.cy + line.height;
    }
}

void RDOlapGridSectionHeadingObject::resizeObject(RDReportObject& object, SIZE growth) {
    const auto grow = [this](LONG width) { setWrapWidth(keptLength(GridLength{getWidth()} + width)); };
    if (&object == this) return grow(growth.cx);
    // Resizes the heading together with its label if there is only one.
    const bool isOnlyOne = elements_.size() == 1;
    // The order matters. To grow, the heading must widen first, because its width limits the
    // label's. To shrink, the label must go first, because `setWrapWidth` doesn't go below what
    // the label needs.
    if (isOnlyOne && growth.cx > 0) grow(growth.cx);
    const LONG widest = std::max<LONG>(getWidth() - 2 * margins.cx - borderWidthOf(object), 0);
    object.setSize({std::clamp<LONG>(keptLength(GridLength{object.getWidth()} + growth.cx), 0, widest),
                    std::max<LONG>(keptLength(GridLength{object.getHeight()} + growth.cy), 0)});
    if (isOnlyOne && growth.cx < 0) grow(growth.cx);
}

}  // namespace varnock
