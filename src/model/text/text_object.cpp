/*
 * Keeps a section's text as paragraphs of elements and answers questions about its style, size and
 * fields. Style changes run through `changeElements` and `changeParagraphs`, which drop the cached
 * layout afterwards. During a format event several setters write to `temporary_` instead, and
 * their values last until `releaseTemporaryState` clears them. The object is a dependant of its
 * content, so changes of elements arrive in `update`, which passes them on to the report.
 * `getLayout` breaks the content into lines on demand and keeps the result until a change of
 * content, size or printer drops it.
 */
#include "model/text/text_object.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/special_variable_field.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"
#include "model/changes/change_records.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDTextObject, RDReportObject)

namespace {

// Returns the font of new texts, or null if the report has no fonts.
LogicalFont* defaultFont(const RDReportObject& object) {
    const RDReportDefinition* report = object.getReportDefinition();
    return report && report->getFontCache() ? getDefaultObjectFont(*report->getFontCache(), object_font::text)
                                            : nullptr;
}

}  // namespace

RDTextObject::RDTextObject(RDSection* section, const CString& text, LogicalFont* font, COLORREF colour)
    : RDReportObject(section) {
    // The paragraph must come first, because `appendStyledText` needs one to add the text to.
    content_->appendParagraph(std::make_unique<RDParagraph>(getReportDefinition()));
    content_->appendStyledText(text, RDFontColour(font, colour), 0, true).ignore();
}

RDTextObject::~RDTextObject() = default;

// Also initialises `content_`, so this object is a dependant of its content before a constructor
// body runs.
CountedPtr<RDTextContent> RDTextObject::makeContent() {
    CountedPtr<RDTextContent> content(new RDTextContent);
    content->addDependant(this);
    return content;
}

// The two kinds differ only in 28 and 27, which equal the record tags that `writeGeometry` chooses
// by the same test. Inserting the first field or removing the last one therefore changes the kind.
const ReportObjectKind& RDTextObject::kind() const {
    static constexpr ReportObjectKind plain{
        ReportObjectRecord::text, 2, 12, 28, u"Text", 25221, u"FormattedText", &host_id::textObjectClass};
    static constexpr ReportObjectKind withFields{
        ReportObjectRecord::text, 2, 12, 27, u"Text", 25221, u"FormattedText", &host_id::textObjectClass};
    return isPlainText() ? plain : withFields;
}

void RDTextObject::setContainerOwner(RDSection* section) {
    if (section == getSection()) return;
    RDReportObject::setContainerOwner(section);
    // Ignores errors: if the new section can't have the same summaries, the text keeps the old ones.
    if (section) content_->setSection(*section).ignore();
}

// --- The text as a whole

void RDTextObject::ensureFirstElement() {
    // `setText` takes the new text's style from an existing element, so an empty object first gets
    // one in the default font.
    if (content_->firstElement()) return;
    if (content_->paragraphs().empty())
        content_->appendParagraph(std::make_unique<RDParagraph>(getReportDefinition()));
    content_->paragraphs().front()->addElement(
        std::make_unique<RDTextElement>(CString(), defaultFont(*this), 0));
}

template <class Change>
void RDTextObject::changeElements(Change&& change) {
    // Resets the layout after the changes, so the next `getLayout` measures the changed elements.
    content_->forEachElement(change);
    contentChanged();
}

template <class Change>
void RDTextObject::changeParagraphs(Change&& change) {
    for (const auto& paragraph : content_->paragraphs()) change(paragraph->format);
    contentChanged();
}

CString RDTextObject::getText(bool withLineBreaks) const {
    return temporary_.text && isInFormatEvent() ? *temporary_.text : content_->getText(withLineBreaks);
}

void RDTextObject::setText(const CString& text) {
    if (isInFormatEvent()) {
        // Only the replacement is stored. The content keeps its own text and elements, which
        // `getText` returns again after the event.
        temporary_.text = text;
        return;
    }
    // Copies `text`, because it may belong to an element that is emptied or deleted below.
    const CString added = text;
    ensureFirstElement();
    content_->truncate(1);
    // Removes from the end until one element is left. That element supplies the font, colour and
    // spacing of the new text.
    RDParagraph& paragraph = *content_->paragraphs().front();
    while (paragraph.elements().size() > 1) paragraph.removeElementAt(paragraph.elements().size() - 1);
    RDParagraphElement& first = *paragraph.elements().front();
    // Doesn't take over a field's formulas for font and colour, because they may refer to its value.
    const RDFontColour fontColour =
        first.isText() ? first.fontColour() : RDFontColour(first.font(), first.colour());
    const LONG spacing = first.characterSpacing;
    // Emptied only now, after its style has been copied. A field isn't emptied, so the new text
    // follows it.
    if (first.isText()) static_cast<RDTextElement&>(first).setText({});
    // Can't fail, as there is a paragraph.
    content_->appendStyledText(added, fontColour, spacing, true).ignore();
    contentChanged();
}

LogicalFont* RDTextObject::getFont() const {
    if (temporary_.font) return temporary_.font.get();
    const RDParagraphElement* first = content_->firstElement();
    return first ? first->font() : nullptr;
}

void RDTextObject::setFont(LogicalFont* font) {
    if (isInFormatEvent()) {
        // A null font here means no override, so `getFont` goes on returning the font of the first
        // element.
        temporary_.font = font;
    } else {
        changeElements([font](RDParagraphElement& element) { element.setFont(font); });
    }
}

COLORREF RDTextObject::getTextColour() const {
    const RDParagraphElement* first = content_->firstElement();
    // The colour is optional because 0 is black, a valid override that can't also mean "not set".
    return temporary_.colour.value_or(first ? first->colour() : 0);
}

void RDTextObject::setTextColour(COLORREF colour) {
    if (isInFormatEvent()) {
        temporary_.colour = colour;
    } else {
        changeElements([colour](RDParagraphElement& element) { element.setColour(colour); });
    }
}

void RDTextObject::setFontColourAll(const RDFontColour& fontColour) {
    changeElements([&](RDParagraphElement& element) { element.fontColour() = fontColour; });
}

QVAlignment RDTextObject::getHorAlignment() const {
    if (temporary_.alignment && isInFormatEvent()) return *temporary_.alignment;
    return content_->paragraphs().empty() ? QVAlignment::left
                                          : content_->paragraphs().front()->format.alignment();
}

void RDTextObject::setHorAlignment(QVAlignment alignment) {
    if (isInFormatEvent()) {
        temporary_.alignment = alignment;
    } else {
        changeParagraphs([alignment](ParagraphFormat& format) { format.setAlignment(alignment); });
    }
}

void RDTextObject::setSuppressIfDuplicated(bool on) {
    if (isInFormatEvent()) {
        temporary_.suppressIfDuplicated = on;
    } else {
        suppressIfDuplicated_ = on;
    }
}

void RDTextObject::setMaxNumberOfLines(WORD count) {
    if (isInFormatEvent()) {
        // An explicit 0 is stored too, so a host can lift a limit of 3 lines for one record.
        temporary_.maxNumberOfLines = count;
    } else {
        maxNumberOfLines_ = count;
    }
}

namespace {

// Lets `getIndent` and `setIndent` share one choice of field. Values other than `firstLine` and
// `left` select the right indent.
LONG ParagraphFormat::*indentMember(TextIndent which) {
    return which == TextIndent::firstLine ? &ParagraphFormat::firstLineIndent
           : which == TextIndent::left    ? &ParagraphFormat::leftIndent
                                          : &ParagraphFormat::rightIndent;
}

}  // namespace

LONG RDTextObject::getIndent(TextIndent which) const {
    return content_->paragraphs().empty() ? 0 : content_->paragraphs().front()->format.*indentMember(which);
}

void RDTextObject::setIndent(TextIndent which, LONG twips) {
    changeParagraphs([&](ParagraphFormat& format) { format.*indentMember(which) = twips; });
}

LONG RDTextObject::getLineSpacing(LineSpacingType& type) const {
    // Supplies the default type and spacing when there is no paragraph to read them from.
    const ParagraphFormat usual;
    const ParagraphFormat& format =
        content_->paragraphs().empty() ? usual : content_->paragraphs().front()->format;
    type = format.lineSpacingType;
    return format.lineSpacing;
}

void RDTextObject::setLineSpacing(LONG spacing, LineSpacingType type) {
    changeParagraphs([&](ParagraphFormat& format) {
        format.lineSpacing = spacing;
        format.lineSpacingType = type;
    });
}

LONG RDTextObject::getCharacterSpacing() const {
    const RDParagraphElement* first = content_->firstElement();
    return first ? first->characterSpacing : 0;
}

void RDTextObject::setCharacterSpacing(LONG twips) {
    changeElements([twips](RDParagraphElement& element) { element.characterSpacing = twips; });
}

void RDTextObject::setContent(CountedPtr<RDTextContent> content) {
    // Leaves the old content before joining the new one, so passing the current content again ends
    // with one registration. For null, `makeContent` creates empty content and registers this
    // object itself.
    content_->removeDependant(this);
    if (content) {
        content->addDependant(this);
        content_ = std::move(content);
    } else {
        content_ = makeContent();
    }
    contentChanged();
    if (RDReportDefinition* report = getReportDefinition()) report->setModified();
}

// --- Embedded fields

WORD RDTextObject::countEmbeddedFieldElements() const {
    WORD count = 0;
    content_->forEachElement([&](const RDParagraphElement& element) { count += element.isField(); });
    return count;
}

RDFieldElement* RDTextObject::getEmbeddedFieldElement(WORD index) const {
    RDFieldElement* found = nullptr;
    content_->forEachElement([&](RDParagraphElement& element) {
        // `index` counts down at fields only. For text, field A, text, field B and index 1, A
        // lowers it to 0 and B is found. It then wraps to 65535, so the next field doesn't replace
        // the result.
        if (element.isField() && index-- == 0) found = static_cast<RDFieldElement*>(&element);
    });
    return found;
}

bool RDTextObject::insertFieldElement(RDFieldDefinition* field, LogicalFont* font, COLORREF colour,
                                      LONG position) {
    contentChanged();
    return content_->insertElementAt(std::make_unique<RDFieldElement>(field, font, colour), position);
}

bool RDTextObject::removeElement(const RDParagraphElement& element) {
    for (const auto& paragraph : content_->paragraphs()) {
        const auto& elements = paragraph->elements();
        // Compares addresses, so an equal element elsewhere in the text isn't removed by mistake.
        const auto found = std::ranges::find(elements, &element, &std::unique_ptr<RDParagraphElement>::get);
        if (found == elements.end()) continue;
        // This can destroy `element`, so the reference isn't used again and the loop ends here.
        paragraph->removeElementAt(static_cast<std::size_t>(found - elements.begin()));
        contentChanged();
        return true;
    }
    return false;
}

bool RDTextObject::getElementPosition(const RDParagraphElement& element, LONG& start, LONG& end) const {
    bool found = false;
    start = 0;
    content_->forEachElement([&](const RDParagraphElement& other) {
        // `found` stays true once set, so only elements in front of the wanted one add to `start`.
        // With lengths 5, 3 and 4, the second element gets 5 and 8. For an element that isn't in
        // the text, `start` is the total, 12, and the result is false.
        found = found || &other == &element;
        if (!found) start += other.getLength();
    });
    end = start + element.getLength();
    return found;
}

// --- Size

ErrorNumber RDTextObject::getLayout(CountedPtr<const RDTextLayout>& layout) const {
    const RDReportDefinition* report = getReportDefinition();
    Printer* const printer = report ? report->page().printer() : nullptr;
    const RDTextLayouter* const layouter = RDTextLayouter::get();
    // Without a layouter or a printer with a device context this step is skipped, and the caller
    // gets no error but possibly a null layout. Callers must check both.
    if (!layout_ && layouter && printer && printer->hasDC()) {
        const SIZE size = getSize();
        // Lines of rotated text run along the height: an object of 3000 by 500 twips is broken at
        // 500.
        const LONG width = getObjectFormat().rotation != 0 ? size.cy : size.cx;
        if (ErrorNumber error = layouter->layout(*content_, printer->getDrawContext(), width, layout_))
            return error;
    }
    layout = layout_;
    return errors::none;
}

void RDTextObject::setSize(const SIZE& size) {
    // An unchanged size keeps the layout, which saves breaking the lines again.
    if (size == getSize()) return;
    RDReportObject::setSize(size);
    layout_.reset();
}

bool RDTextObject::getNaturalSize(SIZE& size) const {
    size = {};
    const LogicalFont* font = defaultFont(*this);
    if (!font) return false;
    // Estimates one line in the default font, not in the fonts of the elements. The product is
    // formed in 64 bits and capped before the cast: 100,000,000 characters of 120 twips would
    // overflow a `LONG`.
    const std::int64_t width = std::int64_t{content_->getLength()} * font->averageWidth();
    size = {boundedLength(static_cast<LONG>(std::min<std::int64_t>(width, 0x7FFFFFFF))), font->height()};
    return true;
}

bool RDTextObject::getBaseline(LONG& offset) const {
    CountedPtr<const RDTextLayout> layout;
    offset = 0;
    // Uses the first line if the layout succeeds and has one. Otherwise the ascent of a font
    // stands in: the text's own font if there is no layout, or the default font if the layout has
    // no lines. With no font at all the offset is 0, and the result is still true.
    if (!getLayout(layout) && layout) offset = layout->getFirstLineAscent();
    if (offset != 0) return true;
    const LogicalFont* font = !layout && getFont() ? getFont() : defaultFont(*this);
    offset = font ? font->ascent() : 0;
    return true;
}

// --- Fields and names

void RDTextObject::collectFields(FieldCollector& collector) const {
    RDReportObject::collectFields(collector);
    content_->collectFields(collector);
}

CString RDTextObject::getNamePrefix() const {
    return isInGrid() ? CString() : RDReportObject::getNamePrefix();
}

CString RDTextObject::getToolTipText() const {
    constexpr LONG textObjectMessage = 17070;
    CString text = RDReportObject::getToolTipText();
    if (text.empty()) loadMessageText(textObjectMessage, text);
    return text;
}

// --- Changes, loading and release

void RDTextObject::announceChange() {
    // Comes before the broadcast, so a receiver that asks for the layout doesn't get the old
    // lines.
    contentChanged();
    RDReportDefinition* report = getReportDefinition();
    if (!report) return;
    CZTargetChangeData2 record(*this);
    report->broadcastChange(ReportChange::objectChanged, &record);
}

void RDTextObject::update(CZObject*, DWORD hint1, WordParam hint2) {
    // `hint2` holds a pointer to a `TextChange` only for this hint, so the check must precede the
    // cast.
    if (hint1 != hint::textElementChanged) return;
    const TextChange& change = *reinterpret_cast<const TextChange*>(hint2);
    if (change.hint == hint::deleted || change.hint == hint::fieldRemoved) {
        const auto* element = objectCast<RDParagraphElement>(change.sender);
        // Removes only field elements. The change is announced even if nothing was removed here.
        if (element && element->isField()) removeElement(*element);
        announceChange();
    } else if (change.hint == hint::fieldNameOrTypeChanged) {
        announceChange();
    }
}

ErrorNumber RDTextObject::settle() {
    content_->forEachElement([](RDParagraphElement& element) {
        if (element.isField()) static_cast<RDFieldElement&>(element).settle();
    });
    contentChanged();
    return errors::none;
}

// Turns off `canGrow` for a text with the number of pages. Otherwise the text could grow when the number gets
// another digit, and move the objects below.
void RDTextObject::keepHeightOfPageCounts() {
    if (!canChangeHeight()) return;
    content_->forEachElement([this](const RDParagraphElement& element) {
        // `field` is null for plain text and can be null for a field element, so it is checked
        // before its type is read.
        const auto* field =
            element.isField() ? static_cast<const RDFieldElement&>(element).getFieldDefinition() : nullptr;
        const bool isPageCount = field && field->getSpecialVarType() == QVSpecialVarType::totalPageCount;
        if (isPageCount) ownFormat().canGrow = false;
    });
}

ErrorNumber RDTextObject::finishReadingArchive() {
    // Must precede `keepHeightOfPageCounts`, so that the field definitions are looked up in the
    // finished content.
    if (RDReportDefinition* report = getReportDefinition()) content_->finishArchive(*report);
    keepHeightOfPageCounts();
    contentChanged();
    return errors::none;
}

void RDTextObject::releaseResources() {
    // Undoes the registration made at the end of `loadBody`.
    if (RDReportDefinition* report = getReportDefinition()) report->exchange().remove(*this);
}

void RDTextObject::beginElementChange(RDFieldElement& element) {
    contentChanged();
    // Outside a format event the change is meant to last, so it must reach the element's own looks
    // and not a shadow left from a record.
    if (!isInFormatEvent()) return element.resumeLooks();
    element.shadowLooks();
    // Without this flag `releaseTemporaryState` wouldn't visit the elements, and the looks would
    // carry over to the next record.
    hasShadowedElements_ = true;
}

void RDTextObject::releaseTemporaryState() {
    // Needs no new layout, because `getLayout` passes only the content to the layouter and never
    // these values.
    temporary_ = {};
    // Reads and clears the flag in one step, so records without changed fields skip the walk and
    // keep their layout.
    if (std::exchange(hasShadowedElements_, false)) {
        content_->forEachElement([](RDParagraphElement& element) {
            if (element.isField()) static_cast<RDFieldElement&>(element).resumeLooks();
        });
        contentChanged();
    }
    RDReportObject::releaseTemporaryState();
}

bool RDTextObject::hasTemporaryState() const noexcept {
    // Tests whether the optional values are present, not what they hold: a temporary `false` or 0
    // counts as well. A new member of `Temporary` must be added here.
    return temporary_.text || temporary_.font || temporary_.colour || temporary_.alignment ||
           temporary_.suppressIfDuplicated || temporary_.maxNumberOfLines || hasShadowedElements_ ||
           RDReportObject::hasTemporaryState();
}

}  // namespace varnock
